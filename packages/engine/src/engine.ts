import { EventEmitter } from 'node:events'
import type { DeployResult, HostDataKey, Inspect, RpcRequest, SealIdentity } from '@zelmora/plugin-api'
import type { ConsoleSettings, Project, RuntimeSettings } from '@zelmora/project-schema'
import { AlarmReactions } from './alarms/alarm-reactions.ts'
import { type Clock, systemClock } from './base/clock.ts'
import { messageOf } from './base/errors.ts'
import { FailureLog } from './base/failure-log.ts'
import { SystemLog } from './base/system-log.ts'
import { broadcastConnections } from './connections/connection-states.ts'
import { Drivers } from './connections/driver-wiring.ts'
import { StationSelfTest } from './connections/station-self-test.ts'
import { ENGINE_VERSION, type EngineOptions } from './engine-options.ts'
import type { EngineParts } from './engine-parts.ts'
import { StationKeys } from './keys/station-keys.ts'
import { openStores, type Stores } from './open-stores.ts'
import { ScriptOverrides } from './overrides/script-overrides.ts'
import { databaseHost } from './project-databases/database-host.ts'
import { UnavailableDatabases } from './project-databases/unavailable-databases.ts'
import { ActivationLock } from './projects/activation-lock.ts'
import type { KitOptions } from './projects/deploy-kit.ts'
import { Deployer, type DeployOptions } from './projects/deploy-package.ts'
import { ProjectLoader } from './projects/load-project.ts'
import { StoredDeployments } from './projects/stored-deployments.ts'
import { RecipeLoads } from './recipes/recipe-load.ts'
import { Dispatcher } from './rpc/dispatch.ts'
import { MethodTable } from './rpc/method-table.ts'
import { alarmMethods } from './rpc/methods/alarms.ts'
import { connectionMethods } from './rpc/methods/connections.ts'
import { databaseMethods } from './rpc/methods/databases.ts'
import { historyMethods } from './rpc/methods/history.ts'
import { projectMethods } from './rpc/methods/project.ts'
import { recipeMethods } from './rpc/methods/recipes.ts'
import { reportMethods } from './rpc/methods/reports.ts'
import { scriptMethods } from './rpc/methods/scripts.ts'
import { sessionMethods } from './rpc/methods/session.ts'
import { stationMethods } from './rpc/methods/station.ts'
import { tagMethods } from './rpc/methods/tags.ts'
import { RenderedElements } from './screens/rendered-elements.ts'
import { ExpressionTags } from './scripts/expression-tags.ts'
import { ProjectScripts } from './scripts/project-scripts.ts'
import { ClientEvents } from './sessions/client-events.ts'
import { ClientSessions } from './sessions/client-sessions.ts'
import type { Session, SessionLink } from './sessions/session.ts'
import { TagDB } from './tags/tag-database.ts'
import { ConfirmTokens } from './writes/confirmation-tokens.ts'
import { HeldOutputs } from './writes/held-outputs.ts'
import { WritePath } from './writes/write-path.ts'

const HOUR = 3_600_000

interface PolicySettings {
  runtime?: RuntimeSettings | undefined
  console?: Partial<ConsoleSettings> | undefined
}

/**
 * The station's engine: builds its parts, starts and stops them, and passes requests on. What a part does stands in the
 * part. An engine starts once; after a stop, a new process makes a new one.
 */
export class Engine extends EventEmitter<{ projectLoaded: [running: Project] }> {
  readonly parts: EngineParts
  readonly #dispatcher: Dispatcher
  readonly #failures: FailureLog
  readonly #timers: NodeJS.Timeout[] = []
  #stores: Stores | undefined
  #stopped: Promise<void> | undefined

  constructor(options: EngineOptions, clock: Clock = systemClock) {
    super()
    this.parts = this.#buildParts(options, clock)
    this.parts.loader.onLoaded = (running) => this.emit('projectLoaded', running)
    this.#failures = new FailureLog(this.parts)
    this.#dispatcher = new Dispatcher({ clock, methods: this.#methods() })
    this.#followTags()
  }

