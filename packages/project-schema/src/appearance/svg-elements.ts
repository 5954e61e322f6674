/**
 * An element of an SVG document, with all that decides how often its parts are drawn. The reader must see the same
 * elements as a browser.
 */

export interface SvgElement {
  /** In lower case and without a prefix. */
  name: string
  /** The names by which a style can select the element: its own, its id as "#a", its classes as ".b". */
  names: string[]
  parent: SvgElement | undefined
  /** In the order of the document. */
  index: number
  /** The index of the first element after this one that does not lie within it. */
  end: number
  /** The attributes that can refer to other parts, without their prefixes. */
  attributes: Attribute[]
  /** The text of "d" or "points", which describes the element's lines. */
  outline: string
  /** How many elements are drawn with this one, as far as that is known yet. */
  size: number
}

export type Attribute = [name: string, value: string]

export interface SvgDocument {
  elements: SvgElement[]
  /** The element that an address like "#a" means. */
  elementAt(address: string): SvgElement | undefined
  styleSheets: string[]
}

type EntityAt = (name: string) => string | undefined

export const ANIMATION = /^(set|animate)$/
export const OUTLINE = /^(d|points)$/
/** Attributes that are an address as a whole. */
export const ADDRESS = /^(.+:)?(href|src|srcset|data|poster|background)$/
/** Attributes that are a style. Drawing programs keep notes of their own in others. */
const STYLE = /^(style|fill|stroke|marker.*|clip-path|mask|filter)$/
/** A style that refers to anything contains one of these. */
export const REFERRING = /url\(|image-set|@import|inherit/i

/** A document can name texts and repeat them. It may grow by so many characters. */
const MOST_GROWTH = 10_000_000

/** Beginnings and ends of blocks whose content is no markup. */
const BLOCKS = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
] as const

/** Reads a document. Answers `undefined` when it defines markup or styles of its own, in which any part could hide. */
export function readSvg(markup: string): SvgDocument | undefined {
  const elements: SvgElement[] = []
  const ids = new Map<string, SvgElement>()
  const styles = new Map<SvgElement, string>()
  const entities = new Map(Object.entries({ lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }))
  let growth = 0
  const entityAt = (name: string) => {
    const text = entities.get(name)
    growth += text?.length ?? 0
    return growth > MOST_GROWTH ? '' : text
  }
  let parent: SvgElement | undefined
  const addText = (text: string) => {
    if (parent) styles.set(parent, (styles.get(parent) ?? '') + text)
  }
  for (let from = 0; ; ) {
    const start = markup.indexOf('<', from)
    if (start < 0) break
    const isStyle = parent?.name === 'style'
    if (isStyle) addText(decoded(markup.slice(from, start), entityAt))
    const block = BLOCKS.find(([opening]) => markup.startsWith(opening, start))
    if (block) {
      const [opening, closing] = block
      const end = markup.indexOf(closing, start + opening.length)
      if (end < 0) break
      const content = markup.slice(start + opening.length, end)
      if (isStyle && opening === '<![CDATA[') addText(content)
      // The style sheet lies within the document: it is a data URL, or named by the id of an element.
      const sheet = opening === '<?' ? content.replace(/\s/g, '') : ''
      if (/^xml-stylesheet.*(data:|["']#|&#)/i.test(sheet)) return undefined
      from = end + closing.length
      continue
    }
    const tag = readTag(markup, start, entityAt)
    if (!tag) break
    from = tag.end
    const kind = markup[start + 1]
    if (kind === '!') {
      if (!define(markup.slice(start, from), entities)) return undefined
    } else if (kind === '/') {
      if (parent) parent.end = elements.length
      parent = parent?.parent
    } else {
      const { id, end: _, ...read } = tag
      const index = elements.length
      const element = { ...read, parent, index, end: index + 1, size: 0 }
      elements.push(element)
      // Of several elements with one id, the first counts.
      if (id !== undefined && !ids.has(id)) ids.set(id, element)
      if (markup[from - 2] !== '/') parent = element
    }
  }
  if (growth > MOST_GROWTH) return undefined
  // Elements that are never closed hold the rest of the document.
  for (; parent; parent = parent.parent) parent.end = elements.length
  const elementAt = (address: string) => {
    const [, id] = /^#(.*)$/s.exec(address.trim()) ?? []
    return id === undefined ? undefined : (ids.get(id) ?? ids.get(unescaped(id)))
  }
  return { elements, elementAt, styleSheets: [...styles.values()] }
}

function readTag(markup: string, start: number, entityAt: EntityAt) {
  const nameAt = /<[/!]?(?:[^\s/>:]*:)?([^\s/>]*)/y
  nameAt.lastIndex = start
  const name = nameAt.exec(markup)![1]!.toLowerCase()
  const names = [name]
  const attributes: Attribute[] = []
  let id: string | undefined
  let outline = ''
  // The definitions within a document type are read as tags of their own.
  const next = markup[start + 1] === '!' ? /[[>"']/g : /[>"']/g
  for (let from = nameAt.lastIndex; ; ) {
    next.lastIndex = from
    const end = next.exec(markup)?.index
    if (end === undefined) return undefined
    const quote = markup[end]!
    if (quote === '>' || quote === '[') return { name, names, id, attributes, outline, end: end + 1 }
    const valueEnd = markup.indexOf(quote, end + 1)
    if (valueEnd < 0) return undefined
    const attribute = markup.slice(from, end).replace('=', '').trim()
    const value = markup.slice(end + 1, valueEnd)
    from = valueEnd + 1
    if (OUTLINE.test(attribute)) {
      outline = decoded(value, entityAt)
    } else if (attribute === 'id') {
      id = decoded(value, entityAt)
      names.push(`#${id}`)
    } else if (attribute === 'class') {
      names.push(...classNames(decoded(value, entityAt)))
    } else if (ADDRESS.test(attribute) || ANIMATION.test(name) || refersByStyle(attribute, value)) {
      attributes.push([attribute.replace(/^.*:/, ''), decoded(value, entityAt)])
    }
  }
}

/** Whether an attribute refers to a part. Most are plain colours, which this finds out quickly. */
function refersByStyle(attribute: string, value: string): boolean {
  return STYLE.test(attribute) && (/[&\\]/.test(value) || REFERRING.test(value))
}

export function classNames(text: string): string[] {
  return (text.match(/\S+/g) ?? []).map((name) => `.${name}`)
}

/** Notes a text that the document type defines. Answers whether the definition is harmless. */
function define(definition: string, entities: Map<string, string>): boolean {
  // Any other default value of an attribute may be a style.
  if (definition.startsWith('<!ATTLIST')) return !/["']/.test(definition.replace(/(["'])http:.*?\1/gs, ''))
  if (!definition.startsWith('<!ENTITY')) return true
  const [, name, , text] = /^<!ENTITY\s+([^\s"']+)\s+(["'])(.*)\2/s.exec(definition) ?? []
  if (name === undefined || text === undefined) return !/^<!ENTITY\s+%/.test(definition)
  // Of several definitions of one name, the first counts.
  if (!entities.has(name)) entities.set(name, text)
  return !/[<&]/.test(text)
}

function decoded(value: string, entityAt: EntityAt): string {
  if (!value.includes('&')) return value
  return value.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([^\s;&]+));/gi, (whole, decimal, hex, name) => {
    if (name !== undefined) return entityAt(name) ?? whole
    const code = decimal === undefined ? Number.parseInt(hex, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : ''
  })
}

export function unescaped(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Browsers pass over an escape that stands for nothing, and read the rest.
    return text.replace(/%([\da-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  }
}
