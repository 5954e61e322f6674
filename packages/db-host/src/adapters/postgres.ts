import type {
  DbAdapter,
  DbExecResult,
  DbResultLimits,
  DbRuntimeConfig,
  DbServerConfig,
  DbStatement,
} from '@zelmora/plugin-api'
import pg from 'pg'
import { machineTime, timeLeft } from '../call-time.ts'
import { ConnectionSlots } from '../connection-slots.ts'
import { DbFailure, isLost, pgClassify, toFailure } from '../failures.ts'
import { bigintText, jsonText, ResultBuilder } from '../query-result.ts'
import { pgReadOnlyProblem } from './query-guards.ts'

type Config = DbRuntimeConfig & DbServerConfig

export function pgSsl({ caCert, tls }: DbServerConfig): pg.ClientConfig['ssl'] {
  if (tls === 'off') return false
  if (tls === 'on') return { rejectUnauthorized: false }
  return { rejectUnauthorized: true, ...(caCert && { ca: caCert }) }
}

export function pgConfig(config: Config): pg.ClientConfig {
  const { connectTimeoutMs, database, host, password = '', port = 5432, user } = config
  return {
    host,
    port,
    database,
    user,
    // Given as a text, an empty one would be looked for in the environment and in the user's files.
    password: () => password,
    ssl: pgSsl(config),
    connectionTimeoutMillis: connectTimeoutMs,
    application_name: 'Zelmora',
    keepAlive: true,
  }
}

const TYPES = new Map<number, (text: string) => unknown>([
  [pg.types.builtins.INT8, bigintText],
  [pg.types.builtins.DATE, (text) => text],
  [pg.types.builtins.NUMERIC, (text) => text],
  [pg.types.builtins.TIMESTAMP, (text) => text.replace(' ', 'T')],
  [pg.types.builtins.JSON, jsonText],
  [pg.types.builtins.JSONB, jsonText],
])
const types = {
  getTypeParser: (type: number, format?: 'text') => TYPES.get(type) ?? pg.types.getTypeParser(type, format),
}

/** What the driver's query has for those who build on it; its types do not tell. */
interface ServerLink {
  execute(request: { portal: string; rows?: number | undefined }): void
  sendCopyFail(reason: string): void
  sync(): void
}
const BaseQuery = pg.Query as unknown as new (settings: object) => pg.Query & { portal: string }

/** Asks the server for a number of rows and no more, where the driver's own query would go on asking. */
class LimitedQuery extends BaseQuery {
  readonly #limit: number | undefined

  constructor(settings: object, limit?: number) {
    super(settings)
    this.#limit = limit
  }

  _getRows(link: ServerLink): void {
    link.execute({ portal: this.portal, rows: this.#limit })
    link.sync()
  }

  handlePortalSuspended(): void {}

  handleCopyInResponse(link: ServerLink): void {
    link.sendCopyFail('There is nothing to copy from')
    // While it waited for data, the server passed over the first one.
    link.sync()
  }
}

interface QueryOutcome {
  rowCount: number | null
  fields: { name: string }[]
}

function run(
  client: pg.Client,
  { text, values }: DbStatement,
  limit?: number,
  onRow: (row: unknown[], outcome: QueryOutcome) => void = () => {},
): Promise<QueryOutcome> {
  // This protocol takes one statement and refuses several.
  const query = new LimitedQuery({ text, values, types, rowMode: 'array', queryMode: 'extended' }, limit)
  return new Promise((resolve, reject) => {
    let failure: unknown
    query.on('row', (row, outcome) => {
      try {
        if (!failure) onRow(row, outcome as QueryOutcome)
      } catch (error) {
        failure = error
      }
    })
    query.on('error', reject)
    query.on('end', (outcome) => (failure ? reject(failure) : resolve(outcome)))
    client.query(query)
  })
}

export function postgresAdapter(config: Config): DbAdapter {
  const slots = new ConnectionSlots<pg.Client>(config.poolMax, {
    async connect(lost) {
      const client = new pg.Client(pgConfig(config))
      client.on('error', lost)
      await client.connect()
      return client
    },
    end: (client) => client.end(),
    destroy: (client) => client.connection.stream.destroy(),
    survives: (error) => !isLost(toFailure(error, pgClassify).code),
  })

  /** One transaction, on a connection that remembers nothing of the statements before. */
  function transaction<Result>(
    begin: string,
    endsAt: number,
    work: (client: pg.Client) => Promise<Result>,
  ): Promise<Result> {
    return slots.use(endsAt, async (client) => {
      await client.query(`RESET ROLE; RESET ALL; ${begin}; ${timeout(endsAt)}`)
      try {
        const result = await work(client)
        timeLeft(endsAt)
        await client.query('COMMIT')
        return result
      } catch (error) {
        await client.query('ROLLBACK').catch(() => {})
        throw error
      }
    })
  }

  return {
    classify: pgClassify,
    poolSize: () => slots.size,

    async open() {
      await slots.use(machineTime() + config.connectTimeoutMs, (client) => client.query('SELECT 1'))
    },

    async query(statement: DbStatement, limits: DbResultLimits, endsAt: number) {
      const problem = pgReadOnlyProblem(statement.text)
      if (problem) throw new DbFailure('read_only', problem)
      const result = new ResultBuilder(limits)
      const setColumns = ({ fields }: QueryOutcome) => result.setColumns(fields.map(({ name }) => name))
      return transaction('BEGIN READ ONLY', endsAt, async (client) => {
        const outcome = await run(client, statement, limits.maxRows + 1, (row, so) => {
          setColumns(so)
          result.push(row)
        })
        setColumns(outcome)
        return result.result()
      })
    },

    exec(statements, { endsAt, upsert }): Promise<DbExecResult> {
      const startedAt = performance.now()
      return transaction('BEGIN', endsAt, async (client) => {
        const rowsAffected: number[] = []
        for (const [index, statement] of statements.entries()) {
          if (upsert && rowsAffected[0]) {
            rowsAffected.push(0)
            continue
          }
          if (index > 0) await client.query(timeout(endsAt))
          rowsAffected.push((await run(client, statement)).rowCount ?? 0)
        }
        return { rowsAffected, ms: Math.round(performance.now() - startedAt) }
      })
    },

    async test(endsAt) {
      const startedAt = performance.now()
      const server = await transaction('BEGIN READ ONLY', endsAt, async (client) => {
        const { rows } = await client.query({ text: 'SELECT version()', rowMode: 'array' })
        return String(rows[0]?.[0] ?? 'PostgreSQL')
      })
      return { ms: Math.round(performance.now() - startedAt), server }
    },

    close: () => slots.close(),
  }
}

const timeout = (endsAt: number) => `SET LOCAL statement_timeout = ${timeLeft(endsAt)}`
