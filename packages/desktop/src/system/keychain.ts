import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { AsyncEntry } from '@napi-rs/keyring'
import type { Keychain } from '../platform.ts'

/** How long a request to unlock the keychain may stand open before it counts as locked. */
const UNLOCK_LIMIT_MS = 10_000
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** The part of the system's keychain that is used: one secret under the application's name. */
export interface KeychainEntry {
  getSecret(): Promise<ArrayLike<number> | null>
  setSecret(secret: Uint8Array): Promise<void>
}

/**
 * Keeps one random key in the system's keychain, which encrypts any number of texts. Only the first encryption makes
 * the key. Reading never does, so that a keychain that was exchanged is noticed.
 */
export class SystemKeychain implements Keychain {
  /**
   * Whether a request to the keychain is open. While the keychain is locked, it stays open until the user has answered,
   * and Node cannot exit before.
   */
  isAsking = false
  readonly #openEntry: () => KeychainEntry
  #lastRequest: Promise<unknown> = Promise.resolve()

  constructor(openEntry: () => KeychainEntry) {
    this.#openEntry = openEntry
  }

  async available(): Promise<boolean> {
    try {
      this.#openEntry()
      return true
    } catch {
      return false
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const key = await this.#request(async (entry) => (await readKey(entry)) ?? makeKey(entry))
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
  }

  async decrypt(data: Uint8Array): Promise<string> {
    const key = await this.#request(readKey)
    if (!key) throw new Error('The keychain does not hold the key of this data')
    const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    }).setAuthTag(data.subarray(-TAG_BYTES))
    const text = decipher.update(data.subarray(NONCE_BYTES, -TAG_BYTES))
    return Buffer.concat([text, decipher.final()]).toString('utf8')
  }

  /** Makes one request at a time: each that stays open occupies one of the few threads that Node has for files, too. */
  #request<Result>(run: (entry: KeychainEntry) => Promise<Result>): Promise<Result> {
    const result = this.#lastRequest.then(async () => {
      this.isAsking = true
      try {
        return await run(this.#openEntry())
      } finally {
        this.isAsking = false
      }
    })
    this.#lastRequest = result.catch(() => {})
    return unlessLocked(result)
  }
}

async function readKey(entry: KeychainEntry): Promise<Uint8Array | undefined> {
  const secret = await entry.getSecret()
  return secret ? Uint8Array.from(secret) : undefined
}

async function makeKey(entry: KeychainEntry): Promise<Uint8Array> {
  const key = randomBytes(KEY_BYTES)
  await entry.setSecret(key)
  return key
}

async function unlessLocked<Result>(request: Promise<Result>): Promise<Result> {
  let limit: NodeJS.Timeout | undefined
  const late = new Promise<never>((_resolve, reject) => {
    limit = setTimeout(() => reject(new Error('The keychain is locked')), UNLOCK_LIMIT_MS)
  })
  try {
    return await Promise.race([request, late])
  } finally {
    clearTimeout(limit)
  }
}

export function systemEntry(appName: string): KeychainEntry {
  // The package's other store on Linux forgets everything at a restart of the machine.
  return new AsyncEntry(appName, 'data key', { linux: { store: 'secret-service' } })
}
