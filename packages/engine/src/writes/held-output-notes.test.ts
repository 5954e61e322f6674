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

/** Notes two held outputs. Answers the copy that was written last. */
function holdTwo(): string {
  const notes = open()
  notes.save([note('A')])
  const before = files().map((file) => readFileSync(file, 'utf8'))
  notes.save([note('A'), note('B')])
  return files().find((file, index) => readFileSync(file, 'utf8') !== before[index])!
}

const oneByteWrong = (file: string) => {
  const text = readFileSync(file, 'utf8')
  writeFileSync(file, `${text.slice(0, 100)}#${text.slice(101)}`)
}

test.each<[string, (newest: string, older: string) => void, string[]]>([
  ['the newer copy has a damaged byte', (newest) => oneByteWrong(newest), ['A', 'unknown outputs']],
  ['the newer copy is missing', (newest) => rmSync(newest), ['A', 'unknown outputs']],
  ['the older copy is damaged', (_, older) => oneByteWrong(older), ['A', 'B', 'unknown outputs']],
  ['both are damaged', (...both) => both.forEach(oneByteWrong), ['unknown outputs']],
])('what damaged notes may have told of is told once: %s', (_case, damage, expected) => {
  const newest = holdTwo()
  const older = files().find((file) => file !== newest)!
  damage(newest, older)
  for (let starts = 0; starts < 3; starts += 1) expect(tags()).toEqual(expected)
  expect(lines).toEqual([expect.stringContaining('may still be on')])

  // Both copies are whole again, and another damage is told in the same way.
  oneByteWrong(files()[0]!)
  expect(tags()).toEqual(expected)
  expect(lines).toHaveLength(2)
})

test('a first start that ended between its two copies has lost nothing', () => {
  open()
  const first = files().find((file) => readFileSync(file, 'utf8').includes('"number":1,'))!
  rmSync(files().find((file) => file !== first)!)
  expect([tags(), lines]).toEqual([[], []])
})
