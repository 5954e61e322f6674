import { existsSync, readdirSync, rmSync, statfsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { moveDurably } from '@zelmora/basics/node'
import Database from 'better-sqlite3'
import { inSlices, type Steps } from '../base/slices.ts'
import { type HistorianSample, MonthFile, monthFileName, monthSpan } from './month-file.ts'

/** So many damaged files are kept: more would fill the disk. */
const KEPT_FILES = 3
const SAMPLES_PER_STEP = 1000
/** Around a page that cannot be read, the samples of so much time are given up. */
const SHORTEST_SPAN_MS = 15 * 60_000

const DAMAGED_NAME = /^hist-(\d{4}-\d{2})\.damaged-[\dTZ-]+\.db$/
/** Damaged files whose readable samples are in the month's new file. */
const READ_BACK_NAME = /^hist-(\d{4}-\d{2})\.read-back-[\dTZ-]+\.db$/

/**
 * Whether an error tells of the file, and not of a disk that is full, a program that has locked it or a missing right. A
 * worn card may give back an older page, which then knows other tags than the index does.
 */
export function isDamage(error: unknown): error is Error {
  return hasCode(error, /^SQLITE_(CORRUPT|NOTADB|CONSTRAINT_UNIQUE)/)
}

/** Whether the disk does not give a page back. It may have been away for a moment only. */
export function isUnreadable(error: unknown): error is Error {
  return hasCode(error, /^SQLITE_IOERR_(READ|CORRUPTFS)$/)
}

export function isFull(error: unknown): boolean {
  return hasCode(error, /^SQLITE_FULL$/)
}

function hasCode(error: unknown, pattern: RegExp): boolean {
  return error instanceof Database.SqliteError && pattern.test(error.code)
}

/** Gives a month's file, which must be closed, a name of its own and answers it. */
export function putAside(folder: string, key: string): string {
  const moment = new Date().toISOString().replace(/[:.]/g, '-')
  const name = `hist-${key}.damaged-${moment}.db`
  rename(folder, monthFileName(key), name)
  for (const file of allKept(folder).slice(0, -KEPT_FILES)) removeDatabase(join(folder, file))
  return name
}

/** The names of those that nobody has read back yet. */
export function damagedFiles(folder: string): string[] {
  return filesLike(folder, DAMAGED_NAME)
}

/** The months that have damaged files, read back or not. */
export function damagedMonths(folder: string): string[] {
  return allKept(folder).map((name) => /\d{4}-\d{2}/.exec(name)![0])
}

/** Deletes the damaged files that were read back: they are kept only in case that somebody wants to look into them. */
export function dropReadBack(folder: string): void {
  for (const name of filesLike(folder, READ_BACK_NAME)) removeDatabase(join(folder, name))
}

/** Deletes what is left of the month's damaged files. */
export function dropDamaged(folder: string, key: string): void {
  for (const name of allKept(folder)) if (name.startsWith(`hist-${key}.`)) removeDatabase(join(folder, name))
}

/** What became of a damaged file. */
export interface ReadBack {
  file: string
  samples: number
  error?: unknown
}

interface NewFiles {
  readonly folder: string
  keys(): string[]
  read<Result>(key: string, question: (file: MonthFile) => Result): Result | undefined
  write(key: string, samples: readonly HistorianSample[]): void
}

/** Copies the samples that can be read in a damaged file into its month's new file. */
export async function readBackDamaged(files: NewFiles, file: string): Promise<ReadBack> {
  const result: ReadBack = { file, samples: 0 }
  try {
    await inSlices(readBack(files, result))
  } catch (error) {
    result.error = error
  }
  return result
}

/** Whether what a file holds has room a second time. */
export function hasRoomFor(path: string): boolean {
  const { bavail, bsize } = statfsSync(path)
  return bavail * bsize > 2 * statSync(path).size
}

function* readBack(files: NewFiles, result: ReadBack): Steps<void> {
  const name = result.file
  const path = join(files.folder, name)
  if (!hasRoomFor(path)) throw new Error('the disk has no room for what it holds')
  const key = DAMAGED_NAME.exec(name)![1]!
  let file: MonthFile
  try {
    file = new MonthFile(path, name)
  } catch (error) {
    if (isDamage(error) || isUnreadable(error)) yield* beginWithGap(files, key)
    throw error
  }
  try {
    for (const tag of file.tags) {
      for (const samples of readableSamples(file, tag, monthSpan(key))) {
        if (samples.length > 0) files.write(key, samples)
        result.samples += samples.length
        yield
      }
    }
  } finally {
    file.close()
  }
  rename(files.folder, name, name.replace('damaged', 'read-back'))
}

/** Nothing is known of a month whose file cannot be opened: the values of the months before do not go on in it. */
function* beginWithGap(files: NewFiles, key: string): Steps<void> {
  const tags = new Set<string>()
  for (const month of files.keys().filter((month) => month < key)) {
    for (const tag of files.read(month, (file) => file.tags) ?? []) tags.add(tag)
    yield
  }
  const ts = monthSpan(key).start
  const gaps = Array.from(tags, (tag) => ({ tag, ts, v: null, q: 0 }))
  if (gaps.length > 0) files.write(key, gaps)
}

/** Takes shorter spans where a page is damaged, until only its samples are missing. */
function* readableSamples(
  file: MonthFile,
  tag: string,
  { start, end }: { start: number; end: number },
): Generator<HistorianSample[]> {
  let from = start
  let span = end - start
  // Whether a value is known up to `from`. At first it is the last one of the month before.
  let isKnown = true
  while (from < end) {
    const to = Math.min(from + span, end) - 1
    try {
      const rows = file.samples(tag, from, to, SAMPLES_PER_STEP)
      const samples = rows.map(([ts, v, q]) => ({ tag, ts, v, q })).filter(isPlausible(from, to))
      from = rows.length < SAMPLES_PER_STEP ? to + 1 : (samples.at(-1)?.ts ?? to) + 1
      span *= 2
      isKnown ||= samples.length > 0
      yield samples
    } catch (error) {
      if (!isDamage(error) && !isUnreadable(error)) throw error
      // A gap ends the last value before the damaged page: else it would seem to last until the next sample that can be
      // read.
      yield isKnown && span <= SHORTEST_SPAN_MS ? [{ tag, ts: from, v: null, q: 0 }] : []
      if (span > SHORTEST_SPAN_MS) span /= 2
      else {
        from = to + 1
        isKnown = false
      }
    }
  }
}

/** Not all damage shows as an error. */
function isPlausible(from: number, to: number): (sample: HistorianSample) => boolean {
  return ({ ts, v, q }) =>
    ts >= from && ts <= to && (v === null || typeof v === 'number') && [0, 64, 192].includes(q)
}

/** All damaged files that are kept. Those that were read back come first, since they are worth least. */
function allKept(folder: string): string[] {
  return [...filesLike(folder, READ_BACK_NAME), ...damagedFiles(folder)]
}

/** In the order in which they were put aside. */
function filesLike(folder: string, pattern: RegExp): string[] {
  const names = readdirSync(folder).filter((name) => pattern.test(name))
  const moment = (name: string) => name.slice(-'2025-06-01T12-00-00-000Z.db'.length)
  return names.sort((a, b) => (moment(a) < moment(b) ? -1 : 1))
}

/** SQLite finds the log of a database by the name of the file. */
const SUFFIXES = ['', '-wal', '-shm']

function rename(folder: string, from: string, to: string): void {
  for (const suffix of SUFFIXES) {
    const file = join(folder, from + suffix)
    if (existsSync(file)) moveDurably(file, join(folder, to + suffix))
  }
}

export function removeDatabase(path: string): void {
  for (const suffix of SUFFIXES) rmSync(path + suffix, { force: true })
}
