/*
 * Shows the databases of the running project with their loggers and queries, and lets an engineer
 * test, restart, discard a queue or run a query. DatabasesCard polls the engine and holds the
 * state of actions under way; the views below it get that state and callbacks as props and keep
 * none of their own. The polled answer is a list, the word "unsupported", or undefined before the
 * first reply. Test results and the open query live beside the answer, so a new poll does not wipe
 * them. Loggers that the project no longer has are taken out of the table and listed separately.
 */
import type {
  DatabaseState,
  DbQueryResult,
  DbStatus,
  DbTestResult,
  EngineCall,
  LoggerState,
} from '@zelmora/plugin-api'
import type { Database, DbQuery } from '@zelmora/project-schema'
import { Button, classes, confirmDialog, Dialog, EmptyState } from '@zelmora/ui'
import { useEngine } from '@zelmora/widgets'
import { useState } from 'react'
import { ipcError } from '../host.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import { Card, StatusDot, type Tone } from './card.tsx'
import { orUnsupported, type Unsupported } from './unsupported.ts'

const KIND_LABEL: Record<Database['kind'], string> = {
  postgres: 'PostgreSQL',
  mysql: 'MySQL / MariaDB',
  mssql: 'SQL Server',
  sqlite: 'SQLite',
}

/**
 * The record type demands an entry for each status, so a new one fails to compile until it has a
 * text here. An entry without a tone gets a grey dot.
 */
const STATUS: Record<DbStatus, { text: string; tone?: Tone }> = {
  connected: { text: 'Connected', tone: 'ok' },
  connecting: { text: 'Connecting', tone: 'warn' },
  backoff: { text: 'Retrying', tone: 'warn' },
  error: { text: 'Error', tone: 'err' },
  stopped: { text: 'Stopped' },
  disabled: { text: 'Disabled' },
  unavailable: { text: 'Unavailable', tone: 'err' },
}

/**
 * "queued" and "orphan" are warnings and do not mark the database as failed; "error" and
 * "unavailable" do, through hasLoggerFailed.
 */
const LOGGER_STATUS: Record<LoggerState['status'], { text: string; tone?: Tone }> = {
  ok: { text: 'Writing', tone: 'ok' },
  queued: { text: 'Queued', tone: 'warn' },
  error: { text: 'Error', tone: 'err' },
  disabled: { text: 'Disabled' },
  unavailable: { text: 'Unavailable', tone: 'err' },
  orphan: { text: 'Not in the project', tone: 'warn' },
}

const isOrphan = ({ status }: LoggerState) => status === 'orphan'

/**
 * "backoff" counts as a failure although its dot has the warning tone: the row is marked as a
 * fault and adds to the number in the head of the card. "connecting" has the same tone and does
 * not count.
 */
const hasFailed = ({ status }: DatabaseState) => status === 'backoff' || STATUS[status].tone === 'err'
const hasLoggerFailed = ({ status }: LoggerState) => LOGGER_STATUS[status].tone === 'err'

const rowOrRows = (count: number) => (count === 1 ? 'row' : 'rows')

/** "running", or how the last test ended. */
type ConnectionTest = 'running' | DbTestResult | { ok: false; code?: undefined; message: string }

/**
 * With neither a result nor an error the query is still running; RunDialog relies on that.
 */
interface QueryRun {
  name: string
  result?: DbQueryResult
  error?: string
}

