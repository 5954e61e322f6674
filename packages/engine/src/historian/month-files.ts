import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  dropDamaged,
  dropReadBack,
  hasRoomFor,
  isDamage,
  isFull,
  isUnreadable,
  putAside,
  removeDatabase,
} from './damaged-months.ts'
import { type HistorianSample, MonthFile, monthFileName, monthSpan } from './month-file.ts'

/** After so many failed writes, one a second, the disk is taken to have lost the page for good. */
const WORN_AFTER = 30

const FILE_NAME = /^hist-(\d{4}-\d{2})\.db$/

/** The historian's folder. Files stay open between uses. A damaged one makes way for a new one, and is kept beside it. */
export class MonthFiles {
  readonly folder: string
  readonly #onDamage: (kept: string, what: string) => void
  readonly #files = new Map<string, MonthFile>()
  /** How many writes in a row have met a page that the disk did not give back. */
  #unreadable = 0
  isClosed = false

  constructor(folder: string, onDamage: (kept: string, what: string) => void) {
    mkdirSync(folder, { recursive: true })
    this.folder = folder
    this.#onDamage = onDamage
  }

  /** The months that have a file, the earliest first. */
  keys(): string[] {
    return readdirSync(this.folder)
      .flatMap((name) => FILE_NAME.exec(name)?.[1] ?? [])
      .sort()
  }

  /** The months with a file that can hold samples from `from` to `to`. */
  keysBetween(from: number, to: number): string[] {
    return this.keys().filter((key) => {
      const { start, end } = monthSpan(key)
      return start <= to && end > from
    })
  }

  /** Asks the month's file. Answers nothing where there is none, or only a damaged one. */
  read<Result>(key: string, question: (file: MonthFile) => Result): Result | undefined {
    const path = this.#path(key)
    if (!this.#files.has(key) && !existsSync(path)) return undefined
    try {
      return question(this.#open(key))
    } catch (error) {
      // Where the disk has no room for a copy of the readable samples, the damaged file stays in its place: most of it
      // can still be read.
      if (!isDamage(error) || !hasRoomFor(path)) throw error
      this.#putAside(key, error)
      return undefined
    }
  }

  /** Writes all samples or none into the month's file, which is made when it is missing. */
  write(key: string, samples: readonly HistorianSample[]): void {
    try {
      this.#open(key).write(samples)
      this.#unreadable = 0
    } catch (error) {
      // The next use opens the file anew.
      this.#close(key)
      if (isUnreadable(error)) this.#unreadable += 1
      if (isDamage(error) || (isUnreadable(error) && this.#unreadable >= WORN_AFTER))
        this.#putAside(key, error)
      if (isFull(error)) dropReadBack(this.folder)
      throw error
    }
  }

  /** Deletes a tag's oldest samples from before `cutoff`, at most `limit` of them, and returns how many. */
  deleteOldest(key: string, tag: string, cutoff: number, limit: number): number {
    return this.read(key, (file) => file.deleteOldest(tag, cutoff, limit)) ?? 0
  }

  drop(key: string): void {
    this.#close(key)
    removeDatabase(this.#path(key))
    dropDamaged(this.folder, key)
  }

  close(): void {
    this.isClosed = true
    for (const key of [...this.#files.keys()]) this.#close(key)
  }

  #open(key: string): MonthFile {
    const known = this.#files.get(key)
    if (known) return known
    if (this.isClosed) throw new Error('The historian is closed')
    const file = new MonthFile(this.#path(key), monthFileName(key))
    this.#files.set(key, file)
    return file
  }

  #putAside(key: string, error: Error): void {
    this.#close(key)
    this.#unreadable = 0
    const kept = putAside(this.folder, key)
    this.#onDamage(kept, `${monthFileName(key)} is damaged (${error.message}) and kept as ${kept}`)
  }

  #close(key: string): void {
    this.#files.get(key)?.close()
    this.#files.delete(key)
  }

  #path(key: string): string {
    return join(this.folder, monthFileName(key))
  }
}
