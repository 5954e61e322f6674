import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { SecretsError, SITE_FILE } from '@zelmora/project-schema'
import {
  inspectSecrets,
  KEYCHAIN_UNAVAILABLE,
  openSecrets,
  type ReleaseManifest,
  replaceDurably,
  SECRETS_FILE,
} from '@zelmora/project-schema/node'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { SecretSnapshot } from '../keys/password-store.ts'
import type { StationKeys } from '../keys/station-keys.ts'
import { timeInFileName } from './deployment-files.ts'
import type { OpenedKit } from './opener/open-file.ts'
import type { ProjectState } from './project-state.ts'
import { findSiteFile } from './site-file.ts'

export interface KitParts {
  options: Pick<EngineOptions, 'dataDir' | 'previewMode' | 'siteDirs' | 'sitePath'>
  clock: Pick<Clock, 'now'>
  state: Pick<ProjectState, 'site'>
  keys: Pick<StationKeys, 'sealKey' | 'secrets'>
}

export interface KitOptions {
  /** A passwords file that came beside the kit and goes before the kit's own. */
  secrets?: string | undefined
  unlockCode?: string | undefined
}

interface KitPasswords {
  values: Map<string, string>
  unlock: 'station' | 'code'
}

/** The previous site files, for people to go back to. */
const SITE_BACKUPS_DIR = 'site-backups'

/** What a kit brings to this station beside its package. */
export class KitInstall {
  readonly release: ReleaseManifest
  /** Where the station's site file goes, and what it holds; absent when the kit has none. */
  readonly site: { path: string; text: string } | undefined
  readonly passwords: KitPasswords | undefined
  readonly #parts: KitParts
  #passwordsBefore: SecretSnapshot | undefined
  #passwordsWritten: SecretSnapshot | undefined

  /** Checks everything that can be checked. Nothing has changed when this throws. */
  constructor(parts: KitParts, { reason, release, secretsText, site }: OpenedKit, options: KitOptions) {
    if (reason !== undefined || !release) throw new RpcError('not_deployable', `Refused: ${reason}`)
    this.#parts = parts
    this.release = release
    this.passwords = openPasswords(parts, release, options.secrets ?? secretsText, options.unlockCode)
    if (!site) return
    if ('refusal' in site) throw new RpcError(site.refusal.code, site.refusal.message)
    this.site = { path: siteFileTarget(parts), text: site.text }
  }

  /** The files that `write` replaces. */
  get files(): string[] {
    const { dataDir, previewMode } = this.#parts.options
    return [
      ...(this.site ? [this.site.path] : []),
      // In a preview the passwords stay in memory.
      ...(this.passwords && !previewMode ? [join(dataDir, SECRETS_FILE)] : []),
    ]
  }

  write(): void {
    const { clock, keys, options } = this.#parts
    if (this.site) {
      const { path, text } = this.site
      if (existsSync(path)) {
        const backups = join(options.dataDir, SITE_BACKUPS_DIR)
        mkdirSync(backups, { recursive: true })
        copyFileSync(path, join(backups, `${timeInFileName(clock.now())}-${SITE_FILE}`))
      }
      mkdirSync(dirname(path), { recursive: true })
      replaceDurably(path, text)
    }
    if (this.passwords) {
      this.#passwordsBefore = keys.secrets.snapshot()
      try {
        keys.secrets.setMany(this.passwords.values)
      } finally {
        // Also after a failure: the file was not written then, but the store knows the new ones.
        this.#passwordsWritten = keys.secrets.snapshot()
      }
    }
  }

  /**
   * Brings the passwords before the kit back, but keeps what an engineer has set since. Comes after the files were put
   * back by whoever noted them: the noted ones know nothing of that.
   */
  restorePasswords(): void {
    const [before, written] = [this.#passwordsBefore, this.#passwordsWritten]
    if (!before || !written) return
    const { secrets } = this.#parts.keys
    const now = secrets.snapshot()
    secrets.restore({
      entries: withLaterOnes(before.entries, written.entries, now.entries),
      plain: withLaterOnes(before.plain, written.plain, now.plain),
    })
  }
}

type ByName<Password> = ReadonlyMap<string, Password>

function withLaterOnes<Password>(
  before: ByName<Password>,
  written: ByName<Password>,
  now: ByName<Password>,
): ByName<Password> {
  const later = [...now].filter(([ref, password]) => password !== written.get(ref))
  return new Map([...before, ...later])
}

function openPasswords(
  { keys }: KitParts,
  { projectId, releaseId }: ReleaseManifest,
  text: string | undefined,
  unlockCode: string | undefined,
): KitPasswords | undefined {
  if (text === undefined) return undefined
  if (!keys.secrets.available) throw new RpcError('secrets_unavailable', KEYCHAIN_UNAVAILABLE)
  try {
    const { sealKey } = keys
    const opensHere = inspectSecrets(text, { fingerprint: sealKey?.fingerprint }).unlock === 'station'
    const key = opensHere ? { sealKey: sealKey?.privateKey() } : { unlockCode }
    return {
      values: openSecrets(text, { projectId, releaseId, ...key }),
      unlock: opensHere ? 'station' : 'code',
    }
  } catch (error) {
    if (error instanceof SecretsError) throw new RpcError(error.code, error.message)
    throw error
  }
}

/** The file that the next load reads: one that exists goes before the one that the running project came with. */
function siteFileTarget({ options, state }: KitParts): string {
  if (options.sitePath) return resolve(options.sitePath)
  return findSiteFile(options) ?? state.site.source ?? join(options.dataDir, SITE_FILE)
}
