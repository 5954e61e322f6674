/*
 * Puts a downloaded kit through the engine, either to inspect it or to install it, and keeps the
 * stored release in step with what happened. Both paths raise the failure count and write it to
 * the record before the engine sees the kit, then put the old release back or clear the count once
 * the engine has coped. `install` lets one installation run at a time and turns the engine's error
 * codes into an outcome or a recorded failure. After success it notes the result, reports it and
 * clears up the kit, in that order.
 */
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

/** "changed": the station runs another project than the one with which the release was compared. */
export type Outcome = 'installed' | 'no longer empty' | 'changed'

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

  async storedKit(station: PairedStation, release: StoredRelease): Promise<Kit> {
    const kit = await station.during(this.#parts.kit.read(release))
    if (kit) return kit
    // The client sends the stored `etag` with its question; without it, the platform's next answer
    // brings the release, and so its kit, again.
    this.#parts.record.change({ etag: undefined })
    throw new Error(KIT_MISSING)
  }

  async inspect(
    station: PairedStation,
    release: StoredRelease,
    { bytes, secrets }: Kit,
  ): Promise<KitVerdict> {
    const begun = await this.#begin(station, { ...release, state: 'downloading' })
    try {
      const verdict = await station.during(this.#parts.engine.call('inspectKit', { data: bytes, secrets }))
      // `release` still holds the old count and state, so writing it back takes the attempt
      // counted by `#begin` off again.
      this.#setRelease(release)
      return verdict
    } catch (error) {
      // Once the pairing has ended, the record may have been started over or belong to a new one,
      // so nothing may be written to it here.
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
    // An unset count is taken as 0: the first attempt stores 1, and an attempt after two failures
    // stores 3.
    const begun = { ...release, failedInstalls: (release.failedInstalls ?? 0) + 1 }
    this.#setRelease(begun)
    return begun
  }

  async #fail(station: PairedStation, release: StoredRelease, error: unknown): Promise<never> {
    const failure = hasEndedEngine(error) ? new Error(INTERRUPTED) : (error as Error)
    const { message } = failure
    this.#setRelease({ ...release, state: 'failed', message })
    // The record keeps the whole message, while the report carries at most its first 400
    // characters.
    await this.#parts.report(station, release, 'failed', message.slice(0, 400))
    throw failure
  }

  /** Installs a release. It goes on with this one, whatever the platform offers meanwhile. */
  async install(
    station: PairedStation,
    release: StoredRelease,
    installation: Installation,
  ): Promise<Outcome> {
    // No `await` stands between this check and setting the flag, so two calls cannot both get
    // through.
    if (this.#isInstalling) throw new Error(NO_RELEASE)
    this.#isInstalling = true
    try {
      // The `await` matters: without it, `finally` would lower the flag while the installation
      // still runs.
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
    // Comes before `#begin`, so a missing kit does not count as a failed attempt.
    const kit = await this.storedKit(station, release)
    const { comparedWith, releaseId, site, version } = release
    const warning = warningOf(release)
    const begun = await this.#begin(station, { ...release, state: 'installing', message: warning })
    await this.#parts.report(station, release, 'installing')
    let seen: string
    try {
      const installed = this.#parts.engine.call('installKit', {
        data: kit.bytes,
        secrets: kit.secrets,
        station: site ?? undefined,
        actor,
        comment: comment ?? `remote release ${version}${forSite(release)}`,
        requireFresh,
        replaces: comparedWith,
      })
      seen = (await station.during(installed)).file
    } catch (error) {
      if (station.ended) throw error
      const code = codeOf(error)
      if (code !== 'not_fresh' && code !== 'changed') {
        // A busy engine has not tried the kit, so the old count is kept. With one earlier failure,
        // "busy" stores 1 and another error stores 2; the state becomes "failed" either way.
        return this.#fail(station, code === 'busy' ? release : begun, error)
      }
      this.#setRelease(release)
      return code === 'changed' ? 'changed' : 'no longer empty'
    }
    const at = this.#parts.now().toISOString()
    // The client's poll compares `seen` with the value it read earlier, and so notices an
    // installation that ended meanwhile.
    this.#parts.record.note({
      installedReleaseId: releaseId,
      installedSite: site ?? undefined,
      seen,
      release: { ...release, state: 'installed', message: warning, at, failedInstalls: undefined },
    })
    await this.#parts.report(station, release, 'installed', warning)
    await station.during(this.#parts.kit.clearUp(this.#parts.log))
    return 'installed'
  }

  /**
   * Replaces the whole stored release, so callers spread the old one to keep its other fields.
   */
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

export function warningOf({ passwords }: StoredRelease): string | undefined {
  return passwords && PASSWORDS_WARNINGS[passwords]
}

/**
 * Starts with a space so that it can follow other text: the site "north" gives " for north", no
 * site gives an empty string.
 */
export function forSite({ site }: StoredRelease): string {
  return site ? ` for ${site}` : ''
}
