/*
 * Collects the faults of everything in a project that touches a database, as a flat list of errors
 * and warnings with the path of the record at fault. The entry point builds lookups of variables,
 * databases and tags once and hands them to one checker for each kind of record; these only read
 * the project and return their own list. Nothing stops at the first fault: a checker goes on with
 * what it can still judge, so one record may appear several times. Names that the project chose
 * are looked up in maps, in sets or as own properties, so that "constructor" is not found by
 * inheritance.
 */
import { ownValue } from '@zelmora/basics'
import { templateNames } from '../expansion/templates.ts'
import { isSecretRef } from '../passwords/password-names.ts'
import type { RecipeType } from '../records/automation.ts'
import {
  type Database,
  type DbKind,
  type DbLogger,
  type DbQuery,
  SQLITE_FILE_RE,
} from '../records/databases.ts'
import type { Element } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import { recordsByName } from '../records/project-index.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { Tag } from '../records/tags.ts'
import type { DataType, Variable } from '../records/vocabulary.ts'
import { DATABASE_VAR_KEYS, isLoopbackHost, TLS_OFF_WARNING } from '../sql/database-settings.ts'
import { sqlNamedParams, sqlPositionalCount, sqlStatementCount } from '../sql/lexer.ts'
import { TAG_PATTERN_MAX, tagPatternList, tagPatternProblem } from '../tags/tag-patterns.ts'
import { error, warning } from './problems.ts'

/** The data types that may carry state labels. */
const INT_TYPES: readonly DataType[] = ['int16', 'uint16', 'int32', 'uint32']

/**
 * The device name must be followed by a dot or the end: "Lpt1.old.sqlite" matches, "console.db"
 * does not.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i

/** Faults of databases, queries, loggers and recipe stores, and of the tables and state labels that go with them. */
export function databaseProblems(project: Project): ProjectProblem[] {
  // These three lists may be absent from a project, and then count as empty.
  const { databases = [], dbQueries = [], dbLoggers = [] } = project
  const variables = new Map(project.variables.map((variable) => [variable.name, variable]))
  // A later entry replaces an earlier one in a Map, so the reversed list lets the first database
  // with an id win. Later duplicates are reported, but references are judged by the first.
  const databasesById = new Map(databases.toReversed().map((database) => [database.id, database]))
  const tags = recordsByName(project.tags)
  // The order here is the order of the answer, which the tests compare exactly.
  return [
    ...idProblems(databases, 'databases', 'database'),
    ...idProblems(dbQueries, 'dbQueries', 'query'),
    ...idProblems(dbLoggers, 'dbLoggers', 'logger'),
    ...databases.flatMap((database, index) => settingProblems(database, `databases.${index}`, variables)),
    ...dbQueries.flatMap((query, index) => queryProblems(query, `dbQueries.${index}`, databasesById, tags)),
    ...dbLoggers.flatMap((logger, index) =>
      loggerProblems(logger, `dbLoggers.${index}`, databasesById, tags),
    ),
    ...project.recipeTypes.flatMap((type, index) =>
      storeProblems(type, `recipeTypes.${index}`, databasesById),
    ),
    ...project.tags.flatMap((tag, index) => stateProblems(tag, `tags.${index}.states`)),
    ...tableProblems(project),
  ]
}

type DatabasesById = ReadonlyMap<string, Database>
/**
 * Checkers only ask whether a tag exists, so they accept anything with a fitting "has".
 */
type TagNames = Pick<ReadonlyMap<string, unknown>, 'has'>

/**
 * Reports repeated ids, and ids that are the same once case is ignored. For Plant, plant, plant
 * the second gets a clash and the third both a duplicate and a clash.
 */
function idProblems(items: readonly { id: string }[], list: string, label: string): ProjectProblem[] {
  const problems: ProjectProblem[] = []
  const known = new Set<string>()
  const firstInFolded = new Map<string, string>()
  const capitalised = label[0]!.toUpperCase() + label.slice(1)
  for (const [index, { id }] of items.entries()) {
    const path = `${list}.${index}`
    if (known.has(id)) problems.push(error(path, `Duplicate ${label} id "${id}"`))
    known.add(id)
    // The first spelling stays in the map, so that each later one is compared with it and not with
    // its neighbour. An id seen for the first time is compared with itself and passes.
    const first = firstInFolded.get(id.toLowerCase()) ?? id
    firstInFolded.set(id.toLowerCase(), first)
    if (first === id) continue
    const clash = `${capitalised} id "${id}" differs from "${first}" only in letter case`
    problems.push(error(path, `${clash}; they would overwrite each other on Windows/macOS`))
  }
  return problems
}

