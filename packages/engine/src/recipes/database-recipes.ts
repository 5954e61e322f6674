import type {
  AuditMeta,
  CompareResult,
  DbCell,
  DbStatement,
  RecipeLoadResult,
  RecipeRecord,
} from '@zelmora/plugin-api'
import {
  type DbKind,
  decimalNumber,
  ownValue,
  quoteIdent,
  type RecipeStore,
  type RecipeType,
  sqlPlaceholder,
} from '@zelmora/project-schema'
import type { AuditEntry } from '../audit/audit-log.ts'
import { recordAfterwards, type TrailParts } from '../audit/record-afterwards.ts'
import { DbCallError } from '../base/errors.ts'
import { clip } from '../base/text.ts'
import type { DatabaseManager } from '../project-databases/database-manager.ts'
import { recipesFromCsv, recipesToCsv } from './recipe-csv.ts'
import {
  acceptedValues,
  compareRecord,
  type ExpectedValues,
  liveValues,
  loadRecord,
  type RecipeIo,
  type RecipeLoadContext,
  recipeTarget,
  requireExpected,
  requireName,
} from './recipe-values.ts'
import type { Recipes } from './station-recipes.ts'

const MAX_ROWS = 10_000
const MOST_REFUSALS = 5

export type RecipeDatabases = Pick<DatabaseManager, 'database' | 'query' | 'exec'>

/** A recipe type with the database that keeps its records. */
interface RecipeTable {
  type: RecipeType
  databaseId: string
  databases: RecipeDatabases
  writable: boolean
  sql: ReturnType<typeof recipeSql>
}

/**
 * The recipes that a plant keeps in database tables of its own: one row per name, without versions. Nothing is
 * remembered between calls, since others write to the tables too.
 */
export class DatabaseRecipes {
  readonly #types: Pick<Recipes, 'type'>
  readonly #databases: () => RecipeDatabases | undefined
  readonly #trail: TrailParts
  /** By database: the last change, which the next one waits for. */
  readonly #changes = new Map<string, Promise<unknown>>()

  constructor(types: Pick<Recipes, 'type'>, databases: () => RecipeDatabases | undefined, trail: TrailParts) {
    this.#types = types
    this.#databases = databases
    this.#trail = trail
  }

  async list(typeId: string): Promise<RecipeRecord[]> {
    return readRows(this.#table(typeId))
  }

  async get(typeId: string, name: string): Promise<RecipeRecord | undefined> {
    return readRow(this.#table(typeId), name)
  }

  /** The present record alone, if there is one. */
  async versions(typeId: string, name: string): Promise<RecipeRecord[]> {
    const record = await this.get(typeId, name)
    return record ? [record] : []
  }

  async save(
    typeId: string,
    name: string,
    values: Readonly<Record<string, unknown>>,
    user: string,
    expected?: ExpectedValues,
  ): Promise<RecipeRecord> {
    const table = this.#writableTable(typeId)
    requireName(name)
    const accepted = acceptedValues(table.type, values)
    await this.#saveAs('recipe.save', table, name, accepted, user, expected)
    const saved = await readChanged(table, name)
    return saved ?? { typeId, name, version: 1, values: accepted, ts: Date.now(), user }
  }

  /** Saves what the process holds now. */
  async teachIn(
    typeId: string,
    name: string,
    user: string,
    io: Pick<RecipeIo, 'read'>,
  ): Promise<RecipeRecord | undefined> {
    const table = this.#writableTable(typeId)
    requireName(name)
    await this.#saveAs('recipe.teachIn', table, name, liveValues(table.type, io), user)
    return readChanged(table, name)
  }

  async duplicate(typeId: string, name: string, newName: string, user: string): Promise<RecipeRecord> {
    const table = this.#writableTable(typeId)
    const source = await existingRow(table, name)
    requireName(newName, 'New recipe name')
    requireFree(newName, await readRow(table, newName))
    const copy = await this.save(typeId, newName, source.values, user, null)
    this.#log('recipe.duplicate', table, newName, user, {
      oldValue: { from: name, version: 1 },
      newValue: { version: 1, values: copy.values },
    })
    return copy
  }

