import { ownValue } from '@zelmora/basics'
import type { DbCell } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import type { AuditEntry } from '../audit/audit-log.ts'
import { metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { type RecipeTable, recordsNamed } from './recipe-table.ts'
import type { ExpectedValues } from './recipe-values.ts'

const KEY = 'unanswered recipe changes'

/** A server may get a statement so late from a line that was cut and is whole again. */
const LATEST_ARRIVAL_MS = 5 * 60_000

/** A change that was sent to a plant's database, and all that is needed to tell later whether it was made. */
export interface SentChange {
  typeId: string
  databaseId: string
  /** Of the recipe that it writes or deletes. */
  name: string
  /** The name that the recipe has until then, where it gets another. */
  renamed?: string | undefined
  user: string
  /** Milliseconds since 1970. */
  sentAt: number
  /** The rows that the database found by the name before. */
  before: DbCell[][]
  /** The values that the recipe has once the change is made; null where it is deleted. */
  wanted: Record<string, number> | null
  /** What the audit trail then has to say. */
  entries: AuditEntry[]
  /** What its user took for the recipe's values. */
  expected?: ExpectedValues
  /** Found out later: its user was told that it had failed. */
  isMade?: boolean
}

/**
 * The changes of plant recipes that no database has answered yet. They are noted on the disk before they are sent, since
 * the engine may end before the answer.
 */
export class UnansweredChanges {
  readonly #db: Database
  readonly #changes: Set<SentChange>
  /** Whether the disk has the changes as they are now. */
  #isKept = true

  constructor(db: Database) {
    this.#db = db
    this.#changes = new Set(JSON.parse(metaGet(db, KEY) ?? '[]'))
  }

  /** Answers the changes of which nobody knows yet whether they were made. */
  open(): SentChange[] {
    return [...this.#changes].filter(({ isMade }) => !isMade)
  }

  of({ databaseId, type }: RecipeTable, name: string): SentChange[] {
    return [...this.#changes].filter(
      (change) => change.databaseId === databaseId && change.typeId === type.id && change.name === name,
    )
  }

  add(change: SentChange): void {
    this.#changes.add(change)
    this.#keep()
  }

  remove(...changes: SentChange[]): void {
    for (const change of changes) this.#changes.delete(change)
    this.#keep()
  }

  /** What was sent for a recipe before a change that is made, under either name: it rests on rows that are no more. */
  replacedBy(table: RecipeTable, change: SentChange): SentChange[] {
    const { name, renamed = name } = change
    const ofRecipe = new Set([...this.of(table, name), ...this.of(table, renamed)])
    const sent = [...this.#changes]
    return sent.slice(0, sent.indexOf(change)).filter((earlier) => ofRecipe.has(earlier))
  }

  /**
   * Compares what the table holds of a name now with the changes that were sent. Answers the one that turns out to be
   * made, once.
   */
  settle(table: RecipeTable, name: string, rows: DbCell[][]): SentChange | undefined {
    const present = JSON.stringify(rows)
    let made: SentChange | undefined
    for (const change of this.of(table, name).reverse()) {
      // The clock may have been set back since.
      const mayArrive = !change.isMade && Math.abs(Date.now() - change.sentAt) < LATEST_ARRIVAL_MS
      if (mayArrive && JSON.stringify(change.before) === present) continue
      // Of several that rest on the same rows, the database takes one.
      if (made || !isAsWanted(table, rows, change)) this.remove(change)
      else made = change
    }
    if (!made || made.isMade) return undefined
    made.isMade = true
    this.remove(...this.replacedBy(table, made))
    return made
  }

  /** Notes what a full disk has refused. */
  writeWaiting(): void {
    if (!this.#isKept) this.#keep()
  }

  #keep(): void {
    try {
      metaSet(this.#db, KEY, JSON.stringify([...this.#changes]))
      this.#isKept = true
    } catch {
      this.#isKept = false
    }
  }
}

/** Whether the recipe is as the change would have left it. */
function isAsWanted(table: RecipeTable, rows: DbCell[][], { name, before, wanted }: SentChange): boolean {
  const [stored, ...others] = recordsNamed(name, table, rows)
  if (!stored || !wanted) return !stored && !wanted
  if (others.length > 0) return false
  return table.type.fields.every(({ id }, index) => {
    const value = ownValue(wanted, id)
    if (value === undefined) return true
    const decimals = Math.max(...before.concat(rows).map((row) => decimalsOf(row[index + 1])))
    return isRounded(value, decimals, ownValue(stored.values, id))
  })
}

/** Columns may have fewer digits than a value, or hold it in single precision. */
function isRounded(value: number, decimals: number, stored = Number.NaN): boolean {
  return Math.fround(value) === Math.fround(stored) || Math.abs(stored - value) * 10 ** decimals < 0.500001
}

function decimalsOf(cell: DbCell | undefined): number {
  return String(cell ?? '').split('.')[1]?.length ?? 0
}
