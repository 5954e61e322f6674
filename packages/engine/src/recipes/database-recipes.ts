/*
 * Offers listing, saving, renaming, loading and CSV exchange for recipes whose rows live in a
 * plant's own database. A call first turns the type id into a table description with its SQL and
 * access; calls that change something refuse a read-only database at that point. Changes are not
 * sent from here: they go to `DatabaseRecipeChanges` as statements plus a judge and audit entries,
 * which queues them by table and judges again when rows have moved. Afterwards the row is read
 * back, and an undefined result of that read means that the change is made but cannot be shown.
 */
import { isDeepStrictEqual } from 'node:util'
import type { CompareResult, RecipeLoadResult, RecipeRecord } from '@zelmora/plugin-api'
import type { TrailParts } from '../audit/record-afterwards.ts'
import { DbCallError } from '../base/errors.ts'
import { auditMeta, type Change, DatabaseRecipeChanges } from './database-recipe-changes.ts'
import type { LiveProcess } from './live-process.ts'
import {
  acceptedValues,
  compareRecord,
  type ExpectedValues,
  liveValues,
  loadRecord,
  type RecipeIo,
  type RecipeLoadContext,
  requireExpected,
  requireName,
} from './load-record.ts'
import { recipesFromCsv, recipesToCsv, refusedRow } from './recipe-csv.ts'
import {
  existingRow,
  type RecipeDatabases,
  type RecipeTable,
  readChanged,
  readRow,
  readRows,
  recipeSql,
} from './recipe-table.ts'
import type { Recipes } from './station-recipes.ts'

/**
 * The recipes that a plant keeps in database tables of its own: one row per name, without versions. Others write to the
 * tables too, so what they hold is read for every call.
 */
export class DatabaseRecipes {
  readonly #types: Pick<Recipes, 'type'>
  /**
   * Asked anew on each call, because the databases may be missing or replaced while this object
   * lives on.
   */
  readonly #databases: () => RecipeDatabases | undefined
  readonly #trail: TrailParts
  /**
   * One instance for all calls, since the queue that keeps changes to a table in order lives
   * inside it.
   */
  readonly #changes: DatabaseRecipeChanges

  constructor(types: Pick<Recipes, 'type'>, databases: () => RecipeDatabases | undefined, trail: TrailParts) {
    this.#types = types
    this.#databases = databases
    this.#trail = trail
    this.#changes = new DatabaseRecipeChanges(trail)
  }

