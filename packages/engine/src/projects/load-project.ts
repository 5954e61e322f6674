import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '@zelmora/basics'
import type { ProjectSummary, SiteInfo } from '@zelmora/plugin-api'
import {
  noSiteConfig,
  type PackageCredentials,
  type Project,
  type ProjectProblem,
  type SiteConfig,
  siteSummary,
} from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { AccountChanges, Auth } from '../accounts/accounts.ts'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import { clip } from '../base/text.ts'
import { broadcastConnections } from '../connections/connection-states.ts'
import type { Drivers } from '../connections/drivers.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { Historian } from '../historian/historian.ts'
import { keepRetentionFloor, retentionFloorOf } from '../historian/retention-floor.ts'
import type { ScriptOverrides } from '../overrides/script-overrides.ts'
import type { DatabaseManager } from '../project-databases/database-manager.ts'
import type { RecipeLoads } from '../recipes/recipe-load.ts'
import type { RecipeService } from '../recipes/recipe-service.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import type { ExpressionTags } from '../scripts/expression-tags.ts'
import type { ProjectScripts } from '../scripts/project-scripts.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import { HISTORIAN_ERROR, SYSTEM_ALARM_CLASS, systemTags } from '../tags/system-tags.ts'
import type { EarlierTags, TagDB } from '../tags/tag-database.ts'
import type { ConfirmTokens } from '../writes/confirmation-tokens.ts'
import type { HeldOutputs } from '../writes/held-outputs.ts'
import type { WritePath } from '../writes/write-path.ts'
import type { ActivationLock } from './activation-lock.ts'
import { DeployedSiteFiles } from './deployed-site-files.ts'
import type { Opener } from './opener/project-opener.ts'
import { type PreparedProject, prepareProject } from './prepare-project.ts'
import type { ProjectState } from './project-state.ts'
import { siteFileCandidates } from './site-file.ts'

interface ProjectLoaderParts {
  options: Pick<EngineOptions, 'dataDir' | 'previewMode' | 'siteDirs' | 'sitePath'>
  clock: Clock
  log: Pick<SystemLog, 'log'>
  state: ProjectState
  stores: {
    db: Database
    audit: Pick<AuditLog, 'log' | 'commitWith'>
    accounts: Pick<Auth, 'setRoles' | 'syncAccounts'>
    alarms: Pick<AlarmEngine, 'batch' | 'configure' | 'keepTexts' | 'onValue' | 'setPersistState'>
    historian: Pick<Historian, 'configure' | 'status'>
    recipes: Pick<RecipeService, 'configure'>
  }
  activation: Pick<ActivationLock, 'activate'>
  opener: Opener
  tags: Pick<TagDB, 'announce' | 'configure' | 'get' | 'prepare' | 'replace' | 'set'>
  screens: Pick<RenderedElements, 'clear'>
  tokens: Pick<ConfirmTokens, 'dropAll'>
  recipeLoads: Pick<RecipeLoads, 'reportInterrupted'>
  holds: Pick<HeldOutputs, 'reapply' | 'releaseEverything' | 'reportRemovedOutputs'>
  writes: Pick<WritePath, 'endLeftOut'>
  overrides: Pick<ScriptOverrides, 'clearAll'>
  scripts: Pick<ProjectScripts, 'configure' | 'prepare' | 'runStartup' | 'startTimers' | 'swap' | 'takeDown'>
  expressions: Pick<ExpressionTags, 'configure' | 'evalAll'>
  drivers: Pick<Drivers, 'get' | 'startAll' | 'stopAll' | 'whyNotStarted'>
  databases: Pick<DatabaseManager, 'configure' | 'unload'>
  sessions: Pick<ClientSessions, 'all' | 'endUserSessions' | 'isFresh' | 'refreshAll' | 'sessionInfo'>
  events: Pick<ClientEvents, 'broadcast' | 'resendAll' | 'send'>
}

interface LoadOptions {
  /** The user who loads the project, for the audit trail. */
  actor: string
  /** Names the load in log lines and in the audit trail. */
  source: string
  hash?: string | undefined
  /** False when the caller records the load itself. */
  audit?: boolean
  /** The site's values for a load that cannot read them from the site file. */
  site?: SiteConfig | undefined
  /** The package's users file, whose users become the station's accounts. */
  credentials?: PackageCredentials | undefined
  disk?: DiskChanges
}

