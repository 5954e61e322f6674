import { base64ToBytes } from '../basics/base64.ts'

/**
 * Counts what an SVG picture draws again and again. A few nested elements can stand for billions, on which a browser
 * spends all memory before it shows anything. Markup is read loosely: what a comment holds counts too.
 */

/** Some seconds of drawing on a panel. Drawings that spell each letter with "use" stay well below. */
const MOST_REPEATED = 200_000
/** Parts nested deeper than this in one another are no drawing, nor are those that contain themselves. */
const MOST_LEVELS = 100

/** They refer to parts by any attribute, others by "url(#…)" alone. */
const REPEATING = new Set(['use', 'pattern', 'set', 'animate'])
const URL_REFERENCE = /url\(\s*["']?#([^"'\s)]+)/gi
/** What they hold is not drawn by itself, and costs little. */
const LIGHT = new Set(['lineargradient', 'radialgradient', 'filter'])

interface Tag {
  opens: boolean
  closes: boolean
  isLight?: boolean
  id?: string | undefined
  /** The parts that it draws. */
  parts?: string[]
  /** What the pictures within its attributes repeat. */
  embedded?: number
}

interface Sheet {
  entities: ReadonlyMap<string, string>
  /** The parts that style rules make elements draw: by class as ".a", by id as "#a", by the element's name, by "*". */
  styled: ReadonlyMap<string, string[]>
}

const OPEN: Tag = { opens: true, closes: false }
const CLOSE: Tag = { opens: false, closes: true }
const SINGLE: Tag = { opens: true, closes: true }

export function repeatsTooMuch(markup: string): boolean {
  return repeatedParts(markup) > MOST_REPEATED
}

function repeatedParts(text: string): number {
  // What is left of UTF-16, which browsers read too, when it is taken for UTF-8.
  const markup = text.replaceAll('\0', '')
  const entities = entitiesOf(markup)
  if (!entities) return Number.POSITIVE_INFINITY
  const tags = tagsOf(markup, { entities, styled: styledParts(markup, entities) })
  let sizes = new Map<string, number>()
  // Each round knows the sizes of parts one level further up.
  for (let level = 0; level < MOST_LEVELS; level += 1) {
    const { repeated, sizes: known } = measure(tags, sizes)
    const isComplete = [...known].every(([id, size]) => sizes.get(id) === size)
    if (isComplete || repeated > MOST_REPEATED) return repeated
    sizes = known
  }
  return Number.POSITIVE_INFINITY
}

/** The size of a part is the number of elements that come with it. */
function measure(tags: readonly Tag[], known: ReadonlyMap<string, number>) {
  const sizes = new Map<string, number>()
  const open: { tag: Tag; drawn: number; repeated: number }[] = []
  let drawn = 0
  let repeated = 0
  for (const tag of tags) {
    if (tag.opens) {
      open.push({ tag, drawn, repeated })
      const again = (tag.parts ?? []).reduce((sum, id) => sum + (known.get(id) ?? 0), tag.embedded ?? 0)
      drawn += 1 + again
      repeated += again
    }
    const start = tag.closes && open.pop()
    if (!start) continue
    if (start.tag.isLight) ({ drawn, repeated } = start)
    if (start.tag.id !== undefined) sizes.set(start.tag.id, drawn - start.drawn)
  }
  return { repeated, sizes }
}

function tagsOf(markup: string, sheet: Sheet): Tag[] {
  const tags: Tag[] = []
  const start = /<(\/?)(?:[\w-]+:)?([a-z][\w-]*)/gi
  const next = /[>"']/g
  for (let match = start.exec(markup); match; match = start.exec(markup)) {
    const [, slash, name] = match
    const tag: Tag = slash ? { ...CLOSE } : { ...OPEN }
    const local = name!.toLowerCase()
    if (tag.opens) addStyled(tag, ['*', local], sheet)
    let from = start.lastIndex
    for (;;) {
      next.lastIndex = from
      const end = next.exec(markup)?.index
      if (end === undefined) return tags
      if (markup[end] === '>') {
        start.lastIndex = end + 1
        tag.closes ||= markup[end - 1] === '/'
        break
      }
      const valueEnd = markup.indexOf(markup[end]!, end + 1)
      if (valueEnd < 0) return tags
      const value = markup.slice(end + 1, valueEnd)
      readAttribute(tag, local, markup.slice(from, end), decoded(value, sheet.entities), sheet)
      from = valueEnd + 1
    }
    if (LIGHT.has(local)) tag.isLight = true
    // Most tags are plain, and a picture may have a million.
    const isPlain = Object.keys(tag).length === 2
    tags.push(isPlain ? (!tag.closes ? OPEN : tag.opens ? SINGLE : CLOSE) : tag)
  }
  return tags
}

function readAttribute(tag: Tag, element: string, name: string, value: string, sheet: Sheet): void {
  if (/^\s*id\s*=\s*$/i.test(name)) {
    tag.id = value
    addStyled(tag, [`#${value}`], sheet)
  } else if (/^\s*class\s*=\s*$/i.test(name)) {
    addStyled(
      tag,
      value.split(/\s+/).map((one) => `.${one}`),
      sheet,
    )
  }
  const embedded = value.search(/data:image\/svg/i)
  if (embedded >= 0) {
    tag.embedded = (tag.embedded ?? 0) + repeatedParts(dataUrlText(value.slice(embedded)) ?? '')
  } else if (value.includes('#')) {
    const references = REPEATING.has(element) ? /#([^"'\s;)]+)/g : URL_REFERENCE
    addParts(tag, referencesIn(value, references))
  }
}

function referencesIn(text: string, references: RegExp): string[] {
  return Array.from(text.matchAll(references), ([, id]) => unescaped(id!))
}

function addParts(tag: Tag, parts: readonly string[]): void {
  if (parts.length > 0) tag.parts = [...(tag.parts ?? []), ...parts]
}

function addStyled(tag: Tag, selectors: readonly string[], { styled }: Sheet): void {
  if (styled.size > 0) for (const selector of selectors) addParts(tag, styled.get(selector) ?? [])
}

/** Only the last names of a selector count: "g.a path" is for paths. */
function styledParts(markup: string, entities: ReadonlyMap<string, string>): Map<string, string[]> {
  const styled = new Map<string, string[]>()
  if (!/<(?:[\w-]+:)?style/i.test(markup)) return styled
  for (const text of markup.split('}')) {
    const start = text.lastIndexOf('{')
    const parts = start < 0 ? [] : referencesIn(decoded(text.slice(start), entities), URL_REFERENCE)
    if (parts.length === 0) continue
    for (const selector of text.slice(0, start).split(',')) {
      const last = selector
        .trim()
        .split(/[\s>+~]+/)
        .at(-1)!
      for (const name of last.match(/[.#]?[\w-]+/g) ?? ['*']) {
        const key = /^[.#]/.test(name) ? name : name.toLowerCase()
        styled.set(key, [...(styled.get(key) ?? []), ...parts])
      }
    }
  }
  return styled
}

/** The names that the document gives to texts; nothing when one of them could hold elements. */
function entitiesOf(markup: string): Map<string, string> | undefined {
  const entities = new Map([
    ['lt', '<'],
    ['gt', '>'],
    ['amp', '&'],
    ['quot', '"'],
    ['apos', "'"],
  ])
  for (const [, name, , text] of markup.matchAll(/<!ENTITY\s+([^\s"']+)\s+(["'])([^"']*)/g)) {
    if (name === '%' || /[<&]/.test(text!)) return undefined
    entities.set(name!, text!)
  }
  return entities
}

function decoded(value: string, entities: ReadonlyMap<string, string>): string {
  if (!value.includes('&')) return value
  return value.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([^\s;&]+));/gi, (whole, decimal, hex, name) => {
    if (name !== undefined) return entities.get(name) ?? whole
    const code = decimal === undefined ? Number.parseInt(hex, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : ''
  })
}

/** What a data URL holds, as text. */
export function dataUrlText(url: string): string | undefined {
  const comma = url.indexOf(',')
  if (!/^data:/i.test(url) || comma < 0) return undefined
  const payload = url.slice(comma + 1)
  if (!/;base64/i.test(url.slice(0, comma))) return unescaped(payload)
  return new TextDecoder().decode(base64ToBytes(payload))
}

function unescaped(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Browsers pass over an escape that stands for nothing, and read the rest.
    return text.replace(/%([\da-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  }
}
