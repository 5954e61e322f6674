import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { GrowingPause, messageOf, SilenceWatch, within } from '@zelmora/basics'
import { folderTaken, lockFolder, lockFolderSoon, makeDataFolder, waitsForDisk } from '@zelmora/basics/node'
import type { AppWindow, DesktopPlatform, UtilityProcess } from '@zelmora/desktop'
import type {
  BackupFile,
  EngineHealth,
  EngineToHostMessage,
  HostCall,
  HostDataKey,
  HostToEngineMessage,
  LogLevel,
  RecoveryAction,
  RecoveryResult,
  Restored,
} from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'
import {
  completeRecovery,
  keepSpareRoom,
  listBackupInfo,
  notedRestore,
  noteRestored,
  restoreBackup,
  startFresh,
} from './engine-recovery.ts'
import { type Deferred, deferred, type EngineRun, post, stopRun } from './engine-run.ts'

/** After a kill, the process gets so long to disappear: until then nobody else may touch its files. */
const GONE_LIMIT_MS = 2000
const CRASH_LIMIT = 3
const LOG_LINES = 200
const PERMISSION_LIMIT_MS = 3000
const READY_LIMIT_MS = 10_000
/**
 * How long a start may take, waits for the disk not counted. To check and convert a database of 2 GB takes a fast
 * machine 10 s.
 */
const LONGEST_START_MS = 20 * 60_000

const ENGINE_RUNS = 'The engine is running; recovery is only available after a failure.'

export interface EngineHostOptions {
  platform: Pick<DesktopPlatform, 'fork' | 'connectPort' | 'on' | 'openPath' | 'quit'>
  /** Searched in this order for the engine's script. */
  engineFolders: string[]
  dataDir: string
  previewMode: boolean
  /** The station's name in the audit trail. */
  station: string
  sitePath?: string | undefined
  siteDirs: string[]
  /** The station's data key. Asked for at every start, since a locked keychain may be unlocked by then. */
  dataKey?(): Promise<HostDataKey>
  onPolicyChanged?(): void
  /** An engine runs on a restored backup, or will run on an empty database. */
  onRestored?(restored: Restored | undefined): void
  onLog?(level: LogLevel, message: string): void
}

/** The engine answered a call with a failure, or not at all. */
class EngineCallError extends Error {
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

/** Keeps an engine process running, and joins the windows and the main process to it. */
export class EngineHost {
  readonly dataDir: string
  readonly recentLog: string[] = []
  readonly #options: EngineHostOptions
  readonly #calls = new Map<number, Deferred<never>>()
  readonly #windows = new Set<AppWindow>()
  /** By window, the start that it waits for. However often the window asks meanwhile, it gets one port. */
  readonly #awaited = new Map<AppWindow, Promise<void>>()
  #run: EngineRun | undefined
  #ready: Promise<void> = new Promise(() => {})
  #state: EngineHealth['state'] = 'starting'
  #error: string | undefined
  #since = Date.now()
  #restarts = 0
  #earlyExits = 0
  readonly #pause = new GrowingPause()
  #lastCall = 0
  /** The backup that was restored, until an engine runs on it. */
  #restored: Restored | undefined
  /**
   * The backups that are left to restore. Read once for each start and failure, since a waiting window asks twice a
   * second.
   */
  #backups: Promise<BackupFile[]> | undefined
  /** The process that failed, while it may still hold its files. */
  #failed: { stopped: Promise<unknown>; gone: Promise<void> } | undefined
  #recovering = false
  #quitting = false
  #stopped: Promise<unknown> | undefined

  constructor(options: EngineHostOptions) {
    this.#options = options
    this.dataDir = options.dataDir
    options.platform.on('before-quit', () => {
      this.#quitting = true
    })
  }

  /** Completes when the engine of the current start is ready, and fails when it will not be. */
  get ready(): Promise<void> {
    return this.#ready
  }

