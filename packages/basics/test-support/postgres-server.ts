/*
 * Finds an installed PostgreSQL and tells `startServer` how to prepare and run it. `setUp` fills
 * the folder `data` once, and `command` starts the server on it, also after a restart. Both name
 * it relative to the server's folder, in which the programs run.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { DATABASE, type DatabaseServer, PASSWORD, startServer, USER } from './database-server.ts'

/** The folder of `initdb` and `postgres`, the newest first; `undefined` where no server is installed. */
export function postgresPrograms(): string | undefined {
  const debian = '/usr/lib/postgresql'
  // Compared as numbers, 16 comes before 9.6; as text it would be the other way round.
  const versions = existsSync(debian) ? readdirSync(debian).sort((a, b) => Number(b) - Number(a)) : []
  return [
    ...versions.map((version) => join(debian, version, 'bin')),
    ...(process.env.PATH ?? '').split(delimiter),
  ].find((folder) => existsSync(join(folder, 'initdb')) && existsSync(join(folder, 'postgres')))
}

/** The user of the connection may do everything. `settings` are the server's own, such as "max_connections=20". */
export function startPostgres(settings: readonly string[] = []): Promise<DatabaseServer> {
  const programs = postgresPrograms()
  if (!programs) throw new Error('No PostgreSQL server is installed')
  const program = (name: string) => join(programs, name)
  return startServer({
    user: 'postgres',
    ready: /ready to accept connections/,
    stopSignal: 'SIGINT',
    setUp({ folder, options }) {
      const passwordFile = join(folder, 'password')
      // Readable by all, because `initdb` may run under another account than the one that writes
      // the file.
      writeFileSync(passwordFile, PASSWORD, { mode: 0o644 })
      const access = [`--username=${USER}`, `--pwfile=${passwordFile}`, '--auth=scram-sha-256']
      const place = ['-D', 'data', '--encoding=UTF8', '--no-locale', '--no-sync']
      execFileSync(program('initdb'), [...place, ...access], options)
      const create = `CREATE DATABASE ${DATABASE}\n`
      // Single-user mode reads the statement from its input and ends with it, so the database
      // exists before the server takes connections.
      execFileSync(program('postgres'), ['--single', '-D', 'data', 'postgres'], { ...options, input: create })
    },
    command({ certificate, folder, key, port }) {
      // `ready` matches English text, hence `lc_messages=C`. Of a setting given twice the last
      // counts, so `settings` can override these.
      const all = [
        'listen_addresses=127.0.0.1',
        `port=${port}`,
        'fsync=off',
        'lc_messages=C',
        'ssl=on',
        `ssl_cert_file=${certificate}`,
        `ssl_key_file=${key}`,
        ...settings,
      ]
      const options = all.flatMap((setting) => ['-c', setting])
      return [program('postgres'), '-D', 'data', '-k', folder, ...options]
    },
  })
}
