import { machineTime } from '@zelmora/basics/node'
import type {
  DbAdapter,
  DbCallRank,
  DbExecResult,
  DbRuntimeConfig,
  DbServerConfig,
  DbStatement,
} from '@zelmora/plugin-api'
import type { SqlValue } from '@zelmora/project-schema'
import pg from 'pg'
import { timeLeft } from '../call-time.ts'
import { ConnectionSlots } from '../connection-slots.ts'
import { DbFailure, isUsable, pgClassify, toFailure } from '../failures.ts'
import { bigintText, jsonText, ResultBuilder, SeenAgain } from '../query-result.ts'
import { pgReadOnlyProblem } from './query-guards.ts'

type Config = DbRuntimeConfig & DbServerConfig

function pgSsl({ caCert, tls }: DbServerConfig): pg.ClientConfig['ssl'] {
  if (tls === 'off') return false
  if (tls === 'on') return { rejectUnauthorized: false }
  return { rejectUnauthorized: true, ...(caCert && { ca: caCert }) }
}

function pgConfig(config: Config): pg.ClientConfig {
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

/** Members of the driver that its types leave out. */
interface CancelLink extends pg.Connection {
  connect(port: number, host: string): void
  requestSsl(): void
  cancel(processId: number, secretKey: unknown): void
}

const CANCEL_TIMEOUT_MS = 2000

/**
 * The server's own time limit ends before a COMMIT does its work. That may wait for a standby for good: the next attempts
 * would wait beside it, and all be written in the end.
 */
function cancel(config: Config, client: pg.Client): void {
  const { processID, secretKey } = client as unknown as { processID: number; secretKey: unknown }
  const ssl = pgSsl(config)
  const link = new pg.Connection({ ssl }) as CancelLink
  const ask = () => link.cancel(processID, secretKey)
  link.on('error', () => {})
  link.once('connect', () => (ssl ? link.requestSsl() : ask()))
  link.once('sslconnect', ask)
  const timer = setTimeout(() => link.stream.destroy(), CANCEL_TIMEOUT_MS)
  link.once('end', () => clearTimeout(timer))
  link.connect(config.port ?? 5432, config.host)
}

const TYPES = new Map<number, (text: string) => unknown>([
  [pg.types.builtins.INT8, bigintText],
  [pg.types.builtins.DATE, (text) => text],
  [pg.types.builtins.NUMERIC, (text) => text],
  [pg.types.builtins.INTERVAL, (text) => text],
  [pg.types.builtins.TIMESTAMP, (text) => text.replace(' ', 'T')],
  [pg.types.builtins.JSON, jsonText],
  [pg.types.builtins.JSONB, jsonText],
])
const types = {
  getTypeParser: (type: number, format?: 'text') => TYPES.get(type) ?? pg.types.getTypeParser(type, format),
}

/** Members of the driver's connection and query that its types leave out. */
interface ServerLink {
  parse(statement: { text: string }): void
  bind(values: object): void
  describe(statement: { type: 'S'; name: string }): void
  execute(request: { portal?: string; rows?: number }): void
  sendCopyFail(reason: string): void
  sync(): void
}
interface DriverQuery extends pg.Query {
  text: string
  portal: string
  prepare(link: ServerLink): void
  handleCommandComplete(message: unknown, link: ServerLink): void
}
const DriverQuery = pg.Query as unknown as new (settings: object) => DriverQuery

/** This protocol takes one statement and refuses several. */
const settingsOf = ({ text, values }: DbStatement) => ({
  text,
  values,
  types,
  rowMode: 'array',
  queryMode: 'extended',
})

class WriteQuery extends DriverQuery {
  constructor(statement: DbStatement) {
    super(settingsOf(statement))
  }

  handleCopyInResponse(link: ServerLink): void {
    link.sendCopyFail('There is nothing to copy from')
    // While the server waited for data, it passed over the first "sync".
    link.sync()
  }
}

/** Asks what the server takes the statement's values for. */
class TypesQuery extends DriverQuery {
  override prepare(link: ServerLink): void {
    link.parse(this)
    link.describe({ type: 'S', name: '' })
    link.sync()
  }
}

const hasSwitch = ({ values }: DbStatement) => values.some((value) => typeof value === 'boolean')

const { BIT, FLOAT4, FLOAT8, INT2, INT4, INT8, NUMERIC, VARBIT } = pg.types.builtins
const NUMBERS: ReadonlySet<number> = new Set([BIT, FLOAT4, FLOAT8, INT2, INT4, INT8, NUMERIC, VARBIT])

/** Where the server wants a number, it refuses "true": a switch is 1 or 0 there, as it is in other databases. */
async function withSwitchesAsNumbers(client: pg.Client, statement: DbStatement): Promise<DbStatement> {
  if (!hasSwitch(statement)) return statement
  let types: number[] = []
  const onTypes = (message: { dataTypeIDs: number[] }) => {
    types = message.dataTypeIDs
  }
  client.connection.once('parameterDescription', onTypes)
  try {
    await run(client, new TypesQuery(settingsOf(statement)))
  } finally {
    client.connection.off('parameterDescription', onTypes)
  }
  const fitting = (value: SqlValue, index: number) =>
    typeof value === 'boolean' && NUMBERS.has(types[index]!) ? Number(value) : value
  return { ...statement, values: statement.values.map(fitting) }
}

/** The account may have another style, which the driver cannot read. */
const ISO_TIMES = 'SET datestyle = ISO'

/**
 * A whole transaction that only reads, sent at once. When one of its statements fails the server passes over all that
 * follow, so that none ever runs outside the transaction. It asks for a number of rows and no more.
 */
class ReadQuery extends DriverQuery {
  readonly #before: readonly string[]
  readonly #limit: number
  #completed = 0

  constructor(statement: DbStatement, limit: number, endsAt: number) {
    super(settingsOf(statement))
    this.#before = [
      'BEGIN READ ONLY',
      'RESET SESSION AUTHORIZATION',
      'RESET ROLE',
      'RESET ALL',
      ISO_TIMES,
      timeout(endsAt),
    ]
    this.#limit = limit
  }

  override prepare(link: ServerLink): void {
    for (const text of this.#before) send(link, text)
    super.prepare(link)
  }

  _getRows(link: ServerLink): void {
    link.execute({ portal: this.portal, rows: this.#limit })
    send(link, 'COMMIT')
    link.sync()
  }

  handlePortalSuspended(): void {}

  /** The driver expects one statement in a query: of those that are sent here, it only hears of the query's own. */
  override handleCommandComplete(message: unknown, link: ServerLink): void {
    if (this.#completed === this.#before.length) super.handleCommandComplete(message, link)
    this.#completed += 1
  }
}

function send(link: ServerLink, text: string): void {
  link.parse({ text })
  link.bind({})
  link.execute({})
}

interface QueryOutcome {
  rowCount: number | null
  fields: { name: string; dataTypeID: number }[]
}

function run(
  client: pg.Client,
  query: DriverQuery,
  onRow: (row: unknown[], outcome: QueryOutcome) => void = () => {},
): Promise<QueryOutcome> {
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
    cancel: (client) => cancel(config, client),
    survives: (error) => isUsable(toFailure(error, pgClassify).code),
  })

  /** One transaction, on a connection that remembers nothing of the statements before. */
  function transaction<Result>(
    call: DbCallRank & { endsAt: number },
    work: (client: pg.Client) => Promise<Result>,
  ): Promise<Result> {
    const { endsAt } = call
    return slots.use(call, async (client) => {
      await client.query(begin(endsAt))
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
      await slots.use({ endsAt: machineTime() + config.connectTimeoutMs }, (client) =>
        client.query('SELECT 1'),
      )
    },

    async query(statement, limits, endsAt) {
      const problem = pgReadOnlyProblem(statement.text)
      if (problem) throw new DbFailure('read_only', problem)
      const result = new ResultBuilder(limits)
      const setColumns = ({ fields }: QueryOutcome) =>
        result.setColumns(
          fields.map(({ name }) => name),
          fields.map(({ dataTypeID }) => dataTypeID === pg.types.builtins.NUMERIC),
        )
      return slots.use({ endsAt, inBackground: limits.inBackground }, async (client) => {
        try {
          let asked = statement
          if (hasSwitch(statement)) {
            await client.query(begin(endsAt))
            asked = await withSwitchesAsNumbers(client, statement)
            await client.query('COMMIT')
          }
          const outcome = await run(client, new ReadQuery(asked, limits.maxRows + 1, endsAt), (row, so) => {
            setColumns(so)
            result.push(row)
          })
          setColumns(outcome)
          return result.result()
        } catch (error) {
          await client.query('ROLLBACK').catch(() => {})
          throw error
        }
      })
    },

    exec(statements, { endsAt, inBackground, seen, upsert }): Promise<DbExecResult> {
      const startedAt = performance.now()
      return transaction({ endsAt, inBackground }, async (client) => {
        if (seen) {
          const again = new SeenAgain(seen)
          // The server then refuses the transaction if somebody else changes or adds rows that it has read.
          await client.query('SET TRANSACTION ISOLATION LEVEL SERIALIZABLE')
          await run(client, new WriteQuery(seen.query), (cells) => again.push(cells))
          again.assertSame()
        }
        const rowsAffected: number[] = []
        for (const [index, statement] of statements.entries()) {
          if (upsert && rowsAffected[0]) {
            rowsAffected.push(0)
            continue
          }
          if (index > 0 || seen) await client.query(timeout(endsAt))
          const query = new WriteQuery(await withSwitchesAsNumbers(client, statement))
          rowsAffected.push((await run(client, query)).rowCount ?? 0)
        }
        return { rowsAffected, ms: Math.round(performance.now() - startedAt) }
      })
    },

    async test(endsAt) {
      const startedAt = performance.now()
      const server = await transaction({ endsAt }, async (client) => {
        const { rows } = await client.query({ text: 'SELECT version()', rowMode: 'array' })
        return String(rows[0]?.[0] ?? 'PostgreSQL')
      })
      return { ms: Math.round(performance.now() - startedAt), server }
    },

    close: () => slots.close(),
  }
}

const begin = (endsAt: number) =>
  `RESET SESSION AUTHORIZATION; RESET ROLE; RESET ALL; ${ISO_TIMES}; BEGIN; ${timeout(endsAt)}`
const timeout = (endsAt: number) => `SET LOCAL statement_timeout = ${timeLeft(endsAt)}`
