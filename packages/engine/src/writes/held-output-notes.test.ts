import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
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
const open = () => openHeldOutputNotes(folder, (_level, line) => lines.push(line))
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
