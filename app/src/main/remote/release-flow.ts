import type { EngineHost } from '@zelmora/engine-keeper'
import type { KitVerdict } from '@zelmora/plugin-api'
import type { RuntimePolicyResult } from '@zelmora/project-schema'
import { KIT_MAX_BYTES } from '../../shared/package-files.ts'
import { inTimeWindow } from '../time-window.ts'
import type { DesiredRelease, PairedStation, Passwords } from './platform-api.ts'
import {
  forSite,
  type Installation,
  NO_RELEASE,
  type Outcome,
  ReleaseInstaller,
  warningOf,
} from './release-installer.ts'
import type { RemoteRecord, Report, StoredRelease } from './remote-record.ts'
import { type Kit, StoredKit, sha256Of } from './stored-kit.ts'

const FIRST_RELEASE_UNCHECKED =
  "Confirm this station's seal key in Account, Stations to install it automatically, or install it here."
const FIRST_RELEASE_COMMENT = 'First remote release on an empty station, installed without confirmation'
const WRONG_HASH = 'Downloaded kit does not match the release (hash)'
const LOOK_FIRST = 'Look at what this release would change, then install it.'
const PASSWORDS_DO_NOT_OPEN = 'the connection passwords do not open on this station'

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

/** Downloads, checks and installs the release that the platform wants on this station. */
export class ReleaseFlow {
  readonly #record: RemoteRecord
  readonly #options: ReleaseFlowOptions
  readonly #kit: StoredKit
  readonly #installer: ReleaseInstaller

