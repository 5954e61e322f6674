import { REFERRING, type SvgElement } from './svg-elements.ts'

/** What the styles of a picture refer to. Where a selector is not understood, it may be for every element. */

export interface Reference {
  property: string
  /** An address, or "inherit". */
  target: string
}

interface StyleRule<Use> {
  /** The names that an element must have: "rect", "#a", ".b". */
  names: string[]
  /** The names that elements around it must have. */
  around: string[]
  uses: Use[]
}

/** Strings, addresses and comments. */
const TOKEN =
  /"[^"\n\r\f]*["\n\r\f]?|'[^'\n\r\f]*['\n\r\f]?|(?<![\w\-\u0080-\uffff]|\\.)url\((?!\s*["'])[^)]*|\/\*.*?(?:\*\/|$)/gis
/**
 * Browsers read line ends in an attribute in two ways, so that a quote in a comment may end a string before it. A
 * comment like this one may then hide a reference.
 */
const DOUBTFUL_COMMENT = /^\/\*(?=.*["']).*(url\(["'\s]*(#|data:)|:\s*inherit)/is
const REFERENCE = /(?:^|;)\s*([\w-]*)|url\(\s*(?:"([^"]*)|'([^']*)|([^)]*))|\binherit\b/gi
const SELECTORS = /^[\w\-.#\s>+~*,\u0080-\uffff]+$/
/**
 * An escape that could change where a string, an address, a comment or a rule ends. Harmless escapes, as in the name
 * "w-1\/2", do not match.
 */
const DISGUISE = /\\(?:[\s"'(){};\\\da-f]|\/\*|$)/i
const KEYFRAME = /^\s*(from|to)\s*$/i

/**
 * A style without comments and escapes. Empty when it refers to nothing; `undefined` when it disguises what it refers
 * to.
 */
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

/**
 * Answers a function that gives what the rules of all sheets make an element use. It must be called for the elements in
 * the order of the document.
 */
export function styleRules<Use>(
  sheets: readonly string[],
  usesOf: (declarations: string) => Use[],
): (element: SvgElement) => Use[] {
  /** The rules, each by one of the names that its elements must have, or by "*". */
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
    // Declarations of an outer rule, which stand before the rule within it.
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
  // Names before "+" or "~" are those of elements beside this one, and do not matter here.
  const [last = [], ...others] = words
    .filter((word, index) => !/^[>+~]/.test(word) && !/^[+~]/.test(words[index + 1] ?? ''))
    .map((word) => word.match(/[.#]?[^.#*]+/g) ?? [])
    .map((names) => names.map((name) => (/^[.#]/.test(name) ? name : name.toLowerCase())))
    .reverse()
  return { names: last, around: others.flat() }
}
