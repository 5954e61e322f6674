import type { DbCell, DbQueryResult, DbResultLimits, DbSeen } from '@zelmora/plugin-api'
import { DbFailure } from './failures.ts'

/** One cell as JSON can carry it. */
export function normalizeValue(value: unknown): DbCell {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value
    case 'number':
      return Number.isFinite(value) ? value : String(value)
    case 'bigint':
      return Number.isSafeInteger(Number(value)) ? Number(value) : String(value)
    case 'undefined':
      return null
  }
  if (value === null) return null
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : value.toISOString()
  if (value instanceof Uint8Array) {
    return Buffer.from(value.buffer, value.byteOffset, value.byteLength).toString('base64')
  }
  try {
    return JSON.stringify(value, (_key, inner) => (typeof inner === 'bigint' ? String(inner) : inner)) ?? null
  } catch {
    return String(value)
  }
}

/** Turns the text of a whole number of 64 bits into a number, unless that would lose digits. */
export function bigintText(text: string): string | number {
  return /^-?\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) : text
}

/**
 * Reads a JSON document. An object or a list stays the text that the server sent, without its blanks: parsing it would
 * change large numbers.
 */
export function jsonText(text: string): DbCell {
  const compact = text.replace(/("[^"\\]*(?:\\.[^"\\]*)*")|\s+/g, '$1')
  if (/^[[{]/.test(compact)) return compact
  if (/^-?\d+$/.test(compact)) return bigintText(compact)
  return normalizeValue(JSON.parse(compact))
}

export function uniqueColumns(names: readonly unknown[]): string[] {
  const taken = new Set<string>()
  return names.map((name, index) => {
    const base = String(name ?? '') || `column_${index + 1}`
    let unique = base
    for (let number = 2; taken.has(unique); number += 1) unique = `${base}_${number}`
    taken.add(unique)
    return unique
  })
}

/** Collects the rows of one query within its limits. */
export class ResultBuilder {
  readonly #limits: DbResultLimits
  readonly #startedAt = performance.now()
  #columns: string[] | undefined
  #decimals: number[] = []
  readonly #rows: DbCell[][] = []
  #truncated = false
  /** UTF-16 units of the result as JSON. */
  #size = 2

  constructor(limits: DbResultLimits) {
    this.#limits = limits
  }

  setColumns(names: readonly unknown[], areDecimal: readonly boolean[] = []): void {
    if (this.#columns) return
    this.#columns = uniqueColumns(names)
    this.#decimals = areDecimal.flatMap((isDecimal, position) => (isDecimal ? [position] : []))
    this.#size += JSON.stringify(this.#columns).length
  }

  /** Whether the caller should go on reading. */
  push(cells: readonly unknown[]): boolean {
    const { maxBytes, maxRows } = this.#limits
    if (this.#rows.length >= maxRows) {
      this.#truncated = true
      return false
    }
    const row = cells.map(normalizeValue)
    this.#size += jsonLength(row) + 1
    if (this.#size > maxBytes) {
      const limit = `${Math.round(maxBytes / 1_048_576)} MiB`
      throw new DbFailure('too_large', `The result is larger than ${limit}; select fewer rows or columns`)
    }
    this.#rows.push(row)
    return true
  }

  result(): DbQueryResult {
    return {
      columns: this.#columns ?? [],
      ...(this.#decimals.length > 0 && { decimals: this.#decimals }),
      rows: this.#rows,
      truncated: this.#truncated,
      ms: Math.round(performance.now() - this.#startedAt),
    }
  }
}

/**
 * A change is decided on rows that were read earlier. Inside the transaction of the change, the same query runs once
 * more: this takes its rows, and tells whether they are still the same.
 */
export class SeenAgain extends ResultBuilder {
  readonly #before: string

  constructor({ rows }: DbSeen) {
    super({ maxRows: Number.POSITIVE_INFINITY, maxBytes: Number.POSITIVE_INFINITY })
    this.#before = JSON.stringify(rows)
  }

  assertSame(): void {
    if (JSON.stringify(this.result().rows) === this.#before) return
    throw new DbFailure('busy', 'Somebody else has changed these rows meanwhile')
  }
}

/** Characters that JSON may write in another way than as themselves. */
const ESCAPED = /["\\\p{Cc}\p{Cs}]/u

/** The length that the row's JSON text would have. Making the text only to measure it would take too long. */
function jsonLength(row: readonly DbCell[]): number {
  // Brackets, and a comma between two cells.
  let length = 2 + Math.max(0, row.length - 1)
  for (const cell of row) {
    if (typeof cell !== 'string') length += String(cell).length
    else length += ESCAPED.test(cell) ? JSON.stringify(cell).length : cell.length + 2
  }
  return length
}
