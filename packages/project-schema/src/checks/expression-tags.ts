import { fillExpr, templateNames } from '../expansion/templates.ts'
import { recordsByName } from '../records/project-index.ts'
import type { Tag } from '../records/tags.ts'
import type { ParamValue, Variable } from '../records/vocabulary.ts'
import { jsExpressionSyntaxError } from './script-syntax.ts'

const TAG_READ = /\btags?(?:\.(?:read|quality))?\(\s*['"]([^'"]+)['"]\s*\)/g

/** The tags that an expression reads by a literal name, each once, in order of first appearance. */
export function tagReads(code: string): string[] {
  return [...new Set(Array.from(code.matchAll(TAG_READ), (match) => match[1]!))]
}

/**
 * So many names are listed in all cycles together. Tags that read each other at random have too many cycles to hold in
 * memory.
 */
const CYCLE_NAMES_MAX = 100_000

/**
 * Expression tags that feed each other, each cycle as tag names whose last repeats the first. Cycles over the same tags
 * are listed once.
 */
export function expressionCycles(tags: readonly Pick<Tag, 'name' | 'source'>[]): string[][] {
  const reads = new Map<string, string[]>()
  for (const { name, source } of tags) {
    if (source.type === 'expression' && source.expr) reads.set(name, tagReads(source.expr))
  }
  const cycles = new Map<string, string[]>()
  let namesListed = 0
  const visited = new Set<string>()
  for (const start of reads.keys()) {
    if (visited.has(start)) continue
    // The names on the way from the start, each with its place on it. For each of them, `pending` holds what is left to
    // read.
    const path = new Map([[start, 0]])
    const pending = [{ name: start, left: reads.get(start)!.values() }]
    visited.add(start)
    for (let node = pending.at(-1); node; node = pending.at(-1)) {
      const { value: next, done } = node.left.next()
      if (done) {
        path.delete(node.name)
        pending.pop()
      } else if (path.has(next)) {
        const cycle = [...pending.slice(path.get(next)).map(({ name }) => name), next]
        const key = cycle.slice(1).sort().join('\n')
        if (!cycles.has(key)) cycles.set(key, cycle)
        namesListed += cycle.length
        if (namesListed > CYCLE_NAMES_MAX) return [...cycles.values()]
      } else if (reads.has(next) && !visited.has(next)) {
        visited.add(next)
        path.set(next, path.size)
        pending.push({ name: next, left: reads.get(next)!.values() })
      }
    }
  }
  return [...cycles.values()]
}

export function fmtCycle(cycle: readonly string[]): string {
  return `Expression cycle: ${cycle.join(' → ')}`
}

/** The first fault of an expression tag's text, or `null`. Variables stand for their defaults. */
export function expressionTagError(expr: string, variables: readonly Variable[]): string | null {
  const known = recordsByName(variables)
  const values = new Map<string, ParamValue>()
  for (const name of templateNames(expr).vars) {
    const variable = known.get(name)
    if (!variable) return `Unknown variable \${${name}}`
    values.set(name, standIn(variable))
  }
  const problem = jsExpressionSyntaxError(fillExpr(expr, { vars: Object.fromEntries(values) }))
  if (!problem) return null
  const line = problem.line > 1 ? `, line ${problem.line}` : ''
  return `${problem.message} (character ${problem.column}${line})`
}

function standIn({ type, default: value }: Variable): ParamValue {
  if (value !== undefined) return value
  return type === 'number' ? 0 : type === 'bool' ? false : ''
}
