/*
 * Keeps the installed application current under a policy that can change while it runs. Applying a
 * new policy ends the previous run, points the feed at the policy's address and starts a run with
 * its own abort signal and timers. A check that finds an update goes on to download it, or waits
 * for an outside call in notify mode. The complete download is put in place by an explicit
 * install, in the maintenance window or while the application quits. Checks and downloads compare
 * their run with the current one after waiting, since the policy may have changed meanwhile.
 */
import type { DesktopPlatform, Update, UpdateFeed } from '@zelmora/desktop'
import type { EngineHost } from '@zelmora/engine-keeper'
import { type RuntimePolicyResult, runtimeOsOf } from '@zelmora/project-schema'
import { PLATFORM_URL, type UpdateMode, type UpdateState } from '../shared/host-api.ts'
import { inTimeWindow } from './time-window.ts'

/**
 * Six hours: 21,600,000 ms divided by 3,600,000 ms per hour.
 */
const CHECK_PERIOD_MS = 21_600_000
const WINDOW_LOOK_MS = 60_000
const LONGEST_ERROR = 300
const TAKEN_BACK =
  'This version was installed before and taken back. It is installed again only when an engineer downloads it here.'

interface UpdaterOptions {
  platform: Pick<DesktopPlatform, 'info' | 'on' | 'quit' | 'relaunchAfterQuit'>
  feed: Pick<UpdateFeed, 'setFeed' | 'check' | 'download' | 'install'>
  log: EngineHost['logLine']
  /** Sends a message to the window, if there is one. */
  send(channel: string, payload: unknown): void
  /** Whether the station is changing its project, which a restart would undo. */
  isBusy(): Promise<boolean>
  /** The arguments for the new program. */
  args: readonly string[]
  platformUrl?: string | undefined
  headers?: Record<string, string> | undefined
  checkEveryMs?: number | undefined
  env?: Record<string, string | undefined>
}

/** The work under one policy. Once that policy has ended, nothing that this run has begun has any effect. */
interface Run {
  mode: UpdateMode
  window: string
  ended: AbortController
  /** A check or a download is under way. */
  working: boolean
  offered?: Update | undefined
  downloaded?: Update | undefined
  installation?: Promise<string> | undefined
  timers: NodeJS.Timeout[]
}

/** Keeps the application itself up to date, as the station policy says. */
export class Updater {
  state: UpdateState = { state: 'idle' }
  readonly #options: UpdaterOptions
  #applied: string | undefined
  /** Absent while nothing may be updated. */
  #run: Run | undefined

