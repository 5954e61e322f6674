/*
 * Offers the two log databases in one shape, either as PostgreSQL and MariaDB servers or as SQLite
 * files. The `definition` describes a database to the project, while `values` reads its table back
 * past the engine, over a connection that is opened for that one query and closed even when the
 * query fails.
 */
import { join } from 'node:path'
import { type DatabaseServer, startMariadb, startPostgres } from '@zelmora/basics/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import Database from 'better-sqlite3'
import { createConnection } from 'mysql2/promise'
import pg from 'pg'

/** The databases of the project, each named like the one table that a logger fills in it. */
export const LOGS = ['batches', 'readings'] as const
export type LogName = (typeof LOGS)[number]

export interface LogDatabase {
  name: LogName
  definition: NonNullable<ProjectDocument['databases']>[number]
  /** Absent for a database that is a file of the station. */
  server?: DatabaseServer
  /** Every value in the table. */
  values(): Promise<number[]>
}

const common = (name: LogName) => ({ id: name, name, access: 'readwrite' }) as const
/**
 * The name goes into the text because SQL takes no parameter for a table; `LogName` limits it to
 * the two in `LOGS`. Without the condition, `Number(null)` would turn an empty value into a logged
 * 0.
 */
const select = (name: LogName) => `SELECT value FROM ${name} WHERE value IS NOT NULL`

export async function startLogServers(): Promise<LogDatabase[]> {
  const postgres = await startPostgres()
  // When MariaDB does not start, the caller gets no handle to PostgreSQL, so it has to be stopped
  // here.
  const mariadb = await startMariadb().catch(async (error: unknown) => {
    await postgres.stop()
    throw error
  })

  const askPostgres = async (sql: string) => {
    const client = new pg.Client(postgres.connection)
    await client.connect()
    try {
      return (await client.query({ text: sql, rowMode: 'array' })).rows
    } finally {
      await client.end()
    }
  }
  const askMariadb = async (sql: string) => {
    const connection = await createConnection(mariadb.connection)
    try {
      const [rows] = await connection.query({ sql, rowsAsArray: true })
      return rows as unknown[][]
    } finally {
      await connection.end()
    }
  }
  const database = (
    name: LogName,
    kind: 'postgres' | 'mysql',
    server: DatabaseServer,
    ask: typeof askMariadb,
  ): LogDatabase => {
    // The definition gets the connection without its password; `values` still uses the full one.
    const { password: _password, ...connection } = server.connection
    return {
      name,
      server,
      definition: { ...common(name), kind, params: { ...connection, caCert: server.caCert } },
      // Both drivers are asked for rows as arrays, so `[[1], [2]]` becomes `[1, 2]`.
      values: async () => (await ask(select(name))).map(([value]) => Number(value)),
    }
  }
  // Both tables need a column called `value`, which `select` reads.
  await askPostgres('CREATE TABLE batches (logged timestamptz, value double precision)')
  await askMariadb('CREATE TABLE readings (logged datetime(3), value double)')
  return [
    database('batches', 'postgres', postgres, askPostgres),
    database('readings', 'mysql', mariadb, askMariadb),
  ]
}

/** Databases that are files, for runs in which nothing but the station itself is to run. */
export function logFiles(dataDir: string): LogDatabase[] {
  // The project gets the bare file name, `batches.db`, while `values` opens it in the `databases`
  // folder of `dataDir`. Both have to lead to the same file.
  return LOGS.map((name) => ({
    name,
    definition: { ...common(name), kind: 'sqlite', params: { file: `${name}.db` } },
    async values() {
      // Opened for reading only, a file that does not exist is an error instead of a new, empty
      // database.
      const file = new Database(join(dataDir, 'databases', `${name}.db`), { readonly: true })
      try {
        return file.prepare<[], number>(select(name)).pluck().all()
      } finally {
        file.close()
      }
    },
  }))
}
