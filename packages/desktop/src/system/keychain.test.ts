/*
 * Checks `SystemKeychain` against entries in memory, whose shared `state` lets a test lock or
 * empty the keychain between calls. The last test replaces the entry by one that never answers and
 * moves a fake clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type KeychainEntry, SystemKeychain } from './keychain.ts'

/** A keychain in memory that can be locked. */
function keychain() {
  const state = { locked: false, secret: null as Uint8Array | null }
  const entry: KeychainEntry = {
    async getSecret() {
      if (state.locked) throw new Error('NoStorageAccess')
      return state.secret
    },
    async setSecret(secret) {
      if (state.locked) throw new Error('NoStorageAccess')
      state.secret = secret
    },
  }
  return { state, chain: new SystemKeychain(() => entry) }
}

afterEach(() => {
  vi.useRealTimers()
})

test('what it encrypted opens with the same keychain only', async () => {
  const { state, chain } = keychain()
  const sealed = await chain.encrypt('pässword')
  // Each encryption draws a new nonce, so equal texts give different bytes.
  expect(await chain.encrypt('pässword')).not.toEqual(sealed)
  expect(await chain.decrypt(sealed)).toBe('pässword')

  state.locked = true
  await expect(chain.decrypt(sealed)).rejects.toThrow('NoStorageAccess')
  state.locked = false
  // The keychain was exchanged: reading must not give the new one a key.
  state.secret = null
  await expect(chain.decrypt(sealed)).rejects.toThrow('does not hold the key')
  expect(state.secret).toBeNull()
  // Stores a new key, under which the authentication tag of the old data no longer fits.
  await chain.encrypt('new')
  await expect(chain.decrypt(sealed)).rejects.toThrow()
})

test('is not available where the system has none', async () => {
  const chain = new SystemKeychain(() => {
    throw new Error('PlatformFailure')
  })
  expect(await chain.available()).toBe(false)
  expect(await keychain().chain.available()).toBe(true)
})

test('counts as locked while a question to unlock it stands open, and asks only once', async () => {
  vi.useFakeTimers()
  let asked = 0
  const chain = new SystemKeychain(() => ({
    getSecret() {
      asked += 1
      return new Promise(() => {})
    },
    setSecret: async () => {},
  }))
  for (let time = 0; time < 2; time += 1) {
    // The expectation is attached before the clock moves, or the rejection would come while
    // nothing handles it.
    const refused = expect(chain.decrypt(Buffer.alloc(40))).rejects.toThrow('The keychain is locked')
    await vi.advanceTimersByTimeAsync(10_000)
    await refused
  }
  // The second call queues behind the first, still open request, so it runs into its own time
  // limit without reaching `getSecret`.
  expect(asked).toBe(1)
})
