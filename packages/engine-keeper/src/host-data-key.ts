import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@zelmora/basics'
import {
  copyDurably,
  DATA_KEY_BYTES,
  FILE_KEY_WARNING,
  KEYCHAIN_UNAVAILABLE,
  moveDurably,
  SEAL_FILE,
  sealedUnderAKey,
  writePrivateFile,
} from '@zelmora/basics/node'
import type { Keychain } from '@zelmora/desktop'
import type { HostDataKey } from '@zelmora/plugin-api'

/**
 * The file with the key of an engine that has a host. An engine that runs by itself keeps its key in `ENGINE_KEY_FILE`.
 */
const HOST_KEY_FILE = 'data-key.json'
const ENGINE_KEY_FILE = 'data.key'

export type SecretBoxKind = 'os-keychain' | 'file (0600)'

/** Encrypts the texts that the main process keeps in files. */
interface SecretBox {
  readonly kind: SecretBoxKind
  encrypt(text: string): Promise<string>
  /** Fails while the keychain is locked, and for texts that were encrypted by another keychain. */
  decrypt(text: string): Promise<string>
}

/** Only encodes: the owner-only mode of the file that holds the text protects it. */
const FILE_BOX: SecretBox = {
  kind: 'file (0600)',
  encrypt: async (text) => Buffer.from(text, 'utf8').toString('base64'),
  decrypt: async (text) => Buffer.from(text, 'base64').toString('utf8'),
}

/** The box for new texts: the best that there is now. */
export async function secretBoxFor(keychain: Keychain): Promise<SecretBox> {
  return secretBoxOf((await keychain.available()) ? 'os-keychain' : 'file (0600)', keychain)
}

/** The box in which a stored text was put, whatever boxes there are now. */
export function secretBoxOf(kind: SecretBoxKind, keychain: Keychain): SecretBox {
  if (kind === 'file (0600)') return FILE_BOX
  return {
    kind,
    encrypt: async (text) => Buffer.from(await keychain.encrypt(text)).toString('base64'),
    decrypt: (text) => keychain.decrypt(Buffer.from(text, 'base64')),
  }
}

export interface StoredHostKey extends HostDataKey {
  storage: SecretBoxKind
  /** Whether this call has made the key. */
  created?: true
}

/**
 * Reads the station's data key. Makes one only where nothing can have been sealed yet: in place of a lost key, a new
 * one would open nothing.
 */
export async function loadDataKey(dataDir: string, box: SecretBox): Promise<StoredHostKey> {
  let text: string
  try {
    text = readFileSync(join(dataDir, HOST_KEY_FILE), 'utf8')
  } catch (error) {
    if (!isMissing(error)) return unavailable(box.kind, `${HOST_KEY_FILE} cannot be read.`)
    return sealedUnderAKey(dataDir)
      ? unavailable(box.kind, `${HOST_KEY_FILE} is missing.`)
      : createDataKey(dataDir, box)
  }
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch {
    return unavailable(box.kind, `${HOST_KEY_FILE} cannot be read.`)
  }
  if (!isRecord(stored) || stored.v !== 1 || typeof stored.wrapped !== 'string') {
    return unavailable(box.kind, `${HOST_KEY_FILE} is damaged.`)
  }
  if (stored.storage !== 'os-keychain') {
    return isKey(stored.wrapped)
      ? { state: 'ok', key: stored.wrapped, storage: 'file (0600)', warning: FILE_KEY_WARNING }
      : unavailable('file (0600)', `${HOST_KEY_FILE} is damaged.`)
  }
  const key = box.kind === 'os-keychain' ? await box.decrypt(stored.wrapped).catch(() => '') : ''
  return isKey(key) ? { state: 'ok', key, storage: 'os-keychain' } : unavailable('os-keychain')
}

/**
 * Replaces the data key together with what `reseal` seals under it. The old key is kept beside the new one, and takes
 * its place again when `reseal` fails before the station has a new seal key.
 */
export async function resetDataKey<Result>(
  dataDir: string,
  box: SecretBox,
  reseal: (key: StoredHostKey) => Promise<Result>,
): Promise<Result> {
  const file = join(dataDir, HOST_KEY_FILE)
  const kept = `${file}.${new Date().toISOString().replace(/[:.]/g, '-')}.bak`
  const hadKey = copyIfThere(file, kept)
  const sealedBefore = contentOf(join(dataDir, SEAL_FILE))
  const key = await createDataKey(dataDir, box)
  try {
    return await reseal(key)
  } catch (error) {
    if (hadKey && contentOf(join(dataDir, SEAL_FILE)) === sealedBefore) moveDurably(kept, file)
    throw error
  }
}

async function createDataKey(dataDir: string, box: SecretBox): Promise<StoredHostKey> {
  const key = randomBytes(DATA_KEY_BYTES).toString('base64')
  mkdirSync(dataDir, { recursive: true })
  storeKey(dataDir, box.kind, box.kind === 'os-keychain' ? await box.encrypt(key) : key)
  return {
    state: 'ok',
    key,
    storage: box.kind,
    ...(box.kind === 'file (0600)' && { warning: FILE_KEY_WARNING }),
    created: true,
  }
}

function storeKey(dataDir: string, storage: SecretBoxKind, wrapped: string): void {
  writePrivateFile(join(dataDir, HOST_KEY_FILE), JSON.stringify({ v: 1, storage, wrapped }, null, 2))
}

/** Takes over the key of an engine that ran by itself, so that its passwords can be read with a window, too. */
export function adoptEngineKey(dataDir: string): void {
  const key = contentOf(join(dataDir, ENGINE_KEY_FILE))
  if (key && !existsSync(join(dataDir, HOST_KEY_FILE))) storeKey(dataDir, 'file (0600)', key.trim())
}

function unavailable(storage: SecretBoxKind, reason?: string): StoredHostKey {
  const warning = reason ? `${reason} ${KEYCHAIN_UNAVAILABLE}` : KEYCHAIN_UNAVAILABLE
  return { state: 'key_unavailable', storage, warning }
}

function isKey(text: string): boolean {
  return Buffer.from(text, 'base64').length === DATA_KEY_BYTES
}

function copyIfThere(file: string, copy: string): boolean {
  try {
    copyDurably(file, copy)
    return true
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

function contentOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT'
}
