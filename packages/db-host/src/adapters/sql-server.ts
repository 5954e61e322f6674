import type { Socket } from 'node:net'
import { rootCertificates } from 'node:tls'
import { shortFloat } from '@zelmora/basics'
import { machineTime } from '@zelmora/basics/node'
import type {
  DbAdapter,
  DbExecResult,
  DbRuntimeConfig,
  DbServerConfig,
  DbStatement,
} from '@zelmora/plugin-api'
import type { SqlValue } from '@zelmora/project-schema'
import sql from 'mssql'
import { timeLeft } from '../call-time.ts'
import { ConnectionSlots } from '../connection-slots.ts'
import { DbFailure, isUsable, mssqlClassify, toFailure } from '../failures.ts'
import { bigintText, ResultBuilder, SeenAgain } from '../query-result.ts'
import { mssqlReadOnlyProblem } from './query-guards.ts'

type Config = DbRuntimeConfig & DbServerConfig

function mssqlTls({ caCert, tls }: DbServerConfig): sql.IOptions {
  return {
    encrypt: tls !== 'off',
    trustServerCertificate: tls === 'on',
    ...(tls === 'verify' && caCert && { cryptoCredentialsDetails: { ca: [...rootCertificates, caCert] } }),
  }
}

export function mssqlConfig(config: Config): sql.config {
  const { connectTimeoutMs, database, host, instanceName, password = '', port = 1433, user } = config
  return {
    server: host,
    ...(!instanceName && { port }),
    database,
    user,
    password,
    connectionTimeout: connectTimeoutMs,
    requestTimeout: config.queryTimeoutMs,
    options: {
      ...mssqlTls(config),
      ...(instanceName && { instanceName }),
      appName: 'Zelmora',
      useUTC: true,
      enableArithAbort: true,
      cancelTimeout: CANCEL_TIMEOUT_MS,
    },
  }
}

/** So long a server has to answer that it cancelled a statement. Then its connection is cut. */
const CANCEL_TIMEOUT_MS = 1000

/** The driver reaches its connections only through a pool: this is one of a single connection. */
interface Session {
  pool: sql.ConnectionPool
  link?: { socket?: Socket }
}

export function mssqlAdapter(config: Config): DbAdapter {
  const slots = new ConnectionSlots<Session>(config.poolMax, {
    async connect() {
      const session: Session = {
        pool: new sql.ConnectionPool({
          ...mssqlConfig(config),
          pool: { max: 1, min: 0 },
          // Other checks of a connection send a statement each time.
          validateConnection: 'socket',
          beforeConnect(link) {
            session.link = link as unknown as { socket?: Socket }
          },
        }),
      }
      // A connection that was lost while idle is replaced at the next statement.
      session.pool.on('error', () => {})
      await session.pool.connect()
      return session
    },
    end: ({ pool }) => pool.close(),
    destroy({ link, pool }) {
      link?.socket?.destroy()
      pool.close().catch(() => {})
    },
    survives: (error) => isUsable(toFailure(error, mssqlClassify).code),
  })

  return {
    classify: mssqlClassify,
    poolSize: () => slots.size,

    async open() {
      const endsAt = machineTime() + config.connectTimeoutMs
      await slots.use({ endsAt }, ({ pool }) => run(pool, { text: 'SELECT 1 AS ok', values: [] }, endsAt))
    },

    async query(statement, limits, endsAt) {
      const problem = mssqlReadOnlyProblem(statement.text)
      if (problem) throw new DbFailure('read_only', problem)
      const result = new ResultBuilder(limits)
      return slots.use({ endsAt, inBackground: limits.inBackground }, async ({ pool }) => {
        const transaction = new sql.Transaction(pool)
        await transaction.begin()
        try {
          await run(transaction, statement, endsAt, result)
        } finally {
          await transaction.rollback().catch(() => {})
        }
        return result.result()
      })
    },

    exec(statements, { endsAt, inBackground, seen, upsert }): Promise<DbExecResult> {
      const startedAt = performance.now()
      return slots.use({ endsAt, inBackground }, async ({ pool }) => {
        const transaction = new sql.Transaction(pool)
        // Nobody else can change what a serializable transaction has read until it ends.
        await transaction.begin(seen ? sql.ISOLATION_LEVEL.SERIALIZABLE : undefined)
        try {
          if (seen) {
            const again = new SeenAgain(seen)
            await run(transaction, seen.query, endsAt, again)
            again.assertSame()
          }
          const rowsAffected: number[] = []
          for (const statement of statements) {
            const skipped = upsert && rowsAffected[0]
            rowsAffected.push(skipped ? 0 : await run(transaction, statement, endsAt))
          }
          timeLeft(endsAt)
          await transaction.commit()
          return { rowsAffected, ms: Math.round(performance.now() - startedAt) }
        } catch (error) {
          await transaction.rollback().catch(() => {})
          throw error
        }
      })
    },

    async test(endsAt) {
      const startedAt = performance.now()
      const { rows } = await slots.use({ endsAt }, async ({ pool }) => {
        const result = new ResultBuilder({ maxRows: 1, maxBytes: 100_000 })
        await run(pool, { text: 'SELECT 1 AS ok, @@VERSION AS v', values: [] }, endsAt, result)
        return result.result()
      })
      return { ms: Math.round(performance.now() - startedAt), server: String(rows[0]?.[1] ?? 'SQL Server') }
    },

    close: () => slots.close(),
  }
}

