import { isRecord } from '@zelmora/basics'
import type { TagMeaning } from '@zelmora/project-schema'
import { RpcError } from '../base/errors.ts'
import { clip, LONGEST_LINE } from '../base/text.ts'

/** More than any client needs; much more would stop the engine. */
const LONGEST_LIST = 100_000
const MOST_ROWS = 10_000

/** The parameters of a request, as a client sent them: nothing about them is known. */
export type Params = Record<string, unknown>

/**
 * A name or a password: the text form of whatever was sent, empty when nothing was. Refuses a text that is too long to
 * be kept.
 */
export function textOf(value: unknown): string {
  const text = String(value ?? '')
  requireAtMost(LONGEST_LINE, text.length, 'characters in a name')
  return text
}

export function textIf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

/** The deployment that the client wants to replace: `null` for none, `undefined` where the client does not say. */
export function replacedBy({ replaces }: Params): string | null | undefined {
  return replaces === null ? null : textIf(replaces)
}

/** Reads an optional text from a request: anything but a text with characters in it counts as not given. */
export function optStr(value: unknown, max = 200): string | undefined {
  return typeof value === 'string' && value !== '' ? clip(value, max) : undefined
}

/** The bytes of a file. Clients send it as base64 text, the desktop host as bytes. */
export function bytesOf(value: unknown): Buffer {
  if (value instanceof Uint8Array) return Buffer.from(value.buffer, value.byteOffset, value.byteLength)
  return Buffer.from(textIf(value) ?? '', 'base64')
}

/** The number that was sent, also as text; NaN for anything else. */
export function numberOf(value: unknown): number {
  return typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN
}

/** A number that can be calculated with, if one was sent. */
export function numberIf(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() === '' ? Number.NaN : numberOf(value)
  return Number.isFinite(number) ? number : undefined
}

/** A list that the method cannot do without. */
export function listOf(params: Params, name: string): unknown[] {
  const value = params[name]
  if (!Array.isArray(value)) throw new Error(`Parameter "${name}" must be a list`)
  requireAtMost(LONGEST_LIST, value.length, `entries in "${name}"`)
  return value
}

/** What a tag meant to the client when a value was entered for it, if the client says so. */
export function meaningIf(value: unknown): TagMeaning | undefined {
  if (!isRecord(value)) return undefined
  return { language: textOf(value.language), definition: textIf(value.definition) ?? '' }
}

/** How many rows to answer, if the client says so. */
export function rowLimitOf({ limit }: Params): number | undefined {
  const rows = numberIf(limit)
  if (rows === undefined) return undefined
  if (rows < 0) throw new RpcError('invalid', 'Parameter "limit" must not be negative')
  requireAtMost(MOST_ROWS, rows, 'rows')
  return Math.floor(rows)
}

/** Fails for a count above the limit. `what` names what is counted. */
export function requireAtMost(most: number, count: number, what: string): void {
  if (count > most)
    throw new RpcError('invalid', `Too many ${what}: ${count} asked for, at most ${most} allowed`)
}
