import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { type HeldOutputNote, openHeldOutputNotes } from './held-output-notes.ts'

const note = (tag: string): HeldOutputNote => ({
  tag,
  place: `coil ${tag}`,
  holdId: tag,
  safeValue: false,
  user: 'eva',
  source: { kind: 'ui' },
})

let folder: string
let lines: string[]
const files = () => [1, 2].map((copy) => join(folder, `held-outputs-${copy}.txt`))
const open = (db = openMemoryDb()) => openHeldOutputNotes(folder, db, (_level, line) => lines.push(line))
const tags = () => open().notes.map(({ tag }) => tag)

beforeEach(() => {
  folder = temporaryFolder()
  lines = []
})

test('notes are written in room that was reserved, and grow beyond it', () => {
  const sizes = () => files().map((file) => statSync(file).size)
  const notes = open()
  const reserved = sizes()
  for (const names of [['A'], ['A', 'B'], ['B']]) {
    notes.save(names.map(note))
    expect(tags()).toEqual(names)
  }
  expect(sizes()).toEqual(reserved)

  const many = Array.from({ length: 2000 }, (_, index) => `Output ${index}`)
  notes.save(many.map(note))
  expect(tags()).toEqual(many)
  notes.save([note('A')])
  expect(tags()).toEqual(['A'])
})

test('a copy that is damaged or missing leaves the one before, and is made anew', () => {
  const notes = open()
  notes.save([note('A')])
  const before = files().map((file) => readFileSync(file, 'utf8'))
  notes.save([note('A'), note('B')])
  const newest = files().findIndex((file, index) => readFileSync(file, 'utf8') !== before[index])
  writeFileSync(files()[newest]!, before[newest]!.slice(0, 100))
  expect(tags()).toEqual(['A'])
  rmSync(files()[0]!)
  expect(tags()).toEqual(['A'])
  rmSync(files()[1]!)
  expect(tags()).toEqual(['A'])
  expect(lines).toEqual([])

  for (const file of files()) writeFileSync(file, 'x')
  expect(tags()).toEqual(['unknown outputs'])
  expect(lines).toEqual([expect.stringContaining('may still be on')])
  expect(tags()).toEqual(['unknown outputs'])
  expect(lines).toHaveLength(1)
})

test('the notes of an earlier build are taken over once, and not from a backup', () => {
  const earlier = () => {
    const db = openMemoryDb()
    db.exec(`
      CREATE TABLE held_outputs (
        tag TEXT PRIMARY KEY, hold_id TEXT NOT NULL, safe_value TEXT NOT NULL, user TEXT NOT NULL, station TEXT,
        source TEXT NOT NULL
      );
      INSERT INTO held_outputs VALUES ('Motor', 'h', 'false', 'eva', NULL, '{"kind":"ui"}')`)
    return db
  }
  const db = earlier()
  const notes = open(db)
  expect(notes.notes).toMatchObject([{ tag: 'Motor', place: '', safeValue: false }])
  expect(db.prepare("SELECT name FROM sqlite_schema WHERE name = 'held_outputs'").all()).toEqual([])
  expect(tags()).toEqual(['Motor'])
  notes.save([])
  expect(open(earlier()).notes).toEqual([])
})
