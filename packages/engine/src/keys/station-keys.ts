/*
 * Opens the data key and, with it, the password store and the seal key store, and keeps the
 * station's signing key apart from them. openKeys has to run before passwords can be read or set;
 * a reset moves the old files aside and runs it again. A new password is checked, stored,
 * recorded, and then handed on by restarting its readers. In a preview the passwords live in
 * memory and there is no seal key.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import {
  KEYCHAIN_UNAVAILABLE,
  keepAsBackup,
  SEAL_FILE,
  SECRETS_FILE,
  writePrivateFile,
} from '@zelmora/basics/node'
import type { HostDataKey, SealIdentity, SecretsStatus } from '@zelmora/plugin-api'
import { connectionSecretRef, isSecretRef, secretValueProblem } from '@zelmora/project-schema'
import { generateSigningKey, keyFingerprint } from '@zelmora/project-schema/node'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { RpcError, SecretError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { Drivers } from '../connections/drivers.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { DatabaseManager } from '../project-databases/database-manager.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { type DataKeyState, resetFileDataKey, resolveDataKey } from './data-key.ts'
import { SecretStore } from './password-store.ts'
import { SealKeyStore } from './seal-key-store.ts'

/**
 * Each part is narrowed to the members used here, so a test can pass plain objects. The options
 * are also written to: a reset replaces their dataKey.
 */
export interface StationKeysParts {
  options: Pick<EngineOptions, 'dataDir' | 'dataKey' | 'previewMode'>
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'running'>
  stores: { audit: Pick<AuditLog, 'log'> }
  sessions: Pick<ClientSessions, 'sessionUser'>
  drivers: Pick<Drivers, 'restartUsing'>
  databases: Pick<DatabaseManager, 'usedRefs' | 'restartUsing'>
}

const SIGNING_KEY_FILE = 'station-signing.pem'

/** The station's keys, and the passwords that one of them protects. */
export class StationKeys {
  readonly #parts: StationKeysParts
  /**
   * Holds until openKeys has run, so a status asked for too early reports no usable key.
   */
  #dataKey: DataKeyState = { state: 'key_unavailable', storage: 'none' }
  /**
   * Set by openSigningKey alone. A reset of the seal key leaves it as it is, so the station keeps
   * this fingerprint.
   */
  #signingFingerprint: string | undefined
  /** The passwords of connections and databases. Available once the keys are open. */
  secrets!: SecretStore
  /** Opens files that were sealed for this station. A preview has no such key. */
  sealKey: SealKeyStore | undefined

  constructor(parts: StationKeysParts) {
    this.#parts = parts
  }

