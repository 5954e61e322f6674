import { numberFromText } from '@zelmora/basics'

/**
 * How widgets once held lists as text, and the rows that each text stands for. Entries that cannot be read as a row are
 * left out, as the widgets did.
 */

/** "A | B": texts that are both value and label. */
export function legacyOptionRows(text: string) {
  return pieces(text, '|').map((value) => ({ value, label: value }))
}

/** One state in each line: value | label | colour | symbol markup. */
export function legacyStateRows(text: string) {
  return lines(text).flatMap((line) => {
    const [value = '', label, color = ''] = fields(line)
    const svg = line.split('|').slice(3).join('|').trim()
    return value ? [{ value, label: label || value, color, ...(svg && { svg }) }] : []
  })
}

/** One part in each line: id | fill | visible | text | rotate. "#" starts a comment. */
export function legacySymbolParts(text: string) {
  return lines(text).flatMap((line) => {
    const [id, fill = '', visible = '', label = '', rotate = ''] = fields(line)
    return !id || line.startsWith('#') ? [] : [{ id, fill, visible, text: label, rotate }]
  })
}

const PARAMETER_NAME = /^[A-Za-z_]\w*$/
const TAG_VALUE = /^\{([A-Za-z_][\w./[\]-]*)\}$/
const NUM_LIT = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/

/** One name=value in each line. The value is "{a tag}", a number, true, false or text. */
export function legacyFaceplateParams(text: string) {
  return lines(text).flatMap((line) => {
    const [name, value] = splitAtEquals(line)
    if (name === undefined || !PARAMETER_NAME.test(name)) return []
    const tag = TAG_VALUE.exec(value)?.[1]
    return [tag === undefined ? { name, value: faceplateValue(value) } : { name, tag }]
  })
}

function faceplateValue(text: string): string | number | boolean {
  if (NUM_LIT.test(text)) return Number(text)
  return text === 'true' || text === 'false' ? text === 'true' : text
}

/** "label=screen id" or the id alone. A label that says what the menu shows anyway is left out. */
export function legacyNavItems(text: string, screenNames: ReadonlyMap<string, string>) {
  return pieces(text, /[\n,]/).flatMap((item) => {
    const [label, screenId] = splitAtEquals(item)
    if (!screenId) return []
    const needless = !label || label === screenId || label === screenNames.get(screenId)
    return [needless ? { screenId } : { label, screenId }]
  })
}

export function legacyLevelRows(text: string) {
  const levels = pieces(text, /[\s,]+/).map(numberFromText)
  return Array.from(new Set(levels))
    .filter((level) => level === 1 || level === 2 || level === 3 || level === 4)
    .map((level) => ({ level }))
}

/** An empty colour keeps its place: the colours after it belong to later pens. */
export function legacyColorRows(text: string) {
  return text.trim() === '' ? [] : commaParts(text, true).map((color) => ({ color }))
}

export function legacyTagList(text: string) {
  return Array.from(new Set(commaParts(text, false)))
}

/** "x,y" pairs with blanks between them. */
export function legacyPipePoints(text: string) {
  return pieces(text, /\s+/).flatMap((pair) => {
    const [x, y] = pair.split(',').map(numberFromText)
    return x === undefined || y === undefined ? [] : [{ x, y }]
  })
}

/** The parts between commas and line feeds that stand in no parentheses: "rgb(1,2,3), #fff" has two. */
export function commaParts(text: string, keepEmpty: boolean): string[] {
  const parts: string[] = []
  let depth = 0
  let start = 0
  for (let index = 0; index <= text.length; index++) {
    const character = text[index]
    if (character === '(') depth++
    if (character === ')' && depth > 0) depth--
    const ends = character === undefined || (depth === 0 && (character === ',' || character === '\n'))
    if (!ends) continue
    parts.push(text.slice(start, index).trim())
    start = index + 1
  }
  return keepEmpty ? parts : parts.filter((part) => part !== '')
}

function pieces(text: string, separator: string | RegExp): string[] {
  return text
    .split(separator)
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '')
}

function lines(text: string): string[] {
  return pieces(text, /[\n;]/)
}

function fields(line: string): string[] {
  return line.split('|').map((field) => field.trim())
}

/** The texts before and after the first "=". Without one, the whole text counts as the part after it. */
function splitAtEquals(text: string): [before: string | undefined, after: string] {
  const at = text.indexOf('=')
  return at < 0 ? [undefined, text] : [text.slice(0, at).trim(), text.slice(at + 1).trim()]
}