export function DatabasesCard() {
  const client = useEngine()
  const { project } = useRt()
  const { answer } = usePoll<DatabaseState[] | Unsupported>({
    every: 2000,
    onlyVisible: true,
    ask: (call) => orUnsupported(call('databases.status')),
  })
  // Holds the last test of each database until the card is unmounted or the test is repeated.
  const [tests, setTests] = useState<ReadonlyMap<string, ConnectionTest>>(new Map())
  // One slot for restarts and discards together. It holds a database id or a queueKey, and a
  // second action replaces the first.
  const [busy, setBusy] = useState<string | null>(null)
  const [run, setRun] = useState<QueryRun | null>(null)
  // Stands after the hooks, because React needs them called in the same order at each render.
  if (!client) return null

  const test = async (databaseId: string) => {
    // Copies the latest map instead of the one from this render, so tests of two databases that
    // run at once do not overwrite each other's result.
    const show = (state: ConnectionTest) => setTests((tests) => new Map(tests).set(databaseId, state))
    show('running')
    try {
      show(await client.call('databases.test', { databaseId }))
    } catch (failure) {
      // A call that fails is shown like a failed test, without a code, so the line never stays at
      // "running".
      show({ ok: false, message: ipcError(failure) })
    }
  }
  // Runs an action with its button disabled and turns a rejection into an error notice. The
  // actions passed in therefore need no catch of their own, and their success notice is skipped
  // when the call fails.
  const whileBusy = async (id: string, failed: string, act: (call: EngineCall) => Promise<void>) => {
    setBusy(id)
    try {
      await act(client.call)
    } catch (failure) {
      engNotice('err', failed, ipcError(failure))
    }
    // Clears only its own mark. If A is restarting and a discard of B begins, the slot holds B;
    // when A ends, B's button stays disabled.
    setBusy((current) => (current === id ? null : current))
  }
  const restart = async ({ id, name }: DatabaseState) => {
    const choice = await confirmDialog({
      title: `Restart ${name}?`,
      message:
        'Its connection process stops and starts again. Calls in progress fail with "unavailable"; logger rows stay queued.',
      confirmLabel: 'Restart',
    })
    // Closing the dialog in another way counts as a refusal.
    if (choice !== 'confirm') return
    await whileBusy(id, 'Restart failed', async (call) => {
      await call('databases.restart', { databaseId: id })
      engNotice('ok', `${name} restarted`)
    })
  }
  const discard = async (logger: LoggerState) => {
    const { id, name, queue } = logger
    // The question tells what happens to later rows, which differs: an orphan logs nothing more,
    // while a logger of the project goes on queueing.
    const future = isOrphan(logger)
      ? 'The logger is no longer in the project.'
      : 'Rows that it logs from now on are queued as before.'
    const choice = await confirmDialog({
      title: `Discard the queue of ${name || id}?`,
      message: `Its ${queue} queued ${rowOrRows(queue)} are deleted from this station and never sent. ${future}`,
      confirmLabel: 'Discard',
      danger: true,
    })
    if (choice !== 'confirm') return
    await whileBusy(queueKey(id), 'Discard failed', async (call) => {
      // The notice takes the number from the engine's reply. It can differ from the one in the
      // question, which dates from an earlier poll.
      const { rows } = await call('databases.discardQueue', { loggerId: id })
      engNotice('ok', `Queue of ${name || id} discarded`, `${rows} rows deleted`)
    })
  }
  const runQuery = async ({ id, name }: DbQuery) => {
    // This object identifies the run. Starting the same query twice makes two objects, so the
    // first answer is ignored even though the names are equal.
    const started = { name }
    // The dialog may have been closed meanwhile, or show another query.
    const show = (end: QueryRun) => setRun((current) => (current === started ? end : current))
    setRun(started)
    try {
      show({ name, result: await client.call('databases.runQuery', { queryId: id }) })
    } catch (failure) {
      show({ name, error: ipcError(failure) })
    }
  }

  return (
    <>
      <DatabasesView
        answer={answer}
        queries={project?.dbQueries ?? []}
        tests={tests}
        busy={busy}
        onTest={test}
        onRestart={restart}
        onDiscard={discard}
        onRun={runQuery}
      />
      {run && <RunDialog run={run} onClose={() => setRun(null)} />}
    </>
  )
}

/**
 * The prefix keeps a logger apart from a database with the same id: for "main" the slot holds
 * "main" during a restart and "queue:main" during a discard.
 */
const queueKey = (loggerId: string) => `queue:${loggerId}`

interface DatabasesViewProps {
  /** Absent until the engine has answered. */
  answer: DatabaseState[] | Unsupported | undefined
  queries: readonly DbQuery[]
  /** By the id of the database. */
  tests: ReadonlyMap<string, ConnectionTest>
  /** The database that is being restarted, or the logger whose queue is. */
  busy: string | null
  onTest(databaseId: string): void
  onRestart(database: DatabaseState): void
  onDiscard(logger: LoggerState): void
  onRun(query: DbQuery): void
}

/**
 * Picks what to show from the answer: a loading line, a line for an engine without this feature,
 * an empty state, or the tables. The queries come from the project, so they are listed even before
 * the first answer.
 */