/**
 * Checks which settings come from variables, then the placeholders inside the settings, and last
 * the rules of the database's kind.
 */
function settingProblems(
  database: Database,
  path: string,
  variables: ReadonlyMap<string, Variable>,
): ProjectProblem[] {
  const { kind, params, vars = {} } = database
  const who = `Database ${database.name}:`
  const problems: ProjectProblem[] = []
  for (const [key, name] of Object.entries(vars)) {
    const at = `${path}.vars.${key}`
    if (!variables.has(name)) {
      problems.push(error(at, `${who} setting "${key}" uses unknown variable "${name}"`))
    }
    // The file is the one setting that SQLite can take from a variable, and the one that other
    // kinds cannot. So "port" is refused for sqlite and "file" for postgres, while "tls" is
    // refused because it is not among the keys at all.
    if (!DATABASE_VAR_KEYS.includes(key) || (key === 'file') !== (kind === 'sqlite')) {
      problems.push(warning(at, `${who} "${key}" cannot come from a variable for ${kind}`))
    }
  }
  for (const [key, setting] of Object.entries(params)) {
    // Only texts can hold placeholders; numbers and other values are passed over.
    if (typeof setting !== 'string') continue
    for (const name of templateNames(setting).vars) {
      if (variables.has(name)) continue
      problems.push(error(`${path}.params.${key}`, `${who} unknown variable \${${name}} in ${key}`))
    }
  }
  if (kind === 'sqlite') {
    if (WINDOWS_DEVICE.test(params.file)) {
      const fault = `"${params.file}" is a reserved device name on Windows; choose another file name`
      problems.push(error(`${path}.params.file`, `${who} ${fault}`))
    }
    // An unknown variable was already reported in the first loop, so here it just skips the check
    // of its default.
    const variable = variables.get(ownValue(vars, 'file') ?? '')
    // The default need not be a text. It is turned into one to be tested as a file name, and a
    // variable without a default has nothing to test.
    const file = variable?.default === undefined ? undefined : String(variable.default)
    if (variable && file !== undefined && !SQLITE_FILE_RE.test(file)) {
      const fault = `variable ${variable.name} defaults to "${file.slice(0, 80)}", which is not a SQLite file name`
      const rule = '(letters, digits, _ . -, ending .db, .sqlite or .sqlite3; no folders)'
      problems.push(error(`${path}.vars.file`, `${who} ${fault} ${rule}`))
    }
    // What follows concerns network connections, and the parameters of SQLite have no such
    // settings.
    return problems
  }
  // A connection that stays on the own machine does not cross the network, so TLS may be off there
  // without a warning.
  if (params.tls === 'off' && !isLoopbackHost(params.host)) {
    problems.push(warning(`${path}.params.tls`, `${who} ${TLS_OFF_WARNING}`))
  }
  // A missing or empty name means that no password is named, which is allowed.
  if (params.secretRef && !isSecretRef(params.secretRef)) {
    problems.push(error(`${path}.params.secretRef`, `${who} ${secretRefProblem(params.secretRef)}`))
  }
  return problems
}

/** What is wrong with the name of a password that no station can store. */
export function secretRefProblem(name: string): string {
  const rule = 'can use only letters, digits and _ . : - (at most 128 characters)'
  // Cuts a long name to 80 characters to keep the message readable. It begins in lower case
  // because callers put the subject in front.
  return `the password name "${name.slice(0, 80)}" ${rule}; a station would connect without the password`
}

/**
 * Compares the parameters found in the SQL with those listed for the query, in both directions: a
 * listed one that is unused is a warning, a used one that is unlisted is an error.
 */