  async status(): Promise<EngineHealth> {
    this.#backups ??= listBackupInfo(this.dataDir, this.#restored?.backup).catch(() => [])
    return {
      state: this.#state,
      ...(this.#error !== undefined && { error: this.#error }),
      dataDir: this.dataDir,
      backups: await this.#backups,
      restarts: this.#restarts,
      since: this.#since,
    }
  }

  logLine(level: LogLevel, message: string): void {
    this.recentLog.push(`${new Date().toISOString()} ${level} ${message}`)
    if (this.recentLog.length > LOG_LINES) this.recentLog.shift()
    this.#options.onLog?.(level, message)
  }

  broadcast(channel: string, payload?: unknown): void {
    for (const window of this.#windows) if (!window.destroyed) window.send(channel, payload)
  }

  /** Starts an engine. A start that fails at once is treated like any other failure of the engine. */
  start(): void {
    this.#state = 'starting'
    this.#error = undefined
    this.#since = Date.now()
    this.#backups = undefined
    const ready = deferred<void>()
    // Not everybody who starts an engine waits until it is ready.
    ready.promise.catch(() => {})
    this.#ready = ready.promise
    try {
      const folder = engineFolder(this.#options.engineFolders)
      makeDataFolder(this.dataDir)
      const driverHostPath = join(folder, 'driver-host.cjs')
      const process = this.#options.platform.fork(join(folder, 'engine-utility.js'), {
        name: 'Zelmora Engine',
        env: { ...globalThis.process.env, ZM_DRIVER_HOST: driverHostPath },
      })
      const run = this.#supervise(process, ready)
      void this.#initialise(run, driverHostPath, join(folder, 'db-host.cjs'))
    } catch (error) {
      ready.reject(error)
      this.#fail(messageOf(error))
    }
  }

  /** Whether the current start ends well, and soon enough for somebody who waits for an answer. */
  async becomesReady(limitMs = READY_LIMIT_MS): Promise<boolean> {
    const ready = this.#ready.then(
      () => true,
      () => false,
    )
    return (await within(limitMs, ready)) === true
  }

