import { messageOf } from '@zelmora/basics'
import { templateNames } from '../expansion/templates.ts'
import type { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { AlarmDef, Tag } from '../records/tags.ts'
import { startValueOf } from '../tags/tag-values.ts'
import { expressionCycles, expressionTagError, fmtCycle } from './expression-tags.ts'
import { error } from './problems.ts'

const LIMIT_ALARMS: readonly AlarmDef['type'][] = ['HIHI', 'HI', 'LO', 'LOLO']

/** Sources, access, limits and alarms of the tags. */
export function tagProblems({ tags, connections, alarmClasses }: Project): ProjectProblem[] {
  const connectionIds = new Set(connections.map(({ id }) => id))
  const classIds = new Set(alarmClasses.map(({ id }) => id))
  /** The tag that used an address first, by connection and then by address. */
  const addressesInUse = new Map<string, Map<string, string>>()
  const problems: ProjectProblem[] = []

  const checkAlarms = ({ name, alarms }: Tag, path: string) => {
    const ids = new Set<string>()
    for (const [index, { id, classId, type, limit }] of alarms.entries()) {
      const at = `${path}.alarms.${index}`
      if (ids.has(id)) problems.push(error(at, `Duplicate alarm id "${id}" on ${name}`))
      ids.add(id)
      if (!classIds.has(classId)) problems.push(error(`${at}.classId`, `Unknown alarm class "${classId}"`))
      if (limit === undefined && LIMIT_ALARMS.includes(type)) {
        problems.push(error(`${at}.limit`, `${type} alarm on ${name} needs a limit`))
      }
    }
  }

  for (const [index, tag] of tags.entries()) {
    const path = `tags.${index}`
    const { name, source, access, min, max } = tag
    if (source.type === 'device') {
      const { connectionId } = source
      if (!connectionIds.has(connectionId)) {
        problems.push(error(`${path}.source`, `Tag "${name}" uses unknown connection "${connectionId}"`))
      }
      const address = source.address.trim()
      const inUse = addressesInUse.get(connectionId) ?? new Map<string, string>()
      addressesInUse.set(connectionId, inUse)
      const first = inUse.get(address)
      if (first === undefined) {
        inUse.set(address, name)
      } else {
        const fault = `Address ${address} on connection ${connectionId} is also used by ${first}`
        problems.push(error(`${path}.source`, fault))
      }
    }
    const fault = startValueFault(tag)
    if (fault !== undefined) problems.push(error(`${path}.source.initial`, fault))
    if (source.type === 'expression' && access === 'RW') {
      problems.push(error(`${path}.access`, `Expression tag "${name}" cannot be writable`))
    }
    checkAlarms(tag, path)
    if (min !== undefined && max !== undefined && min > max) {
      problems.push(error(`${path}.min`, `min > max on ${name}`))
    }
  }
  return problems
}

function startValueFault(tag: Tag): string | undefined {
  try {
    startValueOf(tag)
    return undefined
  } catch (fault) {
    return messageOf(fault)
  }
}

export function cycleProblems({ tags }: Project): ProjectProblem[] {
  const cycles = expressionCycles(tags)
  if (cycles.length === 0) return []
  const indexes = new Map(tags.map(({ name }, index) => [name, index] as const).reverse())
  return cycles.map((cycle) => error(`tags.${indexes.get(cycle[0]!)}.source`, fmtCycle(cycle)))
}

export function expressionProblems({ tags, variables }: Project): ProjectProblem[] {
  const names = new Set(variables.map(({ name }) => name))
  return tags.flatMap(({ name, source }, index) => {
    if (source.type !== 'expression') return []
    const problem = (text: string) => error(`tags.${index}.source`, `Expression tag ${name}: ${text}`)
    const unknown = templateNames(source.expr).vars.filter((variable) => !names.has(variable))
    if (unknown.length > 0) return unknown.map((variable) => problem(`unknown variable \${${variable}}`))
    const fault = expressionTagError(source.expr, variables)
    return fault === null ? [] : [problem(fault)]
  })
}
