import { randomBytes, timingSafeEqual } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'

interface Launch {
  argv: string[]
  cwd: string
}

/** The system cuts longer paths of local sockets. */
const MAX_SOCKET_PATH = 100
/** So long a second instance tries to reach the first one, which may have just started and not listen yet. */
const HAND_OVER_LIMIT_MS = 5000
const MAX_LAUNCH_BYTES = 2 ** 20

/**
 * Lets only one instance run on a user-data folder. The lock is one of the operating system, which ends with the
 * process in any case. Later instances hand over their arguments.
 */
export class SingleInstance {
  readonly #folder: string
  /** Kept for the life of the process: a lock that is collected as garbage would be free. */
  #lock: Database.Database | undefined
  #server: Server | undefined
  #socketFolder: string | undefined

  constructor(userDataDir: string) {
    this.#folder = userDataDir
  }

  /** Whether this is the first instance. Fails where nothing can be written to the folder. */
  lock(onLaunch: (launch: Launch) => void): boolean {
    try {
      return this.#lockFolder(onLaunch)
    } catch (error) {
      const reason = error instanceof Error ? error.message : error
      throw new Error(`The folder ${this.#folder} cannot be written: ${reason}`)
    }
  }

  #lockFolder(onLaunch: (launch: Launch) => void): boolean {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    const lock = new Database(join(this.#folder, 'instance.lock'), { timeout: 0 })
    try {
      // A journal file would need room, and a panel has to start on a full disk, too.
      lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    } catch (error) {
      lock.close()
      if (!(error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY')) throw error
      return false
    }
    this.#lock = lock
    rmSync(this.#addressFile, { force: true })
    this.#listen(onLaunch)
    return true
  }

  async handOver(launch: Launch): Promise<void> {
    const end = performance.now() + HAND_OVER_LIMIT_MS
    while (performance.now() < end) {
      if (await this.#tryHandOver(launch).catch(() => false)) return
      await pause(50)
    }
  }

  release(): void {
    this.#server?.close()
    rmSync(this.#addressFile, { force: true })
    if (this.#socketFolder) rmSync(this.#socketFolder, { recursive: true, force: true })
    this.#lock?.close()
  }

  get #addressFile(): string {
    return join(this.#folder, 'instance.json')
  }

  #listen(onLaunch: (launch: Launch) => void): void {
    const address = this.#newAddress()
    const token = randomBytes(32).toString('hex')
    this.#server = createServer((socket) => {
      readAll(socket, (text) => {
        const launch = JSON.parse(text) as Launch & { token: string }
        if (!isSame(launch.token, token)) return
        socket.end('taken')
        onLaunch({ argv: launch.argv.map(String), cwd: String(launch.cwd) })
      })
    })
    const unreachable = (error: unknown) => console.error('Later launches cannot reach this one:', error)
    this.#server.on('error', unreachable)
    this.#server.listen(address, () => {
      if (!this.#server?.listening) return
      try {
        writeFileSync(this.#addressFile, JSON.stringify({ address, token }), { mode: 0o600 })
      } catch (error) {
        unreachable(error)
      }
    })
    this.#server.unref()
  }

  #newAddress(): string {
    if (process.platform === 'win32') return `\\\\.\\pipe\\${randomBytes(16).toString('hex')}`
    const near = join(this.#folder, 'instance.sock')
    rmSync(near, { force: true })
    if (Buffer.byteLength(near) < MAX_SOCKET_PATH) return near
    this.#socketFolder = mkdtempSync(join(tmpdir(), 'instance-'))
    return join(this.#socketFolder, 's')
  }

  async #tryHandOver(launch: Launch): Promise<boolean> {
    const { address, token } = JSON.parse(readFileSync(this.#addressFile, 'utf8'))
    return new Promise((resolve, reject) => {
      const socket = connect(address, () => socket.write(`${JSON.stringify({ ...launch, token })}\n`))
      socket.on('data', () => resolve(true))
      socket.on('close', () => resolve(false))
      socket.on('error', reject)
    })
  }
}

function readAll(socket: Socket, take: (text: string) => void): void {
  let text = ''
  socket.on('error', () => socket.destroy())
  socket.on('data', (data) => {
    text += data
    if (text.length > MAX_LAUNCH_BYTES) socket.destroy()
    if (!text.endsWith('\n')) return
    try {
      take(text)
    } catch {
      // The text does not come from an instance of this application.
    }
    socket.end()
  })
}

function isSame(given: unknown, token: string): boolean {
  const [a, b] = [Buffer.from(String(given)), Buffer.from(token)]
  return a.length === b.length && timingSafeEqual(a, b)
}