/** What changes on the disk along with the running project. */
interface DiskChanges {
  /** Called first, so that the project is loaded with the new site file and passwords. */
  make?(): void
  /** Called once the project runs, within the transaction that changes the accounts. */
  commit(): void
  /** Called when the project does not run, before the previous one is loaded again. */
  undo?(): void
}

interface Swap {
  /** The previous project has been taken down, at least in part. */
  begun: boolean
  /** The tags of the previous project. */
  replacedTags?: EarlierTags
}

/** Brings a project to run in place of the one before, which comes back when that fails. */
export class ProjectLoader {
  /** Told before the scripts of a project run for the first time. */
  onStart: (() => void) | undefined
  /** Told of every project that runs, with the site's variables filled in. */
  onLoaded: ((running: Project) => void) | undefined
  readonly #parts: ProjectLoaderParts
  #stopped = false

  constructor(parts: ProjectLoaderParts) {
    this.#parts = parts
  }

  /** The engine stops: a load that is under way must not start anything any more. */
  stop(): void {
    this.#stopped = true
    this.#parts.opener.stop()
  }

  loadProject(project: Project, options: LoadOptions): Promise<AccountChanges | undefined> {
    return this.#parts.activation.activate('load', { wait: true }, () =>
      this.loadProjectNow(project, options),
    )
  }

  /**
   * Loads a project, for callers that hold the activation. Answers what became of the accounts, when the package
   * brought users.
   */
  async loadProjectNow(project: Project, options: LoadOptions): Promise<AccountChanges | undefined> {
    const { events, log, sessions, state } = this.#parts
    this.#assertNotStopped()
    const previous = { ...state }
    const wasFresh = sessions.isFresh()
    const swap: Swap = { begun: false }
    let accounts: AccountChanges | undefined
    try {
      options.disk?.make?.()
      await this.#load(project, options.site ?? this.#readSite(project), options, swap)
      accounts = this.#commit(project, options)
    } catch (error) {
      log.log('error', `project load failed (${options.source}): ${messageOf(error)}`)
      this.#undo(options)
      if (swap.begun && !this.#stopped) await this.#restore(previous, project, options, swap)
      if (error instanceof RpcError) throw error
      throw new RpcError('not_deployable', `Project could not be loaded: ${messageOf(error)}`)
    }
    keepRetentionFloor(this.#parts, this.#parts.state.site)
    // Only a deploy leaves outputs out for good: after a start, the project before may run for a while. Without the
    // site file, devices have other addresses.
    this.#parts.holds.reportRemovedOutputs(options.disk !== undefined && !this.#parts.state.site.unreadable)
    if (accounts) this.#endChangedSignIns(accounts)
    if (wasFresh && !sessions.isFresh()) {
      for (const session of sessions.all()) events.send(session, 'session', sessions.sessionInfo(session))
    }
    return accounts
  }

  /** The accounts and everything on the disk become those of the new project at once, or not at all. */
  #commit(project: Project, { actor, credentials, disk }: LoadOptions): AccountChanges | undefined {
    const { options, stores } = this.#parts
    const users = options.previewMode ? undefined : credentials
    const syncAccounts = () =>
      users && stores.accounts.syncAccounts(project.settings.seedUsers ?? [], users, actor)
    if (!disk) return syncAccounts()
    return stores.audit.commitWith(() => {
      const changes = syncAccounts()
      disk.commit()
      return changes
    })
  }

  #undo({ disk, source }: LoadOptions): void {
    try {
      disk?.undo?.()
    } catch (error) {
      const consequence = 'the next start of the engine tries again'
      this.#parts.log.log(
        'error',
        `${source}: the files before it could not be put back: ${messageOf(error)}; ${consequence}`,
      )
    }
  }

  async #restore(
    previous: ProjectState,
    failed: Project,
    { source }: LoadOptions,
    swap: Swap,
  ): Promise<void> {
    const { log } = this.#parts
    const { project, hash, site } = previous
    // A reload of the site loads the running project itself, which would fail again.
    if (!project || project === failed) {
      await this.unloadProject()
      return
    }
    const options = { actor: 'system', source: `restore after failed ${source}`, hash, audit: false }
    try {
      await this.#load(project, site, options, { begun: true }, swap.replacedTags)
      log.log('warn', `previous project "${project.name}" restored`)
    } catch (error) {
      log.log('error', `could not restore the previous project: ${messageOf(error)}`)
      if (!this.#stopped) await this.unloadProject()
    }
  }

  /** The whole way from one project to the next. Until `swap.begun` is set, the previous one runs on untouched. */
  async #load(
    project: Project,
    site: SiteConfig,
    options: LoadOptions,
    swap: Swap,
    earlierTags?: EarlierTags,
  ): Promise<void> {
    const { clock } = this.#parts
    const startedAt = clock.monotonic()
    const prepared = await prepareProject(this.#parts, project, site)
    // The next steps take the longest turn of a load, and preparing a large project has used much of this turn.
    if (clock.monotonic() - startedAt > 10) await nextTurn()
    this.#assertNotStopped()

    swap.begun = true
    await this.#takeDown(prepared.running)
    this.#assertNotStopped()

    // From here on nothing waits, so that no request meets a project that is only partly there.
    this.#exchange(project, prepared, site, options.hash)
    this.#logSite(site)
    swap.replacedTags = this.#parts.tags.replace(prepared.tags, earlierTags)
    this.#configure(project, prepared, site)
    this.#announceTags(prepared.running)
    this.#start(prepared.running)
    if (options.audit !== false) this.#recordLoad(project, site, options)
    this.#logLoaded(prepared.running, clock.monotonic() - startedAt)
    this.#tellClients(prepared.running)
  }

  #assertNotStopped(): void {
    if (this.#stopped) throw new Error('the engine stops')
  }

  async #takeDown(next?: Project): Promise<void> {
    const { databases, drivers, holds, writes } = this.#parts
    await Promise.all([holds.releaseEverything('unload'), writes.endLeftOut(next)])
    await this.#silenceScripts(next)
    await Promise.all([drivers.stopAll(), databases.unload()])
    // During the waits requests went on, and a script may have left work that must not reach the next project.
    void this.#silenceScripts(next)
  }

  #silenceScripts(next?: Project): Promise<void> {
    const ended = this.#parts.scripts.takeDown({ project: next, afterStart: false })
    this.#parts.overrides.clearAll()
    return ended
  }

  #exchange(
    project: Project,
    { running, scriptHost }: PreparedProject,
    site: SiteConfig,
    hash: string | undefined,
  ): void {
    const { clock, screens, scripts, state, tokens } = this.#parts
    scripts.swap(scriptHost)
    screens.clear()
    tokens.dropAll()
    Object.assign(state, { project, running, hash, loadedAt: clock.now(), site } satisfies ProjectState)
  }

  #logSite({ issues, site, source, values }: SiteConfig): void {
    const { log } = this.#parts
    const place = source === undefined ? '' : ` (${source})`
    for (const { severity, message } of issues) {
      log.log(severity === 'error' ? 'error' : 'warn', `site config${place}: ${message}`)
    }
    if (source === undefined) return
    const label = site === undefined ? '' : ` for "${site}"`
    log.log('info', `site config ${source}: ${Object.keys(values).length} value(s) applied${label}`)
  }

  /** Gives every part what it needs of the project. */
  #configure(project: Project, { alarmed, running }: PreparedProject, site: SiteConfig): void {
    const { clock, expressions, holds, recipeLoads, scripts, stores, tags } = this.#parts
    const { accounts, alarms, historian, recipes } = stores
    accounts.setRoles(project.roles)
    alarms.setPersistState(project.settings.alarms?.persistState ?? true)
    alarms.keepTexts(running)
    alarms.configure(alarmed, [...running.alarmClasses, SYSTEM_ALARM_CLASS])
    // Comes after the alarms, since it sets a system tag that has one.
    holds.reapply()
    historian.configure(running.tags, { retentionFloorDays: retentionFloorOf(this.#parts, site) })
    tags.set(HISTORIAN_ERROR, { v: !historian.status.ok, q: 'good', ts: clock.now() })
    recipes.configure(running.recipeTypes)
    recipeLoads.reportInterrupted()
    scripts.configure(running)
    expressions.configure(running)
  }

  /** Tells everyone who follows the tags their first values, from which the expressions are calculated. */
  #announceTags(running: Project): void {
    const { expressions, stores, tags } = this.#parts
    stores.alarms.batch(() => {
      for (const { name } of running.tags) tags.announce(name)
      // One of the station's own alarms that stood before a restart may be over.
      for (const { name } of systemTags()) stores.alarms.onValue(name, tags.get(name)!)
      expressions.evalAll()
    })
  }

  #start(running: Project): void {
    const { databases, drivers, scripts } = this.#parts
    drivers.startAll(running)
    databases.configure(running)
    this.onStart?.()
    scripts.startTimers()
    scripts.runStartup()
  }

  #recordLoad({ id, name }: Project, site: SiteConfig, { actor, hash, source }: LoadOptions): void {
    recordAfterwards(this.#parts, {
      user: actor,
      action: 'project.load',
      target: name,
      newValue: { id, hash, source, site: site.source },
    })
  }

  #logLoaded({ name, tags, connections }: Project, ms: number): void {
    const sizes = `${tags.length} tags, ${connections.length} connections`
    this.#parts.log.log('info', `project "${name}" loaded in ${Math.round(ms)} ms (${sizes})`)
  }

  #tellClients(running: Project): void {
    const { events, sessions } = this.#parts
    events.resendAll()
    sessions.refreshAll()
    events.broadcast('project', this.projectInfo()!)
    broadcastConnections(this.#parts)
    this.onLoaded?.(running)
  }

  /** Leaves the station without a project. */
  async unloadProject(): Promise<void> {
    const { events, expressions, scripts, sessions, state, stores, tags } = this.#parts
    await this.#takeDown()
    Object.assign(state, { project: undefined, running: undefined, hash: undefined })
    scripts.configure({ scripts: [] })
    expressions.configure({ tags: [] })
    tags.configure(systemTags())
    // Nobody watches the others any more.
    stores.alarms.configure(systemTags(), [SYSTEM_ALARM_CLASS])
    // Without this, the historian would go on repeating the last values.
    stores.historian.configure([])
    events.resendAll()
    // The sessions' rights were worked out for a project that is gone.
    sessions.refreshAll()
  }

  #endChangedSignIns(changes: AccountChanges): void {
    const { log, sessions } = this.#parts
    const { created, credentialChanged, removed, rolesChanged, skipped, updated } = changes
    if (skipped.length > 0) {
      const names = skipped.map((name) => clip(name, 64)).join(', ')
      log.log('warn', `accounts: skipped invalid user names: ${names}`)
    }
    if (created.length + updated.length + removed.length > 0) {
      const counts = `${created.length} created, ${updated.length} updated, ${removed.length} removed`
      log.log('info', `accounts: ${counts} (from the package)`)
    }
    const reasons = new Map([
      ...credentialChanged.map((name) => [name, 'credentials changed'] as const),
      ...rolesChanged.map((name) => [name, 'roles changed'] as const),
      ...removed.map((name) => [name, 'account removed'] as const),
    ])
    for (const [name, reason] of reasons) sessions.endUserSessions(name, reason)
  }

  projectInfo(): ProjectSummary | null {
    const { hash, loadedAt, project } = this.#parts.state
    if (!project) return null
    const { id, name, screens, settings, tags } = project
    const { startScreen, theme } = settings
    return { id, name, hash, loadedAt, screens: screens.length, tags: tags.length, startScreen, theme }
  }

  siteInfo(): SiteInfo {
    const { options, state } = this.#parts
    return {
      ...siteSummary(state.project ?? { variables: [] }, state.site),
      searched: siteFileCandidates(options),
      preview: options.previewMode ?? false,
    }
  }

  #readSite(project: Project): SiteConfig {
    const { options } = this.#parts
    return options.previewMode ? noSiteConfig(project) : new DeployedSiteFiles(this.#parts).read(project)
  }

  /** Loads the running project again, with the site file as it is now. */
  async reloadSite(actor: string): Promise<SiteInfo> {
    const { activation, state } = this.#parts
    const { issues, source, values } = await activation.activate('site reload', { wait: true }, async () => {
      const { hash, project } = state
      if (!project) throw new RpcError('no_project', 'No project loaded')
      await this.loadProjectNow(project, { actor, source: 'site reload', hash, audit: false })
      return state.site
    })
    recordAfterwards(this.#parts, {
      user: actor,
      action: 'site.reload',
      target: source ?? '(none)',
      newValue: { applied: values, issues: issues.length },
    })
    return this.siteInfo()
  }

  /** Runs a document as the project editor has it, also one with errors. */
  async loadDirect(document: unknown, actor: string): Promise<{ problems: ProjectProblem[] }> {
    const { activation, opener, options } = this.#parts
    if (!options.previewMode) {
      throw new RpcError('forbidden', 'Direct load is only available in Studio preview')
    }
    const text = Buffer.from(JSON.stringify(document) ?? 'null')
    const { hash, problems, project } = await opener.open({ for: 'preview' }, text)
    if (!project) {
      throw new RpcError('invalid', problems.map(({ path, message }) => `${path}: ${message}`).join('\n'))
    }
    await activation.activate('studio preview', { wait: true }, () =>
      this.loadProjectNow(project, { actor, source: 'studio preview', hash }),
    )
    return { problems }
  }
}
