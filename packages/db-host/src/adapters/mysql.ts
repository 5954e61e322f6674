import { connect as connectSocket, type Socket } from 'node:net'
import { shortFloat } from '@zelmora/basics'
import { machineTime } from '@zelmora/basics/node'
import type {
  DbAdapter,
  DbCallRank,
  DbExecResult,
  DbRuntimeConfig,
  DbServerConfig,
  DbStatement,
} from '@zelmora/plugin-api'
import { dbParamFor, lex } from '@zelmora/project-schema'
import mysql from 'mysql2'
import { timeLeft } from '../call-time.ts'
import { ConnectionSlots } from '../connection-slots.ts'
import { DbFailure, isUsable, mysqlClassify, toFailure } from '../failures.ts'
import { jsonText, ResultBuilder, SeenAgain } from '../query-result.ts'
import { mysqlReadOnlyProblem } from './query-guards.ts'

type Config = DbRuntimeConfig & DbServerConfig

function mysqlSsl({ caCert, tls }: DbServerConfig): mysql.SslOptions | undefined {
  if (tls === 'off') return undefined
  if (tls === 'on') return { rejectUnauthorized: false }
  return { rejectUnauthorized: true, verifyIdentity: true, ...(caCert && { ca: caCert }) }
}

function mysqlConfig(config: Config): mysql.ConnectionOptions {
  const { connectTimeoutMs, database, host, password = '', port = 3306, user } = config
  const ssl = mysqlSsl(config)
  return {
    host,
    port,
    database,
    user,
    password,
    ...(ssl && { ssl }),
    stream: () => openSocket(host, port),
    connectTimeout: connectTimeoutMs,
    charset: 'utf8mb4',
    timezone: 'Z',
    supportBigNumbers: true,
    jsonStrings: true,
    rowsAsArray: true,
    // The server keeps 16,382 for all its clients together.
    maxPreparedStatements: 50,
  }
}

function openSocket(host: string, port: number): Socket {
  const socket = connectSocket({ host, port, noDelay: true, keepAlive: true })
  // The certificate of a server that is reached by its address is compared with this name, else with "localhost".
  return Object.assign(socket, { _host: host })
}

interface Session {
  link: mysql.Connection
  /** MariaDB and MySQL name their settings differently. */
  mariadb: boolean
  version: string
}

interface SessionCall extends DbCallRank {
  endsAt: number
  readOnly: boolean
  statements: readonly DbStatement[]
}

/** Not after a time-out: the statement may still run on the connection. */
function survives(error: unknown): boolean {
  const { code } = toFailure(error, mysqlClassify)
  return isUsable(code) && code !== 'timeout'
}

