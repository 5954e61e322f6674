import { execFile, spawn } from 'node:child_process'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { LoginItem } from '../platform.ts'

/**
 * Some openers run until the window that they opened closes. One that still runs after this time has found its program.
 */
const OPENER_LIMIT_MS = 10_000

/** Opens a path or address in the program that the system has for it. Answers what went wrong, or an empty text. */
export function openInSystem(target: string): Promise<string> {
  const [program, args] = openerOf(target)
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true })
    const limit = setTimeout(() => resolve(''), OPENER_LIMIT_MS)
    const end = (text: string) => {
      clearTimeout(limit)
      resolve(text)
    }
    child.on('error', (error) => end(`${program}: ${error.message}`))
    child.on('exit', (code) =>
      end(code && process.platform !== 'win32' ? `${program} ended with code ${code}` : ''),
    )
    child.unref()
  })
}

function openerOf(target: string): [string, string[]] {
  if (process.platform === 'darwin') return ['open', [target]]
  // Unlike "start", this program gives no character of the target a special meaning.
  if (process.platform === 'win32') return ['explorer.exe', [target]]
  return ['xdg-open', [target]]
}

/** Where an application keeps what belongs to one user. */
export function userDataFolder(appName: string): string {
  const { platform, env } = process
  if (platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), appName)
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support', appName)
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), appName)
}

/** Starting at login on Windows and macOS. Linux has desktop entries, which are plain files of the application. */
export class SystemLoginItem implements LoginItem {
  readonly #appName: () => string
  readonly #execPath: string

  constructor(appName: () => string, execPath: string) {
    this.#appName = appName
    this.#execPath = execPath
  }

  async set({
    openAtLogin,
    path = this.#execPath,
    args = [],
  }: {
    openAtLogin: boolean
    path?: string
    args?: string[]
  }): Promise<void> {
    if (process.platform === 'win32') await this.#setRunKey(openAtLogin, `"${path}" ${args.join(' ')}`.trim())
    else if (process.platform === 'darwin') await this.#setLaunchAgent(openAtLogin, [path, ...args])
    else throw new Error('This system has no login items')
  }

  /** Only where a system does not pass on arguments would it have to tell this: the launch agent passes them. */
  openedAtLogin(): boolean {
    return process.argv.includes(LAUNCHED_BY_AGENT)
  }

  async #setRunKey(on: boolean, command: string): Promise<void> {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
    const name = this.#appName()
    if (on) await run('reg.exe', ['add', key, '/v', name, '/t', 'REG_SZ', '/d', command, '/f'])
    // Fails when there is no such entry, and then there is nothing to delete.
    else await run('reg.exe', ['delete', key, '/v', name, '/f']).catch(() => {})
  }

  async #setLaunchAgent(on: boolean, command: string[]): Promise<void> {
    const label = this.#appName().toLowerCase().replace(/\W+/g, '-')
    const file = join(homedir(), 'Library', 'LaunchAgents', `${label}.plist`)
    if (!on) return rm(file, { force: true })
    const words = [...command, LAUNCHED_BY_AGENT].map((word) => `<string>${escapeXml(word)}</string>`)
    await mkdir(dirname(file), { recursive: true })
    await writeFile(
      file,
      `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${label}</string>
<key>ProgramArguments</key><array>${words.join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`,
    )
  }
}

const LAUNCHED_BY_AGENT = '--launched-at-login'

function escapeXml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}

function run(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, args, (error) => (error ? reject(error) : resolve()))
  })
}
