import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { isRecord } from '@zelmora/basics'
import type { HistorianSample, MonthFile } from './month-file.ts'

/** So much of a copy's end may be missing unnoticed. */
const NOTED_EVERY_MS = 60_000

type Noted = Pick<HistorianSample, 'tag' | 'ts'>

/**
 * Notes the latest sample of each month. A file that lacks it is an older copy, which somebody has put in the place of
 * the month's own one.
 */
export class LastSamples {
  readonly #path: string
  readonly #months: Map<string, Noted>
  /** What the disk has of `#months`. */
  #saved: ReadonlyMap<string, Noted>

  constructor(path: string) {
    this.#path = path
    this.#months = readNotes(path)
    this.#saved = new Map(this.#months)
  }

  isMissing(month: string, file: MonthFile): boolean {
    const last = this.#months.get(month)
    return last !== undefined && file.end(last.tag, last.ts, last.ts + 1) === undefined
  }

  note(month: string, { tag, ts }: Noted): void {
    if (ts < (this.#months.get(month)?.ts ?? 0)) return
    this.#months.set(month, { tag, ts })
    if (ts - (this.#saved.get(month)?.ts ?? 0) >= NOTED_EVERY_MS) this.save()
  }

  /** The month's latest sample may go, or is another one from now on. */
  forget(month: string): void {
    if (this.#months.delete(month)) this.save()
  }

  save(): void {
    // Also after a failure the next attempt has time: without new notes, the old ones still hold.
    this.#saved = new Map(this.#months)
    try {
      writeFileSync(`${this.#path}.tmp`, JSON.stringify(Object.fromEntries(this.#months)))
      renameSync(`${this.#path}.tmp`, this.#path)
    } catch {
      // A full disk has no room for them.
    }
  }
}

function readNotes(path: string): Map<string, Noted> {
  try {
    const notes: unknown = JSON.parse(readFileSync(path, 'utf8'))
    const isNoted = (note: unknown) =>
      isRecord(note) && typeof note.tag === 'string' && typeof note.ts === 'number'
    return new Map(Object.entries(notes as Record<string, Noted>).filter(([, note]) => isNoted(note)))
  } catch {
    return new Map()
  }
}
