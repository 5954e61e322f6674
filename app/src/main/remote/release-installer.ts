import type { EngineHost } from '@zelmora/engine-keeper'
import type { KitVerdict } from '@zelmora/plugin-api'
import type { PairedStation, Passwords } from './platform-api.ts'
import { INTERRUPTED, type RemoteRecord, type StoredRelease } from './remote-record.ts'
import type { Kit, StoredKit } from './stored-kit.ts'

const PASSWORDS_WARNINGS: Partial<Record<Passwords['passwords'], string>> = {
  missing: 'Installed without connection passwords: pair this station again',
  unchecked: "Installed without connection passwords: confirm this station's seal key in Account, Stations",
}
export const NO_RELEASE = 'No release waiting'
export const ANOTHER_PROJECT =
  'Another deployment runs here than when this release came. Look at what this one would change, then install it.'
const KIT_MISSING = 'The downloaded kit is missing; it will be fetched again'

interface ReleaseInstallerParts {
  engine: Pick<EngineHost, 'call'>
  record: RemoteRecord
  kit: StoredKit
  log: EngineHost['logLine']
  now(): Date
  /** Tells the platform how far the release is. */
  report(station: PairedStation, release: StoredRelease, state: string, message?: string): Promise<void>
}

/** "compared anew": another project runs than the one that the release was compared with. */
export type Outcome = 'installed' | 'no longer empty' | 'compared anew'

export interface Installation {
  actor: string
  comment?: string
  /** Installs only while the station has neither a project nor an account. */
  requireFresh?: boolean
}

/** Hands releases to the engine, and counts the attempts that fail or take the engine down. */
export class ReleaseInstaller {
  readonly #parts: ReleaseInstallerParts
  #isInstalling = false

  constructor(parts: ReleaseInstallerParts) {
    this.#parts = parts
  }

  get isInstalling(): boolean {
    return this.#isInstalling
  }

  /** The package that runs, or is to be loaded. */
  async deployed(station: PairedStation): Promise<string | null> {
    return (await station.during(this.#parts.engine.call('stationState'))).deployed ?? null
  }

  async inspect(
    station: PairedStation,
    release: StoredRelease,
    { bytes, secrets }: Kit,
  ): Promise<KitVerdict> {
    const begun = await this.#begin(station, release)
    try {
      const verdict = await station.during(this.#parts.engine.call('inspectKit', { data: bytes, secrets }))
      this.#setRelease(release)
      return verdict
    } catch (error) {
      if (station.ended) throw error
      if (hasEndedEngine(error)) return this.#fail(station, begun, error)
      this.#setRelease(release)
      throw error
    }
  }

  /**
   * To be called before the engine gets a kit. The attempt counts as a failure from its beginning, since it may take
   * the engine or the whole station down. It does not begin without an engine; one that starts answers once it runs.
   */
  async #begin(station: PairedStation, release: StoredRelease): Promise<StoredRelease> {
    await station.during(this.#parts.engine.call('stationState'))
    const begun = { ...release, failedInstalls: (release.failedInstalls ?? 0) + 1 }
    this.#setRelease(begun)
    return begun
  }

  async #fail(station: PairedStation, release: StoredRelease, error: unknown): Promise<never> {
    const failure = hasEndedEngine(error) ? new Error(INTERRUPTED) : (error as Error)
    const { message } = failure
    this.#setRelease({ ...release, state: 'failed', message })
    await this.#parts.report(station, release, 'failed', message.slice(0, 400))
    throw failure
  }

  /** Installs a release. It goes on with this one, whatever the platform offers meanwhile. */
  async install(
    station: PairedStation,
    release: StoredRelease,
    installation: Installation,
  ): Promise<Outcome> {
    if (this.#isInstalling) throw new Error(NO_RELEASE)
    this.#isInstalling = true
    try {
      return await this.#install(station, release, installation)
    } finally {
      this.#isInstalling = false
    }
  }

  async #install(
    station: PairedStation,
    release: StoredRelease,
    { actor, comment, requireFresh = false }: Installation,
  ): Promise<Outcome> {
    const kit = await station.during(this.#parts.kit.read(release))
    if (!kit) {
      this.#parts.record.change({ etag: undefined })
      throw new Error(KIT_MISSING)
    }
    const { releaseId, site, version } = release
    const warning = warningOf(release)
    const begun = await this.#begin(station, { ...release, state: 'installing', message: warning })
    await this.#parts.report(station, release, 'installing')
    if (!requireFresh && release.replaces !== undefined) {
      const replaces = await this.deployed(station)
      if (replaces !== release.replaces) return this.#compareAnew(station, { ...release, replaces }, kit)
    }
    try {
      const installed = this.#parts.engine.call('installKit', {
        data: kit.bytes,
        secrets: kit.secrets,
        station: site ?? undefined,
        actor,
        comment: comment ?? `remote release ${version}${forSite(release)}`,
        requireFresh,
      })
      await station.during(installed)
    } catch (error) {
      if (station.ended) throw error
      const code = codeOf(error)
      if (requireFresh && code === 'not_fresh') return 'no longer empty'
      return this.#fail(station, code === 'busy' ? release : begun, error)
    }
    const at = this.#parts.now().toISOString()
    this.#parts.record.note({
      installedReleaseId: releaseId,
      installedSite: site ?? undefined,
      release: { ...release, state: 'installed', message: warning, at, failedInstalls: undefined },
    })
    await this.#parts.report(station, release, 'installed', warning)
    await station.during(this.#parts.kit.clearUp(this.#parts.log))
    return 'installed'
  }

  /** Whoever installs the release now decides on what it would change of the project that has come meanwhile. */
  async #compareAnew(station: PairedStation, release: StoredRelease, kit: Kit): Promise<Outcome> {
    const verdict = await this.inspect(station, release, kit)
    const siteValues = stationIn(verdict, release.site)?.changes
    this.#setRelease({ ...release, siteValues, state: 'awaiting-confirmation', message: ANOTHER_PROJECT })
    await this.#parts.report(station, release, 'awaiting-confirmation', ANOTHER_PROJECT)
    return 'compared anew'
  }

  #setRelease(release: StoredRelease): void {
    this.#parts.record.change({ release })
  }
}

function codeOf(error: unknown): string | undefined {
  return (error as { code?: string }).code
}

function hasEndedEngine(error: unknown): boolean {
  return codeOf(error) === 'engine_stopped'
}

/** The station in the kit that this one is. */
export function stationIn({ stations }: KitVerdict, site: string | null | undefined) {
  return stations.find((one) => one.site === site || one.path === site)
}

export function warningOf({ passwords }: StoredRelease): string | undefined {
  return passwords && PASSWORDS_WARNINGS[passwords]
}

export function forSite({ site }: StoredRelease): string {
  return site ? ` for ${site}` : ''
}
