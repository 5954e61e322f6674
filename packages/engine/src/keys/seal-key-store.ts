import type { KeyObject } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@zelmora/basics'
import { KEYCHAIN_UNAVAILABLE, SEAL_FILE, writePrivateFile } from '@zelmora/basics/node'
import type { KeyState, SealIdentity } from '@zelmora/plugin-api'
import { generateSealKeyPair, sealPrivateKey } from '@zelmora/project-schema/node'
import type { Log } from '../base/log.ts'
import { type DataKeyState, unwrap, type Wrapped, wrap } from './data-key.ts'

/** What the private key is sealed for. Stored files depend on this text. */
const WRAPPED_FOR = 'zelmora seal key v1'

interface PublicPart {
  publicKey: string
  fingerprint: string
  createdAt: string
}

/**
 * The station's key pair for sealed passwords files. Its public half tells others how to seal for this station; its
 * private half opens what they sealed and never leaves this process in the clear.
 */
export class SealKeyStore {
  readonly #dataKey: DataKeyState
  readonly #file: string
  readonly #log: Log
  #privateKey: KeyObject | undefined
  #publicPart: PublicPart | undefined

  constructor(dataDir: string, dataKey: DataKeyState, log: Log) {
    this.#dataKey = dataKey
    this.#file = join(dataDir, SEAL_FILE)
    this.#log = log
    if (existsSync(this.#file)) this.#open()
    else if (dataKey.key) this.#create(dataKey.key)
  }

  get state(): KeyState {
    return this.#privateKey ? 'ok' : 'key_unavailable'
  }

  /**
   * The fingerprint of the public key. Absent without the private key, since nothing that was sealed for this station
   * could be read then.
   */
  get fingerprint(): string | undefined {
    return this.#privateKey && this.#publicPart?.fingerprint
  }

  identity(): SealIdentity {
    const { storage, warning } = this.#dataKey
    return {
      state: this.state,
      ...this.#publicPart,
      storage,
      warning: this.#privateKey ? warning : (warning ?? KEYCHAIN_UNAVAILABLE),
    }
  }

  /** Only for opening sealed passwords files inside the engine. */
  privateKey(): KeyObject | undefined {
    return this.#privateKey
  }

  #open(): void {
    const content = readRecord(this.#file)
    if (!content) {
      this.#log('error', `seal key: ${SEAL_FILE} cannot be read; it is kept as it is`)
      return
    }
    const { publicKey, fingerprint, createdAt, wrapped } = content
    if (typeof publicKey === 'string' && typeof fingerprint === 'string') {
      this.#publicPart = { publicKey, fingerprint, createdAt: typeof createdAt === 'string' ? createdAt : '' }
    }
    if (!this.#dataKey.key || !wrapped) return
    try {
      const opened = sealPrivateKey(unwrap(this.#dataKey.key, wrapped as Wrapped, WRAPPED_FOR))
      if (opened.publicKey !== publicKey) throw new Error('the public key is that of another pair')
      this.#privateKey = opened.key
    } catch {
      const problem = `the data key does not open ${SEAL_FILE}; the file is kept.`
      this.#log('error', `seal key: ${problem} ${KEYCHAIN_UNAVAILABLE}`)
    }
  }

  #create(dataKey: Buffer): void {
    const { publicKey, fingerprint, privateKeyDer } = generateSealKeyPair()
    const publicPart = { publicKey, fingerprint, createdAt: new Date().toISOString() }
    const wrapped = wrap(dataKey, privateKeyDer, WRAPPED_FOR)
    writePrivateFile(this.#file, JSON.stringify({ v: 1, alg: 'X25519', ...publicPart, wrapped }, null, 2))
    this.#publicPart = publicPart
    this.#privateKey = sealPrivateKey(privateKeyDer).key
    this.#log('info', `seal key created: ${fingerprint}`)
  }
}

function readRecord(file: string): Record<string, unknown> | undefined {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(content) ? content : undefined
  } catch {
    return undefined
  }
}
