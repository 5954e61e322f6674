/*
 * Stores recipes as numbered versions in one SQLite table and writes each change together with its
 * audit entry. Public changes first check the name, type and values, then go through #saveAs or
 * delete, which call #insert and #log inside one commitWith. Duplicate, rename and CSV import wrap
 * these calls in a commitWith of their own, so that the inner ones join one larger transaction.
 * Reading goes through prepared statements and recipeRecord, which turns rows into fresh objects.
 * configure has to run before the calls that look up a type, since they throw for an id that is
 * not in #types.
 */
import type { CompareResult, RecipeLoadResult, RecipeRecord } from '@zelmora/plugin-api'
import type { RecipeType } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { AuditEntry, AuditLog } from '../audit/audit-log.ts'
import { inSlices, type Steps } from '../base/slices.ts'
import { clip } from '../base/text.ts'
import type { LiveProcess } from './live-process.ts'
import {
  acceptedValues,
  compareRecord,
  type ExpectedValues,
  LONGEST_NAME,
  liveValues,
  loadRecord,
  type RecipeIo,
  type RecipeLoadContext,
  recipeProblems,
  recipeTarget,
  requireExpected,
  requireName,
} from './load-record.ts'
import { recipesFromCsv, recipesToCsv, refusedRow } from './recipe-csv.ts'

/**
 * An import of 250 records takes three transactions, of 100, 100 and 50.
 */
const RECIPES_PER_TRANSACTION = 100

/**
 * A row as SQLite returns it: the values are JSON text, and type_id, name and version together
 * tell one state of a recipe.
 */
interface StoredRecipe {
  type_id: string
  name: string
  version: number
  values_json: string
  ts: number
  user: string
  /** The name was deleted; the row repeats the last values. */
  deleted: 0 | 1
}

/**
 * The recipes that the station keeps itself. Rows are only added: every change is a new version of its name, a deletion
 * included, and the newest one counts. A change and what the audit trail says of it are one: both are there, or neither.
 */
export class Recipes {
  readonly #audit: AuditLog
  readonly #now: () => number
  readonly #statements: ReturnType<typeof prepareStatements>
  /**
   * Prepared once in the constructor; the whole seeding is one transaction, so a failure in one
   * record leaves none of them behind.
   */
  readonly #seed: (types: readonly RecipeType[]) => void
  #types: ReadonlyMap<string, RecipeType> = new Map()

