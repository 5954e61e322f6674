import type { KitVerdict } from '@zelmora/plugin-api'
import type { RuntimePolicyResult } from '@zelmora/project-schema'
import type { EngineHost } from '@zelmora/shell'
import { KIT_MAX_BYTES } from '../../shared/package-files.ts'
import { inTimeWindow } from '../time-window.ts'
import type { DesiredRelease, PairedStation, Passwords } from './platform-api.ts'
import { INTERRUPTED, type RemoteRecord, type StoredRelease } from './remote-record.ts'
import { type Kit, StoredKit, sha256Of } from './stored-kit.ts'

const FIRST_RELEASE_UNCHECKED =
  "Confirm this station's seal key in Account, Stations to install it automatically, or install it here."
const FIRST_RELEASE_COMMENT = 'First remote release on an empty station, installed without confirmation'
const PASSWORDS_WARNINGS: Partial<Record<Passwords['passwords'], string>> = {
  missing: 'Installed without connection passwords: pair this station again',
  unchecked: "Installed without connection passwords: confirm this station's seal key in Account, Stations",
}
const WRONG_HASH = 'Downloaded kit does not match the release (hash)'
const PASSWORDS_DO_NOT_OPEN = 'the connection passwords do not open on this station'
const NO_RELEASE = 'No release waiting'
const ANOTHER_PROJECT =
  'Another deployment runs here than when this release came. Look at what this one would change, then install it.'
const KIT_MISSING = 'The downloaded kit is missing; it will be fetched again'

/** After so many failed installations in a row, a release no longer interrupts the plant by itself. */
const MOST_FAILED_INSTALLS = 3

export interface ReleaseFlowOptions {
  dataDir: string
  engine: Pick<EngineHost, 'call'>
  stationFresh(): Promise<boolean>
  policy(): Pick<RuntimePolicyResult['effective'], 'remoteDeploy' | 'deployWindow'>
  log: EngineHost['logLine']
  appVersion: string
  os: string
  now(): Date
}

/** "compared anew": another project runs than the one that the release was compared with. */
type Outcome = 'installed' | 'no longer empty' | 'compared anew'

interface Installation {
  actor: string
  comment?: string
  /** Installs only while the station has neither a project nor an account. */
  requireFresh?: boolean
}

/** Downloads, checks and installs the release that the platform wants on this station. */
export class ReleaseFlow {
  readonly #record: RemoteRecord
  readonly #options: ReleaseFlowOptions
  readonly #kit: StoredKit
  #installing = false

  constructor(record: RemoteRecord, options: ReleaseFlowOptions) {
    this.#record = record
    this.#options = options
    this.#kit = new StoredKit(options.dataDir)
  }

  /** Whether an installation runs. It may be one of an earlier pairing, since nothing can stop it. */
  get installing(): boolean {
    return this.#installing
  }

  /**
   * Whether a first release waits for the confirmation of the seal key, which the platform may have given meanwhile.
   */
  get awaitsSealKey(): boolean {
    const { release } = this.#record.data
    return release?.firstRelease === true && release.state === 'awaiting-confirmation'
  }

  /** The release that no longer installs by itself, since it failed too often. */
  get gaveUp(): boolean {
    const { release } = this.#record.data
    return release?.state === 'failed' && (release.failedInstalls ?? 0) >= MOST_FAILED_INSTALLS
  }