  /** Gives the page of a window a new port to the engine, or the reason why there is none. */
  async connect(window: AppWindow): Promise<void> {
    if (!this.#windows.has(window)) {
      this.#windows.add(window)
      window.on('closed', () => this.#windows.delete(window))
    }
    if (this.#state === 'fatal') {
      window.send('engine:fatal', await this.status())
      return
    }
    const ready = this.#ready
    if (this.#awaited.get(window) === ready) return
    this.#awaited.set(window, ready)
    try {
      await ready
    } catch {
      // All windows are told of a failed start, so this one needs no answer of its own.
      return
    } finally {
      if (this.#awaited.get(window) === ready) this.#awaited.delete(window)
    }
    if (!this.#run || window.destroyed) return
    const message: HostToEngineMessage = { type: 'connect', station: 'local', clientId: window.id }
    this.#options.platform.connectPort(window, 'engine:port', this.#run.process, message)
  }

  /**
   * Calls the engine. Long bytes among the parameters do not hold up anything else. Fails with an `EngineCallError`.
   */
  readonly call: HostCall = (method, ...[params]) => {
    if (!this.#run) return Promise.reject(engineStopped())
    this.#lastCall += 1
    const answer = deferred<never>()
    this.#calls.set(this.#lastCall, answer)
    post(this.#run, { type: 'call', id: this.#lastCall, method, params })
    return answer.promise
  }

  /** Whether the engine confirms a right of the window's user. Without an answer in time it does not. */
  async sessionHas(
    windowId: number,
    permission: Permission,
    timeoutMs = PERMISSION_LIMIT_MS,
  ): Promise<boolean> {
    if (!(await this.becomesReady())) return false
    try {
      const answer = await within(timeoutMs, this.call('sessionPerms', { clientId: windowId }))
      return answer?.permissions.includes(permission) === true
    } catch {
      return false
    }
  }

  async recover(action: RecoveryAction): Promise<RecoveryResult> {
    if (action === 'openDataFolder') {
      const failure = await this.#options.platform.openPath(this.dataDir)
      return failure ? { ok: false, message: failure } : { ok: true }
    }
    if (this.#state !== 'fatal' || this.#recovering) return { ok: false, message: ENGINE_RUNS }
    this.#recovering = true
    try {
      if (!(await this.#hasLetGo())) throw new Error('The failed engine has not ended yet. Try again.')
      if (this.#quitting) throw new Error('The application is closing.')
      const message = await this.#repair(action)
      this.logLine('warn', message ? `recovery: ${action} (${message})` : `recovery: ${action}`)
      this.#earlyExits = 0
      this.#restart()
      return { ok: true, message }
    } catch (error) {
      return { ok: false, message: messageOf(error) }
    } finally {
      this.#recovering = false
    }
  }

  /** Lets the engine end in order, and kills it when it does not. */
  stop(): Promise<unknown> {
    this.#quitting = true
    const run = this.#run
    this.#stopped ??= run
      ? stopRun(run, (message) => this.#options.onLog?.('warn', message))
      : Promise.resolve(this.#failed?.stopped)
    return this.#stopped
  }

  async #hasLetGo(): Promise<boolean> {
    if (!this.#failed) return true
    const { gone, stopped } = this.#failed
    await stopped
    const isGone = gone.then(() => true)
    return (await within(GONE_LIMIT_MS, isGone)) === true
  }

  async #repair(action: RecoveryAction): Promise<string | undefined> {
    if (action === 'retry') return undefined
    // Another application may have an engine on the same folder.
    const unlock = lockFolder(this.dataDir)
    if (!unlock) throw new Error(folderTaken(this.dataDir))
    try {
      if (action === 'restoreBackup') {
        const restored = await restoreBackup(this.dataDir, this.#restored?.backup)
        // After several attempts, it is the station's own database that counts, and no backup that did not start.
        const { before = restored.before, replaced = restored.replaced } = this.#restored ?? {}
        await this.#noteRestored({ ...restored, before, replaced })
        return `Restored ${restored.backup}`
      }
      await startFresh(this.dataDir)
      await this.#noteRestored(undefined)
      this.#options.onRestored?.(undefined)
      return 'Started with an empty runtime database'
    } finally {
      unlock()
    }
  }

  async #noteRestored(restored: Restored | undefined): Promise<void> {
    this.#restored = restored
    try {
      await noteRestored(this.dataDir, restored)
    } catch (error) {
      this.logLine('warn', `a restore could not be noted: ${messageOf(error)}`)
    }
  }

  #supervise(process: UtilityProcess, ready: Deferred<void>): EngineRun {
    const gone = deferred<void>()
    const run: EngineRun = { process, ready, isReady: false, isStopping: false, gone: gone.promise }
    this.#run = run
    process.on('message', (message) => this.#receive(run, message as EngineToHostMessage))
    process.on('exit', (code) => {
      gone.resolve()
      this.#exited(run, code)
    })
    return run
  }

  async #initialise(run: EngineRun, driverHostPath: string, dbHostPath: string): Promise<void> {
    const { previewMode, station, sitePath, siteDirs } = this.#options
    const dataKey = await this.#dataKey()
    try {
      const unlock = await lockFolderSoon(this.dataDir)
      try {
        // The engine may have ended meanwhile, and its successor may be using the same files.
        if (run !== this.#run) return
        await completeRecovery(this.dataDir)
        this.#restored ??= await notedRestore(this.dataDir)
      } finally {
        unlock()
      }
    } catch (error) {
      if (run !== this.#run) return
      run.ready.reject(error)
      this.#fail(messageOf(error), run)
      return
    }
    post(run, {
      type: 'init',
      options: {
        dataDir: this.dataDir,
        ...(dataKey && { dataKey }),
        restored: this.#restored,
        previewMode,
        station,
        driverHostPath,
        dbHostPath,
        sitePath,
        siteDirs,
      },
    })
    this.#watchForSilence(run)
  }

  async #dataKey(): Promise<HostDataKey | undefined> {
    if (!this.#options.dataKey) return undefined
    const { state, key, storage, warning } = await this.#options.dataKey().catch(
      (error): HostDataKey => ({
        state: 'key_unavailable',
        storage: 'unknown',
        warning: messageOf(error),
      }),
    )
    if (state === 'key_unavailable') this.logLine('error', `data key unavailable: ${warning ?? ''}`)
    return { state, key, storage, warning }
  }

  #receive(run: EngineRun, message: EngineToHostMessage): void {
    switch (message.type) {
      case 'ready':
        run.isReady = true
        this.#pause.reset()
        this.#earlyExits = 0
        if (this.#restored) {
          this.#options.onRestored?.(this.#restored)
          void this.#noteRestored(undefined)
        }
        this.#backups = undefined
        this.#state = 'ready'
        run.ready.resolve()
        keepSpareRoom(this.dataDir).catch((error) => {
          this.logLine('warn', `no room could be kept for a recovery: ${messageOf(error)}`)
        })
        break
      case 'longestWork':
        // A start has other work than scripts.
        run.silence?.heard(run.isReady ? message.ms : Math.max(message.ms, LONGEST_START_MS))
        break
      case 'fatal':
        run.ready.reject(new Error(message.error))
        this.#fail(message.error, run)
        break
      case 'log':
        this.logLine(message.level, message.msg)
        break
      case 'policyChanged':
        this.#options.onPolicyChanged?.()
        break
      case 'callResult': {
        const call = this.#calls.get(message.id)
        this.#calls.delete(message.id)
        if (message.error) call?.reject(new EngineCallError(message.error, message.code))
        else call?.resolve((message as { result?: unknown }).result as never)
      }
    }
  }

  /** While the engine hangs, the drivers switch off what operators hold; nothing else is done until the next one runs. */
  #watchForSilence(run: EngineRun): void {
    const silence = new SilenceWatch({
      ask: () => {
        // An engine that is not ready yet answers nothing.
        if (!run.isReady) return
        void this.call('longestWork')
          .then((ms) => silence.heard(ms))
          .catch(() => {})
      },
      isExcused: () => waitsForDisk(run.process.pid),
      hung: () => {
        this.logLine('error', 'engine hangs; killing it')
        run.process.kill()
      },
    })
    silence.heard(LONGEST_START_MS)
    run.silence = silence
    void run.gone.then(() => silence.end())
  }

  #exited(run: EngineRun, code: number | string): void {
    if (!run.isReady) run.ready.reject(new Error(`engine exited (${code}) during startup`))
    if (run === this.#run) this.#forgetRun()
    if (this.#quitting || run.isStopping) return
    if (!run.isReady) {
      this.#earlyExits += 1
      if (this.#earlyExits >= CRASH_LIMIT) {
        this.#fail(`The engine stopped ${this.#earlyExits} times during startup (last exit code ${code}).`)
        return
      }
    }
    const pauseMs = this.#pause.take()
    this.logLine('error', `engine exited (${code}); restarting in ${pauseMs} ms`)
    setTimeout(() => {
      if (!this.#quitting) this.#restart()
    }, pauseMs)
  }

  #restart(): void {
    this.#restarts += 1
    this.start()
    this.broadcast('engine:restarted')
  }

  /** Gives up on the engine until somebody starts a recovery. The process of `run` may still be running. */
  #fail(error: string, run?: EngineRun): void {
    this.#state = 'fatal'
    this.#error = error
    this.#since = Date.now()
    this.#backups = undefined
    this.logLine('error', `engine fatal: ${error}`)
    this.#failed = run && { gone: run.gone, stopped: this.#end(run) }
    void this.status().then((health) => this.broadcast('engine:fatal', health))
  }

  #end(run: EngineRun): Promise<unknown> {
    run.isStopping = true
    if (run === this.#run) this.#forgetRun()
    return stopRun(run, (message) => this.logLine('warn', message))
  }

  /** Lets go of the engine process. Calls that it has not answered fail. */
  #forgetRun(): void {
    this.#run = undefined
    for (const call of this.#calls.values()) call.reject(engineStopped())
    this.#calls.clear()
  }
}

function engineFolder(folders: string[]): string {
  const found = folders.find((folder) => existsSync(join(folder, 'engine-utility.js')))
  if (found) return found
  throw new Error(`engine bundle not found (looked in ${folders.join(', ')}). Build it with "npm run build".`)
}

function engineStopped(): EngineCallError {
  return new EngineCallError('The engine is not running', 'engine_stopped')
}