  /** A name that several rows have is listed once, without values: they may be those of another line. */
  async list(typeId: string): Promise<RecipeRecord[]> {
    const listed = new Map<string, RecipeRecord>()
    for (const record of await readRows(this.#table(typeId))) {
      // Setting a key again keeps its place in a Map, so rows a, b, a are listed as a, b, with `a`
      // losing its values.
      listed.set(record.name, listed.has(record.name) ? { ...record, values: {} } : record)
    }
    return [...listed.values()]
  }

  async get(typeId: string, name: string): Promise<RecipeRecord | undefined> {
    return readRow(this.#table(typeId), name)
  }

  /** The present record alone, if there is one. */
  async versions(typeId: string, name: string): Promise<RecipeRecord[]> {
    const record = await this.get(typeId, name)
    return record ? [record] : []
  }

  /**
   * Without `expected` an existing row is overwritten; `null` demands that there is none, and
   * values demand that the row still holds them.
   */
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
    const newValue = { version: 1, values: accepted }
    const says = [{ action: 'recipe.save', newValue }]
    const saved = await this.#store(table, { name, values: accepted, user, says, expected })
    // The fallback is for a change that was made but could not be read back. It must not throw, or
    // the caller would take a finished save for a failed one.
    return saved ?? { typeId, name, version: 1, values: accepted, ts: Date.now(), user }
  }

  /** Saves what the process holds now. */
  async teachIn(
    typeId: string,
    name: string,
    user: string,
    io: Pick<LiveProcess, 'read'>,
  ): Promise<RecipeRecord | undefined> {
    const table = this.#writableTable(typeId)
    requireName(name)
    const values = liveValues(table.type, io)
    const says = [{ action: 'recipe.teachIn', newValue: { version: 1, values } }]
    // No `expected` is passed, so the values of the process replace whatever the row held.
    return this.#store(table, { name, values, user, says })
  }

  async duplicate(typeId: string, name: string, newName: string, user: string): Promise<RecipeRecord> {
    const table = this.#writableTable(typeId)
    const source = await existingRow(table, name)
    requireName(newName, 'New recipe name')
    // Gives an early answer only. Somebody may add the name before the write, so `expected: null`
    // below has the same rule checked again right before it.
    requireFree(newName, await readRow(table, newName))
    const values = acceptedValues(table.type, source.values)
    const newValue = { version: 1, values }
    // Recorded in this order: the save of the new recipe, then where it came from.
    const says = [
      { action: 'recipe.save', newValue },
      { action: 'recipe.duplicate', oldValue: { from: name, version: 1 }, newValue },
    ]
    const copy = await this.#store(table, { name: newName, values, user, says, expected: null })
    return copy ?? { ...source, name: newName }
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
    // Stops before the change is made; otherwise the judge would find the recipe itself under the
    // new name and refuse. That the recipe exists has been checked by then.
    if (newName === name) return source
    await this.#changes.make(table, {
      name: newName,
      user,
      statements: [{ text: table.sql.rename, values: [newName, name] }],
      renamed: name,
      // `stored` is the record under the new name, not the old one. That the old name has vanished
      // shows only when the UPDATE touches no row.
      judge: (stored) => requireFree(newName, stored),
      says: [
        {
          action: 'recipe.rename',
          oldValue: { name, version: 1 },
          newValue: { name: newName, version: 1 },
        },
      ],
    })
    return readChanged(table, newName)
  }

  async delete(typeId: string, name: string, user: string): Promise<void> {
    const table = this.#writableTable(typeId)
    await this.#changes.make(table, {
      name,
      user,
      statements: [{ text: table.sql.delete, values: [name] }],
      // The number of deleted rows is not looked at, so a missing recipe has to be noticed here,
      // or its deletion would be recorded as done.
      judge(stored) {
        if (!stored) throw new Error('Not found')
      },
      says: [{ action: 'recipe.delete' }],
    })
  }

  async compare(typeId: string, name: string, io: LiveProcess): Promise<CompareResult> {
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
    // Called for its error alone: values that the type does not accept must stop the load before
    // anything is written to the process.
    acceptedValues(table.type, record.values)
    return loadRecord(table.type, record, user, io, this.#trail.stores.audit, readbackDelayMs, {
      ...context,
      meta: { ...context?.meta, ...auditMeta(table.databaseId) },
    })
  }

  async exportCsv(typeId: string): Promise<string> {
    const table = this.#table(typeId)
    return recipesToCsv(table.type, await readRows(table))
  }

  /** Saves line by line up to the first that is refused, and returns how many there were. */
  async importCsv(typeId: string, csv: string, user: string): Promise<number> {
    // The whole text is parsed, and write access checked, before the first line is saved.
    const records = recipesFromCsv(this.#writableTable(typeId).type, csv)
    // One at a time, as a refusal has to leave later lines unsaved. If the third of five is
    // refused, the first two stay in the table.
    for (const { row, name, values } of records) {
      await this.save(typeId, name, values, user).catch((error: unknown) => {
        throw refusedRow(row, error)
      })
    }
    return records.length
  }

  /**
   * Fails in a fixed order: a type without a store, then databases that are not running, then an
   * unknown id. Missing write access is only noted, since reading does not need it.
   */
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

  /** Writes the row of a name, or adds one. Answers what it holds then, if the database still tells. */
  async #store(
    table: RecipeTable,
    {
      name,
      values,
      user,
      says,
      expected,
    }: Pick<Change, 'name' | 'user' | 'says'> & {
      values: Record<string, number>
      expected?: ExpectedValues
    },
  ): Promise<RecipeRecord | undefined> {
    const { type, sql } = table
    // Cells follow the order of the type's fields, and both statements count on it. For `a` with
    // water 1 and salt 2, the UPDATE gets 1, 2, `a` and the INSERT gets `a`, 1, 2. `values` must
    // hold a number for each field.
    const cells = type.fields.map(({ id }) => values[id]!)
    await this.#changes.make(table, {
      name,
      user,
      statements: [
        { text: sql.update, values: [...cells, name] },
        { text: sql.insert, values: [name, ...cells] },
      ],
      upsert: true,
      // May run several times for one change, once for each new look at the rows, so it must do
      // nothing but decide.
      judge: (stored) => {
        // The database may have made the same change before, without an answer: nobody else is to blame for that.
        if (expected && isDeepStrictEqual(stored?.values, values)) return
        requireExpected(type, name, stored, expected)
      },
      says,
    })
    return readChanged(table, name)
  }
}

/**
 * Serves both the early look in `duplicate` and the judge of a rename, so both refuse with the
 * same words.
 */
function requireFree(newName: string, stored: RecipeRecord | undefined): void {
  if (stored) throw new Error(`Recipe ${newName} already exists`)
}
