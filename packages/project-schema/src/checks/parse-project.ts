import { migrateProject } from '../migrations/migrate-project.ts'
import { minRuntimeProblem } from '../migrations/versions.ts'
import { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import { repairDuplicateElementIds } from './duplicate-element-ids.ts'
import { error, warning } from './problems.ts'
import { checkProject } from './project-checks.ts'

interface ParsedProject {
  /** Present when the document follows the schema, even if the checks have found errors. */
  project?: Project
  problems: ProjectProblem[]
}

/**
 * The one way by which a stored document becomes a project that a station may run. Takes any JSON value and never
 * throws: what is wrong with the document is in the problems.
 */
export function parseProject(raw: unknown): ParsedProject {
  const refused = (path: string, message: string): ParsedProject => ({ problems: [error(path, message)] })
  if (nestsTooDeep(raw)) return refused('', `The document is nested more than ${NESTING_MAX} levels deep`)
  let document: unknown
  try {
    document = migrateProject(raw)
  } catch (failure) {
    return refused('schemaVersion', (failure as Error).message)
  }
  const read = readProject(document)
  if (!read) return refused('', TOO_MANY_FAULTS)
  if (!read.success) {
    const problems = read.error.issues.map(({ path, message }) => error(path.join('.'), message))
    return { problems: listable(problems) }
  }

  const { project, repairs } = repairDuplicateElementIds(read.data)
  const runtimeProblem = minRuntimeProblem(project.minRuntime)
  const problems = [
    ...repairs.map(({ path, where, from, to }) =>
      warning(path, `Repaired duplicate element id "${from}" on ${where}: the copy is now "${to}"`),
    ),
    ...checkProject(project),
    ...(runtimeProblem ? [error('minRuntime', runtimeProblem)] : []),
  ]
  return { project, problems: listable(problems) }
}

/** Answers `undefined` when there are more faults than the validator can hand over. */
function readProject(document: unknown) {
  try {
    return Project.safeParse(document)
  } catch (failure) {
    if (failure instanceof RangeError) return undefined
    throw failure
  }
}

/**
 * All problems together may have so many characters, some fifty thousand ordinary ones. The list goes to the engine and
 * its clients, and quotes names that may be as long as the document.
 */
const PROBLEM_TEXT_MAX = 5_000_000
const TOO_MANY_FAULTS = 'The document has too many faults to list them'

function listable(problems: ProjectProblem[]): ProjectProblem[] {
  let textLeft = PROBLEM_TEXT_MAX
  const end = problems.findIndex(({ path, message }) => {
    textLeft -= path.length + message.length
    return textLeft < 0
  })
  if (end < 0) return problems
  const severity = problems.slice(end).some((problem) => problem.severity === 'error') ? 'error' : 'warning'
  return [...problems.slice(0, end), { severity, path: '', message: TOO_MANY_FAULTS }]
}

/**
 * Elements, data types and widget properties may nest to any depth, and everything that reads them calls itself for
 * each level. No real screen comes near this limit; a file that was made to exhaust the call stack does.
 */
const NESTING_MAX = 256

function nestsTooDeep(document: unknown): boolean {
  if (!isContainer(document)) return false
  // A stack in place of recursion, the deepest level first.
  const pending = [{ container: document, level: 1 }]
  for (let next = pending.pop(); next; next = pending.pop()) {
    const { container, level } = next
    if (level > NESTING_MAX) return true
    for (const value of Object.values(container)) {
      if (isContainer(value)) pending.push({ container: value, level: level + 1 })
    }
  }
  return false
}

function isContainer(value: unknown): value is object {
  return typeof value === 'object' && value !== null
}
