import { isRecord, numberFromText, recordOf } from '@zelmora/basics'
import { mapList } from '../records/keep-identity.ts'

/**
 * Older documents are plain JSON that no schema has checked. The migrations change copies of what they recognise and
 * hand back everything else as the very value they got.
 */
export type JsonRecord = Record<string, unknown>

/** A copy of the record with these fields set, `undefined` removing one; the record itself when nothing differs. */
export function withChanges(record: JsonRecord, changes: JsonRecord): JsonRecord {
  let copy: JsonRecord | undefined
  for (const key in changes) {
    const value = changes[key]
    if (value === record[key]) continue
    copy ??= { ...record }
    if (value === undefined) delete copy[key]
    else copy[key] = value
  }
  return copy ?? record
}

/**
 * The named fields of a record as a change leaves them. Only these are copied: copying both records whole for each
 * change would take very long.
 */
export function changedFields(keys: readonly string[], record: unknown, change: JsonRecord): JsonRecord {
  const fields = recordOf(record)
  return Object.fromEntries(keys.map((key) => [key, (Object.hasOwn(change, key) ? change : fields)[key]]))
}

export function recordsOf(list: unknown): JsonRecord[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}

/** The list with its records changed. A value that is no list stays, and so do entries that are no records. */
export function mapRecords(
  list: unknown,
  change: (record: JsonRecord, index: number) => JsonRecord,
): unknown {
  if (!Array.isArray(list)) return list
  return mapList<unknown>(list, (entry, index) => (isRecord(entry) ? change(entry, index) : entry))
}

/** An id or a name as text, or `undefined` when there is none. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined
}

/** The finite number that a number, a numeric text or `true` stands for. */
export function numberOf(value: unknown): number | undefined {
  if (typeof value === 'string') return numberFromText(value)
  if (value === true) return 1
  return isFiniteNumber(value) ? value : undefined
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

export interface Size {
  w: number
  h: number
}

/** The size of an element's box, the widget's default standing in for what is missing. */
export function boxSize(element: JsonRecord, fallback: Size): Size {
  return {
    w: isFiniteNumber(element.w) ? element.w : fallback.w,
    h: isFiniteNumber(element.h) ? element.h : fallback.h,
  }
}
