import { messageOf, ownValue, shortReading } from '@zelmora/basics'
import type {
  AuditMeta,
  CompareField,
  CompareResult,
  RecipeLoadField,
  RecipeLoadResult,
  RecipeRecord,
  TagValue,
} from '@zelmora/plugin-api'
import type { RecipeField, RecipeType } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { RpcError } from '../base/errors.ts'
import type { Log } from '../base/log.ts'
import { clip } from '../base/text.ts'
import type { WriteRefusal } from '../writes/write-request.ts'
import type { LiveProcess } from './live-process.ts'
import type { LoadNote } from './loads-under-way.ts'

/** What a device needs to show a new value before it is read back. */
const READBACK_DELAY_MS = 1500
/** So much longer, a value that differs may be one from before the write: some devices are asked seldom. */
const LATE_READING_MS = 10_000
const READING_PAUSE_MS = 100

/** The process as the load of a recipe changes it. */
export interface RecipeIo extends LiveProcess {
  /** Whether the tag still shows what it had before its last write. */
  isBeforeWrite(tag: string): boolean
  /** Why the tag cannot take the value, whoever writes it. */
  valueProblem(tag: string, value: number): string | undefined
  /** Never rejects: a write that is refused or fails says why in `error`. */
  write(
    tag: string,
    value: number,
    user: string,
  ): Promise<{ ok: boolean; error?: string | undefined; correlationId?: string | undefined }>
}

/** What is known of a load, for its audit row above all. */
export interface RecipeLoadContext {
  /** The recipe's values as the user who loads it has seen them. */
  expected?: ExpectedValues
  meta?: AuditMeta | undefined
  station?: string | undefined
  /**
   * Told when the load's audit row cannot be written. The process has the values by then, so the load does not fail.
   */
  log?: Log | undefined
  note?: LoadNote | undefined
  /** Why it is too late to begin, if it is. */
  lateRefusal?: (() => WriteRefusal | undefined) | undefined
}

/** What is wrong with values that may come from anywhere; nothing when the type takes them. */
export function recipeProblems(type: RecipeType, values: Readonly<Record<string, unknown>>): string[] {
  return type.fields.flatMap(({ id, label, min, max }) => {
    const value = ownValue(values, id)
    if (!isNumber(value)) return [`${label}: missing value`]
    return [
      ...(min !== undefined && value < min ? [`${label}: ${value} < min ${min}`] : []),
      ...(max !== undefined && value > max ? [`${label}: ${value} > max ${max}`] : []),
    ]
  })
}

/** The values of the type's fields alone, in field order, or an error that names every problem. */
export function acceptedValues(
  type: RecipeType,
  values: Readonly<Record<string, unknown>>,
): Record<string, number> {
  failOn(recipeProblems(type, values))
  return Object.fromEntries(type.fields.map(({ id }) => [id, values[id] as number]))
}

/** A recipe of what the process holds now. One missing value refuses it: a zero in its place would be loaded later. */
export function liveValues(type: RecipeType, io: Pick<LiveProcess, 'read'>): Record<string, number> {
  const live = type.fields.map((field) => ({ ...field, value: io.read(field.tag) }))
  const missing = live.filter(({ value }) => !isNumber(value))
  failOn(missing.map(({ label, tag }) => `${label} (${tag}): missing or non-numeric live value`))
  return acceptedValues(type, Object.fromEntries(live.map(({ id, value }) => [id, value])))
}

/** In characters. The list of recipes goes to every panel. */
export const LONGEST_NAME = 200

export function requireName(name: string, what = 'Recipe name'): void {
  if (!name.trim()) throw new Error(`${what} required`)
  if (name.length > LONGEST_NAME) throw new Error(`${what} is longer than ${LONGEST_NAME} characters`)
}

/** The values that a recipe had when its editor last looked; `null`: there was none. Absent: the editor never looked. */
export type ExpectedValues = Readonly<Record<string, unknown>> | null | undefined

/** Keeps a save from putting back what somebody else has changed since, and a load from writing what nobody has seen. */
export function requireExpected(
  type: RecipeType,
  name: string,
  stored: RecipeRecord | undefined,
  expected: ExpectedValues,
): void {
  if (expected === undefined) return
  if (!stored) {
    if (expected !== null) throw new RpcError('changed', `Recipe ${clip(name)} is no longer there`)
    return
  }
  if (expected === null) throw new RpcError('changed', `Recipe ${clip(name)} already exists`)
  // The editor may still hold values of fields that a deploy has removed.
  if (type.fields.every(({ id }) => ownValue(stored.values, id) === ownValue(expected, id))) return
  throw new RpcError('changed', `Somebody else has changed recipe ${clip(name)} meanwhile`)
}