function queryProblems(
  query: DbQuery,
  path: string,
  databases: DatabasesById,
  tags: TagNames,
): ProjectProblem[] {
  const { sql, databaseId, params } = query
  const who = `Query ${query.name}:`
  const problems: ProjectProblem[] = []
  const database = databases.get(databaseId)
  // How a text splits into statements and parameters depends on the kind. With an unknown database
  // the Postgres rules are used, so that the SQL is still checked.
  const kind: DbKind = database?.kind ?? 'postgres'
  if (!database) problems.push(error(`${path}.databaseId`, `${who} unknown database "${databaseId}"`))
  const count = sqlStatementCount(sql, kind)
  if (count === 0) problems.push(error(`${path}.sql`, `${who} the SQL is empty`))
  if (count > 1) problems.push(error(`${path}.sql`, `${who} one statement only (found ${count})`))
  if (sqlPositionalCount(sql, kind) > 0) {
    problems.push(error(`${path}.sql`, `${who} use :name parameters bound to tags, not ?`))
  }
  // A set, so that a parameter used twice in the SQL is reported once if it has no tag.
  const used = new Set(sqlNamedParams(sql, kind))
  const listed = new Set<string>()
  for (const [index, { name, tag }] of params.entries()) {
    const at = `${path}.params.${index}`
    if (listed.has(name)) problems.push(error(at, `${who} parameter :${name} is listed twice`))
    listed.add(name)
    if (!tags.has(tag)) problems.push(error(at, `${who} :${name} uses unknown tag "${tag}"`))
    if (!used.has(name)) problems.push(warning(at, `${who} :${name} is not used in the SQL`))
  }
  // Runs after the loop above, since it needs the complete list of names.
  for (const name of used) {
    if (!listed.has(name)) problems.push(error(`${path}.params`, `${who} :${name} has no tag`))
  }
  return problems
}

/**
 * Checks that the logger may write to its database, that its columns are distinct, and that the
 * tags of its columns and its mode exist.
 */
function loggerProblems(
  logger: DbLogger,
  path: string,
  databases: DatabasesById,
  tags: TagNames,
): ProjectProblem[] {
  const { databaseId, columns, mode } = logger
  const who = `Logger ${logger.name}:`
  const problems: ProjectProblem[] = []
  const database = databases.get(databaseId)
  if (!database) {
    problems.push(error(`${path}.databaseId`, `${who} unknown database "${databaseId}"`))
  } else if (database.access !== 'readwrite') {
    const fault = `database ${database.name} is read-only; a logger needs access read and write`
    problems.push(error(`${path}.databaseId`, `${who} ${fault}`))
  }
  const names = new Set<string>()
  for (const [index, column] of columns.entries()) {
    const at = `${path}.columns.${index}`
    const name = column.column
    // Case is ignored, so "ts" and "TS" count as the same column.
    if (names.has(name.toLowerCase())) problems.push(error(at, `${who} column "${name}" appears twice`))
    names.add(name.toLowerCase())
    // Not every column has a tag: a timestamp column comes without one.
    if ('tag' in column && !tags.has(column.tag)) {
      problems.push(error(at, `${who} column ${name} uses unknown tag "${column.tag}"`))
    }
  }
  if (mode.type === 'trigger' && !tags.has(mode.tag)) {
    problems.push(error(`${path}.mode`, `${who} trigger tag "${mode.tag}" is unknown`))
  }
  // The rest concerns only loggers that write on change; the trigger was dealt with above.
  if (mode.type !== 'onChange') return problems
  for (const tag of mode.tags ?? []) {
    if (!tags.has(tag)) problems.push(error(`${path}.mode`, `${who} change tag "${tag}" is unknown`))
  }
  // An empty list of tags counts like a missing one: the tags of the value columns are watched
  // instead. Without those either, no change could set the logger off, whatever its timestamp and
  // quality columns hold.
  if (!mode.tags?.length && !columns.some(({ source }) => source === 'value')) {
    const fault = `"on change" watches the value columns' tags, and there are none; name the tags to watch`
    problems.push(warning(`${path}.mode`, `${who} ${fault}`))
  }
  return problems
}

/**
 * Checks a recipe type that keeps its recipes in a database; one without a store has nothing to
 * check here.
 */
function storeProblems(recipeType: RecipeType, path: string, databases: DatabasesById): ProjectProblem[] {
  const { store, fields, records } = recipeType
  if (!store) return []
  const who = `Recipe ${recipeType.name}:`
  const problems: ProjectProblem[] = []
  const database = databases.get(store.databaseId)
  if (!database) {
    problems.push(error(`${path}.store.databaseId`, `${who} unknown database "${store.databaseId}"`))
  } else if (database.access !== 'readwrite') {
    const effect = 'so recipes load but cannot be saved, renamed, deleted or imported'
    // Just a warning, unlike for a logger: reading recipes still works without write access.
    problems.push(
      warning(`${path}.store.databaseId`, `${who} database ${database.name} is read-only, ${effect}`),
    )
  }
  if (records.length > 0) {
    const fault = 'recipes of a database store live in the database; remove the records from the project'
    problems.push(error(`${path}.records`, `${who} ${fault}`))
  }
  const at = `${path}.store.columns`
  const fieldIds = new Set(fields.map(({ id }) => id))
  const labelOfColumn = new Map<string, string>()
  for (const { id, label } of fields) {
    // Looks at own entries only, so that a field called "constructor" without a column is noticed.
    const column = ownValue(store.columns, id)
    if (!column) {
      problems.push(error(at, `${who} field “${label}” has no column`))
      continue
    }
    // Column names are compared without case, both with the name column and with each other.
    const folded = column.toLowerCase()
    if (folded === store.nameColumn.toLowerCase()) {
      problems.push(error(at, `${who} field “${label}” uses the name column ${column}`))
    }
    const other = labelOfColumn.get(folded)
    if (other !== undefined) {
      problems.push(error(at, `${who} fields “${other}” and “${label}” use the same column ${column}`))
    }
    // The latest label replaces the one before. With Temp, TEMP and temp for A, B and C the
    // messages pair A with B and then B with C, so each further field gets one message.
    labelOfColumn.set(folded, label)
  }
  // The other direction: entries of the map that belong to no field, such as one left behind when
  // a field is gone.
  for (const key of Object.keys(store.columns)) {
    if (fieldIds.has(key)) continue
    problems.push(warning(at, `${who} column map names unknown field "${key}"`))
  }
  return problems
}