/** Whatever else runs may leave settings, locks or another database behind. */
const LEAVES_NOTHING = /^[\s(]*(?:select|with|insert|update|delete|replace)\b/i

export function mysqlAdapter(config: Config): DbAdapter {
  const slots = new ConnectionSlots<Session>(config.poolMax, {
    async connect(lost) {
      const link = mysql.createConnection(mysqlConfig(config))
      link.on('error', lost)
      const [[version]] = (await command(link, 'SELECT VERSION()')) as [[string]]
      return { link, version, mariadb: /mariadb/i.test(version) }
    },
    end: ({ link }) => new Promise((resolve) => link.end(resolve)),
    destroy: ({ link }) => streamOf(link).destroy(),
    survives,
  })

  /**
   * Lends a session that is set to read only, or to read and write. A read-only transaction would not do: statements
   * such as DROP TABLE silently end it, and then write all the same.
   */
  function session<Result>(
    { endsAt, inBackground, readOnly, statements }: SessionCall,
    work: (link: mysql.Connection) => Promise<Result>,
  ): Promise<Result> {
    const once = !statements.every(({ text }) => LEAVES_NOTHING.test(text))
    return slots.use({ endsAt, inBackground, once }, async ({ link, mariadb }) => {
      const ms = timeLeft(endsAt)
      const settings = [
        'autocommit = 1',
        `${mariadb ? 'tx_read_only' : 'transaction_read_only'} = ${readOnly ? 1 : 0}`,
        mariadb ? `max_statement_time = ${ms / 1000}` : `max_execution_time = ${ms}`,
        // MySQL's own limit is for queries alone: writes would wait for a locked table, and all be made in the end.
        `lock_wait_timeout = ${Math.ceil(ms / 1000)}`,
        `innodb_lock_wait_timeout = ${Math.ceil(ms / 1000)}`,
        // Else the server changes a value that does not fit its column until it fits.
        "sql_mode = CONCAT(@@sql_mode, ',STRICT_ALL_TABLES')",
        // The driver reads and writes times as UTC.
        "time_zone = '+00:00'",
      ]
      await command(link, `SET SESSION ${settings.join(', ')}`)
      return work(link)
    })
  }

  return {
    classify: mysqlClassify,
    poolSize: () => slots.size,

    async open() {
      await slots.use({ endsAt: machineTime() + config.connectTimeoutMs }, async () => {})
    },

    async query(statement, limits, endsAt) {
      const problem = mysqlReadOnlyProblem(statement.text)
      if (problem) throw new DbFailure('read_only', problem)
      const result = new ResultBuilder(limits)
      const text = limited(statement.text, limits.maxRows + 1)
      const call = { endsAt, inBackground: limits.inBackground, readOnly: true, statements: [statement] }
      return session(call, async (link) => {
        await run(link, { ...statement, text }, endsAt, {
          columns: (fields) =>
            result.setColumns(
              fields.map(({ name }) => name),
              fields.map((field) => typeOf(field) === NEWDECIMAL),
            ),
          row: (cells) => result.push(cells),
        })
        return result.result()
      })
    },

    exec(statements, { endsAt, inBackground, seen, upsert }): Promise<DbExecResult> {
      const startedAt = performance.now()
      return session({ endsAt, inBackground, readOnly: false, statements }, async (link) => {
        // Nobody else can change what a serializable transaction has read until it ends.
        if (seen) await command(link, 'SET TRANSACTION ISOLATION LEVEL SERIALIZABLE')
        await command(link, 'START TRANSACTION')
        try {
          if (seen) {
            const again = new SeenAgain(seen)
            await run(link, seen.query, endsAt, { columns() {}, row: (cells) => again.push(cells) })
            again.assertSame()
          }
          const rowsAffected: number[] = []
          for (const statement of statements) {
            const skipped = upsert && rowsAffected[0]
            rowsAffected.push(skipped ? 0 : await run(link, statement, endsAt))
          }
          timeLeft(endsAt)
          await command(link, 'COMMIT')
          return { rowsAffected, ms: Math.round(performance.now() - startedAt) }
        } catch (error) {
          if (survives(error)) await command(link, 'ROLLBACK').catch(() => {})
          throw error
        }
      })
    },

    async test(endsAt) {
      const startedAt = performance.now()
      const server = await slots.use({ endsAt }, async ({ link }) => {
        const [[version]] = (await command(link, 'SELECT VERSION()')) as [[string]]
        return version
      })
      return { ms: Math.round(performance.now() - startedAt), server }
    },

    close: () => slots.close(),
  }
}

/** One of our own statements, without values. */
function command(link: mysql.Connection, text: string): Promise<unknown> {
  return new Promise((resolve, reject) => {
    link.query(text, (error, rows) => (error ? reject(error) : resolve(rows)))
  })
}

/**
 * The text with a limit where it has none: without one, the server sorts all rows of a large table for the first few.
 * The session's own limit would hold inside stored functions, too.
 */
function limited(text: string, rows: number): string {
  const { code, tokens } = lex(text, 'mysql')
  const end = tokens.find(({ type }) => type === 'semicolon')?.at ?? text.length
  const tail = code.slice(code.lastIndexOf(')') + 1)
  const takesLimit =
    /^\s*(?:select|with)\b/i.test(code) &&
    !/\b(?:limit|fetch|for|lock|into|procedure)\b/i.test(tail) &&
    code.slice(end + 1).trim() === '' &&
    // The server runs what stands in such comments.
    !/\/\*M?!/.test(text)
  return takesLimit ? `${text.slice(0, end)}\nLIMIT ${rows}` : text
}

interface Reader {
  columns(fields: mysql.FieldPacket[]): void
  /** Answers whether to go on reading. */
  row(cells: unknown[]): boolean
}

/** After the last row that is wanted, the server has so long for the others: a new connection would cost more. */
const READ_ON_MS = 100

/** Answers how many rows the statement changed. An UPDATE also counts rows that had the new values already. */
function run(
  link: mysql.Connection,
  { text, values }: DbStatement,
  endsAt: number,
  reader?: Reader,
): Promise<number> {
  return new Promise((resolve, reject) => {
    let affected = 0
    let convert: (cells: unknown[]) => unknown[] = (cells) => cells
    let failure: unknown
    /** Set once nobody wants more rows: it then ends the connection, since nothing else stops the server. */
    let cut: NodeJS.Timeout | undefined
    const statement = link.execute({
      sql: text,
      values: values.map((value) => dbParamFor('mysql', value)),
      timeout: timeLeft(endsAt),
    })
    const finish = (error?: unknown) => {
      // Where the connection ends under a statement, only the connection tells of it, not the statement.
      link.off('error', finish)
      clearTimeout(cut)
      const problem = cut ? failure : error
      if (problem) reject(problem)
      else resolve(affected)
    }
    link.on('error', finish)
    statement.on('error', (error) => {
      if (!cut) finish(error)
    })
    statement.on('end', () => finish())
    // A procedure may answer with several results: the first counts.
    statement.on('fields', (fields: mysql.FieldPacket[] | undefined, result = 0) => {
      if (!fields || result > 0) return
      convert = converterFor(fields)
      reader?.columns(fields)
    })
    statement.on('result', (row: unknown[] | mysql.ResultSetHeader, result = 0) => {
      if (!Array.isArray(row)) {
        affected = result > 0 ? 0 : row.affectedRows
        return
      }
      if (!reader || result > 0 || cut) return
      try {
        if (reader.row(convert(row))) return
      } catch (error) {
        failure = error
      }
      cut = setTimeout(() => streamOf(link).destroy(), READ_ON_MS)
    })
  })
}

const { BIT, FLOAT, JSON: JSON_TYPE, NEWDECIMAL } = mysql.Types

const typeOf = (field: mysql.FieldPacket) => (field as { columnType?: number }).columnType

function converterFor(fields: mysql.FieldPacket[]): (cells: unknown[]) => unknown[] {
  const converters = fields.map((field) => {
    const { extendedFormat } = field as { extendedFormat?: string }
    if (typeOf(field) === FLOAT)
      return (cell: unknown) => (typeof cell === 'number' ? shortFloat(cell) : cell)
    if (typeOf(field) === BIT)
      return (cell: unknown) => (Buffer.isBuffer(cell) ? BigInt(`0x${cell.toString('hex')}`) : cell)
    const isJson = typeOf(field) === JSON_TYPE || extendedFormat === 'json'
    return isJson ? (cell: unknown) => (typeof cell === 'string' ? jsonText(cell) : cell) : undefined
  })
  if (!converters.some(Boolean)) return (cells) => cells
  return (cells) =>
    cells.map((cell, index) => {
      const convert = converters[index]
      return convert ? convert(cell) : cell
    })
}

function streamOf(link: mysql.Connection): Socket {
  return (link as unknown as { stream: Socket }).stream
}