  /**
   * Runs at the start and again in each reset, where it replaces both stores. Code that held on to
   * the earlier store objects would go on using the old keys, so read them from this class each
   * time.
   */
  openKeys(): void {
    const { log, options } = this.#parts
    const { dataDir, dataKey: host, previewMode } = options
    if (previewMode) {
      this.#dataKey = { state: 'ok', storage: 'memory' }
      this.secrets = new SecretStore({ dir: dataDir, memory: true, log: log.log })
      return
    }
    // Comes first because both stores are built with its result.
    this.#dataKey = resolveDataKey(dataDir, host)
    this.secrets = new SecretStore({ dir: dataDir, key: this.#dataKey.key, log: log.log })
    this.sealKey = new SealKeyStore(dataDir, this.#dataKey, log.log)
    // Both are checked, since a good data key can still meet a seal key file that it does not
    // open.
    if (this.#dataKey.state !== 'ok' || this.sealKey.state !== 'ok') {
      log.log('error', `seal key unavailable: ${KEYCHAIN_UNAVAILABLE}`)
    }
  }

  sealIdentity(): SealIdentity {
    if (!this.sealKey) return { state: 'none', storage: 'memory' }
    const identity = this.sealKey.identity()
    const { state, warning = KEYCHAIN_UNAVAILABLE } = this.#dataKey
    // A problem with the data key takes precedence over what the seal key store says, with the
    // host's warning if it gave one. The public key and fingerprint remain in the answer when the
    // file could be read.
    return state === 'ok' ? identity : { ...identity, state, warning }
  }

  /**
   * Makes new keys, for which this is the only way. What the old keys protected is kept aside, and the passwords must
   * be set again.
   */
  resetSealKey(actor: string, host: HostDataKey | undefined): SealIdentity {
    const { log, options } = this.#parts
    // Checked before any file is moved.
    if (options.previewMode) throw new RpcError('forbidden', 'Studio preview has no seal key')
    const kept = (message: string) => log.log('warn', `seal key reset: ${message}`)
    // Must happen before openKeys. A seal key file that stayed in place would be opened with the
    // new data key, fail, and keep a new pair from being made.
    keepAsBackup(join(options.dataDir, SEAL_FILE), kept)
    keepAsBackup(join(options.dataDir, SECRETS_FILE), kept)
    // With a host key, data.key is neither used nor moved. Without one, a new file key is made and
    // the old one kept aside.
    if (!host) resetFileDataKey(options.dataDir, kept)
    // openKeys reads the host key from the options, so it has to be put there first. Undefined
    // switches the station to the file key.
    options.dataKey = host
    this.openKeys()
    // No fingerprint exists when the new data key is unavailable. The reset is recorded even so.
    const target = this.sealKey?.fingerprint ?? '(none)'
    recordAfterwards(this.#parts, { user: actor, action: 'station.seal_key_reset', target })
    return this.sealIdentity()
  }

  /** Password names that the running connections read, with the ids of those connections. */
  usedSecretRefs(): Map<string, string[]> {
    const used = new Map<string, string[]>()
    // With no project running, the result is an empty map.
    for (const connection of this.#parts.state.running?.connections ?? []) {
      const ref = connectionSecretRef(connection)
      // Connections may share a name: with "a" and "b" both reading "shared", its list grows from
      // ["a"] to ["a", "b"].
      if (ref !== null) used.set(ref, [...(used.get(ref) ?? []), connection.id])
    }
    return used
  }

  secretsStatus(): SecretsStatus {
    const byConnections = this.usedSecretRefs()
    const byDatabases = this.#parts.databases.usedRefs()
    // The set lists a name once, however many sources mention it. Stored passwords that nothing
    // reads are included, so they stay visible.
    const refs = new Set([...byConnections.keys(), ...byDatabases.keys(), ...this.secrets.refs()])
    return {
      available: this.secrets.available,
      storage: this.#dataKey.storage,
      refs: this.secrets.status([...refs].sort()).map((status) => ({
        ...status,
        usedBy: byConnections.get(status.ref) ?? [],
        usedByDatabases: byDatabases.get(status.ref) ?? [],
      })),
    }
  }

  /** Stores a password and gives it to everything running that reads it. */
  async setSecret(session: Session, ref: string, value: string): Promise<true> {
    const { databases, drivers, sessions } = this.#parts
    if (!isSecretRef(ref)) {
      const rule = 'A password name uses letters, numbers and _ . : - (at most 128 characters)'
      throw new RpcError('invalid', rule)
    }
    const problem = secretValueProblem(value)
    if (problem) throw new RpcError('invalid', problem)
    try {
      this.secrets.set(ref, value)
    } catch (error) {
      // Turns the store's own error into one with a code for the client, such as
      // "secrets_unavailable". Other errors pass unchanged.
      throw error instanceof SecretError ? new RpcError(error.code, error.message) : error
    }
    // Follows the storing, so a failed attempt leaves no entry. The entry holds the name of the
    // password, not its value.
    recordAfterwards(this.#parts, {
      user: sessions.sessionUser(session),
      action: 'secret.set',
      target: ref,
    })
    // The new value is already stored, so what restarts now reads it. Databases wait until the
    // drivers are done.
    await drivers.restartUsing([ref])
    await databases.restartUsing([ref])
    return true
  }

  /** Makes the key by which the station is told from others, unless it has one. */
  openSigningKey(): void {
    const { log, options } = this.#parts
    const file = join(options.dataDir, SIGNING_KEY_FILE)
    // A file that exists is left alone even when damaged, since a new key would give the station
    // another fingerprint.
    if (!existsSync(file)) writePrivateFile(file, generateSigningKey().privateKeyPem)
    try {
      this.#signingFingerprint = keyFingerprint(readFileSync(file, 'utf8'))
    } catch (error) {
      // Nothing that runs needs this key, so a damaged one must not stop the start.
      log.log('error', `${SIGNING_KEY_FILE} cannot be read: ${messageOf(error)}`)
    }
  }

  stationFingerprint(): string | undefined {
    return this.#signingFingerprint
  }
}
