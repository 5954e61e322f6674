import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, messageOf } from '@zelmora/basics'
import { KEYCHAIN_UNAVAILABLE, SECRETS_FILE, writePrivateFile } from '@zelmora/basics/node'
import type { SecretStatus } from '@zelmora/plugin-api'
import { isSecretRef, secretValueProblem } from '@zelmora/project-schema'
import { SecretError } from '../base/errors.ts'
import type { Log } from '../base/log.ts'
import { unwrap, type Wrapped, wrap } from './data-key.ts'

/** What each password is sealed for, followed by "|" and its name. Stored files depend on this text. */
const SEALED_FOR = 'zelmora connection password v2'
/** The key file of the store's first version. */
const OLD_KEY_FILE = 'secret.key'

interface SealedPassword extends Wrapped {
  /** When it was sealed, ISO 8601, UTC. */
  at: string
}

interface SecretStoreOptions {
  /** The data folder. */
  dir: string
  /** The station's data key, if it can be had. */
  key?: Buffer | undefined
  /** Keeps the passwords in memory and never touches the folder. */
  memory?: boolean | undefined
  log: Log
}

export interface SecretSnapshot {
  entries: ReadonlyMap<string, SealedPassword>
  plain: ReadonlyMap<string, string>
}

/**
 * The passwords of connections and databases by the names that a project gives them, each sealed on its own under
 * the station's data key. No client ever gets one.
 */
export class SecretStore {
  readonly available: boolean
  readonly #dir: string
  readonly #key: Buffer | undefined
  readonly #memory: boolean
  readonly #log: Log
  #entries = new Map<string, SealedPassword>()
  /** The passwords in memory mode, in which nothing is stored. */
  #plain = new Map<string, string>()
  /** Why the stored passwords are not known. Until they are, nothing may take their place. */
  #unread: Error | undefined

  constructor({ dir, key, memory = false, log }: SecretStoreOptions) {
    this.#dir = dir
    this.#key = key
    this.#memory = memory
    this.#log = log
    this.available = memory || key !== undefined
    if (!memory) this.#open()
  }

  set(ref: string, value: string): void {
    this.setMany(new Map([[ref, value]]))
  }

  /** Stores all of the passwords, or none when a name or value is refused. */
  setMany(values: ReadonlyMap<string, string>): void {
    if (!this.available) throw new SecretError('secrets_unavailable', KEYCHAIN_UNAVAILABLE)
    for (const [ref, value] of values) {
      if (!isSecretRef(ref)) {
        const rule = 'A password name uses letters, digits and _ . : - (at most 128 characters)'
        throw new SecretError('invalid', rule)
      }
      const problem = secretValueProblem(value)
      if (problem) throw new SecretError('invalid', problem)
    }
    this.#assertRead()
    const before = this.snapshot()
    for (const [ref, value] of values) {
      if (this.#key && !this.#memory) this.#entries.set(ref, seal(this.#key, ref, value))
      else this.#plain.set(ref, value)
    }
    try {
      this.#save()
    } catch (cause) {
      this.#entries = new Map(before.entries)
      const isFull = (cause as NodeJS.ErrnoException).code === 'ENOSPC'
      const reason = isFull ? 'the disk is full' : messageOf(cause)
      throw new Error(`The password could not be stored: ${reason}`, { cause })
    }
  }

  get(ref: string): string | undefined {
    if (this.#memory) return this.#plain.get(ref)
    if (this.#unread) this.#open()
    const entry = this.#entries.get(ref)
    if (!this.#key || !entry) return undefined
    try {
      return unwrap(this.#key, entry, sealedFor(ref)).toString('utf8')
    } catch {
      this.#log('error', `the stored password ${ref} does not open with this station's data key`)
      return undefined
    }
  }

  refs(): string[] {
    return [...this.#entries.keys(), ...this.#plain.keys()].sort()
  }

  status(refs: readonly string[]): SecretStatus[] {
    return refs.map((ref) => {
      const at = this.#entries.get(ref)?.at
      return {
        ref,
        set: this.available && (this.#entries.has(ref) || this.#plain.has(ref)),
        ...(at !== undefined && { at }),
      }
    })
  }

  snapshot(): SecretSnapshot {
    if (this.#unread) this.#open()
    return { entries: new Map(this.#entries), plain: new Map(this.#plain) }
  }

  restore(snapshot: SecretSnapshot): void {
    this.#entries = new Map(snapshot.entries)
    this.#plain = new Map(snapshot.plain)
    if (this.available && !this.#unread) this.#save()
  }

  #assertRead(): void {
    if (this.#unread) this.#open()
    if (this.#unread) throw new SecretError('secrets_unavailable', cannotRead(this.#unread))
  }

  #save(): void {
    if (this.#memory) return
    const content = { v: 2, entries: Object.fromEntries(this.#entries) }
    writePrivateFile(join(this.#dir, SECRETS_FILE), JSON.stringify(content, null, 2))
  }

  /** Reads the stored entries, also without a key: their names and times are shown all the same. */
  #open(): void {
    mkdirSync(this.#dir, { recursive: true })
    const file = join(this.#dir, SECRETS_FILE)
    let text: string
    try {
      text = readFileSync(file, 'utf8')
      this.#unread = undefined
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') {
        this.#unread = undefined
        if (existsSync(join(this.#dir, OLD_KEY_FILE))) this.#retireOldStore()
        return
      }
      if (!this.#unread) this.#log('error', cannotRead(error as Error))
      this.#unread = error as Error
      return
    }
    let content: unknown
    try {
      content = JSON.parse(text)
    } catch {
      this.#moveAside(SECRETS_FILE, 'secrets.damaged.bak')
      const consequence = 'it is kept as secrets.damaged.bak and the connection passwords must be set again'
      this.#log('error', `${SECRETS_FILE} could not be read; ${consequence}`)
      return
    }
    if (!isRecord(content) || content.v !== 2) {
      this.#retireOldStore()
      return
    }
    for (const [ref, entry] of Object.entries(isRecord(content.entries) ? content.entries : {})) {
      if (isSecretRef(ref) && isRecord(entry) && typeof entry.ct === 'string') {
        this.#entries.set(ref, entry as unknown as SealedPassword)
      }
    }
  }

  #retireOldStore(): void {
    this.#moveAside(SECRETS_FILE, 'secrets.v1.json.bak')
    this.#moveAside(OLD_KEY_FILE, 'secret.v1.key.bak')
    const consequence = 'is kept as secrets.v1.json.bak and not used; set the connection passwords again'
    this.#log('warn', `the old station password store (v1) ${consequence}`)
  }

  #moveAside(name: string, keptName: string): void {
    const file = join(this.#dir, name)
    if (!existsSync(file)) return
    const kept = join(this.#dir, keptName)
    renameSync(file, existsSync(kept) ? kept.replace(/\.bak$/, `.${Date.now()}.bak`) : kept)
  }
}

/** The file may belong to somebody else since it was restored, or its disk may be away. */
function cannotRead({ message }: Error): string {
  return `The connection passwords cannot be read (${message}). Make ${SECRETS_FILE} readable, and restart the station.`
}

function seal(key: Buffer, ref: string, password: string): SealedPassword {
  return { ...wrap(key, Buffer.from(password), sealedFor(ref)), at: new Date().toISOString() }
}

/**
 * What a password is sealed for. The name is part of it, so that a password which is moved to another name does not
 * open.
 */
function sealedFor(ref: string): string {
  return `${SEALED_FOR}|${ref}`
}