function DatabasesView(props: DatabasesViewProps) {
  const { answer, queries, busy, onDiscard, onRun } = props
  // Loading and "unsupported" both give an empty list, so the counts below are 0. The messages
  // must test the answer itself to tell these cases from a project without databases.
  const databases = answer === 'unsupported' ? [] : (answer ?? [])
  // Flattens the orphans of all databases into one list, and keeps the name of the database with
  // each, as the list is drawn outside the table.
  const orphans = databases.flatMap((database) =>
    database.loggers.filter(isOrphan).map((logger) => ({ logger, database: database.name })),
  )
  // Counts databases, not faults: one in backoff with two failed loggers adds 1. The orphans show
  // in the head only while this count is 0.
  const failed = databases.filter((database) => hasFailed(database) || database.loggers.some(hasLoggerFailed))
  return (
    <Card
      title="Databases"
      note="Status, loggers and queries of the running project"
      failed={failed.length}
      missing={orphans.length}
    >
      {answer === undefined && <p className="body">Loading database status…</p>}
      {answer === 'unsupported' && (
        <p className="body">This station's Zelmora cannot run database queries.</p>
      )}
      {answer?.length === 0 && (
        <EmptyState title="No databases">The running project connects to no database.</EmptyState>
      )}
      {databases.length > 0 && <StatusTable {...props} databases={databases} />}
      {orphans.length > 0 && (
        <div className="zm-orphans">
          <h3>Queues of loggers no longer in the project</h3>
          <p className="note">
            The station keeps these rows; they are sent again once a logger with the same id is deployed. Over
            the station's queue limit their oldest rows are dropped first.
          </p>
          <ul>
            {orphans.map(({ logger, database }) => (
              <li key={logger.id}>
                <span>
                  <span className="zm-mono">{logger.name || logger.id}</span> on {database}:{' '}
                  <strong>{logger.queue}</strong> {rowOrRows(logger.queue)} queued
                  {logger.dropped > 0 && `, ${logger.dropped} dropped`}
                  {logger.cause && (
                    <>
                      {' · '}
                      <span className="zm-cause">{logger.cause}</span>
                    </>
                  )}
                </span>
                <Button
                  size="sm"
                  variant="danger"
                  disabled={busy === queueKey(logger.id)}
                  onClick={() => onDiscard(logger)}
                >
                  Discard
                </Button>
              </li>
            ))}
          </ul>
        </div>
      )}
      {answer !== 'unsupported' && queries.length > 0 && (
        <QueriesTable queries={queries} databases={databases} onRun={onRun} />
      )}
    </Card>
  )
}

/**
 * Draws one table body per database, with its own row first and those of its loggers under it.
 * Orphans are skipped here because DatabasesView lists them.
 */
function StatusTable(props: DatabasesViewProps & { databases: DatabaseState[] }) {
  const { databases, tests, busy, onTest, onRestart, onDiscard } = props
  return (
    <table className="zm-table zm-databases">
      <thead>
        <tr>
          <th className="name">Database</th>
          <th>Status</th>
          <th className="num">Pending</th>
          <th className="num">Restarts</th>
          <th className="num">Last query</th>
          <th className="act" />
        </tr>
      </thead>
      {databases.map((database) => {
        const { id, name, kind, status, since, cause, pending, restarts, lastMs, loggers } = database
        const { text, tone } = STATUS[status]
        const test = tests.get(id)
        // A restart blocks both buttons, while a running test blocks only the test button: a
        // restart stays possible when a test hangs.
        const isRestarting = busy === id
        return (
          <tbody key={id}>
            <tr className={hasFailed(database) ? 'fault' : undefined}>
              <td className="wrap">
                <strong>{name}</strong> <span className="faded">{KIND_LABEL[kind]}</span>
              </td>
              <td className="wrap">
                <StatusDot tone={tone} /> {text}{' '}
                <span className="faded">
                  since <time>{fmtDateTime(since)}</time>
                </span>
                {cause && <div className="zm-cause">{cause}</div>}
                {test && <TestLine test={test} />}
              </td>
              <td className="num">{pending}</td>
              <td className="num">{restarts}</td>
              <td className="num">{lastMs === undefined ? '—' : `${lastMs} ms`}</td>
              <td className="act">
                <Button size="sm" disabled={test === 'running' || isRestarting} onClick={() => onTest(id)}>
                  Test connection
                </Button>
                <Button size="sm" disabled={isRestarting} onClick={() => onRestart(database)}>
                  Restart
                </Button>
              </td>
            </tr>
            {loggers
              .filter((logger) => !isOrphan(logger))
              .map((logger) => (
                <LoggerRow
                  key={logger.id}
                  logger={logger}
                  busy={busy === queueKey(logger.id)}
                  onDiscard={() => onDiscard(logger)}
                />
              ))}
          </tbody>
        )
      })}
    </table>
  )
}

