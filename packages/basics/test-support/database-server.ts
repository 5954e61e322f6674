import { execFileSync, spawn } from 'node:child_process'
import { chmodSync, chownSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

/** A real server with a data folder of its own, on the loopback address. Call `stop` when done. */
export interface DatabaseServer {
  /** What a client needs to connect. */
  connection: { host: string; port: number; user: string; password: string; database: string }
  /**
   * The certificate of the authority that has signed the server's certificate, which names "localhost" and 127.0.0.1.
   */
  caCert: string
  /** Ends the server as a power cut does. */
  kill(): Promise<void>
  /** Starts the server again with the same data and port. */
  start(): Promise<void>
  stop(): Promise<void>
}

export interface ServerProgram {
  /** The user to whom the server's folder and certificate belong, since a database server refuses to run as root. */
  user: string
  /** The line by which the server tells that it takes connections. */
  ready: RegExp
  /** The signal that ends the server without waiting for its clients. */
  stopSignal: NodeJS.Signals
  /** Prepares the data. */
  setUp(place: ServerPlace): void
  command(place: ServerPlace): [program: string, ...options: string[]]
}

export interface ServerPlace {
  folder: string
  port: number
  certificate: string
  key: string
  /** Options for programs that prepare the data. */
  options: { cwd: string; stdio: 'pipe'; uid?: number; gid?: number }
}

export const USER = 'tester'
export const PASSWORD = 'only for tests'
export const DATABASE = 'plant'

export async function startServer({
  command,
  ready,
  setUp,
  stopSignal,
  user,
}: ServerProgram): Promise<DatabaseServer> {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  const port = await freePort()
  const account = accountOf(user)
  if (account) chownSync(folder, account.uid, account.gid)
  const options = { cwd: folder, stdio: 'pipe', ...account } as const
  const { caCert, certificate, key } = makeCertificates(folder)
  if (account) chownSync(key, account.uid, account.gid)
  const place = { folder, port, certificate, key, options }

  let end = async (_signal: NodeJS.Signals) => {}
  async function start() {
    const [program, ...args] = command(place)
    const server = spawn(program, args, { ...account, cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] })
    const exited = new Promise<void>((resolve) => server.once('exit', () => resolve()))
    end = async (signal) => {
      server.kill(signal)
      await exited
    }
    const log: string[] = []
    const isReady = await new Promise<boolean>((resolve) => {
      createInterface(server.stderr)
        .on('line', (line) => {
          log.push(line)
          if (ready.test(line)) resolve(true)
        })
        .on('close', () => resolve(false))
    })
    if (!isReady) throw new Error(`The database server did not start:\n${log.join('\n')}`)
  }
  async function stop() {
    await end(stopSignal)
    rmSync(folder, { recursive: true, force: true })
  }

  try {
    setUp(place)
    await start()
  } catch (error) {
    await stop()
    throw error
  }
  const connection = { host: '127.0.0.1', port, user: USER, password: PASSWORD, database: DATABASE }
  return { connection, caCert, kill: () => end('SIGKILL'), start, stop }
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}

/**
 * The account of a server's user. Database servers refuse to run as root, and their packages bring an account for each.
 */
function accountOf(user: string): { uid: number; gid: number } | undefined {
  if (process.getuid?.() !== 0) return undefined
  const numberOf = (option: string) => Number(execFileSync('id', [option, user], { encoding: 'utf8' }))
  return { uid: numberOf('-u'), gid: numberOf('-g') }
}

/** Makes an authority, and a certificate of a server that it has signed. */
export function makeCertificates(folder: string) {
  const file = (name: string) => join(folder, name)
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' })
  const newKey = ['-newkey', 'rsa:2048', '-nodes']
  openssl('req', '-x509', ...newKey, '-keyout', 'ca.key', '-out', 'ca.crt', '-subj', '/CN=Test authority')
  openssl('req', ...newKey, '-keyout', 'server.key', '-out', 'server.csr', '-subj', '/CN=server')
  writeFileSync(file('names'), 'subjectAltName=DNS:localhost,IP:127.0.0.1')
  const signer = ['-CA', 'ca.crt', '-CAkey', 'ca.key', '-CAcreateserial']
  openssl('x509', '-req', '-in', 'server.csr', ...signer, '-extfile', 'names', '-out', 'server.crt')
  chmodSync(file('server.key'), 0o600)
  return {
    caCert: readFileSync(file('ca.crt'), 'utf8'),
    certificate: file('server.crt'),
    key: file('server.key'),
  }
}
