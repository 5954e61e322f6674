import type { AuditMeta, DbCell, DbStatement, RecipeRecord } from '@zelmora/plugin-api'
import type { AuditEntry } from '../audit/audit-log.ts'
import { recordAfterwards, type TrailParts } from '../audit/record-afterwards.ts'
import { DbCallError, RpcError } from '../base/errors.ts'
import { recipeTarget } from './load-record.ts'
import { notFound, type RecipeTable, readCells, recordNamed, requireApart } from './recipe-table.ts'

const MOST_REFUSALS = 5
const UNANSWERED = 'The database has not answered: it may or may not have made this change'

/** What is to happen to the recipe that has a name, or gets it. */
export interface Change {
  name: string
  user: string
  statements: DbStatement[]
  upsert?: boolean
  /** The present name of the recipe that gets this one. */
  renamed?: string
  /** Fails where the recipe that has the name must stay as it is. */
  judge(stored: RecipeRecord | undefined): void
  /** What the audit trail says of it. */
  says: Pick<AuditEntry, 'action' | 'oldValue' | 'newValue'>[]
}

/**
 * Changes recipes in the tables of a plant, and records each change. Where the answer is lost, the record says so, and
 * whoever made the change has to look what became of it.
 */
export class DatabaseRecipeChanges {
  readonly #trail: TrailParts
  /** By table: the last change, which the next one waits for. */
  readonly #last = new Map<string, Promise<unknown>>()

  constructor(trail: TrailParts) {
    this.#trail = trail
  }

  /** One after the other, so that this station's own changes never get in each other's way in the table. */
  make(table: RecipeTable, change: Change): Promise<void> {
    const key = `${table.databaseId} ${table.type.store!.table}`
    const done = (this.#last.get(key) ?? Promise.resolve()).then(() => this.#make(table, change))
    this.#last.set(
      key,
      done.catch(() => {}),
    )
    return done
  }

  /** Others write to the table, too: where one of them was faster, the change is judged again by what is there now. */
  async #make(table: RecipeTable, change: Change): Promise<void> {
    const { name, renamed } = change
    if (renamed !== undefined) requireApart(table, await readCells(table, renamed), renamed)
    let rows = await readCells(table, name)
    let refusals = 0
    for (;;) {
      change.judge(recordNamed(name, table, rows))
      requireApart(table, rows, name, renamed)
      try {
        await this.#send(table, change, rows)
        this.#record(table, change)
        return
      } catch (error) {
        if (!(error instanceof DbCallError)) throw error
        if (error.code === 'unavailable' || error.code === 'timeout') {
          this.#record(table, change, UNANSWERED)
          throw new RpcError(error.code, UNANSWERED)
        }
        const before = JSON.stringify(rows)
        rows = await readCells(table, name)
        if (JSON.stringify(rows) !== before) continue
        // Databases refuse one of two transactions that wait for each other, and take it another time.
        refusals += 1
        if (error.code !== 'db_error' || refusals === MOST_REFUSALS) throw error
      }
    }
  }

  async #send(
    { databaseId, databases, sql }: RecipeTable,
    { name, renamed, statements, upsert }: Change,
    rows: DbCell[][],
  ): Promise<void> {
    const seen = { query: { text: sql.selectOne, values: [name] }, rows }
    const { rowsAffected } = await databases.exec(databaseId, statements, { upsert, seen })
    // The rows that were looked at are those of its new name.
    if (renamed !== undefined && Math.max(...rowsAffected) === 0) throw notFound(renamed)
  }

  /** The table is changed already, whatever the station's own disk can take. */
  #record({ databaseId, type }: RecipeTable, { name, says, user }: Change, comment?: string): void {
    const common = { user, target: recipeTarget(type.id, name), meta: auditMeta(databaseId), comment }
    for (const entry of says) recordAfterwards(this.#trail, { ...entry, ...common })
  }
}

export function auditMeta(databaseId: string): AuditMeta {
  return { store: 'database', databaseId }
}
