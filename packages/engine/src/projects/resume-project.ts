import { GrowingPause, messageOf } from '@zelmora/basics'
import { CURRENT_DEPLOYMENT } from '@zelmora/basics/node'
import type { Project, SiteConfig } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import { metaGet } from '../runtime-database/runtime-database.ts'
import type { ActivationLock } from './activation-lock.ts'
import { DeployedSiteFiles, type SiteFileParts } from './deployed-site-files.ts'
import { deploymentPath } from './deployment-files.ts'
import type { ProjectLoader } from './load-project.ts'
import { type OpenedFile, PackageUnread } from './opener/open-file.ts'
import { type Opener, OpenerEnded } from './opener/project-opener.ts'
import type { ProjectState } from './project-state.ts'
import { LAST_KNOWN_GOOD, LONGEST_OPENING_MS, type StoredDeployments } from './stored-deployments.ts'

interface ProjectResumptionParts {
  options: SiteFileParts['options']
  clock: Pick<Clock, 'monotonic' | 'now'>
  log: Pick<SystemLog, 'log'>
  stores: { db: Database; audit: Pick<AuditLog, 'log'> }
  state: Pick<ProjectState, 'project' | 'site'>
  activation: Pick<ActivationLock, 'activate'>
  deployments: Pick<StoredDeployments, 'look' | 'noteOlder'>
  loader: Pick<ProjectLoader, 'loadProjectNow'>
  opener: Pick<Opener, 'open'>
}

/**
 * A plant may stand so long without a project because its package cannot be read: the disk is not there yet, or the
 * system keeps ending the process that reads it for want of memory. After this time an earlier package is tried, since
 * outputs and alarms cannot wait for ever.
 */
const UNREAD_LIMIT_MS = 5 * 60_000
/**
 * The time that a process gets at first to read a package. After a failure it gets more, since a slow machine must get
 * its project back, too.
 */
const FIRST_OPENING_MS = 30_000

/** Brings the station back to its project after a start, however long that takes. */
export class ProjectResumption {
  readonly #parts: ProjectResumptionParts
  /** How long a process may read a package. Doubled whenever that was too short. */
  #openingMs = FIRST_OPENING_MS
  readonly #pause = new GrowingPause()
  /** When the first attempt began, and when the next one is due, by the monotonic clock. */
  #startedAt: number | undefined
  #nextAt: number | undefined

  constructor(parts: ProjectResumptionParts) {
    this.#parts = parts
  }

  /**
   * Brings the station back to the project that it ran before it stopped. This is the first attempt; `resumeAgain`
   * makes the others. Only the loading holds the activation, so that an engineer can deploy or roll back at any other
   * moment. Whatever runs then stays.
   */
  async resume(): Promise<void> {
    const { clock, state, stores } = this.#parts
    this.#nextAt = undefined
    this.#startedAt ??= clock.monotonic()
    if (state.project) return
    const current = metaGet(stores.db, CURRENT_DEPLOYMENT)
    if (current === undefined) return
    let mayPass = false
    for (const file of new Set([current, metaGet(stores.db, LAST_KNOWN_GOOD) ?? current])) {
      const outcome = await this.#load(file, current)
      if (outcome === 'over') return
      if (outcome !== 'refused') mayPass = true
      // This package may still be readable soon. The one before it has older passwords, some of which were withdrawn.
      if (outcome === 'unread' && clock.monotonic() - this.#startedAt < UNREAD_LIMIT_MS) break
    }
    if (mayPass) this.#nextAt = clock.monotonic() + this.#pause.take()
  }

  /**
   * Called every second: what kept the project from coming back may be over, such as a full disk or a lack of memory.
   */
  async resumeAgain(): Promise<void> {
    if (this.#nextAt !== undefined && this.#parts.clock.monotonic() >= this.#nextAt) {
      await this.resume()
    }
  }

  /**
   * Tries to load a package, and never fails. "over": a project runs. "refused": the package will never be accepted.
   * "failed": it may load the next time. "unread": nothing is known of it, since the disk did not give it, or the process
   * that read it died or hung.
   */
  async #load(file: string, current: string): Promise<'over' | 'refused' | 'failed' | 'unread'> {
    const { activation, deployments, loader, log, state, stores } = this.#parts
    try {
      if (!deployments.look(file)) {
        log.log('error', `could not resume deployment ${file}: the package file is missing`)
        return 'refused'
      }
      const { credentials, facts, project, refusal } = await this.#open(file)
      if (refusal) log.log('error', `not resuming deployment ${file}: ${refusal.message}`)
      if (refusal || !project) return 'refused'
      const { hash } = facts
      const options = { actor: 'system', source: `resume ${file}`, hash, audit: false, credentials }
      await activation.activate('resume', { wait: true }, async () => {
        // While the package was read, an engineer may have chosen another one.
        if (state.project || metaGet(stores.db, CURRENT_DEPLOYMENT) !== current) return
        // After an older copy of the runtime database was restored, this may be another package than the one that ran
        // last.
        const site = this.#bringBackSite(file, project)
        await loader.loadProjectNow(project, { ...options, site })
        if (file === current) return
        deployments.noteOlder(file)
        const reason = `because ${current} could not be resumed; deploy or roll back to fix`
        log.log('error', `resumed the last-known-good deployment ${file} ${reason}`)
        recordAfterwards(this.#parts, {
          user: 'system',
          action: 'project.older_release',
          target: project.name,
          oldValue: { file: current },
          newValue: { file, hash },
          comment: 'the current release could not be loaded',
        })
      })
      return 'over'
    } catch (error) {
      log.log('error', `could not resume deployment ${file}: ${messageOf(error)}`)
      return error instanceof OpenerEnded || error instanceof PackageUnread ? 'unread' : 'failed'
    }
  }

  /**
   * Writes the site file with which the package ran. Where that fails, answers the site's values, so that the plant
   * gets its project all the same.
   */
  #bringBackSite(file: string, project: Project): SiteConfig | undefined {
    const siteFiles = new DeployedSiteFiles(this.#parts)
    const tell = (what: string) =>
      this.#parts.log.log('warn', `site config: ${siteFiles.path} ${what} (${file})`)
    let site: SiteConfig | undefined
    try {
      site = siteFiles.readReturn(file, project)
      const back = siteFiles.bringBack(file)
      if (back) tell(back.change ? `was ${back.change} by hand and stays so` : 'is again the one it ran with')
      return undefined
    } catch (error) {
      tell(`could not be put back: ${messageOf(error)}`)
      return site
    }
  }

  /** Opens a package; a failure is not tried again here. */
  async #open(file: string): Promise<OpenedFile> {
    const timeMs = this.#openingMs
    const path = deploymentPath(this.#parts.options.dataDir, file)
    try {
      return await this.#parts.opener.open({ for: 'resume', path, timeMs })
    } catch (error) {
      if (error instanceof OpenerEnded && error.hung) {
        this.#openingMs = Math.min(timeMs * 2, LONGEST_OPENING_MS)
      }
      throw error
    }
  }
}
