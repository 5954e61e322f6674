/*
 * Runs the data key's life against real files: making, loading, adopting, refusing and resetting
 * it. Each test gets its own temporary folder and a fake keychain whose `state` it may change
 * midway. `load` asks the keychain anew each time, so such a change takes effect at the next load,
 * while the files carry over from one load to the next.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { FILE_KEY_WARNING, KEYCHAIN_UNAVAILABLE } from '@zelmora/basics/node'
import type { Keychain } from '@zelmora/desktop'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { adoptEngineKey, loadDataKey, resetDataKey, secretBoxFor } from './host-data-key.ts'

let dataDir: string
let keychain: Keychain & { state: 'open' | 'locked' | 'none' }

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'data-key-test-'))
  keychain = {
    state: 'open',
    // A locked keychain still counts as available, so it fails only at `decrypt`; with 'none' the
    // file box is chosen instead.
    available: async () => keychain.state !== 'none',
    async encrypt(text) {
      if (keychain.state !== 'open') throw new Error('locked')
      // Reversing is enough to make the stored text differ from the key, and `decrypt` undoes it.
      return Buffer.from(text).reverse()
    },
    async decrypt(data) {
      if (keychain.state !== 'open') throw new Error('locked')
      return Buffer.from(data).reverse().toString()
    },
  }
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

const put = (name: string, content: string) => writeFileSync(join(dataDir, name), content)
const load = async () => loadDataKey(dataDir, await secretBoxFor(keychain))

test('a key is made once, and opens only with the keychain that keeps it', async () => {
  const made = await load()
  expect(made).toMatchObject({ state: 'ok', storage: 'os-keychain', created: true })
  expect(Buffer.from(made.key!, 'base64')).toHaveLength(32)
  // `toEqual` also proves that `created` is gone: the second load read the key and made none.
  expect(await load()).toEqual({ state: 'ok', key: made.key, storage: 'os-keychain' })
  expect(readFileSync(join(dataDir, 'data-key.json'), 'utf8')).not.toContain(made.key)
  expect(statSync(join(dataDir, 'data-key.json')).mode & 0o777).toBe(0o600)
  // Locked, `decrypt` rejects; with none, it is not even tried. Both report the storage named in
  // the file, not the box at hand.
  for (const state of ['locked', 'none'] as const) {
    keychain.state = state
    const gone = { state: 'key_unavailable', storage: 'os-keychain', warning: KEYCHAIN_UNAVAILABLE }
    expect(await load()).toEqual(gone)
  }
  // The failed loads must have left the file as it was.
  keychain.state = 'open'
  expect((await load()).key).toBe(made.key)
})

test('without a keychain the key lies in the file, and says so', async () => {
  keychain.state = 'none'
  const { key } = await load()
  // An open keychain changes nothing now: the storage noted in the file decides how the key is
  // read.
  keychain.state = 'open'
  expect(await load()).toEqual({ state: 'ok', key, storage: 'file (0600)', warning: FILE_KEY_WARNING })
})

test('takes over the key of an engine that ran without a host, but never for one of its own', async () => {
  const [first, second] = [1, 2].map((byte) => Buffer.alloc(32, byte).toString('base64'))
  for (const key of [first, second]) {
    // The newline has to be trimmed off. In the second round data-key.json already exists, so the
    // second key is ignored.
    put('data.key', `${key}\n`)
    adoptEngineKey(dataDir)
    expect(await load()).toMatchObject({ state: 'ok', key: first, storage: 'file (0600)' })
  }
})

describe('never makes a new key', () => {
  // One byte short of the 32 that a key needs.
  const shortKey = JSON.stringify({
    v: 1,
    storage: 'file (0600)',
    wrapped: Buffer.alloc(31).toString('base64'),
  })
  // The first two rows leave the key file out but show that something was sealed; the others spoil
  // the key file itself.
  test.each([
    ['for a sealed seal key', 'seal-key.json', '{"wrapped":{"n":"","ct":""}}', 'data-key.json is missing.'],
    ['for sealed passwords', 'secrets.json', '{"v":2}', 'data-key.json is missing.'],
    ['over an empty file', 'data-key.json', '', 'data-key.json cannot be read.'],
    ['over another version', 'data-key.json', '{"v":2,"wrapped":""}', 'data-key.json is damaged.'],
    ['over a key cut short', 'data-key.json', shortKey, 'data-key.json is damaged.'],
  ])('%s', async (_case, file, content, reason) => {
    put(file, content)
    expect(await load()).toMatchObject({
      state: 'key_unavailable',
      warning: `${reason} ${KEYCHAIN_UNAVAILABLE}`,
    })
    // A refusal writes nothing, so the file that was put there stays the only one.
    expect(readdirSync(dataDir)).toEqual([file])
  })

  test('over one that cannot be read', async () => {
    // Reading a folder fails with another error than a missing file does, so no key may be made
    // here either.
    mkdirSync(join(dataDir, 'data-key.json'))
    expect((await load()).warning).toMatch('data-key.json cannot be read.')
  })
})

describe('a reset', () => {
  const reset = async (reseal: () => Promise<unknown>) =>
    resetDataKey(dataDir, await secretBoxFor(keychain), reseal)
  const backups = () => readdirSync(dataDir).filter((name) => /^data-key\.json\..*Z\.bak$/.test(name))

  test('keeps the old key beside the new one', async () => {
    const old = await load()
    await reset(async () => {})
    expect((await load()).key).not.toBe(old.key)
    expect(backups()).toHaveLength(1)
  })

  test('that the engine refuses brings the old key back, with all it sealed', async () => {
    const old = await load()
    // The seal file stays the same through the failed reset, which is the sign that the old key is
    // still needed.
    put('seal-key.json', '{"wrapped":"old"}')
    await expect(reset(() => Promise.reject(new Error('stopped')))).rejects.toThrow('stopped')
    expect((await load()).key).toBe(old.key)
    // The copy was moved back into place, not copied, so none is left.
    expect(backups()).toEqual([])
  })

  test('that fails after the new seal key was made keeps the new key', async () => {
    const old = await load()
    put('seal-key.json', '{"wrapped":"old"}')
    const failing = reset(async () => {
      // The seal file has changed before the failure, so going back to the old key would no longer
      // fit it.
      put('seal-key.json', '{"wrapped":"new"}')
      throw new Error('audit failed')
    })
    await expect(failing).rejects.toThrow('audit failed')
    expect((await load()).key).not.toBe(old.key)
  })
})