function TestLine({ test }: { test: ConnectionTest }) {
  // This case goes first, since the other two are objects and the checks below read their fields.
  if (test === 'running') {
    return (
      <div className="faded">
        <span className="zm-spin" /> Testing…
      </div>
    )
  }
  if (test.ok) {
    return (
      <div className="done">
        Connected in {test.ms} ms{test.server && ` · ${test.server}`}
      </div>
    )
  }
  // A test that failed in the call itself has no code, so the message stands alone; an empty
  // message gets a general text.
  return (
    <div className="zm-cause">
      {test.code && `${test.code}: `}
      {test.message || 'The test failed'}
    </div>
  )
}

interface LoggerRowProps {
  logger: LoggerState
  busy: boolean
  onDiscard(): void
}

/**
 * Lies under the six columns of the database table with five cells, the last of which spans two. A
 * change to the columns there has to be matched here.
 */
function LoggerRow({ logger, busy, onDiscard }: LoggerRowProps) {
  // The discard button needs both a cause and queued rows, so a queue that is merely waiting, with
  // nothing reported wrong, offers none. A missing or zero write time reads as "no write yet".
  const { name, status, cause, queue, dropped, lastWriteTs } = logger
  const { text, tone } = LOGGER_STATUS[status]
  return (
    <tr className={classes('logger', hasLoggerFailed(logger) && 'fault')}>
      <td className="wrap">
        Logger <strong>{name}</strong>
      </td>
      <td className="wrap">
        <StatusDot tone={tone} /> {text}
        {cause && <div className="zm-cause">{cause}</div>}
      </td>
      <td className="num" title="Rows waiting on the station">
        {queue} queued
      </td>
      <td className="num" title="Rows dropped because the queue was full">
        <span className={dropped > 0 ? 'zm-cause' : undefined}>{dropped} dropped</span>
      </td>
      <td className="num wrap" colSpan={2}>
        {lastWriteTs ? (
          <>
            last write <time>{fmtDateTime(lastWriteTs)}</time>
          </>
        ) : (
          'no write yet'
        )}
        {cause && queue > 0 && (
          <Button size="sm" disabled={busy} onClick={onDiscard}>
            Discard queue
          </Button>
        )}
      </td>
    </tr>
  )
}

interface QueriesTableProps extends Pick<DatabasesViewProps, 'queries' | 'onRun'> {
  databases: DatabaseState[]
}

/**
 * A database is shown by its name, or by its id while the list has no match, as before the first
 * answer of the engine.
 */
function QueriesTable({ queries, databases, onRun }: QueriesTableProps) {
  return (
    <table className="zm-table zm-queries">
      <thead>
        <tr>
          <th>Query</th>
          <th>Database</th>
          <th className="act" />
        </tr>
      </thead>
      <tbody>
        {queries.map((query) => (
          <tr key={query.id}>
            <td className="wrap">
              <strong>{query.name}</strong> <span className="zm-mono faded">{query.id}</span>
            </td>
            <td className="wrap">
              {databases.find(({ id }) => id === query.databaseId)?.name ?? query.databaseId}
            </td>
            <td className="act">
              <Button size="sm" onClick={() => onRun(query)}>
                Run
              </Button>
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

/**
 * Shows one of three things: the result, the error or the running line. The error is compared with
 * undefined, so an empty message still ends the running line.
 */
function RunDialog({ run, onClose }: { run: QueryRun; onClose(): void }) {
  const { name, result, error } = run
  return (
    <Dialog
      open
      wide
      onOpenChange={onClose}
      title={`Query ${name}`}
      description="Read-only, at most 50 rows. The query's parameters take the current tag values."
      footer={
        <Button size="lg" onClick={onClose}>
          Close
        </Button>
      }
    >
      {result && <QueryResultView result={result} />}
      {error !== undefined && (
        <p className="zm-cause" role="alert">
          {error}
        </p>
      )}
      {!result && error === undefined && (
        <p>
          <span className="zm-spin" /> Running…
        </p>
      )}
    </Dialog>
  )
}

/**
 * Cells are placed by position, so two columns with the same name both appear. A null is drawn as
 * an empty cell and looks the same as an empty string; other values are turned into text.
 */
function QueryResultView({ result }: { result: DbQueryResult }) {
  const { columns, rows, truncated, ms } = result
  return (
    <div className="zm-query-result">
      <div>
        {rows.length} {rowOrRows(rows.length)} in {ms} ms{truncated && ' (first 50 shown)'}
      </div>
      <div className="scroll">
        <table className="zm-table">
          <thead>
            <tr>
              {columns.map((column, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: names may come twice, and never change
                <th key={index}>{column}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a result never changes
              <tr key={index}>
                {row.map((cell, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: a result never changes
                  <td key={index} className="zm-mono">
                    {cell === null ? '' : String(cell)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </div>
  )
}
