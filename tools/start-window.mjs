// The window of `npm start`.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const dist = join(dirname(fileURLToPath(import.meta.url)), '..', 'dist')
const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

export function reasonForNoWindow() {
  const { DISPLAY, WAYLAND_DISPLAY, ZM_BROWSER } = process.env
  if (process.platform !== 'linux') return undefined
  if (!DISPLAY && !WAYLAND_DISPLAY) return 'there is no screen'
  const found = ZM_BROWSER || BROWSERS.some((name) => spawnSync('which', [name]).status === 0)
  return found ? undefined : 'no browser is installed (Chromium, Chrome or Edge)'
}

/** Leaves the project in the data folder, for the window's own engine. */
export async function deployOnce(args) {
  const engine = spawn(process.execPath, [join(dist, 'engine', 'headless.js'), ...args, '--port', '0'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(engine, 'exit')
  engine.stdout.on('data', (text) => {
    // It listens once the project runs.
    if (String(text).includes(' listening ')) engine.kill()
    else process.stdout.write(text)
  })
  const [code] = await ended
  if (code) process.exit(code)
}

export async function startWindow(dataFolder) {
  shareDataKey(dataFolder)
  process.env.ZM_DATA_DIR ??= dataFolder
  process.env.ZM_USER_DATA ??= join(dataFolder, 'desktop')
  // The options were for the engine that deployed the project.
  process.argv.splice(1, Number.POSITIVE_INFINITY, join(dist, 'main', 'main.js'))
  await import('../dist/main/main.js')
}

/** So that the folder's passwords open with a window and without. */
function shareDataKey(dataFolder) {
  const [own, shared] = [join(dataFolder, 'data.key'), join(dataFolder, 'data-key.json')]
  if (!existsSync(own) || existsSync(shared)) return
  const wrapped = readFileSync(own, 'utf8').trim()
  writeFileSync(shared, JSON.stringify({ v: 1, storage: 'file (0600)', wrapped }), { mode: 0o600 })
}
