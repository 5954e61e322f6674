import { execFileSync } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DATABASE, type DatabaseServer, PASSWORD, startServer, USER } from './database-server.ts'

const PROGRAM = '/usr/sbin/mariadbd'

export const hasMariadb = (): boolean => existsSync(PROGRAM)

/** The user of the connection may do everything. `settings` are the server's own, such as "max_connections=20". */
export function startMariadb(settings: readonly string[] = []): Promise<DatabaseServer> {
  return startServer({
    user: 'mysql',
    ready: /ready for connections/,
    stopSignal: 'SIGTERM',
    setUp({ folder, options }) {
      const data = `--datadir=${join(folder, 'data')}`
      const tmpdir = `--tmpdir=${folder}`
      const access = ['--auth-root-authentication-method=normal', '--skip-test-db']
      execFileSync('mariadb-install-db', ['--no-defaults', data, tmpdir, ...access], options)
      const user = `'${USER}'@'%'`
      const statements = [
        `CREATE DATABASE IF NOT EXISTS ${DATABASE}`,
        `CREATE USER IF NOT EXISTS ${user} IDENTIFIED BY '${PASSWORD}'`,
        `GRANT ALL ON *.* TO ${user} WITH GRANT OPTION`,
        // This user would count before all others for anybody who connects from this machine.
        `DROP USER IF EXISTS ''@'localhost'`,
      ]
      writeFileSync(join(folder, 'start.sql'), `${statements.join(';\n')};\n`)
    },
    command({ certificate, folder, key, port }) {
      const all = [
        `datadir=${join(folder, 'data')}`,
        `socket=${join(folder, 'socket')}`,
        // In a common folder, every server that starts would remove the temporary tables of the others.
        `tmpdir=${folder}`,
        `init-file=${join(folder, 'start.sql')}`,
        'bind-address=127.0.0.1',
        `port=${port}`,
        `ssl-cert=${certificate}`,
        `ssl-key=${key}`,
        // Data is not flushed to the disk, but survives the end of the process.
        'innodb-flush-log-at-trx-commit=2',
        ...settings,
      ]
      return [PROGRAM, '--no-defaults', ...all.map((setting) => `--${setting}`)]
    },
  })
}