  #buildParts(options: EngineOptions, clock: Clock): EngineParts {
    const openedStores = () => {
      if (!this.#stores) throw new Error('engine not started')
      return this.#stores
    }
    const parts = {
      options,
      clock,
      log: new SystemLog(options.log, clock.now),
      get stores() {
        return openedStores()
      },
      state: { site: { values: {}, issues: [] } },
    } as unknown as EngineParts
    parts.tags = new TagDB(parts)
    parts.screens = new RenderedElements(parts)
    parts.tokens = new ConfirmTokens(parts)
    parts.writes = new WritePath(parts)
    parts.holds = new HeldOutputs(parts)
    parts.sessions = new ClientSessions(parts)
    parts.events = new ClientEvents(parts)
    parts.overrides = new ScriptOverrides(parts)
    parts.scripts = new ProjectScripts(parts)
    parts.expressions = new ExpressionTags(parts)
    parts.alarmReactions = new AlarmReactions(parts)
    parts.recipeLoads = new RecipeLoads(parts)
    parts.keys = new StationKeys(parts)
    parts.drivers = new Drivers(parts)
    parts.databases = new UnavailableDatabases(databaseHost(parts))
    parts.selfTest = new StationSelfTest(parts)
    parts.activation = new ActivationLock(parts)
    parts.loader = new ProjectLoader(parts)
    parts.deployments = new StoredDeployments(parts)
    parts.deploy = new Deployer(parts)
    return parts
  }

