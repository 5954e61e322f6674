import type { AppWindow, DesktopPlatform } from '@zelmora/desktop'
import type { RecoveryAction, RecoveryResult } from '@zelmora/plugin-api'
import { diagnosticsHtml } from './diagnostics-page.ts'
import type { EngineHost } from './engine-host.ts'

const DEFAULT_BOOT_TIMEOUT_MS = 10_000
/**
 * The diagnostics page stands for so long, until the application is loaded again: long enough to read what went wrong. A
 * page that crashes twice within this time would do so again and again.
 */
const NEXT_TRY_MS = 60_000
const RECOVERY_ACTIONS: readonly unknown[] = [
  'openDataFolder',
  'restoreBackup',
  'startFresh',
  'retry',
] satisfies RecoveryAction[]

/** How long a page may take until it reports that it runs. */
export function bootTimeoutMs(env: Record<string, string | undefined> = process.env): number {
  const given = Number(env.ZM_BOOT_TIMEOUT_MS)
  return given > 0 ? given : DEFAULT_BOOT_TIMEOUT_MS
}

/** The ids of the windows whose page has reported that it runs. */
export type BootedWindows = Set<number>

/**
 * Answers what a window asks about its engine. None of it needs a login, since the recovery screen must work without an
 * engine. On a kiosk, the data folder cannot be opened, since a file manager is a way off it.
 */
export function wireEnginePort(
  platform: Pick<DesktopPlatform, 'handle' | 'listen'>,
  host: EngineHost,
  mayOpenFolder: (window: AppWindow) => boolean | Promise<boolean>,
): BootedWindows {
  const booted: BootedWindows = new Set()
  platform.listen('engine:port', (window) => void host.connect(window))
  platform.listen('app:booted', (window) => booted.add(window.id))
  platform.handle('engine:status', () => host.status())
  platform.handle('engine:recover', async (window, action): Promise<RecoveryResult> => {
    if (!isRecoveryAction(action)) return { ok: false, message: 'unknown action' }
    if (action === 'openDataFolder' && !(await mayOpenFolder(window))) {
      return { ok: false, message: 'A kiosk station does not open folders' }
    }
    return host.recover(action)
  })
  return booted
}

function isRecoveryAction(action: unknown): action is RecoveryAction {
  return RECOVERY_ACTIONS.includes(action)
}

interface BootWatchOptions {
  appName: string
  /** The application's page, which is loaded again later. */
  address: string
  booted: BootedWindows
  versions(): string[]
  timeoutMs?: number
}

/**
 * Loads a page again that had started and has crashed: operators need its buttons. Shows what went wrong in place of a
 * page that does not start, crashes again or cannot be loaded, and tries anew after a while, since nobody may be there to
 * ask for it.
 */
export function watchRendererBoot(
  window: AppWindow,
  host: EngineHost,
  { appName, address, booted, versions, timeoutMs = bootTimeoutMs() }: BootWatchOptions,
): void {
  let diagnosing = false
  let limit: NodeJS.Timeout | undefined
  /** When a crashed page was last loaded again at once, by the monotonic clock. */
  let reloadedAt = Number.NEGATIVE_INFINITY

  function log(reason: string): void {
    host.logLine('error', `renderer: ${reason}`)
  }

  async function load(url: string): Promise<void> {
    await window.load(url).catch(() => {
      // Fails only without a window, and then there is nobody to tell.
    })
  }

  async function diagnose(reason: string): Promise<void> {
    if (diagnosing || window.destroyed) return
    diagnosing = true
    clearTimeout(limit)
    log(reason)
    const engine = await host.status()
    const page = diagnosticsHtml({
      appName,
      reason,
      engine,
      versions: versions(),
      log: host.recentLog,
      address,
    })
    clearTimeout(limit)
    limit = setTimeout(() => void load(address), NEXT_TRY_MS)
    limit.unref()
    await load(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
    // The diagnostics page can crash as well: then it is shown anew.
    diagnosing = false
  }

  window.on('load-start', (url) => {
    if (url.startsWith('data:')) return
    // Somebody may have tried again from the diagnostics page.
    diagnosing = false
    booted.delete(window.id)
    clearTimeout(limit)
    limit = setTimeout(() => {
      if (booted.has(window.id)) return
      void diagnose(`the window did not finish starting within ${Math.round(timeoutMs / 1000)} s`)
    }, timeoutMs)
    limit.unref()
  })
  window.on('crashed', (word, code) => {
    const reason = `the window process stopped (${word}, exit code ${code})`
    const hadStarted = booted.delete(window.id)
    const now = performance.now()
    if (!hadStarted || now - reloadedAt < NEXT_TRY_MS) return void diagnose(reason)
    reloadedAt = now
    log(reason)
    void load(address)
  })
  window.on('load-failed', (text, code, url) => {
    if (!url.startsWith('data:')) void diagnose(`the window failed to load (${text}, ${code})`)
  })
}
