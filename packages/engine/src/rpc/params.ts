import { isRecord, type TagMeaning } from '@zelmora/project-schema'
import { RpcError } from '../base/errors.ts'
import { clip, LONGEST_LINE } from '../base/text.ts'

/** More than any client needs; much more would stop the engine. */
const LONGEST_LIST = 100_000
const MOST_ROWS = 10_000

/** The parameters of a request, as a client sent them: nothing about them is known. */
export type Params = Record<string, unknown>

/** A name or a password: the text form of whatever was sent, empty when nothing was. Nobody else's memory holds more. */
export function textOf(value: unknown): string {
  const text = String(value ?? '')
  requireAtMost(LONGEST_LINE, text.length, 'characters in a name')
  return text
}

export function textIf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

/** Reads an optional text from a request: anything but a text with characters in it counts as not given. */
export function optStr(value: unknown, max = 200): string | undefined {
  return typeof value === 'string' && value !== '' ? clip(value, max) : undefined
}

/** A file. It comes as base64, from the desktop host also as it is. */
export function bytesOf(value: unknown): Buffer {
  if (value instanceof Uint8Array) return Buffer.from(value.buffer, value.byteOffset, value.byteLength)
  return Buffer.from(textIf(value) ?? '', 'base64')
}

/** NaN for anything that is no number and no text of one. */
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

/** What a tag meant to the client that enters something for it, if it says. */
export function meaningIf(value: unknown): TagMeaning | undefined {
  if (!isRecord(value)) return undefined
  return { language: textOf(value.language), definition: textIf(value.definition) ?? '' }
}

/** How many rows to answer, if the client says. */
export function rowLimitOf({ limit }: Params): number | undefined {
  const rows = numberIf(limit)
  if (rows === undefined) return undefined
  if (rows < 0) throw new RpcError('invalid', 'Parameter "limit" must not be negative')
  requireAtMost(MOST_ROWS, rows, 'rows')
  return Math.floor(rows)
}

/** `what` says what is counted. */
export function requireAtMost(most: number, count: number, what: string): void {
  if (count > most)
    throw new RpcError('invalid', `Too many ${what}: ${count} asked for, at most ${most} allowed`)
}