  async rename(
    typeId: string,
    name: string,
    newName: string,
    user: string,
  ): Promise<RecipeRecord | undefined> {
    const table = this.#writableTable(typeId)
    const source = await existingRow(table, name)
    requireName(newName, 'New recipe name')
    if (newName === name) return source
    requireApart(await readRows(table, name), name)
    const renamed = await this.#write(table, newName, [{ text: table.sql.rename, values: [newName, name] }], {
      recipe: name,
      judge: (stored) => requireFree(newName, stored),
    })
    if (renamed === 0) throw notFound(name)
    this.#log('recipe.rename', table, newName, user, {
      oldValue: { name, version: 1 },
      newValue: { name: newName, version: 1 },
    })
    return readChanged(table, newName)
  }

  async delete(typeId: string, name: string, user: string): Promise<void> {
    const table = this.#writableTable(typeId)
    await this.#write(table, name, [{ text: table.sql.delete, values: [name] }], {
      judge(stored) {
        if (!stored) throw new Error('Not found')
      },
    })
    this.#log('recipe.delete', table, name, user)
  }

  async compare(typeId: string, name: string, io: Pick<RecipeIo, 'read'>): Promise<CompareResult> {
    const table = this.#table(typeId)
    return compareRecord(table.type, await existingRow(table, name), io)
  }

  async load(
    typeId: string,
    name: string,
    user: string,
    io: RecipeIo,
    readbackDelayMs?: number,
    context?: RecipeLoadContext,
  ): Promise<RecipeLoadResult> {
    const table = this.#table(typeId)
    const record = await existingRow(table, name)
    acceptedValues(table.type, record.values)
    return loadRecord(table.type, record, user, io, this.#trail.stores.audit, readbackDelayMs, {
      ...context,
      meta: { ...context?.meta, ...auditMeta(table) },
    })
  }

  async exportCsv(typeId: string): Promise<string> {
    const table = this.#table(typeId)
    return recipesToCsv(table.type, await readRows(table))
  }

  /** Saves line by line up to the first that is refused, and returns how many there were. */
  async importCsv(typeId: string, csv: string, user: string): Promise<number> {
    const records = recipesFromCsv(this.#writableTable(typeId).type, csv)
    for (const { name, values } of records) await this.save(typeId, name, values, user)
    return records.length
  }

  #table(typeId: string): RecipeTable {
    const type = this.#types.type(typeId)
    const { store } = type
    if (!store) throw new Error(`Recipes of ${type.name} are kept by the station`)
    const databases = this.#databases()
    if (!databases) throw new DbCallError('unavailable', 'Databases are not running')
    const { databaseId } = store
    const database = databases.database(databaseId)
    if (!database) throw new DbCallError('not_found', `Unknown database ${databaseId}`)
    const writable = database.access === 'readwrite'
    return { type, databaseId, databases, writable, sql: recipeSql(type, store, database.kind) }
  }

  #writableTable(typeId: string): RecipeTable {
    const table = this.#table(typeId)
    if (table.writable) return table
    throw new DbCallError(
      'read_only',
      `Recipes of ${table.type.name} are kept in a read-only database: they load but cannot be changed`,
    )
  }

  async #saveAs(
    action: 'recipe.save' | 'recipe.teachIn',
    table: RecipeTable,
    name: string,
    values: Record<string, number>,
    user: string,
    expected?: ExpectedValues,
  ): Promise<void> {
    const { type, sql } = table
    const cells = type.fields.map(({ id }) => values[id]!)
    const statements = [
      { text: sql.update, values: [...cells, name] },
      { text: sql.insert, values: [name, ...cells] },
    ]
    await this.#write(table, name, statements, {
      upsert: true,
      judge: (stored) => requireExpected(type, name, stored, expected),
    })
    this.#log(action, table, name, user, { newValue: { version: 1, values } })
  }

  /** One after the other, so that this station's own changes never get in each other's way in the database. */
  #write(...change: Parameters<typeof write>): Promise<number> {
    const [{ databaseId }] = change
    const before = this.#changes.get(databaseId) ?? Promise.resolve()
    const written = before.then(() => write(...change))
    this.#changes.set(
      databaseId,
      written.catch(() => {}),
    )
    return written
  }

  /** The table is changed already, whatever the station's own disk can take. */
  #log(
    action: string,
    table: RecipeTable,
    name: string,
    user: string,
    values?: Pick<AuditEntry, 'oldValue' | 'newValue'>,
  ): void {
    const target = recipeTarget(table.type.id, name)
    recordAfterwards(this.#trail, { user, action, target, ...values, meta: auditMeta(table) })
  }
}

/** Names are quoted; values travel beside the text. */
function recipeSql(type: RecipeType, store: RecipeStore, kind: DbKind) {
  const table = quoteIdent(kind, store.table)
  const name = quoteIdent(kind, store.nameColumn)
  const columns = type.fields.map(({ id }) => quoteIdent(kind, ownValue(store.columns, id) ?? ''))
  const all = [name, ...columns]
  const placeholder = (n: number) => sqlPlaceholder(kind, n)
  const assignments = columns.map((column, index) => `${column} = ${placeholder(index + 1)}`)
  const select = `SELECT ${[unpadded(kind, name), ...columns].join(', ')} FROM ${table}`
  return {
    selectAll: `${select} ORDER BY ${name}`,
    selectOne: `${select} WHERE ${name} = ${placeholder(1)} ORDER BY ${name}`,
    update: `UPDATE ${table} SET ${assignments.join(', ')} WHERE ${name} = ${placeholder(all.length)}`,
    insert: `INSERT INTO ${table} (${all.join(', ')}) VALUES (${all.map((_, index) => placeholder(index + 1)).join(', ')})`,
    rename: `UPDATE ${table} SET ${name} = ${placeholder(1)} WHERE ${name} = ${placeholder(2)}`,
    delete: `DELETE FROM ${table} WHERE ${name} = ${placeholder(1)}`,
  }
}

