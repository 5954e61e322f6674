import { isRecord } from '@zelmora/basics'

/** Patterns used from one list; later ones are ignored. */
export const TAG_PATTERN_MAX = 32
const TAG_PATTERN_MAX_CHARS = 200
/** Rows that a tag table shows. */
export const TABLE_MAX_ROWS = 10_000

interface TagMatcher {
  test(name: string): boolean
}

/** Why a text is no pattern, or `null`. */
export function tagPatternProblem(pattern: unknown): string | null {
  if (typeof pattern !== 'string' || pattern === '') return 'Enter a pattern'
  return pattern.length > TAG_PATTERN_MAX_CHARS
    ? `A pattern has at most ${TAG_PATTERN_MAX_CHARS} characters`
    : null
}

/**
 * Reads a pattern. "*" stands for any characters within one segment of a dotted name, "**" for any characters, "?" for
 * one that is not a dot. All ways through a pattern are followed at once, so that no pattern can be slow.
 */
export function compileTagPattern(pattern: string): TagMatcher {
  const problem = tagPatternProblem(pattern)
  if (problem) throw new Error(problem)
  // Splits the pattern into single characters and runs of stars. Two or more stars cross dots.
  const steps = (pattern.match(/\*+|[^*]/gs) ?? []).map((step) => (step.length > 1 ? '**' : step))
  return { test: (name) => matches(steps, name) }
}

function matches(steps: readonly string[], name: string): boolean {
  let positions: number[] = []
  enter(0, steps, positions)
  for (let index = 0; index < name.length; index += 1) {
    const char = name[index]!
    const next: number[] = []
    for (const position of positions) {
      const step = steps[position]
      if (step === '**' || (step === '*' && char !== '.')) enter(position, steps, next)
      else if (step === '?' ? char !== '.' : step === char) enter(position + 1, steps, next)
    }
    if (next.length === 0) return false
    positions = next
  }
  return positions.at(-1) === steps.length
}

/**
 * Adds a position in the pattern. A star may match nothing, so the position after it is added as well. The list is
 * sorted, so that a position which is not above its last one is in it already.
 */
function enter(position: number, steps: readonly string[], positions: number[]) {
  const highest = positions.at(-1) ?? -1
  if (position > highest) positions.push(position)
  const isStar = steps[position] === '*' || steps[position] === '**'
  if (isStar && position + 1 > highest) positions.push(position + 1)
}

/** The patterns of a widget property: a list, or one text with commas or line breaks between them. */
export function tagPatternList(raw: unknown): string[] {
  const entries = typeof raw === 'string' ? splitText(raw) : Array.isArray(raw) ? raw : []
  return entries.flatMap((entry) => (typeof entry === 'string' && entry.trim() ? [entry.trim()] : []))
}

function splitText(text: string): string[] {
  return text.split(/[,\r\n]/)
}

/** The names that a pattern of `include` matches and none of `exclude`, in their order, each once. */
export function matchTags(
  names: Iterable<string>,
  include: readonly string[],
  exclude: readonly string[] = [],
): string[] {
  const included = usablePatterns(include)
  if (included.length === 0) return []
  const excluded = usablePatterns(exclude)
  const matching = new Set<string>()
  for (const name of names) {
    if (included.some((pattern) => pattern.test(name)) && !excluded.some((pattern) => pattern.test(name))) {
      matching.add(name)
    }
  }
  return [...matching]
}

/** The patterns that can be used. A refused pattern still counts towards the limit. */
function usablePatterns(patterns: readonly string[]): TagMatcher[] {
  return patterns
    .slice(0, TAG_PATTERN_MAX)
    .filter((pattern) => !tagPatternProblem(pattern))
    .map(compileTagPattern)
}

/** The names of a hand-made tag list, whose entries may be records with settings of their rows. */
export function tableListedTags(raw: unknown): string[] {
  const entries = typeof raw === 'string' ? splitText(raw) : Array.isArray(raw) ? raw : []
  const names = entries.map((entry) => {
    if (!isRecord(entry)) return typeof entry === 'string' ? entry.trim() : ''
    const name = entry.name ?? entry.tag ?? ''
    return typeof name === 'object' ? '' : String(name).trim()
  })
  return [...new Set(names.filter((name) => name !== ''))]
}

/** The tags that a tag table shows: the engine and the window ask the same function, so that both agree. */
export function tableRowTags(
  props: Readonly<Record<string, unknown>>,
  tagNames: readonly string[],
): string[] {
  const ownTags = () => tagNames.filter((name) => !isSystemTag(name))
  switch (props.rowSource) {
    case 'query':
      return []
    case 'pattern':
      return matchTags(ownTags(), tagPatternList(props.patterns), tagPatternList(props.exclude))
    case 'all':
      return matchTags(ownTags(), ['**'], tagPatternList(props.exclude))
    case 'typeInstance':
      if (typeof props.instance === 'string') return instanceTags(props.instance.trim(), tagNames)
  }
  return tableListedTags(props.tags)
}

function instanceTags(prefix: string, tagNames: readonly string[]): string[] {
  if (prefix === '') return []
  return [...new Set(tagNames.filter((name) => name === prefix || name.startsWith(`${prefix}.`)))]
}

export function isSystemTag(name: string): boolean {
  return name.startsWith('$')
}
