import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import {
  DATA_KEY_BYTES,
  FILE_KEY_WARNING,
  KEYCHAIN_UNAVAILABLE,
  keepAsBackup,
  sealedUnderAKey,
  writePrivateFile,
} from '@zelmora/basics/node'
import type { HostDataKey, KeyState } from '@zelmora/plugin-api'

export const DATA_KEY_FILE = 'data.key'

const FILE_STORAGE = 'file (0600)'
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** The key that seals what the station keeps encrypted in its data folder. */
export interface DataKeyState {
  state: KeyState
  /** Present only with the state "ok". */
  key?: Buffer | undefined
  /** Where the key lives, in words. */
  storage: string
  warning?: string | undefined
}

/** Nonce and ciphertext with its tag, both in base64. */
export interface Wrapped {
  n: string
  ct: string
}

/**
 * The data key of the host's keychain or, without a host, of the station's own file. A key that cannot be had is
 * never replaced by a new one: what the old one sealed would be lost.
 */
export function resolveDataKey(dataDir: string, host?: HostDataKey): DataKeyState {
  return host ? hostKey(host) : fileKey(dataDir)
}

function hostKey({ state, key: text, storage, warning }: HostDataKey): DataKeyState {
  if (state !== 'ok' || !text) return unavailable(storage, warning ?? KEYCHAIN_UNAVAILABLE)
  const key = Buffer.from(text, 'base64')
  return key.length === DATA_KEY_BYTES
    ? { state: 'ok', key, storage, warning }
    : unavailable(storage, KEYCHAIN_UNAVAILABLE)
}

function fileKey(dataDir: string): DataKeyState {
  const file = join(dataDir, DATA_KEY_FILE)
  if (existsSync(file)) {
    let text: string
    try {
      text = readFileSync(file, 'utf8')
    } catch (error) {
      return unavailable(FILE_STORAGE, `data.key cannot be read: ${messageOf(error)}`)
    }
    const key = Buffer.from(text.trim(), 'base64')
    return key.length === DATA_KEY_BYTES
      ? { state: 'ok', key, storage: FILE_STORAGE, warning: FILE_KEY_WARNING }
      : unavailable(FILE_STORAGE, `data.key is damaged. ${KEYCHAIN_UNAVAILABLE}`)
  }
  if (sealedUnderAKey(dataDir)) {
    return unavailable(FILE_STORAGE, `data.key is missing. ${KEYCHAIN_UNAVAILABLE}`)
  }
  mkdirSync(dataDir, { recursive: true })
  const key = randomBytes(DATA_KEY_BYTES)
  writePrivateFile(file, key.toString('base64'))
  return { state: 'ok', key, storage: FILE_STORAGE, warning: FILE_KEY_WARNING }
}

function unavailable(storage: string, warning: string): DataKeyState {
  return { state: 'key_unavailable', storage, warning }
}

/** Moves the key file aside and makes a new key. The files that the old key sealed must have been moved before. */
export function resetFileDataKey(dataDir: string, log: (message: string) => void): DataKeyState {
  keepAsBackup(join(dataDir, DATA_KEY_FILE), log)
  return resolveDataKey(dataDir)
}

/** Encrypts with AES-256-GCM. The value opens only with the same `aad`, which names what it is for. */
export function wrap(key: Buffer, data: Uint8Array, aad: string): Wrapped {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(Buffer.from(aad))
  const sealed = Buffer.concat([cipher.update(data), cipher.final(), cipher.getAuthTag()])
  return { n: nonce.toString('base64'), ct: sealed.toString('base64') }
}

/** Fails when the key, the `aad` or the value is another than when it was wrapped. */
export function unwrap(key: Buffer, { n, ct }: Wrapped, aad: string): Buffer {
  const sealed = Buffer.from(ct, 'base64')
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(n, 'base64'), {
    authTagLength: TAG_BYTES,
  })
    .setAAD(Buffer.from(aad))
    .setAuthTag(sealed.subarray(-TAG_BYTES))
  return Buffer.concat([decipher.update(sealed.subarray(0, -TAG_BYTES)), decipher.final()])
}