  constructor(db: Database, audit: AuditLog, now: () => number = Date.now) {
    this.#audit = audit
    this.#now = now
    this.#statements = prepareStatements(db)
    // Writes past the audit trail: these rows carry the user 'project' and have no audit entry.
    this.#seed = db.transaction((types: readonly RecipeType[]) => {
      for (const { id, records } of types) {
        for (const { name, values } of records) {
          // The newest row counts even if it is a deletion, so a recipe that was deleted here does
          // not come back with the next configure.
          if (!this.#statements.newest.get(id, name)) this.#insert(id, name, 1, values, 'project')
        }
      }
    })
  }

  /**
   * Takes over a project's types. The records that they bring are added once: what was edited or deleted here since
   * stays as it is.
   */
  configure(types: readonly RecipeType[]): void {
    // The map is replaced as a whole. Rows of a type that the project no longer has stay in the
    // table, but type() throws for it.
    this.#types = new Map(types.map((type) => [type.id, type]))
    this.#seed(types)
  }

  typesList(): RecipeType[] {
    return [...this.#types.values()]
  }

  type(typeId: string): RecipeType {
    const type = this.#types.get(typeId)
    if (!type) throw new Error(`Unknown recipe type ${clip(typeId)}`)
    return type
  }

  /**
   * Does not ask whether the type is known: an id without rows gives an empty list.
   */
  list(typeId: string): RecipeRecord[] {
    return this.#statements.current.all(typeId).map(recipeRecord)
  }

  /**
   * A deletion is the newest row of its name, so it hides the older versions; looking for the
   * newest row that is not deleted would bring the recipe back.
   */
  get(typeId: string, name: string): RecipeRecord | undefined {
    const row = this.#statements.newest.get(typeId, name)
    return row && !row.deleted ? recipeRecord(row) : undefined
  }

  /** Every version, newest first. A deletion is among them, with the values that it removed. */
  versions(typeId: string, name: string): RecipeRecord[] {
    return this.#statements.versions.all(typeId, name).map(recipeRecord)
  }

  /**
   * Answers the problems as a list, for a caller that wants to show them before it saves.
   */
  validate(typeId: string, values: Readonly<Record<string, unknown>>): string[] {
    return recipeProblems(this.type(typeId), values)
  }

  /**
   * All checks come before the first write. What the user expected is compared with the recipe as
   * it is now, which is undefined for a name that is new or deleted. Without expected values the
   * caller makes no claim about the present state.
   */
  save(
    typeId: string,
    name: string,
    values: Readonly<Record<string, unknown>>,
    user: string,
    expected?: ExpectedValues,
  ): RecipeRecord {
    requireName(name)
    const type = this.type(typeId)
    const accepted = acceptedValues(type, values)
    requireExpected(type, name, this.get(typeId, name), expected)
    return this.#saveAs('recipe.save', typeId, name, accepted, user)
  }

  /** Saves what the process holds now. */
  teachIn(typeId: string, name: string, user: string, io: Pick<LiveProcess, 'read'>): RecipeRecord {
    // The name is checked first, so a refused name causes no reading of the process.
    requireName(name)
    return this.#saveAs('recipe.teachIn', typeId, name, liveValues(this.type(typeId), io), user)
  }

  /**
   * The copy goes through save, so its values are checked against the type as it is today. The
   * audit trail gets two entries, recipe.save and recipe.duplicate, in one transaction with the
   * new row. The version of the copy does not follow the source: it is 1 for an unused name, or 5
   * where that name was deleted as version 4.
   */
  duplicate(typeId: string, name: string, newName: string, user: string): RecipeRecord {
    const source = this.#existing(typeId, name)
    requireName(newName, 'New recipe name')
    this.#requireFree(typeId, newName)
    return this.#audit.commitWith(() => {
      const copy = this.save(typeId, newName, source.values, user)
      this.#log('recipe.duplicate', typeId, newName, user, {
        oldValue: { from: name, version: source.version },
        newValue: { version: copy.version, values: copy.values },
      })
      return copy
    })
  }

  /**
   * A recipe has no identity beyond its name, so this is a save under the new name and a deletion
   * of the old one. With A at version 3 and B unused, B gets version 1 and A a deletion as version
   * 4. The trail gets recipe.save, recipe.delete and recipe.rename; if one step throws, none of it
   * stays.
   */
  rename(typeId: string, name: string, newName: string, user: string): RecipeRecord {
    const source = this.#existing(typeId, name)
    requireName(newName, 'New recipe name')
    // Has to come before #requireFree, which would find the recipe itself and report its name as
    // taken. No version is added.
    if (newName === name) return source
    this.#requireFree(typeId, newName)
    return this.#audit.commitWith(() => {
      const renamed = this.save(typeId, newName, source.values, user)
      this.delete(typeId, name, user)
      this.#log('recipe.rename', typeId, newName, user, {
        oldValue: { name, version: source.version },
        newValue: { name: newName, version: renamed.version },
      })
      return renamed
    })
  }

  delete(typeId: string, name: string, user: string): void {
    const record = this.get(typeId, name)
    if (!record) throw new Error('Not found')
    this.#audit.commitWith(() => {
      // The deletion repeats the last values, so that versions() can still show what was removed.
      this.#insert(typeId, name, record.version + 1, record.values, user, 1)
      this.#log('recipe.delete', typeId, name, user)
    })
  }

  compare(typeId: string, name: string, io: LiveProcess): CompareResult {
    const record = this.#existing(typeId, name)
    return compareRecord(this.type(typeId), record, io)
  }

  /**
   * Being async, it turns the errors of the checks into a rejected promise. The record is read
   * once at the start, so a version saved while the load runs does not change what is written.
   */
  async load(
    typeId: string,
    name: string,
    user: string,
    io: RecipeIo,
    readbackDelayMs?: number,
    context?: RecipeLoadContext,
  ): Promise<RecipeLoadResult> {
    const record = this.#existing(typeId, name)
    const type = this.type(typeId)
    // The limits and fields may have changed since the record was saved.
    acceptedValues(type, record.values)
    return loadRecord(type, record, user, io, this.#audit, readbackDelayMs, context)
  }

  /**
   * Holds what list answers: the newest version of each name, without deleted ones.
   */
  exportCsv(typeId: string): string {
    return recipesToCsv(this.type(typeId), this.list(typeId))
  }

  /** Saves line by line up to the first that is refused, and answers how many there were. */
  async importCsv(typeId: string, csv: string, user: string): Promise<number> {
    // The text is parsed as a whole before the first save, so an error thrown here leaves the
    // table as it was.
    const records = recipesFromCsv(this.type(typeId), csv)
    await inSlices(this.#saveAll(typeId, records, user))
    return records.length
  }

  /** Saves some recipes at a time: a transaction for each would take long, and one for all would hold up the engine. */
  *#saveAll(typeId: string, records: ReturnType<typeof recipesFromCsv>, user: string): Steps<void> {
    for (let done = 0; done < records.length; done += RECIPES_PER_TRANSACTION) {
      const portion = records.slice(done, done + RECIPES_PER_TRANSACTION)
      // A refusal is returned and not thrown, because an exception would roll back the good
      // records before it in the same portion. If record 130 of 250 is refused, 1 to 100 are
      // already stored, 101 to 129 are committed here, and the rest is not tried.
      const refused = this.#audit.commitWith(() => {
        for (const { row, name, values } of portion) {
          try {
            this.save(typeId, name, values, user)
          } catch (error) {
            return { error: refusedRow(row, error) }
          }
        }
        return undefined
      })
      // Thrown after the commit, so that the saved part of the portion stays.
      if (refused) throw refused.error
      // Other work of the engine can run here, between two transactions and never inside one.
      yield
    }
  }

  #existing(typeId: string, name: string): RecipeRecord {
    const record = this.get(typeId, name)
    if (!record) throw new Error(`Recipe ${clip(name)} not found`)
    return record
  }

  /**
   * A deleted name counts as free, since get answers undefined for it.
   */
  #requireFree(typeId: string, newName: string): void {
    if (this.get(typeId, newName)) throw new Error(`Recipe ${newName} already exists`)
  }

  /**
   * Expects a name and values that its callers have checked. After versions 1 and 2 and a deletion
   * as 3, the next save is version 4; a name without rows starts at 1.
   */
  #saveAs(
    action: 'recipe.save' | 'recipe.teachIn',
    typeId: string,
    name: string,
    values: Record<string, number>,
    user: string,
  ): RecipeRecord {
    // Versions go on counting over a deletion.
    const version = (this.#statements.newest.get(typeId, name)?.version ?? 0) + 1
    this.#audit.commitWith(() => {
      this.#insert(typeId, name, version, values, user)
      this.#log(action, typeId, name, user, { newValue: { version, values } })
    })
    // Cannot be missing: the row just added has the highest version and is not a deletion. Reading
    // it back gives the caller its time as stored.
    return this.get(typeId, name)!
  }

  /**
   * Opens no transaction itself; the callers put it in one, together with the audit entry where
   * there is one.
   */
  #insert(
    typeId: string,
    name: string,
    version: number,
    values: Record<string, number>,
    user: string,
    deleted: 0 | 1 = 0,
  ): void {
    this.#statements.insert.run(typeId, name, version, JSON.stringify(values), this.#now(), user, deleted)
  }

  #log(
    action: string,
    typeId: string,
    name: string,
    user: string,
    values?: Pick<AuditEntry, 'oldValue' | 'newValue'>,
  ): void {
    this.#audit.log({ user, action, target: recipeTarget(typeId, name), ...values })
  }
}

