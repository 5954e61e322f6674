import { isDeepStrictEqual } from 'node:util'
import type { AuditMeta, DbCell, DbStatement, RecipeRecord } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import type { AuditEntry } from '../audit/audit-log.ts'
import { recordAfterwards, type TrailParts } from '../audit/record-afterwards.ts'
import { DbCallError } from '../base/errors.ts'
import { notFound, type RecipeTable, readCells, recordNamed, requireApart } from './recipe-table.ts'
import { type ExpectedValues, recipeTarget } from './recipe-values.ts'
import { type SentChange, UnansweredChanges } from './unanswered-changes.ts'

const MOST_REFUSALS = 5

/** What is to happen to the recipe that has a name, or gets it. */
export interface Change {
  name: string
  user: string
  statements: DbStatement[]
  upsert?: boolean
  /** The present name of the recipe that gets this one. */
  renamed?: string
  /** What the user took for the recipe's values. */
  expected?: ExpectedValues
  /** Fails where the recipe that has the name must stay as it is. */
  judge(stored: RecipeRecord | undefined): void
  /** The recipe's values afterwards; null where it is deleted. */
  wanted: Record<string, number> | null
  /** What the audit trail says of it once it is made. */
  says: Pick<AuditEntry, 'action' | 'oldValue' | 'newValue'>[]
}

export interface RecipeTrail extends TrailParts {
  stores: TrailParts['stores'] & { db: Database }
}

/** Changes recipes in the tables of a plant, and records each change that was made, also where its answer was lost. */
export class RecipeChanges {
  readonly #tableOf: (typeId: string) => RecipeTable
  readonly #trail: RecipeTrail
  readonly #unanswered: UnansweredChanges
  /** By table: the last change, which the next one waits for. */
  readonly #last = new Map<string, Promise<unknown>>()
  #isSettling = false

  constructor(tableOf: (typeId: string) => RecipeTable, trail: RecipeTrail) {
    this.#tableOf = tableOf
    this.#trail = trail
    this.#unanswered = new UnansweredChanges(trail.stores.db)
  }

  make(table: RecipeTable, change: Change): Promise<void> {
    return this.#inTurn(table, () => this.#make(table, change))
  }

  /** One after the other, so that this station's own changes never get in each other's way in the table. */
  #inTurn({ databaseId, type }: RecipeTable, work: () => Promise<void>): Promise<void> {
    const key = `${databaseId} ${type.store!.table}`
    const done = (this.#last.get(key) ?? Promise.resolve()).then(work)
    this.#last.set(
      key,
      done.catch(() => {}),
    )
    return done
  }

  /** Others write to the table, too: where one of them was faster, the change is judged again by what is there now. */
  async #make(table: RecipeTable, change: Change): Promise<void> {
    const { name, renamed } = change
    if (renamed !== undefined) {
      const rows = await readCells(table, renamed)
      this.#settle(table, renamed, rows)
      requireApart(table, rows, renamed)
    }
    let rows = await readCells(table, name)
    let refusals = 0
    for (;;) {
      this.#settle(table, name, rows)
      change.judge(recordNamed(name, table, rows))
      requireApart(table, rows, name, renamed)
      const sent = this.#sentChange(table, change, rows)
      this.#unanswered.add(sent)
      try {
        await this.#send(table, change, rows)
        this.#record(sent)
        this.#unanswered.remove(sent, ...this.#unanswered.replacedBy(table, sent))
        return
      } catch (error) {
        if (!isAnswerLost(error)) this.#unanswered.remove(sent)
        if (!(error instanceof DbCallError)) throw error
        rows = await readCells(table, name)
        this.#settle(table, name, rows)
        if (sent.isMade) {
          this.#unanswered.remove(sent)
          return
        }
        if (JSON.stringify(rows) !== JSON.stringify(sent.before)) continue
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

  #sentChange({ databaseId, type }: RecipeTable, change: Change, before: DbCell[][]): SentChange {
    const { name, renamed, user, expected, wanted, says } = change
    const common = { user, target: recipeTarget(type.id, name), meta: auditMeta(databaseId) }
    const entries = says.map((own) => ({ ...own, ...common }))
    const sentAt = Date.now()
    return { typeId: type.id, databaseId, name, renamed, user, sentAt, before, wanted, entries, expected }
  }

  /** The table is changed already, whatever the station's own disk can take. */
  #record({ entries }: SentChange, later: Pick<AuditEntry, 'comment' | 'ts'> = {}): void {
    for (const entry of entries) recordAfterwards(this.#trail, { ...entry, ...later })
  }

  /** Records what was done to a recipe without an answer, if these rows of its name show it. */
  #settle(table: RecipeTable, name: string, rows: DbCell[][]): void {
    const made = this.#unanswered.settle(table, name, rows)
    // Somebody at another panel may have done the same.
    if (made)
      this.#record(made, { comment: 'the database did not answer, but shows it as done', ts: made.sentAt })
  }

  /** Looks what became of the changes without an answer. To be called every second. */
  async settleAll(): Promise<void> {
    this.#unanswered.writeWaiting()
    if (this.#isSettling) return
    this.#isSettling = true
    // The latest first: a recipe that has got another name was not deleted by whoever had tried that before.
    const settled = this.#unanswered
      .open()
      .reverse()
      .map(async ({ databaseId, name, typeId }) => {
        const table = this.#tableOf(typeId)
        if (table.databaseId !== databaseId) return
        await this.#inTurn(table, async () => this.#settle(table, name, await readCells(table, name)))
      })
    // A database does not answer yet, or the present project lacks it.
    await Promise.allSettled(settled)
    this.#isSettling = false
  }

  /**
   * Whether the recipe is as this user left it, who was told that the change had failed, and still expects the same. Who
   * teaches in or imports expects nothing.
   */
  isOwn(table: RecipeTable, name: string, user: string, expected: ExpectedValues): boolean {
    const isSame = (own: ExpectedValues) => own === undefined || isDeepStrictEqual(own, expected)
    return this.#unanswered
      .of(table, name)
      .some((change) => change.isMade && change.user === user && isSame(change.expected))
  }
}

/** Whether the change may have been made in spite of the error. */
function isAnswerLost(error: unknown): boolean {
  return error instanceof DbCallError && (error.code === 'unavailable' || error.code === 'timeout')
}

export function auditMeta(databaseId: string): AuditMeta {
  return { store: 'database', databaseId }
}