  #methods(): MethodTable {
    const { parts } = this
    const methods = new MethodTable()
    methods.add(sessionMethods(parts))
    methods.add(stationMethods(parts))
    methods.add(projectMethods(parts))
    methods.add(tagMethods(parts))
    methods.add(alarmMethods(parts))
    methods.add(historyMethods(parts))
    methods.add(recipeMethods(parts))
    methods.add(reportMethods(parts))
    methods.add(connectionMethods(parts))
    methods.add(databaseMethods(parts))
    methods.add(scriptMethods(parts))
    return methods
  }

  /** Who learns of a change, in this order. None knows another. */
  #followTags(): void {
    const { databases, events, expressions, scripts, tags } = this.parts
    tags.subscribe((name, value) => this.parts.stores.historian.record(name, value), 'historian')
    tags.subscribe((name, value) => this.parts.stores.alarms.onValue(name, value), 'alarms')
    tags.subscribe((name) => events.tagChanged(name), 'sessions')
    tags.subscribe((name, value) => scripts.tagChanged(name, value), 'scripts')
    tags.subscribe((name) => expressions.tagChanged(name), 'expressions')
    tags.subscribe((name, value) => databases.onTagChange(name, value), 'loggers')
  }

  /**
   * Opens the stores and brings back the project that ran before. When a store cannot be opened this fails and leaves
   * nothing running, so that no project can come to run on half an engine.
   */
  async start(): Promise<void> {
    try {
      await this.#start()
    } catch (error) {
      await this.stop()
      throw error
    }
  }

  async #start(): Promise<void> {
    const { alarmReactions, deployments, keys, log, options } = this.parts
    this.#stores = openStores(this.parts)
    const { alarms } = this.#stores
    alarms.on('changed', () => alarmReactions.onChanged())
    alarms.on('event', (event) => alarmReactions.onEvent(event))
    keys.openSigningKey()
    this.#startTimers()
    deployments.removeStaged()
    await deployments.resumeCurrent()
    if (this.#stopped) return
    log.log('info', `engine ${ENGINE_VERSION} started (data: ${options.dataDir})`)
  }

  #startTimers(): void {
    const { parts } = this
    const { events, expressions, holds, sessions, tokens } = parts
    this.#every(parts.options.tickMs ?? 100, { 'client flush': () => events.flushClients() })
    this.#every(500, {
      'alarm tick': () => parts.stores.alarms.tick(),
      'session time-outs': () => sessions.checkSessions(),
      'confirmation sweep': () => tokens.sweep(),
      'hold heartbeats': () => holds.checkHeartbeats(),
      'expression tags': () => expressions.evalChanging(),
    })
    this.#every(1000, { 'connection states': () => broadcastConnections(parts) })
    this.#every(HOUR, { retention: () => this.#prune() })
  }

  /** Runs the actions in their order; one that fails keeps none from running. */
  #every(periodMs: number, actions: Record<string, () => void>): void {
    const run = () => {
      for (const [name, action] of Object.entries(actions)) {
        try {
          action()
        } catch (error) {
          this.#failures.report(name, error)
        }
      }
    }
    this.#timers.push(setInterval(run, periodMs).unref())
  }

  #prune(): void {
    const { log, stores } = this.parts
    stores.historian
      .applyRetention()
      .catch((error: unknown) => log.log('warn', `retention: ${messageOf(error)}`))
  }

  /** Ends in order: outputs to their safe values first, files last. Every call after the first waits for the first. */
  stop(): Promise<void> {
    this.#stopped ??= this.#stop()
    return this.#stopped
  }

  async #stop(): Promise<void> {
    const { databases, drivers, holds, loader, log, scripts } = this.parts
    const attempt = async (what: string, work: () => unknown) => {
      try {
        await work()
      } catch (error) {
        log.sink('error', `${what}: ${messageOf(error)}`)
      }
    }
    for (const timer of this.#timers) clearInterval(timer)
    loader.stop()
    scripts.takeDown()
    if (this.#stores) {
      await attempt('held release on stop', () => holds.releaseEverything('stop'))
      await attempt('historian flush on stop', () => this.#stores?.historian.flush())
    }
    await Promise.all([
      attempt('driver stop', () => drivers.stopAll()),
      attempt('database stop', () => databases.stop()),
    ])
    await attempt('script stop', () => scripts.dispose())
    await attempt('closing the stores', () => this.#stores?.close())
  }

  attach(link: SessionLink): Session {
    return this.parts.sessions.attach(link)
  }

  detach(session: Session): void {
    this.parts.sessions.detach(session)
  }

  handle(session: Session, request: RpcRequest): Promise<void> {
    return this.#dispatcher.handle(session, request)
  }

  /** Runs a request inside the process; a refusal is thrown with its code. */
  call(session: Session, method: string, params?: Record<string, unknown>): Promise<unknown> {
    return this.#dispatcher.call(session, method, params)
  }

  isFresh(): boolean {
    return this.parts.sessions.isFresh()
  }

  /** What the project and the site say of the station policy; the host adds its own layers. */
  runtimePolicyInputs(): { project?: PolicySettings; site: PolicySettings } {
    const { project, site } = this.parts.state
    const { runtime, console } = site.station ?? {}
    return {
      ...(project && { project: { runtime: project.settings.runtime, console: project.settings.console } }),
      site: { runtime, console },
    }
  }

  inspectPackage(bytes: Uint8Array, passwordsFile?: string): Inspect {
    return this.parts.deploy.inspectPackage(bytes, passwordsFile)
  }

  inspectKit(bytes: Uint8Array, passwordsFile?: string): Inspect {
    return this.parts.deploy.inspectKit(bytes, passwordsFile)
  }

  deployPackage(
    bytes: Uint8Array,
    actor: string,
    comment?: string,
    options?: DeployOptions,
  ): Promise<DeployResult> {
    return this.parts.deploy.deployPackage(bytes, actor, comment, options)
  }

  deployKit(
    bytes: Uint8Array,
    station: string | undefined,
    actor: string,
    comment?: string,
    options?: KitOptions & DeployOptions,
  ): Promise<DeployResult> {
    return this.parts.deploy.deployKit(bytes, station, actor, comment, options)
  }

  sealIdentity(): SealIdentity {
    return this.parts.keys.sealIdentity()
  }

  resetSealKey(actor: string, dataKey?: HostDataKey): SealIdentity {
    return this.parts.keys.resetSealKey(actor, dataKey)
  }
}
