import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { watchWrites } from '../../test-support/killed-processes/watched-writes.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { SecretStore } from './password-store.ts'

const KEY = Buffer.alloc(32, 1)

let dir: string
let lines: string[]

beforeEach(() => {
  dir = temporaryFolder()
  lines = []
})

const log = (level: string, message: string) => lines.push(`${level}: ${message}`)
const open = (key: Buffer | undefined = KEY) => new SecretStore({ dir, key, log })
const withoutKey = () => new SecretStore({ dir, log })
const file = () => join(dir, 'secrets.json')
const content = () => JSON.parse(readFileSync(file(), 'utf8'))

test('stores passwords sealed and finds them again', () => {
  open().setMany(
    new Map([
      ['database:b', 'pässword'],
      ['connection:a', 'x'.repeat(1024)],
    ]),
  )
  expect(readFileSync(file(), 'utf8')).not.toContain('pässword')
  const store = open()
  expect(store.get('database:b')).toBe('pässword')
  expect(store.refs()).toEqual(['connection:a', 'database:b'])
  expect(store.status(['none', 'connection:a'])).toEqual([
    { ref: 'none', set: false },
    { ref: 'connection:a', set: true, at: expect.stringMatching(/^\d{4}-.*Z$/) },
  ])
})

test.each([
  ['good', '', 'Enter a password'],
  ['bad name', 'x', 'A password name uses letters, digits and _ . : - (at most 128 characters)'],
  ['__proto__', 'x', 'A password name uses letters, digits and _ . : - (at most 128 characters)'],
])('refuses all when one is refused: "%s"', (ref, value, message) => {
  const store = open()
  const attempt = () => store.setMany(new Map([['first', 'fine']]).set(ref, value))
  expect(attempt).toThrow(expect.objectContaining({ code: 'invalid', message }))
  expect(store.refs()).toEqual([])
  expect(store.get(ref)).toBeUndefined()
  expect(existsSync(file())).toBe(false)
})

test('without the data key names and times are known, passwords are not', () => {
  open().set('a', 'x')
  const store = withoutKey()
  expect(store.available).toBe(false)
  expect(store.get('a')).toBeUndefined()
  expect(store.status(['a'])).toEqual([{ ref: 'a', set: false, at: expect.any(String) }])
  expect(() => store.set('bad name', '')).toThrow(expect.objectContaining({ code: 'secrets_unavailable' }))
})

test('a password opens only under its own name and with its own key', () => {
  open().set('a', 'x')
  const { a } = content().entries
  writeFileSync(file(), JSON.stringify({ v: 2, entries: { a, b: a, c: null, d: { ct: 5 } } }))
  const store = open()
  expect(store.refs()).toEqual(['a', 'b'])
  expect(store.get('b')).toBeUndefined()
  expect(open(Buffer.alloc(32, 2)).get('a')).toBeUndefined()
  expect(lines).toEqual([
    "error: the stored password b does not open with this station's data key",
    "error: the stored password a does not open with this station's data key",
  ])
})

describe('sets aside what it cannot use', () => {
  test.each([
    [
      'a damaged file',
      { 'secrets.json': '{' },
      ['secrets.damaged.bak'],
      /^error: secrets\.json could not be read/,
    ],
    [
      'a damaged file beside an older one',
      { 'secrets.json': '{', 'secrets.damaged.bak': '' },
      [expect.stringMatching(/^secrets\.damaged\.\d+\.bak$/), 'secrets.damaged.bak'],
      /^error: /,
    ],
    [
      'the first format',
      { 'secrets.json': '{"v":1}', 'secret.key': '' },
      ['secret.v1.key.bak', 'secrets.v1.json.bak'],
      /^warn: the old station password store \(v1\)/,
    ],
    ['no record', { 'secrets.json': 'null' }, ['secrets.v1.json.bak'], /^warn: /],
    ['a left-over key', { 'secret.key': '' }, ['secret.v1.key.bak'], /^warn: /],
  ])('%s', (_name, files, kept, line) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(join(dir, name), text)
    expect(open().refs()).toEqual([])
    expect(readdirSync(dir).sort()).toEqual(kept)
    expect(lines).toEqual([expect.stringMatching(line)])
  })
})

test('a file that cannot be read for a while keeps its passwords, and nothing takes its place', () => {
  open().set('a', 'x')
  renameSync(file(), `${file()}.away`)
  // Reading a folder fails, also for an administrator.
  mkdirSync(file())
  const store = open()
  expect(store.get('a')).toBeUndefined()
  expect(() => store.set('b', 'y')).toThrow(expect.objectContaining({ code: 'secrets_unavailable' }))
  store.restore(store.snapshot())
  expect(lines).toEqual([expect.stringContaining('The connection passwords cannot be read (EISDIR')])

  rmSync(file(), { recursive: true })
  renameSync(`${file()}.away`, file())
  // A deploy that fails puts this back.
  expect([...store.snapshot().entries.keys()]).toEqual(['a'])
  expect(store.get('a')).toBe('x')
  store.set('b', 'y')
  expect(open().refs()).toEqual(['a', 'b'])
})

test('a snapshot puts back what was there', () => {
  const store = open()
  store.set('a', 'old')
  const snapshot = store.snapshot()
  store.setMany(
    new Map([
      ['a', 'new'],
      ['b', 'x'],
    ]),
  )
  store.restore(snapshot)
  expect(open().refs()).toEqual(['a'])
  expect(open().get('a')).toBe('old')
})

test('a password that cannot be stored is not there', () => {
  const store = open()
  store.set('a', 'old')
  const endWatch = watchWrites(() => {
    throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' })
  })
  try {
    expect(() => store.set('a', 'new')).toThrow('The password could not be stored: the disk is full')
    expect(() => store.set('b', 'x')).toThrow()
  } finally {
    endWatch()
  }
  expect([store.get('a'), store.refs()]).toEqual(['old', ['a']])
})

test('in memory mode nothing touches the folder', () => {
  const folder = join(dir, 'none')
  const store = new SecretStore({ dir: folder, memory: true, log })
  store.set('a', 'x')
  store.restore(store.snapshot())
  expect(store.get('a')).toBe('x')
  expect(store.refs()).toEqual(['a'])
  expect(store.status(['a', 'b'])).toEqual([
    { ref: 'a', set: true },
    { ref: 'b', set: false },
  ])
  expect(existsSync(folder)).toBe(false)
})
