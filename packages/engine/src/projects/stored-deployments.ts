import { existsSync, readdirSync, rmSync, type Stats, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import { CURRENT_DEPLOYMENT, DEPLOYMENTS_DIR, moveDurably } from '@zelmora/basics/node'
import type { AccountCounts, RollbackInspection, RollbackResult, StoredDeployment } from '@zelmora/plugin-api'
import { peekPackageName, peekPackageVersion } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { AccountChanges } from '../accounts/accounts.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import { metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { namingValue, OLDER_RELEASE } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { ActivationLock, ActivationOptions } from './activation-lock.ts'
import { DeployedSiteFiles, type SiteFileParts } from './deployed-site-files.ts'
import { deploymentPath, PACKAGE_SUFFIX, STAGING_SUFFIX, timeInFileName } from './deployment-files.ts'
import { inspectionOfRollback } from './inspect-rollback.ts'
import { dropCopies, forgetDeployNote, noteDeploy, undoInterruptedDeploy } from './interrupted-deploy.ts'
import type { ProjectLoader } from './load-project.ts'
import type { OpenedFile } from './opener/open-file.ts'
import type { Opener } from './opener/project-opener.ts'
import type { ProjectState } from './project-state.ts'
import { type SiteChangeParts, siteChanges, siteValuesOf } from './site-changes.ts'

interface StoredDeploymentsParts {
  options: SiteFileParts['options']
  clock: Pick<Clock, 'now'>
  log: Pick<SystemLog, 'log'>
  stores: SiteChangeParts['stores'] & { db: Database; audit: Pick<AuditLog, 'log'> }
  state: Pick<ProjectState, 'project' | 'running' | 'site'>
  tags: Pick<TagDB, 'set'>
  activation: Pick<ActivationLock, 'activate'>
  loader: Pick<ProjectLoader, 'loadProjectNow'>
  opener: Pick<Opener, 'open'>
  sessions: Pick<ClientSessions, 'sessionUser' | 'signOut'>
}

const DEPLOYMENTS_KEPT = 10
/**
 * The time that a rollback gets to read a package, since nobody tries again for it. More would keep others from
 * deploying.
 */
export const LONGEST_OPENING_MS = 240_000
/** The entry of the runtime database that names the package before the current one. */
export const LAST_KNOWN_GOOD = 'lastKnownGood'
const PACKAGE_NAME = /^[A-Za-z0-9_.-]+\.zmproj$/

/** The packages that ran on this station: what it starts with, and what an engineer can go back to. */
export class StoredDeployments {
  readonly #parts: StoredDeploymentsParts
  /** By file name. They are kept since a stored package never changes, and reading ten large ones takes a while. */
  readonly #projects = new Map<string, Pick<StoredDeployment, 'name' | 'version'>>()
  /** The older package that was loaded at the start, since the current one could not be. */
  #older: string | undefined

  constructor(parts: StoredDeploymentsParts) {
    this.#parts = parts
  }

  /** Makes a package the current one. Has to be called in the transaction that completes the load. */
  promoteDeployment(file: string, stagedPath?: string): void {
    const { db } = this.#parts.stores
    if (stagedPath !== undefined) moveDurably(stagedPath, this.#path(file))
    const current = this.#older ?? metaGet(db, CURRENT_DEPLOYMENT)
    if (current !== undefined && current !== file && existsSync(this.#path(current))) {
      metaSet(db, LAST_KNOWN_GOOD, current)
    }
    metaSet(db, CURRENT_DEPLOYMENT, file)
  }

  /** Notes that the package before the current one runs, since that could not be loaded. */
  noteOlder(file: string): void {
    this.#older = file
    this.#reportOlder()
  }

  /** Raises the alarm that an older package runs, until somebody deploys or rolls back. */
  #reportOlder(): void {
    const { clock, state, tags } = this.#parts
    const names = this.#older !== undefined && state.project ? [state.project.name] : []
    tags.set(OLDER_RELEASE, namingValue(names, clock.now()))
  }

  /**
   * The package of the last project, if it is there. While no project runs, the station may still be waiting for this
   * one to load.
   */
  current(): string | undefined {
    const { state, stores } = this.#parts
    const current = this.#older ?? metaGet(stores.db, CURRENT_DEPLOYMENT)
    return current !== undefined && (state.project || this.look(current)) ? current : undefined
  }

  /** The package of the project that runs. */
  running(): string | null {
    return this.#parts.state.project ? (this.current() ?? null) : null
  }

  /** To be called after a deploy or a rollback. */
  completeChange(): void {
    this.#older = undefined
    this.#reportOlder()
    this.#pruneDeployments()
  }

  /** Deletes the oldest packages, but neither the current one nor the one before it. */
  #pruneDeployments(): void {
    const { db } = this.#parts.stores
    const inUse = [metaGet(db, CURRENT_DEPLOYMENT), metaGet(db, LAST_KNOWN_GOOD)]
    const files = this.#files()
    const surplus = files.length - DEPLOYMENTS_KEPT
    if (surplus <= 0) return
    for (const file of files.filter((name) => !inUse.includes(name)).slice(0, surplus)) this.#delete(file)
  }

  #delete(name: string): boolean {
    return this.#remove(name, () => rmSync(this.#path(name)))
  }

  /** Removes a file. Failing to do so is only logged, since everything that matters has happened before. */
  #remove(name: string, work: () => void): boolean {
    try {
      work()
      return true
    } catch (error) {
      this.#parts.log.log('warn', `deployment ${name} could not be deleted: ${messageOf(error)}`)
      return false
    }
  }

  /** The stored packages, the newest first, without those of which the disk tells nothing now. */
  async deployments(): Promise<StoredDeployment[]> {
    const { db } = this.#parts.stores
    const current = this.#older ?? metaGet(db, CURRENT_DEPLOYMENT)
    const lastKnownGood = metaGet(db, LAST_KNOWN_GOOD)
    const list = this.#files().flatMap((file) => {
      const found = this.look(file)
      if (!found || found === 'unread') return []
      const inUse = { current: file === current, lastKnownGood: file === lastKnownGood }
      return { file, name: '?', size: found.size, ts: Math.round(found.mtimeMs), ...inUse }
    })
    for (const entry of list) Object.assign(entry, await this.#projectOf(entry.file))
    return list.reverse()
  }

  async #projectOf(file: string): Promise<Pick<StoredDeployment, 'name' | 'version'> | undefined> {
    const known = this.#projects.get(file)
    if (known) return known
    // A deploy may have deleted the package meanwhile.
    const bytes = await readFile(this.#path(file)).catch(() => undefined)
    if (!bytes) return undefined
    const project = {
      name: peekPackageName(bytes) ?? '?',
      version: peekPackageVersion(bytes) || undefined,
    }
    this.#projects.set(file, project)
    return project
  }

  rollback(file: string, actor: string, options: ActivationOptions = {}): Promise<RollbackResult> {
    return this.#parts.activation.activate('rollback', options, () => this.#rollbackNow(file, actor))
  }

  async rollbackFromSession(
    session: Session,
    file: string,
    options: ActivationOptions,
  ): Promise<RollbackResult> {
    const { user } = session
    const result = await this.rollback(file, this.#parts.sessions.sessionUser(session), options)
    this.endDeploySession(session, user)
    return { ...result, signedOut: user !== null }
  }

  async #rollbackNow(file: string, actor: string): Promise<RollbackResult> {
    const opened = await this.#openToRollBack(file)
    const { credentials, facts } = opened
    const { hash } = facts
    const project = opened.project!
    const { loader, options, stores } = this.#parts
    const siteFiles = new DeployedSiteFiles(this.#parts)
    const replaced = siteFiles.replacedByReturn(file)
    const siteValues = siteChanges(this.#parts, siteValuesOf(project, siteFiles.readReturn(file, project)))

    const changes = await loader.loadProjectNow(project, {
      actor,
      source: `rollback ${file}`,
      hash,
      audit: false,
      credentials,
      disk: {
        make() {
          noteDeploy(stores.db, options.dataDir, undefined, replaced)
          siteFiles.bringBack(file)
        },
        undo: () => undoInterruptedDeploy(stores.db, options.dataDir),
        commit: () => {
          this.promoteDeployment(file)
          forgetDeployNote(stores.db)
          stores.audit.log({
            user: actor,
            action: 'project.rollback',
            target: project.name,
            newValue: { file, hash, siteValues },
          })
        },
      },
    })
    this.#remove(`${file}: a copy`, () => dropCopies(replaced))
    this.completeChange()
    return { file, accounts: syncCounts(changes) }
  }

  /** What a rollback would change; shown before the engineer confirms it. */
  async inspectRollback(file: string): Promise<RollbackInspection> {
    const { project } = await this.#openToRollBack(file)
    return { ...inspectionOfRollback(this.#parts, file, project!), replaces: this.running() }
  }

  async #openToRollBack(file: string): Promise<OpenedFile> {
    if (!PACKAGE_NAME.test(file)) throw new RpcError('invalid', 'bad file name')
    const opened = await this.#parts.opener.open({
      for: 'rollback',
      path: this.#path(file),
      timeMs: LONGEST_OPENING_MS,
    })
    if (opened.refusal) throw new RpcError(opened.refusal.code, opened.refusal.message)
    return opened
  }

  /**
   * Signs the user out who has changed the project, since the accounts may be others now. Somebody else may have signed
   * in on that client meanwhile, and stays.
   */
  endDeploySession(session: Session, user: string | null): void {
    if (session.user === user)
      this.#parts.sessions.signOut(session, 'auth.session_ended', { reason: 'deployed' })
  }

  /** Deletes packages that an interrupted deploy has left. Called at the start of the engine. */
  removeStaged(): void {
    for (const name of this.#names()) {
      if (!name.endsWith(STAGING_SUFFIX) || !this.#delete(name)) continue
      const reason = 'the engine stopped before it was activated'
      this.#parts.log.log('warn', `removed unpromoted deployment ${name} (${reason})`)
    }
  }

  /** Answers `undefined` for a package that is gone. One of which the disk tells nothing is not lost. */
  look(file: string): Stats | 'unread' | undefined {
    try {
      return statSync(this.#path(file), { throwIfNoEntry: false })
    } catch {
      return 'unread'
    }
  }

  #path(file: string): string {
    return deploymentPath(this.#parts.options.dataDir, file)
  }

  #names(): string[] {
    return readdirSync(join(this.#parts.options.dataDir, DEPLOYMENTS_DIR))
  }

  /**
   * The stored packages, oldest first. One with a time to come in its name is older than all others: the clock was wrong
   * then, and has been put right since.
   */
  #files(): string[] {
    const files = this.#names()
      .filter((name) => name.endsWith(PACKAGE_SUFFIX))
      .sort()
    const now = timeInFileName(this.#parts.clock.now())
    const isToCome = (name: string) => name.slice(0, now.length) > now
    return [...files.filter(isToCome), ...files.filter((name) => !isToCome(name))]
  }
}

export function syncCounts(changes: AccountChanges | undefined): AccountCounts {
  const { created = [], updated = [], removed = [] } = changes ?? {}
  return { created: created.length, updated: updated.length, removed: removed.length }
}