/**
 * Both checks run on their own, so a bool tag with a repeated value gets two warnings.
 */
function stateProblems({ name, dataType, states }: Tag, path: string): ProjectProblem[] {
  if (!states?.length) return []
  const problems: ProjectProblem[] = []
  if (!INT_TYPES.includes(dataType)) {
    const fault = `state labels apply to integer tags only (this one is ${dataType})`
    problems.push(warning(path, `Tag ${name}: ${fault}`))
  }
  const values = new Set<number>()
  for (const { value } of states) {
    if (values.has(value)) problems.push(warning(path, `Tag ${name}: value ${value} has two labels`))
    values.add(value)
  }
  return problems
}

/**
 * Walks all elements of screens and components, at any depth, and puts the place in front of each
 * warning about a table.
 */
function tableProblems(project: Project): ProjectProblem[] {
  // Without queries in the project the set is empty, and each query that a table names is unknown.
  const queryIds = new Set(project.dbQueries?.map(({ id }) => id))
  const problems: ProjectProblem[] = []
  // The path grows with the depth, as in "screens.0.elements.0.children.1", while the owner stays
  // the screen or component at the top.
  const checkTables = (elements: readonly Element[], path: string, owner: string) => {
    for (const [index, element] of elements.entries()) {
      const at = `${path}.${index}`
      if (element.type === 'core.table') {
        const where = `${owner}/${element.name || element.id}`
        for (const text of tableWarnings(element.props, queryIds)) {
          problems.push(warning(at, `${where}: ${text}`))
        }
      }
      // Runs for elements of every type, not just for groups, and ends where there are no
      // children.
      checkTables(element.children ?? [], `${at}.children`, owner)
    }
  }
  for (const [index, screen] of project.screens.entries()) {
    checkTables(screen.elements, `screens.${index}.elements`, screen.name)
  }
  for (const [index, component] of (project.components ?? []).entries()) {
    checkTables(component.elements, `components.${index}.elements`, `component ${component.name}`)
  }
  return problems
}

/**
 * The properties are untyped, so each value is tested for its type before use. The texts come
 * without a place, which the caller adds.
 */
function tableWarnings(props: Readonly<Record<string, unknown>>, queryIds: ReadonlySet<string>): string[] {
  const warnings: string[] = []
  if (props.rowSource === 'query') {
    const { query } = props
    if (typeof query !== 'string' || query === '') warnings.push('rows come from a query, but none is chosen')
    else if (!queryIds.has(query)) warnings.push(`unknown query "${query}"`)
  }
  for (const [key, noun] of [
    ['patterns', 'pattern'],
    ['exclude', 'exclude'],
  ] as const) {
    const entries = props[key]
    // Something other than a text counts as blank. However many there are, a list gets one warning
    // for them.
    const isBlank = (entry: unknown) => typeof entry !== 'string' || entry.trim() === ''
    if (Array.isArray(entries) && entries.some(isBlank)) warnings.push(`an empty ${noun} is ignored`)
    const patterns = tagPatternList(entries)
    if (patterns.length > TAG_PATTERN_MAX) {
      warnings.push(
        `at most ${TAG_PATTERN_MAX} ${noun === 'pattern' ? 'patterns' : noun}; the others are ignored`,
      )
    }
    // Goes through the whole list, so that a bad pattern beyond the limit is reported as well.
    for (const pattern of patterns) {
      const reason = tagPatternProblem(pattern)
      if (reason) warnings.push(`pattern "${pattern.slice(0, 40)}": ${reason}`)
    }
  }
  return warnings
}
