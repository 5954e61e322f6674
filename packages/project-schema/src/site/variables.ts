import { canonicalJson, numberFromText, ownValue } from '@zelmora/basics'
import { fillAlarm, fillExpr, fillTemplate } from '../expansion/templates.ts'
import { Connection } from '../records/connections.ts'
import { mapList, mapValues, withFields } from '../records/keep-identity.ts'
import type { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { Tag } from '../records/tags.ts'
import type { ParamValue, Variable } from '../records/vocabulary.ts'
import { databaseWithVars } from '../sql/database-settings.ts'

/** Variable names with their values on one station. */
export type VarValues = Readonly<Record<string, ParamValue>>

type VarCheck = { ok: true; value: ParamValue } | { ok: false; error: string }

/** The value in the variable's own type, or an error, whose text follows the variable's name. */
export function checkVarValue(variable: Variable, value: unknown): VarCheck {
  if (variable.type === 'number') return checkNumber(variable, value)
  if (variable.type === 'bool') {
    if (value === true || value === 'true') return { ok: true, value: true }
    if (value === false || value === 'false') return { ok: true, value: false }
    return { ok: false, error: `expects true or false, got ${kindOf(value)} ${canonicalJson(value)}` }
  }
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') {
    return { ok: true, value: String(value) }
  }
  return { ok: false, error: `expects text, got ${kindOf(value)}` }
}

function checkNumber({ min, max }: Variable, value: unknown): VarCheck {
  const number = typeof value === 'string' ? numberFromText(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) {
    return { ok: false, error: `expects a number, got ${kindOf(value)} ${canonicalJson(value)}` }
  }
  if (min !== undefined && number < min) return { ok: false, error: `${number} is below the minimum ${min}` }
  if (max !== undefined && number > max) return { ok: false, error: `${number} is above the maximum ${max}` }
  return { ok: true, value: number }
}

function kindOf(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  return typeof value === 'boolean' ? 'bool' : typeof value
}

/** The defaults of the variables that have one. */
export function projectVarDefaults({ variables }: Pick<Project, 'variables'>): VarValues {
  return Object.fromEntries(
    variables.flatMap(({ name, default: value }) => (value === undefined ? [] : [[name, value] as const])),
  )
}

/** The values in force: the site's, and the project's defaults where the site sets none. */
export function effectiveVars(project: Pick<Project, 'variables'>, site?: { values: VarValues }): VarValues {
  return { ...projectVarDefaults(project), ...site?.values }
}

/**
 * A connection with the values of variables in its settings: in their templates, and in settings that are mapped to a
 * variable.
 */
export function connectionWithVars(connection: Connection, vars: VarValues): Connection {
  const params: Record<string, unknown> = mapValues<unknown>(connection.params, (setting) =>
    typeof setting === 'string' ? fillTemplate(setting, { vars }) : setting,
  )
  const mapped = Object.entries(connection.vars ?? {}).flatMap(([setting, name]) => {
    const value = ownValue(vars, name)
    return value === undefined ? [] : [[setting, inTypeOf(ownValue(params, setting), value)] as const]
  })
  if (mapped.length === 0 && params === connection.params) return connection
  return { ...connection, params: { ...params, ...Object.fromEntries(mapped) } } as Connection
}

function inTypeOf(setting: unknown, value: ParamValue): ParamValue {
  if (typeof setting === 'boolean') return value === true || value === 'true'
  if (typeof setting !== 'number') return String(value)
  if (typeof value !== 'string') return Number(value)
  return isBlank(value) ? 0 : (numberFromText(value) ?? Number.NaN)
}

function isBlank(value: unknown): boolean {
  return typeof value === 'string' && value.trim() === ''
}

/**
 * Why a driver must not start with the settings that the values of variables give a connection. A blank text is
 * refused, though it could be read as 0: unit 0 addresses every device of a serial bus at once.
 */
export function connectionVarProblems(connection: Connection, vars: VarValues): ProjectProblem[] {
  const filled = connectionWithVars(connection, vars)
  if (filled === connection) return []
  const problem = (path: string, message: string): ProjectProblem => ({
    severity: 'error',
    path: `connections.${connection.id}.${path}`,
    message: `Connection "${connection.name}" is not started: ${path}: ${message}`,
  })
  const blanks = Object.entries(connection.vars ?? {})
    .filter(([setting, name]) => {
      const takesNumber = typeof ownValue<unknown>(connection.params, setting) === 'number'
      return takesNumber && isBlank(ownValue(vars, name))
    })
    .map(([setting, name]) => problem(`params.${setting}`, `variable ${name} is blank`))
  const issues = Connection.safeParse(filled).error?.issues ?? []
  return [...blanks, ...issues.map(({ path, message }) => problem(path.join('.'), message))]
}

/**
 * The project as it runs, with the values of variables filled in. Screens and scripts take the values later, when they
 * are expanded and loaded.
 */
export function applyVars(project: Project, vars: VarValues): Project {
  if (project.variables.length === 0 && Object.keys(vars).length === 0) return project
  return {
    ...textsWithVars(project, vars),
    connections: project.connections.map((connection) => connectionWithVars(connection, vars)),
    ...(project.databases && {
      databases: project.databases.map((database) => databaseWithVars(database, vars)),
    }),
  }
}

/** The project with the values of variables in what people read of it outside of its screens. */
export function textsWithVars(project: Project, vars: VarValues): Project {
  const fill = (text: string) => fillTemplate(text, { vars })
  const strings = mapList(project.strings ?? [], (entry) =>
    withFields(entry, { values: mapValues(entry.values, fill) }),
  )
  return withFields(project, {
    name: fill(project.name),
    tags: mapList(project.tags, (tag) => tagWithVars(tag, vars)),
    screens: mapList(project.screens, (screen) => withFields(screen, { name: fill(screen.name) })),
    ...(project.strings && { strings }),
  })
}

function tagWithVars(tag: Tag, vars: VarValues): Tag {
  const filled: Partial<Tag> = { alarms: mapList(tag.alarms, (alarm) => fillAlarm(alarm, { vars })) }
  if (tag.description) filled.description = fillTemplate(tag.description, { vars })
  if (tag.source.type === 'expression') {
    filled.source = withFields(tag.source, { expr: fillExpr(tag.source.expr, { vars }) })
  }
  return withFields(tag, filled)
}
