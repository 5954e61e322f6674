import type { Steps } from '../base/slices.ts'
import { damagedMonths } from './damaged-months.ts'
import { monthFileName, monthSpan } from './month-file.ts'
import type { MonthFiles } from './month-files.ts'

const DAY = 86_400_000
/** Deleting so many samples takes some 20 ms. */
const ROWS_PER_STEP = 20_000

export interface RetentionAction {
  /** The name of the month file. */
  file: string
  action: 'drop' | 'delete'
  /** `rows`: how many samples were deleted; absent when the whole file went. */
  tags: { tag: string; retentionDays: number; rows?: number | undefined }[]
}

interface RetentionRules {
  /** How long every tag is kept at least. */
  floorDays: number
  /** How long any tag is kept. */
  longestDays: number
  /** How long a tag is kept; never below the floor. */
  daysOf(tag: string): number
}

/**
 * Deletes what has expired at `now` and returns the names of the files that went as a whole. A file that fails does
 * not keep the others from being pruned, else the disk would fill up; the first failure is thrown at the end.
 */
export function* pruneMonths(
  files: MonthFiles,
  rules: RetentionRules,
  now: number,
  report: (action: RetentionAction) => void,
): Steps<string[]> {
  const dropped: string[] = []
  const failures: unknown[] = []
  for (const key of new Set([...files.keys(), ...damagedMonths(files.folder)].sort())) {
    if (monthSpan(key).start >= now - rules.floorDays * DAY) continue
    try {
      if (yield* pruneMonth(files, key, rules, now, report)) dropped.push(monthFileName(key))
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
  return dropped
}

/** Returns whether the whole file went. */
function* pruneMonth(
  files: MonthFiles,
  key: string,
  rules: RetentionRules,
  now: number,
  report: (action: RetentionAction) => void,
): Steps<boolean> {
  const file = monthFileName(key)
  const isPast = monthSpan(key).end <= now - rules.longestDays * DAY
  let names: readonly string[] | undefined
  try {
    names = files.read(key, ({ tags }) => tags)
  } catch (error) {
    // A full disk has no room to open the file, and only deleting the file gives it some.
    if (!isPast) throw error
  }
  if (!names) {
    if (!isPast) return false
    files.drop(key)
    report({ file, action: 'drop', tags: [] })
    return true
  }
  const tags = names.map((tag) => {
    const retentionDays = rules.daysOf(tag)
    const cutoff = now - retentionDays * DAY
    return { tag, retentionDays, cutoff, expired: monthSpan(key).end <= cutoff }
  })
  const live = tags.filter((tag) => !tag.expired)
  const expired = tags.filter((tag) => tag.expired)
  if (expired.length > 0 && live.length === 0) {
    files.drop(key)
    report({ file, action: 'drop', tags: expired.map(({ tag, retentionDays }) => ({ tag, retentionDays })) })
    return true
  }

  const deleted: RetentionAction['tags'] = []
  try {
    for (const { tag, retentionDays, cutoff } of [...live, ...expired]) {
      const rows = yield* deleteBefore(files, key, tag, cutoff)
      if (rows > 0) deleted.push({ tag, retentionDays, rows })
    }
  } finally {
    if (deleted.length > 0) report({ file, action: 'delete', tags: deleted })
  }
  return false
}

/** Deletes in portions. */
function* deleteBefore(files: MonthFiles, key: string, tag: string, cutoff: number): Steps<number> {
  let rows = 0
  for (;;) {
    const deleted = files.deleteOldest(key, tag, cutoff, ROWS_PER_STEP)
    yield
    if (deleted === 0) return rows
    rows += deleted
  }
}
