/*
 * Measures how long the alarm engine needs to raise 5,000 alarms at once, and compares it with
 * plain inserts of similar rows. A clock that the benchmark moves by hand replaces waiting: values
 * turn bad, the clock jumps, and `tick` raises what is due. Listeners do the work of an
 * announcement meanwhile, and their count proves at the end that no alarm was lost. The engine and
 * the raw inserts have a database each in one temporary folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AlarmEngine, openRuntimeDb } from '@zelmora/engine'
import { AlarmClass, Tag } from '@zelmora/project-schema'
import { amount, compareTimes } from './measure.ts'

const ALARMS = 5000
const DELAY_MS = 3000

const classes = [AlarmClass.parse({ id: 'high', name: 'High', kind: 'alarm', priority: 1, color: '#f00' })]
const tags = Array.from({ length: ALARMS }, (_, index) =>
  Tag.parse({
    name: `Pump${index}.Speed`,
    dataType: 'float64',
    source: { type: 'memory' },
    alarms: [{ id: 'lost', type: 'quality', classId: 'high', message: 'No connection, last value {value}' }],
  }),
)

const folder = mkdtempSync(join(tmpdir(), 'benchmark-alarms-'))
const db = openRuntimeDb(join(folder, 'real'))
const rawDb = openRuntimeDb(join(folder, 'raw'))
try {
  let now = Date.UTC(2025, 2, 1)
  // Both clocks read `now`, so time stands still for the engine until a round moves it.
  const alarms = new AlarmEngine(db, { clock: { now: () => now, monotonic: () => now } })
  alarms.configure(tags, classes)
  // The engine does this at every announcement, too.
  let horn = false
  let notified = 0
  alarms.on('changed', () => {
    horn = alarms.isSounding()
  })
  alarms.on('event', (event) => {
    if (event.event === 'ACTIVE' && !alarms.isShelved(event.key)) notified += 1
    horn = alarms.isSounding()
  })

  const event = rawDb.prepare(
    `INSERT INTO alarm_events (ts, akey, tag, alarm_id, class_id, priority, event, message, value)
     VALUES (?, ?, ?, 'lost', 'high', 1, 'ACTIVE', 'No connection, last value 1', '1')`,
  )
  const state = rawDb.prepare('INSERT OR REPLACE INTO alarm_state ("key", acked, activeTs) VALUES (?, 0, ?)')

  // One batch takes the values of all tags together, as when a whole device is lost.
  const setAll = (q: 'good' | 'bad') =>
    alarms.batch(() => {
      for (const tag of tags) alarms.onValue(tag.name, { v: 1, q, ts: now })
    })

  const rounds = amount(10)
  let blocked = 0
  compareTimes(
    'raising 5,000 alarms at once and listing them, with their return, against raw SQLite',
    () => {
      // Good values end the alarms of the round before, so that the bad ones can raise them anew.
      setAll('good')
      setAll('bad')
      now += DELAY_MS
      const start = performance.now()
      alarms.tick()
      alarms.active()
      // Covers the tick and the listing alone, and keeps the worst round, since a single long hold
      // is what delays other work.
      blocked = Math.max(blocked, performance.now() - start)
    },
    () => {
      rawDb.transaction(() => {
        for (const { name } of tags) {
          event.run(now, `${name}:lost`, name)
          state.run(`${name}:lost`, now)
        }
      })()
      // The second transaction stands for the events of the alarms' return, so a round writes
      // 10,000 event rows.
      rawDb.transaction(() => {
        for (const { name } of tags) event.run(now, `${name}:lost`, name)
      })()
    },
    rounds,
  )
  console.log(
    JSON.stringify({
      name: 'longest time that 5,000 alarms held up the loop',
      milliseconds: Math.round(blocked),
    }),
  )
  // The extra one is the warm-up round of `compareTimes`. Ten rounds thus need 55,000
  // announcements.
  if (!horn || notified !== ALARMS * (rounds + 1)) throw new Error('An alarm was not announced')
} finally {
  // The databases are closed before their folder is removed, even if a check has thrown.
  db.close()
  rawDb.close()
  rmSync(folder, { recursive: true })
}
