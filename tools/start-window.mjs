// Starts the window of `npm start`.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

const dist = join(dirname(fileURLToPath(import.meta.url)), '..', 'dist')
const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']
const END_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']
/** A station that was told to end has so long to switch off its outputs. */
const ENDING_MS = 3000

export const hasScreen = () => Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

export const hasBrowser = () =>
  Boolean(process.env.ZM_BROWSER) ||
  BROWSERS.some((name) => spawnSync('sh', ['-c', `command -v ${name}`]).status === 0)

export function reasonForNoWindow() {
  if (process.platform !== 'linux') return undefined
  if (!hasScreen()) return 'there is no screen'
  return hasBrowser() ? undefined : 'no browser is installed (Chromium, Chrome or Edge)'
}

/** Deploys the project into the data folder, where the window's own engine finds it. */
export async function deployOnce(args) {
  const engine = spawn(process.execPath, [join(dist, 'engine', 'headless.js'), ...args, '--port', '0'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(engine, 'exit')
  let isWanted = true
  const giveUp = () => {
    isWanted = false
    engine.kill()
  }
  for (const signal of END_SIGNALS) process.once(signal, giveUp)
  createInterface(engine.stdout).on('line', (line) => {
    // The engine listens only once the project runs.
    if (line.includes(' listening ')) engine.kill()
    else if (!line.startsWith('[engine:info]')) console.log(line)
  })
  const [code] = await ended
  for (const signal of END_SIGNALS) process.off(signal, giveUp)
  if (code || !isWanted) process.exit(code)
}

const userData = (dataFolder) => process.env.ZM_USER_DATA || join(dataFolder, 'desktop')

/** Whether the station already has a window. If so, that window comes to the front. */
export async function showRunningWindow(dataFolder, importTypeScript) {
  const { SingleInstance } = await importTypeScript(
    join('packages', 'desktop', 'src', 'system', 'single-instance.ts'),
  )
  const instance = new SingleInstance(userData(dataFolder))
  const isAlone = () => instance.lock(() => {})
  let runs = !isAlone()
  if (runs) await instance.handOver({ argv: [], cwd: process.cwd() })
  // A window that is about to end answers, too.
  const end = performance.now() + ENDING_MS
  while (runs && performance.now() < end) {
    await pause(100)
    runs = !isAlone()
  }
  if (!runs) instance.release()
  return runs
}

export async function startWindow(dataFolder) {
  process.env.ZM_DATA_DIR = dataFolder
  process.env.ZM_USER_DATA = userData(dataFolder)
  // The options were meant for the engine that has deployed the project.
  process.argv.splice(1, Number.POSITIVE_INFINITY, join(dist, 'main', 'main.js'))
  await import('../dist/main/main.js')
}
