/*
 * Runs the seal key store and the data key functions against real files in a temporary folder that
 * is new for each test. Opening a store twice on the same folder plays a restart: the second one
 * must find what the first one wrote. Between two openings the tests remove, damage or edit a
 * file, then check the state, the logged lines and that the files on disk stayed as they were. The
 * last tests cover a reset and the wrapping of a single value.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { FILE_KEY_WARNING, KEYCHAIN_UNAVAILABLE, keepAsBackup } from '@zelmora/basics/node'
import type { HostDataKey } from '@zelmora/plugin-api'
import { beforeEach, describe, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { resetFileDataKey, resolveDataKey, unwrap, wrap } from './data-key.ts'
import { SealKeyStore } from './seal-key-store.ts'

let dataDir: string
let lines: string[]

beforeEach(() => {
  dataDir = temporaryFolder()
  lines = []
})

const path = (name: string) => join(dataDir, name)
/**
 * Equal arguments give equal keys, so two calls of hostKey(32) open each other's files, while
 * hostKey(32, 2) stands for a different key of valid length.
 */
const hostKey = (bytes: number, fill = 1): HostDataKey => ({
  state: 'ok',
  key: Buffer.alloc(bytes, fill).toString('base64'),
  storage: 'os-keychain',
  warning: 'a warning of the host',
})
/**
 * Resolves the data key anew on each call, as a start does. Without a host key it comes from
 * data.key in the folder. Log lines of successive openings collect in the same array.
 */
const open = (host?: HostDataKey) =>
  new SealKeyStore(dataDir, resolveDataKey(dataDir, host), (level, message) =>
    lines.push(`${level}: ${message}`),
  )

test('a new station makes its keys, readable by their owner only, and finds them again', () => {
  const first = open()
  expect(first.identity()).toMatchObject({ state: 'ok', storage: 'file (0600)', warning: FILE_KEY_WARNING })
  // Comparing the whole array also shows that nothing else was logged.
  expect(lines).toEqual([`info: seal key created: ${first.fingerprint}`])
  expect(readdirSync(dataDir).sort()).toEqual(['data.key', 'seal-key.json'])
  // Windows does not keep these POSIX permission bits, so the mode is checked elsewhere only.
  if (process.platform !== 'win32') {
    for (const name of readdirSync(dataDir)) expect(statSync(path(name)).mode & 0o777).toBe(0o600)
  }
  const again = open()
  expect(again.identity()).toEqual(first.identity())
  expect(again.privateKey()!.equals(first.privateKey()!)).toBe(true)
})

describe('a data key that cannot be had', () => {
  test.each([
    ['missing', () => rmSync(path('data.key')), 'data.key is missing. '],
    ['damaged', () => writeFileSync(path('data.key'), 'c2hvcnQ='), 'data.key is damaged. '],
  ])('%s: nothing is made anew, and the identity is still known', (_name, harm, reason) => {
    const { fingerprint } = open()
    harm()
    // Listed after the harm, so a data.key made anew in the "missing" case would show up as an
    // extra name.
    const files = readdirSync(dataDir)
    const store = open()
    const warning = `${reason}${KEYCHAIN_UNAVAILABLE}`
    expect(store.identity()).toMatchObject({ state: 'key_unavailable', fingerprint, warning })
    // The identity takes its fingerprint from the readable part of the file, whereas this getter
    // answers only while the private key is open.
    expect(store.fingerprint).toBeUndefined()
    expect(store.privateKey()).toBeUndefined()
    expect(readdirSync(dataDir)).toEqual(files)
  })

  test.each([
    ['a key of 31 bytes', hostKey(31), KEYCHAIN_UNAVAILABLE],
    ['a locked keychain', { state: 'key_unavailable', storage: 'os-keychain' }, KEYCHAIN_UNAVAILABLE],
    ['a reason of the host', { ...hostKey(32), state: 'key_unavailable' }, 'a warning of the host'],
  ] as const)('%s', (_name, host, warning) => {
    expect(resolveDataKey(dataDir, host)).toEqual({
      state: 'key_unavailable',
      storage: 'os-keychain',
      warning,
    })
    expect(open(host).state).toBe('key_unavailable')
    // A host key that cannot be used does not lead to a data.key in the folder instead, and
    // without a data key no seal key is written.
    expect(readdirSync(dataDir)).toEqual([])
  })
})

describe('a seal key file that does not open is kept as it is', () => {
  const edit = (change: object) =>
    writeFileSync(path('seal-key.json'), JSON.stringify({ ...JSON.parse(readSealFile()), ...change }))
  const readSealFile = () => readFileSync(path('seal-key.json'), 'utf8')

  // The edited public key still unwraps, but differs from the one derived from the private key.
  // The number 7 passes the check for a present value and fails on unwrapping. The text null is
  // valid JSON but no record, so it counts as unreadable.
  test.each([
    ['another data key', () => {}, hostKey(32, 2), 'the data key does not open'],
    [
      'an edited public key',
      () => edit({ publicKey: 'zmpk1_other' }),
      hostKey(32),
      'the data key does not open',
    ],
    ['a damaged private key', () => edit({ wrapped: 7 }), hostKey(32), 'the data key does not open'],
    ['no JSON', () => writeFileSync(path('seal-key.json'), '{"v":'), hostKey(32), 'cannot be read'],
    ['no record', () => writeFileSync(path('seal-key.json'), 'null'), hostKey(32), 'cannot be read'],
  ])('%s', (_name, harm, host, message) => {
    open(hostKey(32))
    harm()
    const content = readSealFile()
    expect(open(host).state).toBe('key_unavailable')
    expect(lines.at(-1)).toMatch(/^error: seal key: /)
    expect(lines.at(-1)).toContain(message)
    expect(readSealFile()).toBe(content)
  })
})

test('a reset keeps the old files and makes new keys', () => {
  const { fingerprint } = open()
  const kept: string[] = []
  keepAsBackup(path('seal-key.json'), (message) => kept.push(message))
  // No passwords were stored here, so there is no such file and no message: two messages are
  // expected from three calls.
  keepAsBackup(path('secrets.json'), (message) => kept.push(message))
  expect(resetFileDataKey(dataDir, (message) => kept.push(message)).state).toBe('ok')
  expect(kept).toEqual([
    expect.stringMatching(
      /^kept seal-key\.json as seal-key\.json\.\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.bak$/,
    ),
    expect.stringMatching(/^kept data\.key as data\.key\..*\.bak$/),
  ])
  // Works because the old seal key file was moved away. Had it stayed, the store would have tried
  // to open it with the new data key and made no new pair.
  expect(open().fingerprint).not.toBe(fingerprint)
})

test('a wrapped value opens only with its key, its purpose and its every byte', () => {
  const key = Buffer.alloc(32, 1)
  const wrapped = wrap(key, Buffer.from('secret'), 'for this')
  expect(unwrap(key, wrapped, 'for this').toString()).toBe('secret')
  expect(() => unwrap(Buffer.alloc(32, 2), wrapped, 'for this')).toThrow()
  expect(() => unwrap(key, wrapped, 'for that')).toThrow()
  const changed = Buffer.from(wrapped.ct, 'base64')
  // Flips a single bit, which is enough for unwrapping to throw rather than return altered bytes.
  changed[0]! ^= 1
  expect(() => unwrap(key, { ...wrapped, ct: changed.toString('base64') }, 'for this')).toThrow()
})
