/*
 * Measures what a change of a value costs in a whole engine, and how that depends on the number of
 * tags and alarms. `busyStation` starts an engine with subscribed clients, and its functions
 * deliver prepared messages through a device. `messages` makes two sets that take turns, since a
 * value equal to the last would not count as a change. Map writes and raw inserts give the lower
 * bounds. Three stations differ in one respect at a time: 12,500 or 1,250 alarms, and 50,000 or
 * 5,000 tags.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openRuntimeDb } from '@zelmora/engine'
import type { Vqt } from '@zelmora/plugin-api'
import { makeProject } from './make-project.ts'
import { startStation } from './make-station.ts'
import { amount, compareTimes } from './measure.ts'

/** What changes of values cost on their way through tags, historian, alarms and clients. */
const CHANGES = amount(50_000, 5000)
/** Values in one message of a driver. */
const MESSAGE = 5000
const CLIENTS = 20
const WATCHED = 1000
const LIMIT = 1e6
/** Alarms that come or go among the changes of one message. */
const FLIPS = MESSAGE / 100

type Message = (Vqt & { id: string })[]

/** A fifth of the tags is historized, and one in `tagsPerAlarm` has an alarm. */
async function busyStation(tagCount: number, tagsPerAlarm: number) {
  const project = makeProject({ tags: tagCount, screens: 1 })
  const alarm = { id: 'high', type: 'HI', limit: LIMIT, classId: 'high', message: 'Too high: {value}' }
  const tags = project.tags.map((tag, index) => ({
    ...tag,
    dataType: 'float64',
    alarms: index % tagsPerAlarm === 0 ? [alarm] : [],
  }))
  const names = tags.map(({ name }) => name)
  const { devices, engine, stop } = await startStation({ previewMode: true })
  const connect = () => engine.attach({ station: 'local', send: () => {}, sendText: () => {} })
  await engine.call(connect(), 'project.loadDirect', { project: { ...project, tags } })
  for (let client = 0; client < CLIENTS; client++) {
    // The ranges overlap: client 0 watches tags 0 to 999, client 1 tags 200 to 1199. The last ends
    // at 4799, so they fit the station of 5,000 tags as well.
    const first = client * 200
    await engine.call(connect(), 'tags.subscribe', { names: names.slice(first, first + WATCHED) })
  }
  const steady = [messages(names, 1, 0), messages(names, 2, 0)]
  // The second set lifts some values over the limit and the first brings them back, so alarms are
  // raised in one round and end in the next.
  const flipping = [messages(names, 1, 0), messages(names, 2, FLIPS)]
  let round = 0
  const play = (rounds: Message[][]) => {
    // Both ways of playing share this counter. The sets therefore still alternate when a benchmark
    // switches from one way to the other.
    round += 1
    const { changes } = engine.parts.tags
    for (const message of rounds[round % 2]!) devices[0]!.deliver(message)
    // Reads the counter anew, as `changes` is a copy from before. It fails if the engine skipped
    // values as unchanged, which would make it look fast.
    if (engine.parts.tags.changes < changes + CHANGES) throw new Error('A change was not accepted')
  }
  return { change: () => play(steady), changeAndFlip: () => play(flipping), steady, stop }
}

/**
 * Messages with new values. Each value differs from that of the same tag in the message before, and in the next set.
 */
function messages(names: readonly string[], offset: number, flips: number): Message[] {
  return Array.from({ length: CHANGES / MESSAGE }, (_, message) =>
    Array.from({ length: MESSAGE }, (_, position) => {
      const index = message * MESSAGE + position
      // Picks positions 0, 40, 80 and so on up to 1960, which are 50 of 5,000. Multiples of 40 are
      // also multiples of 4, so these tags have an alarm in every station.
      const high = position % 40 === 0 && position / 40 < flips
      // Ordinary values stay below 52,000 and so far under the limit of a million.
      const v = high ? 2 * LIMIT : offset * 1000 + index
      // With 5,000 names, each message goes through all tags again. With 50,000, the messages go
      // on to further tags.
      return { id: names[index % names.length]!, v, q: 'good', ts: 1_700_000_000_000 + index }
    }),
  )
}

/** The least that a change can cost: to look the tag up, compare, store, and mark the tag as changed. */
function bareChanges(rounds: Message[][]): () => void {
  const values = new Map<string, Vqt>()
  const changed = new Set<string>()
  let round = 0
  return () => {
    round += 1
    for (const message of rounds[round % 2]!) {
      for (const { id, v, q, ts } of message) {
        const known = values.get(id)
        // A new timestamp alone is no change here.
        if (known?.v === v && known.q === q) continue
        values.set(id, { v, q, ts })
        changed.add(id)
      }
    }
  }
}

const folder = mkdtempSync(join(tmpdir(), 'benchmark-changes-'))
const db = openRuntimeDb(folder)
const insert = db.prepare(
  `INSERT INTO alarm_events (ts, akey, tag, alarm_id, class_id, priority, event, message, value)
   VALUES (?, 'Pump1.Speed:high', 'Pump1.Speed', 'high', 'high', 1, 'ACTIVE', 'Too high: 2000000', '2000000')`,
)
/**
 * One transaction holds the 50 events of one message.
 */
const insertFlips = db.transaction(() => {
  for (let flip = 0; flip < FLIPS; flip++) insert.run(flip)
})

const large = await busyStation(50_000, 4)
const fewAlarms = await busyStation(50_000, 40)
const small = await busyStation(5000, 4)

const { milliseconds } = compareTimes(
  `${CHANGES} changes in a project of 50,000 tags, against storing them in a map (aim: 8)`,
  large.change,
  bareChanges(large.steady),
)
console.log(
  JSON.stringify({ name: 'changes per second', value: Math.round((CHANGES / milliseconds) * 1000) }),
)
compareTimes('the same changes with 50,000 tags, against 5,000 tags (aim: 1.5)', large.change, small.change)
compareTimes(
  'what larger maps cost the processor: storing the changes in a map of 50,000 tags, against 5,000',
  bareChanges(large.steady),
  bareChanges(small.steady),
)
compareTimes(
  'the changes with 1 % of them raising or ending an alarm, against the changes and raw inserts (aim: near 1)',
  large.changeAndFlip,
  () => {
    // The base has the same number of tags but no flips, so the inserts account for the alarm
    // events.
    fewAlarms.change()
    for (let message = 0; message < CHANGES / MESSAGE; message++) insertFlips()
  },
)
compareTimes(
  'the same with 12,500 alarms defined, against 1,250 (aim: near 1)',
  large.changeAndFlip,
  fewAlarms.changeAndFlip,
)

for (const station of [large, fewAlarms, small]) await station.stop()
db.close()
rmSync(folder, { recursive: true })
