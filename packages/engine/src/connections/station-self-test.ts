import { randomBytes } from 'node:crypto'
import { messageOf, within } from '@zelmora/basics'
import type { SelfTest } from '@zelmora/plugin-api'
import { Connection } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import { argon2Hasher, type Hasher } from '../accounts/sign-in.ts'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import { createDriver, driverHostPath, type StationSettingsParts } from './station-settings.ts'

interface StationSelfTestParts extends StationSettingsParts {
  clock: Pick<Clock, 'monotonic'>
  log: Pick<SystemLog, 'log'>
  stores: { db: Database }
}

const KEPT_MS = 30_000
const READY_TIMEOUT_MS = 10_000

/** Tells a failed check's reason to the log; clients learn only which check failed. */
type Report = (failure: string) => void

/** Tests on this machine everything that the station cannot do without. */
export class StationSelfTest {
  readonly #parts: StationSelfTestParts
  #latest: { startedAt: number; answer: Promise<SelfTest> } | undefined

  constructor(parts: StationSelfTestParts) {
    this.#parts = parts
  }

  /**
   * Runs the tests. For half a minute everybody gets the same answer, since anyone may ask, and a run costs a process
   * and a hash.
   */
  run(): Promise<SelfTest> {
    const now = this.#parts.clock.monotonic()
    if (!this.#latest || now - this.#latest.startedAt >= KEPT_MS) {
      this.#latest = { startedAt: now, answer: this.#check() }
    }
    return this.#latest.answer
  }

  async #check(): Promise<SelfTest> {
    const { log, stores } = this.#parts
    const report: Report = (failure) => log.log('error', `station self-test: ${failure}`)
    const [argon2, sqlite, driverHost] = await Promise.all([
      checkArgon2(report),
      checkSqlite(stores.db, report),
      checkDriverHost(this.#parts, report),
    ])
    return { ok: argon2 && sqlite && driverHost, argon2, sqlite, driverHost }
  }
}

/** Whether passwords can be hashed, and only the right one fits its hash. */
export async function checkArgon2(report: Report, hasher: Hasher = argon2Hasher): Promise<boolean> {
  try {
    const secret = randomBytes(12).toString('hex')
    const hash = await hasher.hash(secret)
    if (!hash.startsWith('$argon2id$')) throw new Error('the hash is not argon2id')
    if (!(await hasher.verify(hash, secret))) throw new Error('a fresh hash did not verify')
    if (await hasher.verify(hash, `${secret}x`)) throw new Error('a wrong secret verified')
    return true
  } catch (error) {
    report(`argon2: ${messageOf(error)}`)
    return false
  }
}

/**
 * Whether the database engine keeps what it is given. The table is temporary, so that nothing enters the station's
 * file.
 */
export function checkSqlite(db: Database, report: Report): boolean {
  const table = `zm_selftest_${randomBytes(4).toString('hex')}`
  const value = randomBytes(8).toString('hex')
  try {
    db.exec(`CREATE TEMP TABLE ${table} (v TEXT NOT NULL)`)
    db.prepare(`INSERT INTO temp.${table} (v) VALUES (?)`).run(value)
    const found = db.prepare(`SELECT v FROM temp.${table}`).pluck().get()
    if (found !== value) throw new Error('read back a different value')
    return true
  } catch (error) {
    report(`sqlite: ${messageOf(error)}`)
    return false
  } finally {
    try {
      db.exec(`DROP TABLE IF EXISTS temp.${table}`)
    } catch {
      // The table disappears with the connection.
    }
  }
}

/** Whether a driver process can be started, and answers. */
export async function checkDriverHost(
  parts: StationSettingsParts,
  report: Report,
  timeoutMs = READY_TIMEOUT_MS,
): Promise<boolean> {
  try {
    const driver = createDriver(parts, nowhere(), [])
    const ready = new Promise<boolean>((resolve) => driver.on('ready', () => resolve(true)))
    try {
      driver.start()
      if (await within(timeoutMs, ready)) return true
    } finally {
      await driver.stop()
    }
    const script = driverHostPath(parts.options) || 'no driver host path'
    throw new Error(`no ready message within ${timeoutMs / 1000} s (${script})`)
  } catch (error) {
    report(`driver host: ${messageOf(error)}`)
    return false
  }
}

/** A connection to an address at which no device answers, and none has to. */
function nowhere(): Connection {
  return Connection.parse({
    id: '__selftest',
    name: 'Self-test',
    driver: 'modbus-tcp',
    params: { host: '127.0.0.1', port: 1, unitId: 1 },
  })
}