/**
 * Names are measured in bytes, and a character takes up to four in UTF-8, hence four times the
 * longest name. In current, the highest version is sought among all rows, deletions too, so a
 * deleted recipe gives no row and not its last living version. Placeholders take their values in
 * the order in which run, get or all pass them.
 */
function prepareStatements(db: Database) {
  return {
    // Older versions took names of many megabytes.
    current: db.prepare<[string], StoredRecipe>(`
      SELECT * FROM recipes AS recipe
      WHERE type_id = ? AND octet_length(name) <= ${4 * LONGEST_NAME} AND deleted = 0 AND version = (
        SELECT MAX(version) FROM recipes WHERE type_id = recipe.type_id AND name = recipe.name
      )
      ORDER BY name`),
    newest: db.prepare<[string, string], StoredRecipe>(
      'SELECT * FROM recipes WHERE type_id = ? AND name = ? ORDER BY version DESC LIMIT 1',
    ),
    versions: db.prepare<[string, string], StoredRecipe>(
      'SELECT * FROM recipes WHERE type_id = ? AND name = ? ORDER BY version DESC',
    ),
    insert: db.prepare(`
      INSERT INTO recipes (type_id, name, version, values_json, ts, user, deleted)
      VALUES (?, ?, ?, ?, ?, ?, ?)`),
  }
}

/**
 * Parses the values anew at each call, so a caller may change the result without touching
 * another's. The mark of a deletion is not carried over.
 */
function recipeRecord(row: StoredRecipe): RecipeRecord {
  const { type_id: typeId, name, version, ts, user } = row
  return { typeId, name, version, values: JSON.parse(row.values_json), ts, user }
}
