/*
 * Compares writing rows through the audit log with inserting rows of the same shape straight into
 * a second database. Both sides write 2,000 rows per round, one at a time, so the ratio shows what
 * the log adds to a plain commit. The time also gives a rate of rows per second.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AuditLog, openRuntimeDb } from '@zelmora/engine'
import { compareTimes } from './measure.ts'

/** Audit rows, each hashed and committed by itself, against SQLite storing rows of the same content. */
const ROWS = 2000
const folder = mkdtempSync(join(tmpdir(), 'audit-benchmark-'))
const db = openRuntimeDb(join(folder, 'audit'))
const bareDb = openRuntimeDb(join(folder, 'bare'))

const audit = new AuditLog(db)
const meta = {
  cid: '0b1f8a52-7d1c-4c7e-9a51-0f3f5d0b7a11',
  source: { kind: 'ui', screenId: 'overview', elementId: 'setpoint' },
  confirmed: true,
  outcome: 'ok',
  sessionId: 3,
} as const
const insert = bareDb.prepare(`
  INSERT INTO audit (ts, user, action, target, old_value, new_value, station, comment, prev_hash, hash, meta)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
/**
 * Fills both hash columns, so the bare side pays for storing them but not for computing them.
 */
const hash = '0'.repeat(64)
const metaText = JSON.stringify(meta)

const { milliseconds } = compareTimes(
  `${ROWS} audit rows`,
  () => {
    for (let row = 0; row < ROWS; row++) {
      audit.log({
        user: 'ann',
        action: 'tag.write',
        target: 'Pump.Speed',
        oldValue: row,
        newValue: row + 1,
        meta,
      })
    }
  },
  () => {
    for (let row = 0; row < ROWS; row++) {
      // These fill the old value, new value, station and comment, in the order of the statement's
      // columns.
      const values = [String(row), String(row + 1), 'local', null]
      // No transaction is open, so SQLite commits after every row. Wrapping the loop in one would
      // make the comparison meaningless.
      insert.run(Date.now(), 'ann', 'tag.write', 'Pump.Speed', ...values, hash, hash, metaText)
    }
  },
)
// For example, 2,000 rows in 400 ms are 5,000 rows per second.
console.log(
  JSON.stringify({ name: 'audit rows per second', value: Math.round((ROWS / milliseconds) * 1000) }),
)

db.close()
bareDb.close()
rmSync(folder, { recursive: true })
