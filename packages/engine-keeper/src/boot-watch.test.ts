/*
 * Drives the watch over a window's page with a fake window, a fake engine host and a fake clock.
 * The tests emit the window's events by hand, mark the page as started through the shared set
 * `booted`, and let time pass. What the watch does in answer shows in `window.pages`, the
 * addresses it has loaded in order, and in `log`, which the host both hands out and appends to.
 * The last two tests check the time limit and the recovery channel without the clock.
 */
import { EventEmitter } from 'node:events'
import type { AppWindow } from '@zelmora/desktop'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bootTimeoutMs, watchRendererBoot, wireEnginePort } from './boot-watch.ts'
import type { EngineHost } from './engine-host.ts'

const ADDRESS = 'https://runtime.internal/'

let window: EventEmitter & { pages: string[] }
let booted: Set<number>
let log: string[]

beforeEach(() => {
  vi.useFakeTimers()
  // A hundred lines are more than the diagnostics show, and the tag in each proves that log text
  // is escaped.
  log = Array.from({ length: 100 }, (_, line) => `line ${line} <b>`)
  booted = new Set()
  window = Object.assign(new EventEmitter(), {
    id: 3,
    destroyed: false,
    pages: [] as string[],
    // Loading reports its own start, so a reload by the watch arms the time limit again without
    // help from the test. The address is kept decoded, which lets the tests search the diagnostics
    // as plain HTML.
    async load(url: string) {
      window.pages.push(decodeURIComponent(url))
      window.emit('load-start', url)
    },
  })
  watchRendererBoot(window as unknown as AppWindow, host(), {
    appName: 'Panel',
    address: ADDRESS,
    booted,
    versions: () => ['1.0.0', 'linux'],
  })
})
afterEach(() => vi.useRealTimers())

function host(): EngineHost {
  return {
    recentLog: log,
    logLine: (level: string, message: string) => log.push(`${level} ${message}`),
    status: async () => ({
      state: 'fatal',
      error: 'cannot open\nstack',
      dataDir: '/data',
      backups: [{}, {}],
    }),
    recover: async (action: string) => ({ ok: true, message: action }),
  } as unknown as EngineHost
}

test('a page that reports in time stays', async () => {
  window.emit('load-start', ADDRESS)
  await vi.advanceTimersByTimeAsync(9000)
  // Reported at 9 s, so the limit that runs out at 10 s finds the id and does nothing.
  booted.add(3)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(window.pages).toEqual([])
  // After it was loaded again, the page has to report again.
  window.emit('load-start', ADDRESS)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(window.pages[0]).toContain('the window did not finish starting within 10 s')
})

test('the diagnostics tell what went wrong, once, and offer another try', async () => {
  window.emit('load-start', ADDRESS)
  // Both events belong to one failure. The crash starts the diagnosis, and the failed load finds
  // it under way and is dropped. The 50 s that follow stay below the 60 s after which the
  // application is loaded again.
  window.emit('crashed', 'oom', 9)
  window.emit('load-failed', 'ERR_FAILED', -2, ADDRESS)
  await vi.advanceTimersByTimeAsync(50_000)
  expect(window.pages).toHaveLength(1)
  const [page] = window.pages as [string]
  expect(page).toContain('the window process stopped (oom, exit code 9)')
  expect(page).toContain('fatal — cannot open<')
  expect(page).toContain('line 99 &#60;b&#62;')
  expect(page).not.toContain('line 60 ')
  expect(page).toContain(`href="${ADDRESS}"`)
  expect(page).not.toContain('<script')

  window.emit('load-start', ADDRESS)
  window.emit('load-failed', 'ERR_FAILED', -2, ADDRESS)
  await vi.advanceTimersByTimeAsync(0)
  expect(window.pages[1]).toContain('the window failed to load (ERR_FAILED, -2)')
})

test('a page that did not start is loaded again by itself, with a pause, until it starts', async () => {
  window.emit('load-start', ADDRESS)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(window.pages).toHaveLength(1)
  // Now at 145 s. The diagnostics came at 10 s, the application at 70 s, the diagnostics again at
  // 80 s and the application at 140 s, whose limit would run out at 150 s.
  await vi.advanceTimersByTimeAsync(85_000)
  expect(window.pages.map((page) => page === ADDRESS)).toEqual([false, true, false, true])
  booted.add(3)
  await vi.advanceTimersByTimeAsync(200_000)
  expect(window.pages).toHaveLength(4)
})

test('a page that had started is loaded again at once after a crash, but not twice within a minute', async () => {
  const crashAfter = async (ms: number) => {
    booted.add(3)
    await vi.advanceTimersByTimeAsync(ms)
    window.emit('crashed', 'crashed', 5)
    await vi.advanceTimersByTimeAsync(0)
    return window.pages.at(-1)
  }
  window.emit('load-start', ADDRESS)
  expect(await crashAfter(20_000)).toBe(ADDRESS)
  expect(log.at(-1)).toBe('error renderer: the window process stopped (crashed, exit code 5)')
  // Only 59 s after the reload at 20 s, so the diagnostics come instead of another reload.
  expect(await crashAfter(59_000)).toContain('the window process stopped')
  // The page that the diagnostics have made room for.
  await vi.advanceTimersByTimeAsync(60_000)
  // The reload by the timer does not count as one after a crash: the last of those was 120 s ago.
  expect(await crashAfter(1000)).toBe(ADDRESS)
  expect(window.pages).toHaveLength(4)
})

test('diagnostics that crash themselves are shown again', async () => {
  window.emit('load-start', ADDRESS)
  window.emit('crashed', 'oom', 9)
  await vi.advanceTimersByTimeAsync(0)
  // The page with the diagnostics never reports that it runs, so this crash leads to a diagnosis
  // and not to a reload.
  window.emit('crashed', 'killed', 15)
  await vi.advanceTimersByTimeAsync(0)
  expect(window.pages).toHaveLength(2)
})

test('the limit is taken from the environment when it is one', () => {
  // Zero is not above zero and "soon" becomes NaN, so both give the default, as does a missing
  // value.
  expect(
    ['1500', '0', 'soon', undefined].map((ZM_BOOT_TIMEOUT_MS) => bootTimeoutMs({ ZM_BOOT_TIMEOUT_MS })),
  ).toEqual([1500, 10_000, 10_000, 10_000])
})

test('recovery needs no login, but a kiosk opens no folder', async () => {
  const handlers = new Map<string, (from: AppWindow, payload: unknown) => unknown>()
  // Read anew at each request, so the test can change the answer after the handlers are in place.
  let mayOpen = false
  const platform = {
    handle: (channel: string, handler: (from: AppWindow, payload: unknown) => unknown) =>
      void handlers.set(channel, handler),
    listen: () => {},
  }
  wireEnginePort(platform, host(), () => mayOpen)
  const recover = (action: unknown) => handlers.get('engine:recover')!({} as AppWindow, action)
  // The fake host returns the action as its message, which proves that the request got through to
  // it.
  expect(await recover('retry')).toEqual({ ok: true, message: 'retry' })
  expect(await recover('format')).toEqual({ ok: false, message: 'unknown action' })
  expect(await recover('openDataFolder')).toEqual({
    ok: false,
    message: 'A kiosk station does not open folders',
  })
  mayOpen = true
  expect(await recover('openDataFolder')).toEqual({ ok: true, message: 'openDataFolder' })
})