export function compareRecord(type: RecipeType, record: RecipeRecord, io: LiveProcess): CompareResult {
  const fields = type.fields.map(({ id, tag, label }): CompareField => {
    const recipe = ownValue(record.values, id)
    const live = io.read(tag)
    if (!isNumber(live)) {
      return { tag, label, recipe, ok: false, error: 'missing or non-numeric live value' }
    }
    const delta = shortReading(live - (recipe ?? Number.NaN))
    const compared = { tag, label, recipe, live, delta }
    return matches(io, tag, live, recipe)
      ? { ...compared, ok: true }
      : { ...compared, ok: false, error: `delta ${delta}` }
  })
  return { name: record.name, version: record.version, ok: fields.every(({ ok }) => ok), fields }
}

/**
 * Writes the record's values one after another. What goes wrong from here on is told field by field, never as a
 * failure of the whole: some values are in the process.
 */
export async function loadRecord(
  type: RecipeType,
  record: RecipeRecord,
  user: string,
  io: RecipeIo,
  auditLog: Pick<AuditLog, 'log'>,
  readbackDelayMs = READBACK_DELAY_MS,
  { expected, meta, station, log, note, lateRefusal }: RecipeLoadContext = {},
): Promise<RecipeLoadResult> {
  requireExpected(type, record.name, record, expected)
  // One value that its tag refuses would leave half a recipe in the process.
  failOn(type.fields.flatMap(({ id, tag }) => io.valueProblem(tag, record.values[id]!) ?? []))
  const { version } = record
  const target = recipeTarget(type.id, record.name)
  const row = { user, action: 'recipe.load', target, meta, station }
  const written: [tag: string, value: number][] = []
  const noteProgress = () => {
    const ok = written.length === type.fields.length
    const progress = `${written.length} of ${type.fields.length} values`
    note?.write({
      ...row,
      newValue: { version, ok, verified: false, written: Object.fromEntries(written) },
      comment: ok
        ? 'written: the engine ended before the values were read back'
        : `interrupted: the engine ended when at least ${progress} were written`,
    })
  }
  noteProgress()
  // The recipe's database and the note on the disk may have taken long. What has begun is brought to its end.
  const late = lateRefusal?.()
  if (late) {
    note?.remove()
    throw new RpcError(late.code, late.error)
  }
  let results: RecipeLoadField[] = []
  for (const { id, tag } of type.fields) {
    const value = record.values[id]!
    const { ok, error, correlationId } = await io.write(tag, value, user)
    results.push({ tag, ok, error, correlationId })
    if (ok) written.push([tag, value])
    noteProgress()
  }

  if (type.verifyReadback) {
    await wait(readbackDelayMs)
    const mayStillCome = ({ id, tag }: RecipeField, index: number) =>
      results[index]!.ok && io.isBeforeWrite(tag) && !matches(io, tag, io.read(tag), record.values[id])
    for (let ms = 0; ms < LATE_READING_MS && type.fields.some(mayStillCome); ms += READING_PAUSE_MS) {
      await wait(READING_PAUSE_MS)
    }
    results = type.fields.map(({ id, tag }, index) => {
      const written = results[index]!
      const wanted = record.values[id]!
      const readback = io.read(tag) ?? null
      if (!written.ok || matches(io, tag, readback, wanted)) return { ...written, readback }
      return { ...written, ok: false, error: `read-back ${readback} != ${wanted}`, readback }
    })
  }

  const failed = results.filter(({ ok }) => !ok)
  const ok = failed.length === 0
  const verified = ok || !type.verifyReadback
  try {
    const comment = failed.map(({ tag, error }) => `${tag}: ${error}`).join('; ') || undefined
    auditLog.log({ ...row, newValue: { version, ok, verified }, comment }, { mayWait: true })
  } catch (error) {
    log?.('error', `recipe load ${target} has no audit row: ${messageOf(error)}`)
  }
  note?.remove()
  return { ok, verified, results, version }
}

/** How audit rows and writes name a recipe. */
export function recipeTarget(typeId: string, name: string): string {
  return `${typeId}/${name}`
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}

function failOn(problems: readonly string[]): void {
  if (problems.length > 0) throw new Error(problems.join('; '))
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

function matches(
  io: Pick<LiveProcess, 'isSame'>,
  tag: string,
  value: TagValue | undefined,
  wanted: number | undefined,
): boolean {
  return isNumber(value) && wanted !== undefined && io.isSame(tag, value, wanted)
}
