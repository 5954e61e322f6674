import { REFERRING, type SvgElement } from './svg-elements.ts'

/** What the styles of a picture refer to. Where a selector is not understood, it may be for every element. */

export interface Reference {
  property: string
  /** An address, or "inherit". */
  target: string
}

interface StyleRule<Use> {
  /** What an element must be called: "rect", "#a", ".b". */
  names: string[]
  /** What elements around it must be called. */
  around: string[]
  uses: Use[]
}

/** Strings, addresses and comments. */
const TOKEN =
  /"[^"\n\r\f]*["\n\r\f]?|'[^'\n\r\f]*['\n\r\f]?|(?<![\w\-\u0080-\uffff]|\\.)url\((?!\s*["'])[^)]*|\/\*.*?(?:\*\/|$)/gis
/** Where lines end in an attribute is read in two ways, so that a quote in a comment may end a string before it. */
const DOUBTFUL_COMMENT = /^\/\*(?=.*["']).*(url\(["'\s]*(#|data:)|:\s*inherit)/is
const REFERENCE = /(?:^|;)\s*([\w-]*)|url\(\s*(?:"([^"]*)|'([^']*)|([^)]*))|\binherit\b/gi
const SELECTORS = /^[\w\-.#\s>+~*,\u0080-\uffff]+$/
/** An escape that could change where a string, an address, a comment or a rule ends. Names like "w-1\/2" have others. */
const DISGUISE = /\\(?:[\s"'(){};\\\da-f]|\/\*|$)/i
const KEYFRAME = /^\s*(from|to)\s*$/i

/** A style without comments and escapes, empty when it refers to nothing; `undefined` when it disguises to what. */
export function plainStyle(css: string): string | undefined {
  const text = css.replace(/\\(?:([\da-f]{1,6})\s?|([^\s\da-f]))/gi, (whole, hex, character) => {
    const code = Number.parseInt(hex, 16)
    const plain = character ?? (code <= 0x10ffff ? String.fromCodePoint(code) : '')
    return /^[\w\-\u0080-\u{10ffff}]$/u.test(plain) ? plain : whole
  })
  if (!REFERRING.test(text)) return ''
  let isDisguised = DISGUISE.test(text) || /image-set|data:\s*text\/css/i.test(text)
  const plain = text.replace(TOKEN, (token) => {
    const isComment = token.startsWith('/*')
    isDisguised ||= (isComment ? DOUBTFUL_COMMENT : /[{}]/).test(token)
    return isComment ? ' ' : token
  })
  return isDisguised ? undefined : plain
}

export function referencesOf(declarations: string): Reference[] {
  const references: Reference[] = []
  let property = ''
  for (const [, name, double, single, bare] of declarations.matchAll(REFERENCE)) {
    if (name !== undefined) {
      property = name.toLowerCase()
      continue
    }
    const address = double ?? single ?? bare?.trim()
    references.push({ property, target: address?.replaceAll('\\', '') ?? 'inherit' })
  }
  return references
}

/** Gives what the rules of all sheets make an element use. Elements must be asked for in the order of the document. */
export function styleRules<Use>(
  sheets: readonly string[],
  usesOf: (declarations: string) => Use[],
): (element: SvgElement) => Use[] {
  /** By one of the names that their elements must have, or "*". */
  const rules = new Map<string, StyleRule<Use>[]>()
  const add = (selectors: string, declarations: string) => {
    const uses = usesOf(declarations)
    if (uses.length === 0) return
    for (const selector of SELECTORS.test(selectors) ? selectors.split(',') : ['*']) {
      const rule = { ...namesIn(KEYFRAME.test(selector) ? '*' : selector), uses }
      const key = rule.names.at(-1) ?? '*'
      const known = rules.get(key)
      if (known) known.push(rule)
      else rules.set(key, [rule])
    }
  }
  for (const block of sheets.flatMap((sheet) => sheet.split('}'))) {
    const start = block.lastIndexOf('{')
    const head = block.slice(0, Math.max(0, start))
    const selectorStart = Math.max(head.lastIndexOf('{'), head.lastIndexOf(';')) + 1
    if (start >= 0) add(head.slice(selectorStart), block.slice(start + 1))
    // Declarations beside a rule that lies within theirs.
    add('*', start < 0 ? block : head.slice(0, selectorStart))
  }
  if (rules.size === 0) return () => []

  const open: SvgElement[] = []
  const namesAround = new Map<string, number>()
  const count = (element: SvgElement, change: number) => {
    for (const name of element.names) namesAround.set(name, (namesAround.get(name) ?? 0) + change)
  }
  return (element) => {
    while (open.length > 0 && open.at(-1) !== element.parent) count(open.pop()!, -1)
    const uses = ['*', ...new Set(element.names)]
      .flatMap((name) => rules.get(name) ?? [])
      .filter((rule) => rule.names.every((name) => element.names.includes(name)))
      .filter((rule) => rule.around.every((name) => namesAround.get(name)))
      .flatMap((rule) => rule.uses)
    open.push(element)
    count(element, 1)
    return uses
  }
}

function namesIn(selector: string): { names: string[]; around: string[] } {
  const words = selector.match(/[>+~]|[^\s>+~]+/g) ?? []
  // What stands before "+" or "~" is for elements beside it.
  const [last = [], ...others] = words
    .filter((word, index) => !/^[>+~]/.test(word) && !/^[+~]/.test(words[index + 1] ?? ''))
    .map((word) => word.match(/[.#]?[^.#*]+/g) ?? [])
    .map((names) => names.map((name) => (/^[.#]/.test(name) ? name : name.toLowerCase())))
    .reverse()
  return { names: last, around: others.flat() }
}
