/*
 * Starts the built application on a virtual screen and checks that it survives crashes, damage and
 * a full disk, and that it ends cleanly. The small page below stands in for the real window and
 * reports through its title, which the tests read from the screen. Keys go the other way and
 * trigger actions in the page. The build and the screen are shared by all tests, while each test
 * gets its own application.
 */
import { once } from 'node:events'
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { VirtualScreen } from '@zelmora/desktop/test-support'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { buildApplication, DesktopApp, isRunning } from '../test-support/desktop-app.ts'

/**
 * The test's page. Its title tells the state. A pressed letter runs a recovery action, loads the page again, or shows
 * the last notice.
 */
const PAGE = `
const { zm } = window
const actions = { r: 'restoreBackup', t: 'retry', d: 'openDataFolder' }
let restarts = 0
let isLost = false
let notice
zm.onLastingNotice(({ title }) => { notice = title })
addEventListener('message', ({ data, ports: [port] }) => {
  if (data !== 'zm-engine-port') return
  port.onmessage = ({ data }) => {
    isLost = data === null
    if (data?.id === 1) document.title = 'connected, restarts: ' + restarts
  }
  port.postMessage({ id: 1, method: 'station.info' })
})
zm.onEngineRestarted(() => {
  restarts += 1
  // Before this event, the lost port has told of its own end.
  if (isLost) zm.requestEnginePort()
})
zm.engine.onFatal(() => { document.title = 'failed' })
addEventListener('keydown', async ({ key }) => {
  if (key === 'l') location.reload()
  if (key === 'n') document.title = notice
  if (!actions[key]) return
  const { ok, message } = await zm.engine.recover(actions[key])
  if (!ok) document.title = message
})
zm.booted()
zm.requestEnginePort()
`

let build: string
let screen: VirtualScreen
let app: DesktopApp

beforeAll(async () => {
  build = await buildApplication(PAGE)
  screen = await VirtualScreen.start()
})
beforeEach(() => {
  app = new DesktopApp(build, screen.display)
})
afterEach(() => app.end())
afterAll(async () => {
  await screen.stop()
  rmSync(build, { recursive: true, force: true })
})

/**
 * Repeats the check every 50 ms until it no longer throws, and gives up after 50 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 50_000, interval: 50 })
const title = (text: string) => eventually(() => expect(screen.activeTitle()).toBe(text))

test('a window outlives its engine and its page, and closing it ends everything', async () => {
  app.start()
  await title('connected, restarts: 0')

  // A second launch while the first one runs ends by itself, with success.
  const [code] = await once(app.launch(), 'exit')
  expect(code).toBe(0)

  // The page counts restarts in a variable, so a count that goes up proves that the page itself
  // was not loaded again.
  app.kill('Zelmora Engine')
  await title('connected, restarts: 1')
  // A stopped process does not exit, so the host has to notice that the engine has gone silent.
  app.kill('Zelmora Engine', 'SIGSTOP')
  await title('connected, restarts: 2')

  // A page that has crashed comes back at once. One that crashes again gives way to the diagnostics.
  app.kill('--type=renderer')
  // Back to 0, because the new page starts its count afresh.
  await title('connected, restarts: 0')
  app.kill('--type=renderer')
  await title('Zelmora Runtime — diagnostics')
  // The keys are sent again on each try, since the diagnostics may not take them at first.
  await eventually(() => {
    screen.press('Tab', 'Return')
    expect(screen.activeTitle()).toBe('connected, restarts: 0')
  })

  // Noted while the application runs, because its processes can no longer be found as descendants
  // after it has ended.
  const processes = app.descendants()
  // Guards the last check, which would pass with an empty list.
  expect(processes.length).toBeGreaterThan(3)
  screen.press('alt+F4')
  expect(await app.exited).toBe(0)
  await eventually(() => expect(processes.filter(({ pid }) => isRunning(pid))).toEqual([]))
})

test('an application whose processes are all told to end closes its database first', async () => {
  app.start()
  await title('connected, restarts: 0')
  // Some of these processes live only for a moment.
  for (const { pid } of app.descendants()) if (isRunning(pid)) process.kill(pid, 'SIGTERM')
  app.process.kill('SIGTERM')
  await app.exited
  // SQLite removes this file when the last connection closes properly, so a file left behind would
  // show that the engine was cut off.
  expect(readdirSync(app.dataDir)).not.toContain('runtime.db-wal')
})

test('an engine that cannot open its database starts again from a backup', async () => {
  app.start()
  await title('connected, restarts: 0')
  app.kill('Zelmora Engine')
  // The engine is damaged while the host waits before it starts the next one.
  rmSync(join(app.dataDir, 'runtime.db-wal'), { force: true })
  // Plain text, 11 characters a thousand times over, which SQLite does not accept as a database.
  writeFileSync(join(app.dataDir, 'runtime.db'), 'no database'.repeat(1000))
  await title('failed')
  screen.press('r')
  // The same page has lived through the failure and has heard of two restarts by now.
  await title('connected, restarts: 2')
  // The new page has lost its count and the notice it held, so the check below passes only if the
  // host hands the notice over again.
  screen.press('l')
  await title('connected, restarts: 0')
  await eventually(() => {
    screen.press('n')
    expect(screen.activeTitle()).toBe('Backup restored')
  })
})

test('a full disk keeps away neither the window nor the engine', async () => {
  app.start()
  await title('connected, restarts: 0')
  app.process.kill()
  await app.exited
  // Filled only after a first complete run, so the second start meets a data folder that already
  // exists.
  app.fillDisk()
  app.start()
  await title('connected, restarts: 0')
})

test('an application whose main process died waits for the engine that it left', async () => {
  app.start()
  await title('connected, restarts: 0')
  const left = app.descendants()
  const engine = left.find(({ command }) => command.includes('Zelmora Engine'))!
  // While stopped, the engine cannot react to the death of its main process, so it is still there
  // when the application starts again.
  process.kill(engine.pid, 'SIGSTOP')
  app.process.kill('SIGKILL')
  await app.exited
  app.start()
  const hasEngine = () => app.descendants().some(({ command }) => command.includes('Zelmora Engine'))
  await eventually(() => expect(hasEngine()).toBe(true))
  // Gives the new engine time to meet the old one, which still exists, before that one may go on
  // and end.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  process.kill(engine.pid, 'SIGCONT')
  await eventually(() => expect(left.filter(({ pid }) => isRunning(pid))).toEqual([]))
  await title('connected, restarts: 0')
})

test('a kiosk has no way out, and goes with its main process', async () => {
  app.start('--kiosk')
  await title('connected, restarts: 0')
  const processes = app.descendants()
  // A page gets keys only after it was drawn.
  await eventually(() => {
    screen.press('d')
    expect(screen.activeTitle()).toBe('A kiosk station does not open folders')
  })
  // The first three keys must do nothing. The last one asks for a retry, and its refusal shows
  // that the window is still there and takes keys.
  screen.press('ctrl+w', 'ctrl+q', 'F11', 't')
  await title('The engine is running; recovery is only available after a failure.')
  screen.press('alt+F4')
  // The title held the refusal until now, so this text with a count of 0 can come only from a page
  // that was loaded anew.
  await title('connected, restarts: 0')

  // The reload may have brought new processes, so they join the earlier ones, and none of either
  // may be left.
  processes.push(...app.descendants())
  app.process.kill('SIGKILL')
  await eventually(() => expect(processes.filter(({ pid }) => isRunning(pid))).toEqual([]))
})
