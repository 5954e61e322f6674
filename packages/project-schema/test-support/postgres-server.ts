/*
 * Runs a throwaway PostgreSQL server for tests. It finds the programs, sets up a cluster in a new
 * temporary folder, starts the server as a child process and waits for its log to say that it is
 * ready. The folder holds both data and socket, and `stop` removes it.
 */
import { execFileSync, spawn } from 'node:child_process'
import { chownSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { createInterface } from 'node:readline'

export interface PostgresServer {
  /** What a client needs to connect. */
  connection: { host: string; port: number; user: string; database: string }
  stop(): Promise<void>
}

/** The folder of `initdb` and `postgres`, the newest first; `undefined` where no server is installed. */
export function postgresPrograms(): string | undefined {
  const debian = '/usr/lib/postgresql'
  // Compared as numbers, since as text "9" would come before "16".
  const versions = existsSync(debian) ? readdirSync(debian).sort((a, b) => Number(b) - Number(a)) : []
  return [
    ...versions.map((version) => join(debian, version, 'bin')),
    ...(process.env.PATH ?? '').split(delimiter),
  ].find((folder) => existsSync(join(folder, 'initdb')) && existsSync(join(folder, 'postgres')))
}

/** A server of its own in a temporary folder, reached through a socket in it. Call `stop` when done. */
export async function startPostgres(): Promise<PostgresServer> {
  const programs = postgresPrograms()
  if (!programs) throw new Error('No PostgreSQL server is installed')
  const folder = mkdtempSync(join(tmpdir(), 'postgres-'))
  const data = join(folder, 'data')
  const account = serverAccount()
  // `mkdtempSync` makes a folder that only its owner can enter, so the server's account has to own
  // it before `initdb` runs.
  if (account) chownSync(folder, account.uid, account.gid)

  const setUp = ['--username=postgres', '--auth=trust', '--encoding=UTF8', '--no-locale', '--no-sync']
  execFileSync(join(programs, 'initdb'), ['-D', data, ...setUp], { ...account, cwd: folder, stdio: 'pipe' })
  // An empty `listen_addresses` turns TCP off, so servers side by side do not compete for a port.
  // Untranslated messages keep the line that `ready` looks for.
  const settings = ['listen_addresses=', 'fsync=off', 'lc_messages=C'].flatMap((setting) => ['-c', setting])
  const server = spawn(join(programs, 'postgres'), ['-D', data, '-k', folder, ...settings], {
    ...account,
    cwd: folder,
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Listened for from the start, so that `stop` also returns when the server has already ended.
  const exited = new Promise<void>((resolve) => server.once('exit', () => resolve()))

  async function stop() {
    // SIGINT asks for a fast shutdown, which disconnects clients instead of waiting for them.
    server.kill('SIGINT')
    await exited
    rmSync(folder, { recursive: true, force: true })
  }

  const log: string[] = []
  // The first answer counts: `false` only wins if the log ends before the server is ready.
  const ready = new Promise<boolean>((resolve) => {
    createInterface(server.stderr)
      .on('line', (line) => {
        log.push(line)
        if (line.includes('ready to accept connections')) resolve(true)
      })
      .on('close', () => resolve(false))
  })
  if (await ready) {
    // A host that is a path means a socket folder; the port is then just part of the socket's file
    // name.
    return { connection: { host: folder, port: 5432, user: 'postgres', database: 'postgres' }, stop }
  }
  await stop()
  throw new Error(`PostgreSQL did not start:\n${log.join('\n')}`)
}

/** The server refuses to run as root; its package brings an account for it. */
function serverAccount(): { uid: number; gid: number } | undefined {
  // Where `getuid` does not exist, as on Windows, this also answers `undefined`, and spreading
  // that adds no options.
  if (process.getuid?.() !== 0) return undefined
  const numberOf = (option: string) => Number(execFileSync('id', [option, 'postgres'], { encoding: 'utf8' }))
  return { uid: numberOf('-u'), gid: numberOf('-g') }
}