/** A name without the blanks with which a column of fixed width fills it up. */
function unpadded(kind: DbKind, name: string): string {
  // A CAST would keep the column's name, and take the order of the rows with it.
  if (kind === 'postgres') return `${name} || ''`
  return kind === 'mssql' ? `RTRIM(${name})` : name
}

/** Every row, or those that the database finds by the name: it may take "Süd" for "Sud". */
async function readCells({ databases, databaseId, sql }: RecipeTable, name?: string): Promise<DbCell[][]> {
  const { rows } = await (name === undefined
    ? databases.query(databaseId, sql.selectAll, [], MAX_ROWS)
    : databases.query(databaseId, sql.selectOne, [name], MAX_ROWS))
  return rows
}

function recordsOf({ type }: RecipeTable, rows: readonly DbCell[][]): RecipeRecord[] {
  return rows.map(([storedName, ...cells]) => {
    const values = type.fields.map(({ id }, index) => [id, cellNumber(cells[index])] as const)
    return {
      typeId: type.id,
      name: String(storedName ?? ''),
      version: 1,
      values: Object.fromEntries(values.filter(([, value]) => Number.isFinite(value))),
      ts: 0,
      user: '',
    }
  })
}

async function readRows(table: RecipeTable, name?: string): Promise<RecipeRecord[]> {
  return recordsOf(table, await readCells(table, name))
}

async function readRow(table: RecipeTable, name: string): Promise<RecipeRecord | undefined> {
  return (await readRows(table, name)).find((record) => record.name === name)
}

/** Never fails: the change is made, though the database may be gone since. */
function readChanged(table: RecipeTable, name: string): Promise<RecipeRecord | undefined> {
  return readRow(table, name).catch(() => undefined)
}

interface WriteOptions {
  upsert?: boolean
  /** Fails where the recipe that has the name must stay as it is. */
  judge(stored: RecipeRecord | undefined): void
  /** The one that is written, where that is not the name's own. */
  recipe?: string
}

/**
 * Changes what a name has, and answers how many rows that were. Others write to the table, too: where one of them was
 * faster, the change is judged again by what is there now.
 */
async function write(
  table: RecipeTable,
  name: string,
  statements: DbStatement[],
  { judge, recipe = name, upsert }: WriteOptions,
): Promise<number> {
  const { databaseId, databases, sql } = table
  let rows = await readCells(table, name)
  let refusals = 0
  for (;;) {
    const found = recordsOf(table, rows)
    judge(found.find((record) => record.name === name))
    requireApart(found, name, recipe)
    const seen = { query: { text: sql.selectOne, values: [name] }, rows }
    try {
      const { rowsAffected } = await databases.exec(databaseId, statements, { upsert, seen })
      return Math.max(...rowsAffected)
    } catch (error) {
      const before = JSON.stringify(rows)
      rows = await readCells(table, name)
      if (JSON.stringify(rows) !== before) continue
      // Databases refuse one of two transactions that wait for each other, and take it another time.
      refusals += 1
      const mayPass = error instanceof DbCallError && error.code === 'db_error'
      if (!mayPass || refusals === MOST_REFUSALS) throw error
    }
  }
}

/** A write reaches all rows that the database finds by the name: they must be of this recipe. */
function requireApart(found: readonly RecipeRecord[], name: string, recipe = name): void {
  const other = found.find((record) => record.name !== recipe)
  if (other) throw new Error(`The database cannot tell "${name}" from "${clip(other.name)}"`)
}

async function existingRow(table: RecipeTable, name: string): Promise<RecipeRecord> {
  const record = await readRow(table, name)
  if (!record) throw notFound(name)
  return record
}

function notFound(name: string): Error {
  return new Error(`Recipe ${clip(name)} not found`)
}

function requireFree(newName: string, stored: RecipeRecord | undefined): void {
  if (stored) throw new Error(`Recipe ${newName} already exists`)
}

/** Exact decimal columns arrive as text. */
function cellNumber(cell: DbCell | undefined): number {
  if (typeof cell === 'number') return cell
  return typeof cell === 'string' ? decimalNumber(cell) : Number.NaN
}

function auditMeta({ databaseId }: RecipeTable): AuditMeta {
  return { store: 'database', databaseId }
}