  constructor(record: RemoteRecord, options: ReleaseFlowOptions) {
    this.#record = record
    this.#options = options
    this.#kit = new StoredKit(options.dataDir)
    this.#installer = new ReleaseInstaller({
      ...options,
      record,
      kit: this.#kit,
      report: (...report) => this.#report(...report),
    })
  }

  /** Whether an installation runs. It may be one of an earlier pairing, since nothing can stop it. */
  get isInstalling(): boolean {
    return this.#installer.isInstalling
  }

  /**
   * Whether a release waits that is to be had with its passwords, or without anybody's help, once the platform's owner
   * has confirmed the seal key.
   */
  get awaitsSealKey(): boolean {
    const { release } = this.#record.data
    const isWaiting = release?.state === 'awaiting-confirmation' || release?.state === 'scheduled'
    return isWaiting && (release.firstRelease === true || release.passwords === 'unchecked')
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
  forgetLost(): void {
    if (this.#record.data.installedReleaseId === undefined || this.isInstalling) return
    this.#options.log(
      'info',
      'remote publish: the station has lost its project; its release is offered again',
    )
    const { release } = this.#record.data
    const isBad = release?.state === 'refused' || release?.state === 'failed'
    this.#record.change({
      installedReleaseId: undefined,
      installedSite: undefined,
      etag: undefined,
      release: isBad ? release : undefined,
    })
  }

  /** Drops a release that waits here, unless it is the one that the platform offers now. */
  async dropWithdrawn(desired: DesiredRelease | undefined): Promise<void> {
    const { release } = this.#record.data
    if (!release || release.state === 'installed' || release.state === 'refused' || this.isInstalling) return
    if (desired && isSameKit(release, desired)) return
    this.#options.log('info', `remote publish: release ${release.version} is no longer offered`)
    this.#record.change({ release: undefined, etag: undefined })
    await this.#kit.clearUp(this.#options.log)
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
      case 'awaiting-confirmation':
        return this.#kit.has(release) && !(this.awaitsSealKey && desired.stationChecked)
      default:
        return true
    }
  }

  /** `seen`: what the platform knows to run here. */
  async receive(
    station: PairedStation,
    desired: DesiredRelease,
    seen: string | null | undefined,
  ): Promise<void> {
    // Without an engine, a kit is of no use.
    await station.during(this.#options.engine.call('stationState'))
    const { releaseId, version, project, notes, sha256, site, size } = desired
    const { release: last } = this.#record.data
    const before = last && isSameKit(last, desired) ? last : undefined
    const offered: StoredRelease = {
      ...{ releaseId, version, project, notes, site, sha256 },
      at: this.#options.now().toISOString(),
      state: 'downloading',
      failedInstalls: before?.failedInstalls,
      replaces: before?.replaces === undefined ? seen : before.replaces,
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

    // The download may have taken long enough for somebody to replace a faulty release.
    const offer = await station.desired(undefined)
    await this.dropWithdrawn(typeof offer === 'string' ? undefined : offer.release)
    if (!this.#record.data.release) return

    // Stored before the engine sees it, so that "Install now" also finds one that has ended the engine too often.
    const kit = { bytes, secrets }
    await station.during(this.#kit.store(offered, kit))
    await this.#decide(station, { ...offered, passwords }, kit, desired.stationChecked === true)
  }

  /** Looks at what a release would change here now, and installs it, refuses it or lets it wait. */
  async #decide(
    station: PairedStation,
    offered: StoredRelease,
    kit: Kit,
    stationChecked = false,
  ): Promise<void> {
    const verdict = await this.#installer.inspect(station, offered, kit)
    const { created, replaces: comparedWith, secrets: opening, stations } = verdict
    const received: StoredRelease = { ...offered, created, comparedWith }
    if (!verdict.ok) {
      const { reason } = verdict
      return this.#refuse(
        station,
        received,
        reason || 'Kit could not be verified',
        reason || 'verification failed',
      )
    }
    const { site } = offered
    const own = stations.find((one) => one.site === site || one.path === site)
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
      return this.#followPolicy(station, release, changeByHand(release, verdict, own?.undoesCorrection))
    }
    this.#logReceived(release, 'first release on an empty station')
    if (stationChecked) {
      const actor = 'remote (first release)'
      await this.#install(station, release, { actor, requireFresh: true, comment: FIRST_RELEASE_COMMENT })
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

  /** Installs a scheduled release once it is due by the policy in force, which may have changed meanwhile. */
  async installScheduled(station: PairedStation): Promise<void> {
    const { release } = this.#record.data
    if (release?.state !== 'scheduled' || this.isInstalling) return
    const { deployWindow, remoteDeploy } = this.#options.policy()
    const waits = remoteDeploy === 'window' && !this.#isDue(release)
    if (waits && release.message === scheduledFor(deployWindow)) return
    await this.#decide(station, release, await this.#installer.storedKit(station, release))
  }

  #isDue(release: StoredRelease): boolean {
    const { now, policy } = this.#options
    return inTimeWindow(policy().deployWindow, now(), release.created ?? release.at)
  }

  async installNow(station: PairedStation | undefined, by: 'engineer' | 'first-use'): Promise<void> {
    const { release } = this.#record.data
    const isWaiting =
      release &&
      ['awaiting-confirmation', 'scheduled', 'failed'].includes(release.state) &&
      !this.isInstalling
    if (!station || !isWaiting) throw new Error(NO_RELEASE)
    const installation =
      by === 'engineer'
        ? { actor: 'engineer (station)' }
        : { actor: 'first-use (station)', requireFresh: true }
    const outcome = await this.#install(station, release, installation)
    if (outcome === 'changed' && this.#record.data.release?.state !== 'installed') {
      throw new Error(`Another deployment runs here than a moment ago. ${LOOK_FIRST}`)
    }
  }

  /** Where the station is no longer as it was when the release was looked at, that is done anew. */
  async #install(
    station: PairedStation,
    release: StoredRelease,
    installation: Installation,
  ): Promise<Outcome> {
    const outcome = await this.#installer.install(station, release, installation)
    if (outcome === 'installed') return outcome
    if (outcome === 'no longer empty') {
      const reason = `release ${release.version} was not installed as the first release (the station is no longer empty)`
      this.#options.log('info', `remote publish: ${reason}`)
    }
    const kit = await this.#installer.storedKit(station, release)
    await this.#decide(station, { ...release, firstRelease: undefined, message: undefined }, kit)
    return outcome
  }

  /** `change`: what somebody has changed here that the platform does not know of. An engineer then decides. */
  async #followPolicy(
    station: PairedStation,
    release: StoredRelease,
    change: string | undefined,
  ): Promise<void> {
    const { deployWindow, remoteDeploy } = this.#options.policy()
    if (remoteDeploy === 'auto' && change === undefined) {
      await this.#install(station, release, { actor: 'remote (auto)' })
      return
    }
    if (remoteDeploy !== 'window' || change !== undefined) {
      const message = change ?? warningOf(release) ?? 'An engineer confirms the install on this station'
      this.#setRelease({ ...release, state: 'awaiting-confirmation', message })
      return this.#report(station, release, 'awaiting-confirmation', change)
    }
    if (this.#isDue(release)) {
      await this.#install(station, release, { actor: `remote (window ${deployWindow})` })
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
    await station.during(this.#kit.clearUp(this.#options.log))
  }

  #setRelease(release: StoredRelease): void {
    this.#record.change({ release })
  }

  #report(station: PairedStation, release: StoredRelease, state: string, message = ''): Promise<void> {
    return this.#send(station, { state, message, appliedReleaseId: release.releaseId })
  }

  /** Repeats the last report where the platform did not get it. */
  async repeatReport(station: PairedStation): Promise<void> {
    const { unreported } = this.#record.data
    if (unreported) await this.#send(station, unreported)
  }

  async #send(station: PairedStation, report: Report): Promise<void> {
    const { appVersion, os } = this.#options
    const unreported = (await station.report({ ...report, appVersion, os })) ? undefined : report
    if (unreported !== this.#record.data.unreported) this.#record.note({ unreported })
  }

  #logReceived(release: StoredRelease, circumstance: string): void {
    const what = `release ${release.version}${forSite(release)} received and verified`
    this.#options.log('info', `remote publish: ${what} (${circumstance})`)
  }
}

function scheduledFor(deployWindow: string): string {
  return `Installs in ${deployWindow || '(no window set)'}`
}

/**
 * A release installs by itself only over what the platform has last seen here. Answers what somebody has changed since.
 */
function changeByHand(
  { replaces, site, siteValues }: StoredRelease,
  verdict: KitVerdict,
  undoesCorrection = false,
): string | undefined {
  const isKnown = verdict.replaces === null || replaces === undefined || verdict.replaces === replaces
  if (!isKnown) return `Another deployment runs here than the platform knows of. ${LOOK_FIRST}`
  const { ownSite } = verdict
  // A variable of the project may be named like that, too.
  const isRenamed = siteValues?.some(({ name, from }) => name === 'site' && from === ownSite)
  if (ownSite && ownSite !== site && isRenamed) {
    return `This station is "${ownSite}", and the release is for another one. ${LOOK_FIRST}`
  }
  return undoesCorrection ? `The site file was changed here by hand. ${LOOK_FIRST}` : undefined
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