  /**
   * Forgets the installed release on a station that has lost its project, so that it gets that again. Such a station
   * may still have accounts, as in a backup from before the project.
   */
  async forgetLost(): Promise<void> {
    const { engine, log } = this.#options
    if (this.#record.data.installedReleaseId === undefined || this.#installing) return
    const state = await engine.call('stationState').catch(() => undefined)
    if (!state || state.deployed) return
    log('info', 'remote publish: the station has lost its project; its release is offered again')
    const { release } = this.#record.data
    const isBad = release?.state === 'refused' || release?.state === 'failed'
    this.#record.change({
      installedReleaseId: undefined,
      installedSite: undefined,
      etag: undefined,
      release: isBad ? { ...release, replaces: undefined } : undefined,
    })
  }

  /**
   * Whether nothing is left to do for the release that the platform offers. Does not count an installation that runs.
   */
  isHandled(desired: DesiredRelease): boolean {
    const { installedReleaseId, installedSite, release } = this.#record.data
    if (desired.releaseId === installedReleaseId && isSameSite(desired.site, installedSite)) return true
    if (!release || !isSameKit(release, desired)) return false
    switch (release.state) {
      case 'downloading':
      case 'installing':
        return false
      case 'failed':
        return this.gaveUp && this.#kit.has(release)
      case 'scheduled':
        return this.#kit.has(release)
      case 'awaiting-confirmation':
        return this.#kit.has(release) && !(release.firstRelease && desired.stationChecked)
      default:
        return true
    }
  }

  async receive(station: PairedStation, desired: DesiredRelease): Promise<void> {
    const { releaseId, version, project, notes, sha256, site, size } = desired
    const { release: last } = this.#record.data
    const before = last && isSameKit(last, desired) ? last : undefined
    const offered: StoredRelease = {
      ...{ releaseId, version, project, notes, site, sha256 },
      at: this.#options.now().toISOString(),
      state: 'downloading',
      failedInstalls: before?.failedInstalls,
      // Noted before the download, which may take long enough for somebody to deploy a newer project.
      replaces: before?.replaces === undefined ? await this.#deployed(station) : before.replaces,
    }
    this.#setRelease(offered)
    const bytes = await station.kit(desired.kitUrl, Math.min(size || KIT_MAX_BYTES, KIT_MAX_BYTES))
    const isWhole = bytes && (!size || bytes.length === size)
    if (!isWhole || (await station.during(sha256Of(bytes))) !== sha256) {
      return this.#refuse(station, offered, WRONG_HASH, 'kit hash mismatch')
    }
    const { passwords, text: secrets }: Passwords = desired.secrets
      ? await station.passwords(desired.secrets)
      : { passwords: 'none' }

    // Stored before the engine sees it, so that "Install now" also finds one that has ended the engine too often.
    await station.during(this.#kit.store(offered, { bytes, secrets }))
    const verdict = await this.#inspect(station, { ...offered, passwords }, { bytes, secrets })
    const { created, secrets: opening, stations } = verdict
    const received: StoredRelease = { ...offered, passwords, created }
    if (!verdict.ok) {
      const { reason } = verdict
      return this.#refuse(
        station,
        received,
        reason || 'Kit could not be verified',
        reason || 'verification failed',
      )
    }
    const own = stationIn(verdict, site)
    if (stations.length > 0 && !own) {
      const message = `Station ${site || '(none)'} is not in this kit`
      return this.#refuse(station, received, message, 'station not in kit')
    }
    const release = { ...received, siteValues: own?.changes }
    // Nobody is here to type the unlock code that would open the passwords.
    if (opening && (!opening.ok || opening.unlock === 'code')) {
      const reason = opening.reason || PASSWORDS_DO_NOT_OPEN
      if (opening.code !== 'secrets_unavailable') return this.#refuse(station, release, reason, reason)
      // The keychain may only be locked until somebody logs in.
      this.#setRelease({ ...release, state: 'failed', message: reason })
      return this.#report(station, release, 'failed', reason)
    }
    if (!(await station.during(this.#options.stationFresh()))) {
      this.#logReceived(release, `policy ${this.#options.policy().remoteDeploy}`)
      return this.#followPolicy(station, release)
    }
    this.#logReceived(release, 'first release on an empty station')
    if (desired.stationChecked) {
      const actor = 'remote (first release)'
      await this.install(station, release, { actor, requireFresh: true, comment: FIRST_RELEASE_COMMENT })
      return
    }
    this.#setRelease({
      ...release,
      state: 'awaiting-confirmation',
      firstRelease: true,
      message: FIRST_RELEASE_UNCHECKED,
    })
    await this.#report(station, release, 'awaiting-confirmation', 'seal key not checked')
  }

  /** Deletes the downloaded kit, whose pairing has ended. */
  dropKit(): Promise<void> {
    return this.#kit.remove()
  }

  /** Deletes a kit that nobody needs any more. A locked file changes nothing of what has happened. */
  async #clearUp(): Promise<void> {
    try {
      await this.#kit.remove()
    } catch (error) {
      this.#options.log('warn', `remote publish: a kit could not be removed (${(error as Error).message})`)
    }
  }

  /** Installs a scheduled release once it is due by the policy in force, which may have changed meanwhile. */
  async installScheduled(station: PairedStation): Promise<void> {
    const { release } = this.#record.data
    if (release?.state !== 'scheduled' || this.#installing) return
    const { deployWindow, remoteDeploy } = this.#options.policy()
    const waits = remoteDeploy === 'window' && !this.#isDue(release)
    if (!waits || release.message !== scheduledFor(deployWindow)) await this.#followPolicy(station, release)
  }

  #isDue(release: StoredRelease): boolean {
    const { now, policy } = this.#options
    return inTimeWindow(policy().deployWindow, now(), release.created ?? release.at)
  }

  async installNow(station: PairedStation | undefined, by: 'engineer' | 'first-use'): Promise<void> {
    const { release } = this.#record.data
    const isWaiting =
      release && ['awaiting-confirmation', 'scheduled', 'failed'].includes(release.state) && !this.#installing
    if (!station || !isWaiting) throw new Error(NO_RELEASE)
    const installation =
      by === 'engineer'
        ? { actor: 'engineer (station)' }
        : { actor: 'first-use (station)', requireFresh: true }
    const outcome = await this.install(station, release, installation)
    if (outcome === 'compared anew') throw new Error(ANOTHER_PROJECT)
  }

  /** Installs a release. It goes on with this one, whatever the platform offers meanwhile. */
  async install(
    station: PairedStation,
    release: StoredRelease,
    installation: Installation,
  ): Promise<Outcome> {
    if (this.#installing) throw new Error(NO_RELEASE)
    this.#installing = true
    let outcome: Outcome
    try {
      outcome = await this.#install(station, release, installation)
    } finally {
      this.#installing = false
    }
    if (outcome !== 'no longer empty') return outcome
    const { version } = release
    const reason = `release ${version} was not installed as the first release (the station is no longer empty)`
    this.#options.log('info', `remote publish: ${reason}`)
    await this.#followPolicy(station, { ...release, firstRelease: undefined, message: undefined })
    return outcome
  }

  /** The package that runs, or is to be loaded. */
  async #deployed(station: PairedStation): Promise<string | null> {
    return (await station.during(this.#options.engine.call('stationState'))).deployed ?? null
  }

  async #inspect(
    station: PairedStation,
    release: StoredRelease,
    { bytes, secrets }: Kit,
  ): Promise<KitVerdict> {
    const begun = await this.#begin(station, release)
    try {
      const verdict = await station.during(this.#options.engine.call('inspectKit', { data: bytes, secrets }))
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
    await station.during(this.#options.engine.call('stationState'))
    const begun = { ...release, failedInstalls: (release.failedInstalls ?? 0) + 1 }
    this.#setRelease(begun)
    return begun
  }

  async #fail(station: PairedStation, release: StoredRelease, error: unknown): Promise<never> {
    const failure = hasEndedEngine(error) ? new Error(INTERRUPTED) : (error as Error)
    const { message } = failure
    this.#setRelease({ ...release, state: 'failed', message })
    await this.#report(station, release, 'failed', message.slice(0, 400))
    throw failure
  }

  async #install(
    station: PairedStation,
    release: StoredRelease,
    { actor, comment, requireFresh = false }: Installation,
  ): Promise<Outcome> {
    const kit = await station.during(this.#kit.read(release))
    if (!kit) {
      this.#record.change({ etag: undefined })
      throw new Error(KIT_MISSING)
    }
    const { releaseId, site, version } = release
    const warning = warningOf(release)
    const begun = await this.#begin(station, { ...release, state: 'installing', message: warning })
    await this.#report(station, release, 'installing')
    if (!requireFresh && release.replaces !== undefined) {
      const replaces = await this.#deployed(station)
      if (replaces !== release.replaces) return this.#compareAnew(station, { ...release, replaces }, kit)
    }
    try {
      const installed = this.#options.engine.call('installKit', {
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
    const at = this.#options.now().toISOString()
    this.#record.note({
      installedReleaseId: releaseId,
      installedSite: site ?? undefined,
      release: { ...release, state: 'installed', message: warning, at, failedInstalls: undefined },
    })
    await this.#report(station, release, 'installed', warning)
    await station.during(this.#clearUp())
    return 'installed'
  }

  /** Whoever installs the release now decides on what it would change of the project that has come meanwhile. */
  async #compareAnew(station: PairedStation, release: StoredRelease, kit: Kit): Promise<Outcome> {
    const verdict = await this.#inspect(station, release, kit)
    const siteValues = stationIn(verdict, release.site)?.changes
    this.#setRelease({ ...release, siteValues, state: 'awaiting-confirmation', message: ANOTHER_PROJECT })
    await this.#report(station, release, 'awaiting-confirmation', ANOTHER_PROJECT)
    return 'compared anew'
  }

  async #followPolicy(station: PairedStation, release: StoredRelease): Promise<void> {
    const { deployWindow, remoteDeploy } = this.#options.policy()
    if (remoteDeploy === 'auto') {
      await this.install(station, release, { actor: 'remote (auto)' })
      return
    }
    if (remoteDeploy !== 'window') {
      const message = warningOf(release) ?? 'An engineer confirms the install on this station'
      this.#setRelease({ ...release, state: 'awaiting-confirmation', message })
      return this.#report(station, release, 'awaiting-confirmation')
    }
    if (this.#isDue(release)) {
      await this.install(station, release, { actor: `remote (window ${deployWindow})` })
      return
    }
    this.#setRelease({ ...release, state: 'scheduled', message: scheduledFor(deployWindow) })
    await this.#report(station, release, 'scheduled', `window ${deployWindow}`)
  }

  async #refuse(
    station: PairedStation,
    release: StoredRelease,
    message: string,
    reported: string,
  ): Promise<void> {
    this.#setRelease({ ...release, state: 'refused', message })
    await this.#report(station, release, 'refused', reported)
    await station.during(this.#clearUp())
  }

  #setRelease(release: StoredRelease): void {
    this.#record.change({ release })
  }

  #report(station: PairedStation, release: StoredRelease, state: string, message = ''): Promise<void> {
    const { appVersion, os } = this.#options
    return station.report({ state, message, appliedReleaseId: release.releaseId, appVersion, os })
  }

  #logReceived(release: StoredRelease, circumstance: string): void {
    const what = `release ${release.version}${forSite(release)} received and verified`
    this.#options.log('info', `remote publish: ${what} (${circumstance})`)
  }
}

function codeOf(error: unknown): string | undefined {
  return (error as { code?: string }).code
}

function hasEndedEngine(error: unknown): boolean {
  return codeOf(error) === 'engine_stopped'
}

function scheduledFor(deployWindow: string): string {
  return `Installs in ${deployWindow || '(no window set)'}`
}

/** The station in the kit that this one is. */
function stationIn({ stations }: KitVerdict, site: string | null | undefined) {
  return stations.find((one) => one.site === site || one.path === site)
}

function warningOf({ passwords }: StoredRelease): string | undefined {
  return passwords && PASSWORDS_WARNINGS[passwords]
}

function forSite({ site }: StoredRelease): string {
  return site ? ` for ${site}` : ''
}

function isSameSite(site: string | null | undefined, other: string | null | undefined): boolean {
  return (site ?? null) === (other ?? null)
}

/** Whether both are the same kit. A release that was built again has other content under its old name. */
function isSameKit(release: StoredRelease, offered: DesiredRelease): boolean {
  return (
    release.releaseId === offered.releaseId &&
    release.sha256 === offered.sha256 &&
    isSameSite(release.site, offered.site)
  )
}
