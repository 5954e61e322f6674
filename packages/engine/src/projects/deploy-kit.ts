import { join } from 'node:path'
import { KEYCHAIN_UNAVAILABLE, SECRETS_FILE } from '@zelmora/basics/node'
import type { ValueChange } from '@zelmora/plugin-api'
import { type Project, SecretsError } from '@zelmora/project-schema'
import { inspectSecrets, openSecrets, type ReleaseManifest } from '@zelmora/project-schema/node'
import { RpcError } from '../base/errors.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { SecretSnapshot } from '../keys/password-store.ts'
import type { StationKeys } from '../keys/station-keys.ts'
import { DeployedSiteFiles, type SiteFileParts } from './deployed-site-files.ts'
import type { ReplacedFile } from './interrupted-deploy.ts'
import type { OpenedKit } from './opener/open-file.ts'
import { type SiteChangeParts, siteChanges, siteValuesOf } from './site-changes.ts'
import { parseSiteText } from './site-file.ts'

export interface KitParts extends SiteFileParts, SiteChangeParts {
  options: SiteFileParts['options'] & Pick<EngineOptions, 'previewMode'>
  state: SiteFileParts['state'] & SiteChangeParts['state']
  keys: Pick<StationKeys, 'sealKey' | 'secrets'>
}

export interface KitOptions {
  /** A passwords file that came beside the kit. It is used in place of the kit's own. */
  secrets?: string | undefined
  unlockCode?: string | undefined
}

interface KitPasswords {
  values: Map<string, string>
  unlock: 'station' | 'code'
}

/** What a kit brings to this station beside its package. */
export class KitInstall {
  readonly release: ReleaseManifest
  /** The text of the station's site file; absent when the kit has none. */
  readonly #siteText: string | undefined
  readonly #siteFiles: DeployedSiteFiles
  readonly passwords: KitPasswords | undefined
  readonly #parts: KitParts
  #passwordsBefore: SecretSnapshot | undefined
  #passwordsWritten: SecretSnapshot | undefined

  /** Checks everything that can be checked. Nothing has changed when this throws. */
  constructor(parts: KitParts, { reason, release, secretsText, site }: OpenedKit, options: KitOptions) {
    if (reason !== undefined || !release) throw new RpcError('not_deployable', `Refused: ${reason}`)
    this.#parts = parts
    this.#siteFiles = new DeployedSiteFiles(parts)
    this.release = release
    this.passwords = openPasswords(parts, release, options.secrets ?? secretsText, options.unlockCode)
    if (!site) return
    if ('refusal' in site) throw new RpcError(site.refusal.code, site.refusal.message)
    this.#siteText = site.text
  }

  /** Where the site file is written to. */
  get sitePath(): string | undefined {
    return this.#siteText === undefined ? undefined : this.#siteFiles.path
  }

  /** What the site file changes on this station. */
  siteChanges(project: Project): ValueChange[] {
    if (this.#siteText === undefined) return []
    const site = parseSiteText(this.#siteText, project, this.#siteFiles.path)
    return siteChanges(this.#parts, siteValuesOf(project, site))
  }

  /** The files that `write` replaces. */
  get files(): ReplacedFile[] {
    const { dataDir, previewMode } = this.#parts.options
    return [
      ...(this.#siteText === undefined ? [] : this.#siteFiles.replacedBy(this.#siteText)),
      // In a preview the passwords stay in memory, so that no file is replaced.
      ...(this.passwords && !previewMode ? [{ path: join(dataDir, SECRETS_FILE) }] : []),
    ]
  }

  write(): void {
    const { keys } = this.#parts
    if (this.#siteText !== undefined) this.#siteFiles.replace(this.#siteText)
    if (this.passwords) {
      this.#passwordsBefore = keys.secrets.snapshot()
      keys.secrets.setMany(this.passwords.values)
      this.#passwordsWritten = keys.secrets.snapshot()
    }
  }

  /**
   * Brings the passwords from before the kit back, but keeps those that an engineer has set since. To be called after
   * the noted files were put back, since these do not have such later passwords.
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
