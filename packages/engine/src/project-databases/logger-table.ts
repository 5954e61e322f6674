import type { DbStatement } from '@zelmora/plugin-api'
import {
  type Database,
  type DbKind,
  type DbLogger,
  dbParamFor,
  dbTimestamp,
  loggerInsertSql,
  loggerRowsPerStatement,
  type SqlValue,
} from '@zelmora/project-schema'
import { DbCallError } from '../base/errors.ts'
import type { DatabaseProcess } from './database-process.ts'
import type { LoggedRow } from './logger-outbox.ts'

export interface LoggerTarget {
  definition: Database
  process: Pick<DatabaseProcess, 'exec' | 'query'>
}

/** The table that one logger's rows go to. */
export class LoggerTable {
  readonly #name: string
  readonly #texts = new Map<string, string>()
  /**
   * Whether the table takes single rows only. The database is asked again after a failure, since somebody may have
   * replaced the table.
   */
  #takesSingles: boolean | undefined

  constructor({ table }: Pick<DbLogger, 'table'>) {
    this.#name = table
  }

  /** To be called when the database is there again. */
  askAgain(): void {
    this.#takesSingles = undefined
  }

  /** Writes all rows or none. With `mayBeWritten`, a single row whose key is taken counts as written. */
  async write(
    { definition, process }: LoggerTarget,
    rows: readonly LoggedRow[],
    mayBeWritten: boolean,
  ): Promise<void> {
    const { kind, queryTimeoutMs: timeoutMs } = definition
    const options = { timeoutMs, inBackground: true }
    // The batch then counts as refused, and is halved until single rows are sent.
    const isRefused = kind === 'mysql' && rows.length > 1 && (await this.#isForSingles(process, options))
    if (isRefused) throw new DbCallError('db_error', 'This table takes single rows only')
    try {
      await process.exec(this.#statements(kind, rows), { ...options, mayBeWritten })
    } catch (error) {
      this.askAgain()
      throw error
    }
  }

  async #isForSingles(
    process: LoggerTarget['process'],
    options: { timeoutMs: number; inBackground: boolean },
  ): Promise<boolean> {
    if (this.#takesSingles === undefined) {
      const { rows } = await process.query(tableWithoutTransactions(this.#name), { ...options, maxRows: 1 })
      this.#takesSingles = rows.length > 0
    }
    return this.#takesSingles
  }

  #statements(kind: DbKind, rows: readonly LoggedRow[]): DbStatement[] {
    const statements: DbStatement[] = []
    for (let at = 0; at < rows.length; ) {
      const { columns } = rows[at]!
      const most = loggerRowsPerStatement(kind, columns.length)
      const values: SqlValue[] = []
      const start = at
      // Rows from before a deployment may have other columns.
      while (at < rows.length && at - start < most && sameNames(rows[at]!.columns, columns)) {
        for (const value of rows[at]!.values) {
          const isTime = typeof value === 'object' && value !== null
          values.push(isTime ? dbTimestamp(kind, value.$ts) : dbParamFor(kind, value))
        }
        at += 1
      }
      statements.push({ text: this.#insertText(kind, columns, at - start), values })
    }
    return statements
  }

  /** The text for so many rows. It is kept, since most batches have the same few numbers of rows. */
  #insertText(kind: DbKind, columns: string[], rows: number): string {
    const key = `${rows} ${columns}`
    let text = this.#texts.get(key)
    if (text === undefined) {
      text = loggerInsertSql(kind, this.#name, columns, rows)
      if (this.#texts.size >= 4) this.#texts.clear()
      this.#texts.set(key, text)
    }
    return text
  }
}

/**
 * Finds the table if it has no transactions, as some of MySQL's: it keeps the rows of a failed batch that came before
 * the fault, and the next attempt would write them once more. A view does not tell whether its table is one of these,
 * and takes batches.
 */
function tableWithoutTransactions(table: string): DbStatement {
  const [name, schema = null] = table.split('.').reverse() as [string, string?]
  return {
    text: `SELECT 1 FROM information_schema.tables JOIN information_schema.engines USING (engine)
      WHERE table_schema = COALESCE(?, DATABASE()) AND table_name = ? AND transactions = 'NO'`,
    values: [schema, name],
  }
}

function sameNames(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name, index) => name === other[index])
}
