import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { DevtoolsPipe } from './devtools-pipe.ts'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']
const INSTALLED_AT: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'].flatMap((name) =>
    ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'].map((path) =>
      join(process.env[name] ?? '', path),
    ),
  ),
}

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-extensions',
  '--password-store=basic',
  '--deny-permission-prompts',
  '--hide-crash-restore-bubble',
  // On a full disk the browser would cover the window with a complaint about its profile.
  '--noerrdialogs',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // Without this, alarms would be silent after a power return until somebody touches the panel.
  '--autoplay-policy=no-user-gesture-required',
  // Without this, keys would go to the browser until the first picture is there.
  '--allow-pre-commit-input',
]

/** The next user of a panel must not find what the one before has typed. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
}
/** The files in which the browser remembers what was typed into forms. */
const TYPED_BEFORE = ['Web Data', 'Web Data-journal']

/** The installed browser that can show the window, or `undefined`. */
export function findBrowser(named = process.env.ZM_BROWSER): string | undefined {
  if (named) return named
  const folders = (process.env.PATH ?? '').split(delimiter)
  const onPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
  return [...onPath, ...(INSTALLED_AT[process.platform] ?? [])].find(isExecutable)
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

export interface Browser {
  readonly pipe: DevtoolsPipe
  /** How the browser ended: an exit code or the name of a signal. */
  readonly ended: Promise<number | string>
  /** The last lines that the browser wrote to its error output. */
  lastErrors(): string
  close(): Promise<void>
}

/** How long a browser that was asked to close may take. */
const CLOSE_LIMIT_MS = 3000

/** Starts a browser of the application's own on the profile folder. */
export function launchBrowser(program: string, profile: string, args: string[]): Browser {
  try {
    prepareProfile(profile)
  } catch (error) {
    // A full disk must not keep the window away.
    console.error('The browser starts with the preferences it had:', error)
  }
  const child = spawn(
    program,
    [
      ...FLAGS,
      `--user-data-dir=${profile}`,
      // The browser refuses to run as root with its sandbox. The second flag hides its complaint about that.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...args,
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // In a group of its own: Ctrl+C in a terminal then reaches only the main process, which closes the others in
      // order.
      detached: process.platform !== 'win32',
    },
  )
  const ended = new Promise<number | string>((resolve) => {
    child.on('exit', (code, signal) => resolve(code ?? signal ?? 0))
    child.on('error', (error) => resolve(error.message))
  })
  const pipe = new DevtoolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  return {
    pipe,
    ended,
    lastErrors: keepTail(child.stderr),
    async close() {
      pipe.send('Browser.close').catch(() => {})
      const limit = setTimeout(() => killGroup(child), CLOSE_LIMIT_MS)
      await ended
      clearTimeout(limit)
    },
  }
}

/** Sets the browser's preferences. Done before each start, since the profile may be from a time with other ones. */
function prepareProfile(profile: string): void {
  const folder = join(profile, 'Default')
  mkdirSync(folder, { recursive: true })
  for (const name of TYPED_BEFORE) rmSync(join(folder, name), { force: true })
  const file = join(folder, 'Preferences')
  const preferences = readPreferences(file)
  const before = JSON.stringify(preferences)
  for (const [name, value] of Object.entries(PREFERENCES)) {
    preferences[name] = typeof value === 'object' ? { ...(preferences[name] as object), ...value } : value
  }
  const wanted = JSON.stringify(preferences)
  if (wanted !== before) writeFileSync(file, wanted)
}

function readPreferences(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // With damaged preferences the browser would begin anew as well.
    return {}
  }
}

function keepTail(stream: Readable | null): () => string {
  let tail = ''
  stream?.on('data', (data: Buffer) => {
    tail = (tail + data.toString()).slice(-2000)
  })
  return () => tail.trim()
}

function killGroup(child: ChildProcess): void {
  try {
    if (child.pid && process.platform !== 'win32') process.kill(-child.pid, 'SIGKILL')
    else child.kill('SIGKILL')
  } catch {
    // The browser has just ended.
  }
}