  constructor(options: UpdaterOptions) {
    this.#options = options
    options.platform.on('before-quit', (hold) => this.#beforeQuit(hold))
  }

  apply({ update, updateUrl }: Pick<RuntimePolicyResult['effective'], 'update' | 'updateUrl'>): void {
    const { feed, headers, checkEveryMs } = this.#options
    const platformUrl = this.#options.platformUrl || PLATFORM_URL
    const { install: mode, window } = update
    const url = updateUrl || platformFeed(platformUrl)
    // The same mode, window and address again change nothing, so a download under way is not
    // aborted. A different window alone is enough to start over.
    const applied = JSON.stringify([mode, window, url])
    if (applied === this.#applied) return
    this.#applied = applied
    this.#endRun()

    const error = this.#whyDisabled()
    const state = error ? 'disabled' : mode === 'off' ? 'off' : 'idle'
    // The undefined values are written out because #set merges: a key left out survives from the
    // previous policy, as checkedAt does.
    this.#set({ feed: url, policy: mode, version: undefined, percent: undefined, state, error })
    if (state !== 'idle') return
    const run: Run = { mode, window, ended: new AbortController(), working: false, timers: [] }
    // The run must be current before the feed is set, since #fail ignores other runs. An address
    // that cannot be parsed throws below and ends in the error state, before a timer is started.
    this.#run = run
    try {
      // The platform's headers are sent to the platform alone.
      feed.setFeed({ url, headers: isSameOrigin(url, platformUrl) ? headers : undefined })
    } catch (error) {
      this.#fail(run, error)
      return
    }
    void this.check()
    run.timers.push(setInterval(() => void this.check(), checkEveryMs || CHECK_PERIOD_MS))
    if (mode === 'window') run.timers.push(setInterval(() => void this.#look(run), WINDOW_LOOK_MS))
  }

  /** Checks for an update. Completes with the check, while a download that it has begun goes on. */
  async check(): Promise<void> {
    const run = this.#run
    // A timer tick during a check, a download or an installation is dropped, not queued.
    if (!run || run.working || run.installation) return
    run.working = true
    let found: Update | undefined
    try {
      this.#set({ state: 'checking', error: undefined })
      found = await this.#options.feed.check(run.ended.signal)
    } catch (error) {
      this.#fail(run, error)
      return
    } finally {
      run.working = false
    }
    if (run !== this.#run) return
    const checkedAt = new Date().toISOString()
    if (!found) {
      this.#set({ state: 'not-available', checkedAt })
      return
    }
    const { version } = found
    // A later check can find the file that is already here. Its hash shows that, and spares a
    // second download.
    if (run.downloaded?.sha512 === found.sha512) {
      this.#set({ state: 'downloaded', version, checkedAt })
      return
    }
    run.offered = found
    // A version that was taken back waits for an engineer in every mode, with the reason shown as
    // the error.
    const isChosen = run.mode === 'notify' || found.takenBack
    const error = found.takenBack ? TAKEN_BACK : undefined
    this.#set({ state: isChosen ? 'available' : 'downloading', version, checkedAt, error })
    this.#options.send('update:available', { version, mode: run.mode })
    // The finally block above has already reset "working"; otherwise download() would return at
    // once.
    if (!isChosen) void this.download()
  }

  async download(): Promise<void> {
    const run = this.#run
    if (!run?.offered || run.working || run.installation) return
    const { version } = run.offered
    run.working = true
    // The older download is given up first, so a quit during the new one does not install it.
    run.downloaded = undefined
    let shown = -1
    const onProgress = (exact: number) => {
      const percent = Math.round(exact)
      // One message per whole percent: 41.2 and 41.4 both round to 41, and the second is dropped.
      // Starting at -1 lets 0 through.
      if (percent === shown || run !== this.#run) return
      shown = percent
      this.#set({ state: 'downloading', percent })
    }
    try {
      this.#set({ state: 'downloading', version, percent: 0, error: undefined })
      await this.#options.feed.download(run.offered, onProgress, run.ended.signal)
    } catch (error) {
      this.#fail(run, error)
      return
    } finally {
      run.working = false
    }
    if (run !== this.#run) return
    run.downloaded = run.offered
    run.offered = undefined
    this.#set({ state: 'downloaded', version, percent: 100 })
    this.#options.send('update:downloaded', { version })
    this.#options.log('info', `update ${version} downloaded (${whenInstalled(run)})`)
    await this.#look(run)
  }

  /** Installs the downloaded update. Does nothing without a complete download. */
  async install(): Promise<void> {
    const run = this.#run
    if (!run?.downloaded) return
    const { args, platform } = this.#options
    try {
      // The wait also matters for the quit below: the download is cleared by then, so #beforeQuit
      // does not hold that quit.
      platform.relaunchAfterQuit(await this.#putInPlace(run), args)
    } catch (error) {
      this.#fail(run, error)
      return
    }
    platform.quit()
  }

  async #look(run: Run): Promise<void> {
    if (run.mode !== 'window' || !run.downloaded) return
    const { made, version } = run.downloaded
    if (!inTimeWindow(run.window, new Date(), made)) return
    // The run is compared after the question, because the policy may have changed while the answer
    // was awaited.
    if ((await this.#options.isBusy()) || run !== this.#run || run.installation) return
    this.#options.log('info', `installing update ${version} in the maintenance window ${run.window}`)
    await this.install()
  }

  #beforeQuit(hold: () => void): void {
    const run = this.#run
    if (!run?.downloaded || run.mode === 'notify') return
    hold()
    const { log, platform } = this.#options
    // The quit that was held is asked for again whether or not the installation worked; a failure
    // is only logged. The second quit passes, as #putInPlace has cleared the download.
    this.#putInPlace(run)
      .catch((error) => log('error', `update not installed: ${error.message}`))
      .finally(() => platform.quit())
  }

  /**
   * Puts the downloaded program in its place, once, however often this is called. A download that cannot be installed
   * is given up.
   */
  #putInPlace(run: Run): Promise<string> {
    // The promise is stored before anything is awaited, so an install and a quit at the same time
    // share one installation.
    run.installation ??= this.#options.feed.install(run.downloaded!).finally(() => {
      run.downloaded = undefined
    })
    return run.installation
  }

  #endRun(): void {
    for (const timer of this.#run?.timers ?? []) clearInterval(timer)
    this.#run?.ended.abort()
    this.#run = undefined
  }

  #fail(run: Run, error: unknown): void {
    // Aborting a run can make its check or download reject; that must not show as an error of the
    // new policy.
    if (run !== this.#run) return
    // Without this, check() and download() would refuse to work for the rest of the run.
    run.installation = undefined
    const [line = ''] = (error as Error).message.split('\n')
    this.#set({ state: 'error', error: line.slice(0, LONGEST_ERROR) })
  }

  #set(change: Partial<UpdateState>): void {
    this.state = { ...this.state, ...change }
    this.#options.send('update:state', this.state)
  }

  #whyDisabled(): string | undefined {
    const { platform, env = process.env } = this.#options
    // A value of "0" disables updates too, since it is a string that is not empty.
    if (env.ZM_DISABLE_UPDATES) return 'disabled by ZM_DISABLE_UPDATES'
    return platform.info.packaged || env.ZM_UPDATE_FORCE_DEV === '1' ? undefined : 'development build'
  }
}

function platformFeed(platformUrl: string): string {
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64'
  const folder = `api/updates/runtime/stable/${runtimeOsOf(process.platform)}/${arch}`
  return `${platformUrl.replace(/\/+$/, '')}/${folder}`
}

function isSameOrigin(url: string, other: string): boolean {
  return new URL(url).origin === new URL(other).origin
}

function whenInstalled({ mode, window }: Run): string {
  if (mode === 'window') return `installs in ${window}`
  return mode === 'onRestart' ? 'installs at next restart' : 'waiting for an engineer'
}
