import { decimalNumber, ownValue } from '@zelmora/basics'
import type { DbCell, RecipeRecord } from '@zelmora/plugin-api'
import {
  type DbKind,
  quoteIdent,
  type RecipeStore,
  type RecipeType,
  sqlPlaceholder,
} from '@zelmora/project-schema'
import { clip } from '../base/text.ts'
import type { DatabaseManager } from '../project-databases/database-manager.ts'

const MAX_ROWS = 10_000

export type RecipeDatabases = Pick<DatabaseManager, 'database' | 'query' | 'exec'>

/** A recipe type with the database that keeps its records. */
export interface RecipeTable {
  type: RecipeType
  databaseId: string
  databases: RecipeDatabases
  writable: boolean
  sql: ReturnType<typeof recipeSql>
}

/** Names are quoted; values travel beside the text. */
export function recipeSql(type: RecipeType, store: RecipeStore, kind: DbKind) {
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
export async function readCells(
  { databases, databaseId, sql }: RecipeTable,
  name?: string,
): Promise<DbCell[][]> {
  const { rows } = await (name === undefined
    ? databases.query(databaseId, sql.selectAll, [], MAX_ROWS)
    : databases.query(databaseId, sql.selectOne, [name], MAX_ROWS))
  return rows
}

export function recordsOf({ type }: RecipeTable, rows: readonly DbCell[][]): RecipeRecord[] {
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

/** The database may find others by the name, too. */
function recordsNamed(name: string, table: RecipeTable, rows: readonly DbCell[][]): RecipeRecord[] {
  return recordsOf(table, rows).filter((record) => record.name === name)
}

/** Fails where several rows have the name, as in a table that lines share: another line's values are not for this one. */
export function recordNamed(
  name: string,
  table: RecipeTable,
  rows: readonly DbCell[][],
): RecipeRecord | undefined {
  const [record, ...others] = recordsNamed(name, table, rows)
  if (others.length === 0) return record
  const found = `Table ${table.type.store!.table} has ${others.length + 1} rows named "${clip(name)}"`
  throw new Error(`${found}. Where lines share a table, each needs a view with its own rows`)
}

export async function readRows(table: RecipeTable): Promise<RecipeRecord[]> {
  return recordsOf(table, await readCells(table))
}

export async function readRow(table: RecipeTable, name: string): Promise<RecipeRecord | undefined> {
  return recordNamed(name, table, await readCells(table, name))
}

/** Never fails: the change is made, though the database may be gone since. */
export function readChanged(table: RecipeTable, name: string): Promise<RecipeRecord | undefined> {
  return readRow(table, name).catch(() => undefined)
}

/**
 * A change reaches all rows that the database finds by the name: each must be of the recipe that is changed, which has
 * another name so far where it is renamed.
 */
export function requireApart(
  table: RecipeTable,
  rows: readonly DbCell[][],
  name: string,
  recipe = name,
): void {
  const other = recordsOf(table, rows).find((record) => record.name !== recipe)
  if (other) throw new Error(`The database cannot tell "${name}" from "${clip(other.name)}"`)
}

export async function existingRow(table: RecipeTable, name: string): Promise<RecipeRecord> {
  const record = await readRow(table, name)
  if (!record) throw notFound(name)
  return record
}

export function notFound(name: string): Error {
  return new Error(`Recipe ${clip(name)} not found`)
}

/** Exact decimal columns arrive as text. */
function cellNumber(cell: DbCell | undefined): number {
  if (typeof cell === 'number') return cell
  return typeof cell === 'string' ? decimalNumber(cell) : Number.NaN
}