/** The constructor's second argument is missing in the driver's types. */
const TimedRequest = sql.Request as unknown as new (
  parent: sql.ConnectionPool | sql.Transaction,
  options: { requestTimeout: number },
) => sql.Request

/** Answers how many rows the statement changed. The rows that it returns go to the result until that is full. */
function run(
  parent: sql.ConnectionPool | sql.Transaction,
  { text, values }: DbStatement,
  endsAt: number,
  result?: ResultBuilder,
): Promise<number> {
  const request = new TimedRequest(parent, { requestTimeout: timeLeft(endsAt) })
  request.stream = true
  request.arrayRowMode = true
  for (const [index, value] of values.entries()) bind(request, `zmp${index + 1}`, value)

  return new Promise((resolve, reject) => {
    let affected = 0
    let results = 0
    let convert = (cells: unknown[]) => cells
    let failure: unknown
    let enough = false
    const cancel = () => {
      enough = true
      request.cancel()
    }
    request.on('error', (error) => {
      if (!enough) failure ??= error
    })
    request.on('rowsaffected', (count) => {
      affected += count
    })
    request.on('recordset', (columns: sql.IColumn[]) => {
      results += 1
      if (results > 1) return
      convert = converterFor(columns)
      result?.setColumns(
        columns.map(({ name }) => name),
        columns.map(({ type }) => DECIMAL_TYPES.includes(type)),
      )
    })
    request.on('row', (row: unknown[] | object) => {
      if (!result || enough || results > 1) return
      try {
        // A JSON or XML result comes as one record.
        if (!result.push(convert(Array.isArray(row) ? row : Object.values(row)))) cancel()
      } catch (error) {
        failure = error
        cancel()
      }
    })
    request.on('done', () => (failure ? reject(failure) : resolve(affected)))
    request.query(text)
  })
}

function bind(request: sql.Request, name: string, value: SqlValue): void {
  // The driver takes every whole number for one of 64 bits, and refuses those that are too large for it.
  const large = typeof value === 'number' && Number.isInteger(value) && !Number.isSafeInteger(value)
  if (large) request.input(name, sql.Float, value)
  else request.input(name, value)
}

const DECIMAL_TYPES: readonly unknown[] = [sql.Decimal, sql.Numeric, sql.Money, sql.SmallMoney]

function converterFor(columns: sql.IColumn[]): (cells: unknown[]) => unknown[] {
  const converters = columns.map(({ type }) => {
    if (DECIMAL_TYPES.includes(type))
      return (cell: unknown) => (typeof cell === 'number' ? String(cell) : cell)
    if (type === sql.Real) return (cell: unknown) => (typeof cell === 'number' ? shortFloat(cell) : cell)
    const isBigInt = type === sql.BigInt
    return isBigInt ? (cell: unknown) => (typeof cell === 'string' ? bigintText(cell) : cell) : undefined
  })
  return (cells) => cells.map((cell, index) => converters[index]?.(cell) ?? cell)
}
