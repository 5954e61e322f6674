/*
 * These tests drive an alarm engine over an in-memory database and a hand-moved clock, then
 * compare the live list, the history and the key figures with what was fed in. A restart is played
 * by building a second engine on the same database, so whatever the new one shows must have come
 * from the tables. Most tests work out exact times and row ids by hand. The randomised one instead
 * rebuilds the alarm states from the journal with a small second model and expects the engine's
 * list to agree with it.
 */
import type { ActiveAlarm, AlarmShelve } from '@zelmora/plugin-api'
import {
  AlarmClass,
  type AlarmDef,
  hornState,
  isInService,
  type Project,
  type Tag,
} from '@zelmora/project-schema'
import type Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { testTag } from '../../test-support/test-project.ts'
import { prepareRuntimeDb } from '../runtime-database/runtime-database.ts'
import { AlarmEngine } from './alarm-engine.ts'
import type { Suppression } from './suppression.ts'

/**
 * In milliseconds, like the times of the test clock.
 */
const DAY = 86_400_000
/**
 * Months count from zero in `Date.UTC`, so this is 1 June 2025.
 */
const START = Date.UTC(2025, 5, 1)

let db: Database.Database

beforeEach(() => {
  db = openMemoryDb()
  clock = new TestClock(START)
})

/**
 * The two classes differ where it matters to the tests: `high` sorts before `info` and waits for
 * an acknowledgement, while an `info` alarm counts as acknowledged from the moment it is raised.
 */
const CLASSES = [
  AlarmClass.parse({ id: 'high', name: 'High', kind: 'alarm', priority: 1, color: '#f00' }),
  AlarmClass.parse({ id: 'info', name: 'Info', kind: 'info', priority: 9, color: '#00f', requireAck: false }),
]

/**
 * Each argument overrides the defaults of one alarm, so `tag('A', {})` gives a single high alarm
 * with limit 100 and the key `A:HI`. Several alarms on one tag need different ids to keep their
 * keys apart.
 */
const tag = (name: string, ...defs: Partial<AlarmDef>[]) =>
  testTag(name, {
    alarms: defs.map((def) => ({ id: 'HI', type: 'HI', limit: 100, classId: 'high', message: 'm', ...def })),
  })

let clock: TestClock

/**
 * Calling this again within a test plays a restart, since `db` and `clock` carry over while the
 * engine is new. Persistence is chosen before `configure`, so it is settled when the alarms are
 * set up.
 */
function start(tags: Tag[], persist = true) {
  const alarms = new AlarmEngine(db, { clock })
  alarms.setPersistState(persist)
  alarms.configure(tags, CLASSES)
  return alarms
}

/**
 * Goes over the limit of 100 and back at the same instant, which writes two journal rows, ACTIVE
 * and then RTN. Without an acknowledgement, a high alarm is left in UNACK_RTN.
 */
const raise = (alarms: AlarmEngine, name: string) => {
  alarms.onValue(name, { v: 120, q: 'good', ts: clock.now() })
  alarms.onValue(name, { v: 0, q: 'good', ts: clock.now() })
}

test('acknowledgements and shelves survive a restart', () => {
  const tags = ['A', 'B', 'C', 'D', 'E'].map((name) => tag(name, {}))
  const before = start(tags)
  for (const name of ['A', 'B']) raise(before, name)
  clock.pass(1000)
  raise(before, 'E')
  before.ack(['B:HI'], 'ann')
  before.shelve('C:HI', 60, 'r', 'ann')
  before.shelve('D:HI', 5, 'r', 'ann')

  // Ten minutes outlast the five-minute shelve of D but not the hour of C, which ends at START +
  // 1000 + 3,600,000. B had returned and was acknowledged, so neither B nor D is listed below.
  clock.pass(600_000)
  const after = start(tags)
  expect(after.active()).toMatchObject([
    { key: 'E:HI', state: 'UNACK_RTN', activeTs: START + 1000 },
    { key: 'A:HI', state: 'UNACK_RTN', activeTs: START },
    { key: 'C:HI', state: 'NORMAL', shelved: { until: START + 3_601_000, by: 'ann', reason: 'r' } },
  ])
  const rows = after.history().length
  // An engine that does not persist its state starts with an empty list, although the saved rows
  // are there, and adds nothing to the journal.
  expect(start(tags, false).active()).toEqual([])
  expect(after.history()).toHaveLength(rows)

  // The condition still holds after the restart: the alarm is raised anew.
  after.onValue('B', { v: 120, q: 'good', ts: clock.now() })
  expect(after.active().find((alarm) => alarm.key === 'B:HI')!.state).toBe('UNACK_ACTIVE')
})

// Both cases take the activity and its start time out of the saved states, once by dropping the
// columns and once by emptying them. Acknowledgements and shelves stay in the table.
test.each([
  ['an update', 'ALTER TABLE alarm_state DROP COLUMN active; ALTER TABLE alarm_state DROP COLUMN activeTs'],
  [
    'a start after an older version has run again',
    'UPDATE alarm_state SET active = NULL, activeTs = NULL, value = NULL',
  ],
])('%s finds in the journal which alarms stand, and since when', (_, leave) => {
  const tags = ['A', 'B', 'C', 'D'].map((name) => tag(name, {}))
  const before = start(tags)
  // Raises A at START, B at START + 1000 and A again at START + 2000. The clock then stands at
  // START + 3000, when A and C go active and stay so; the journal must yield this last activation
  // of A, not an earlier one.
  for (const name of ['A', 'B', 'A']) {
    raise(before, name)
    clock.pass(1000)
  }
  for (const name of ['A', 'C']) before.onValue(name, { v: 130, q: 'good', ts: clock.now() })
  before.ack(['C:HI'], 'ann')
  before.shelve('D:HI', 60, 'r', 'ann')
  db.exec(leave)
  prepareRuntimeDb(db)
  expect(start(tags).active()).toMatchObject([
    { key: 'A:HI', state: 'UNACK_ACTIVE', activeTs: START + 3000, value: '130' },
    { key: 'C:HI', state: 'ACK_ACTIVE', activeTs: START + 3000 },
    { key: 'B:HI', state: 'UNACK_RTN', activeTs: START + 1000 },
    { key: 'D:HI', state: 'NORMAL', shelved: { by: 'ann' } },
  ])
})

test('a damaged saved row does not stop the others', () => {
  // The rows of A and B each hold one impossible value: 2 as a yes-or-no flag, and a word as a
  // time. C is sound and unacknowledged, which is enough to list it.
  const insert = db.prepare('INSERT INTO alarm_state ("key", acked, shelvedUntil) VALUES (?, ?, ?)')
  insert.run('A:HI', 2, null)
  insert.run('B:HI', 0, 'soon')
  insert.run('C:HI', 0, null)
  const alarms = start(['A', 'B', 'C'].map((name) => tag(name, {})))
  expect(alarms.active().map((alarm) => alarm.key)).toEqual(['C:HI'])
})

test('history reads the latest rows of a span, however many there are', () => {
  const alarms = start([tag('A', {}), tag('B', {})])
  // Round n happens at START + n and writes the ids 2n + 1 and 2n + 2, giving 600 rows in all. Tag
  // B gets each third round, so its latest are n = 297 with ids 595 and 596, and n = 294 with 589
  // and 590.
  for (let n = 0; n < 300; n++) {
    raise(alarms, n % 3 ? 'A' : 'B')
    clock.pass(1)
  }
  const ids = (filter: Parameters<AlarmEngine['history']>[0]) =>
    alarms.history(filter).map((event) => event.id)
  // Without a limit, the history stops at 500 rows.
  expect(ids({})).toHaveLength(500)
  expect(ids({ limit: 3 })).toEqual([600, 599, 598])
  // Both ends of the span are included: rounds 1 and 2 give the ids 3 to 6.
  expect(ids({ from: START + 1, to: START + 2 })).toEqual([6, 5, 4, 3])
  expect(ids({ to: START + 299, tag: '', limit: 2 })).toEqual([600, 599])
  expect(ids({ tag: 'B', limit: 3 })).toEqual([596, 595, 590])
  expect(ids({ tag: 'B', from: START + 3, to: START + 3 })).toEqual([8, 7])
})

test('a device that sends endless texts fills neither the journal nor the list', () => {
  const alarms = start([tag('A', { type: 'digital', message: 'Says {value}' })])
  alarms.onValue('A', { v: 'x'.repeat(1e6), q: 'good', ts: START })
  const value = `${'x'.repeat(1000)}…`
  expect(alarms.active()).toMatchObject([{ value, message: `Says ${value}` }])
  // The journal clips the finished message as a whole: five characters of `Says ` leave room for
  // 995 of the value. The live list above puts the already clipped value into the text, so its
  // message is slightly longer.
  const message = `Says ${'x'.repeat(995)}…`
  expect(alarms.history()).toMatchObject([{ value, message }])

  // Older versions stored such long texts.
  db.prepare('UPDATE alarm_events SET message = ?, value = ?').run('y'.repeat(1e6), 'z'.repeat(1e6))
  expect(alarms.history()).toMatchObject([{ message: `${'y'.repeat(1000)}…`, value: `${'z'.repeat(1000)}…` }])
  expect(alarms.kpis().top10Last24h).toMatchObject([{ message: `${'y'.repeat(1000)}…` }])

  alarms.shelve('A:HI', 5, 'r'.repeat(1e6), 'ann')
  // A thousand characters and the ellipsis.
  expect(alarms.active()[0]!.shelved!.reason).toHaveLength(1001)
})

test('the key figures count activations and standing alarms', () => {
  const alarms = start([tag('A', {}), tag('B', {}), tag('C', {})])
  // Seven activations of A and three of B make ten, which is not yet a flood: that takes more than
  // ten.
  for (let n = 0; n < 10; n++) raise(alarms, n < 7 ? 'A' : 'B')
  clock.pass(599_999)
  expect(alarms.kpis()).toEqual({
    alarmsLast10Min: 10,
    flood: false,
    top10Last24h: [
      { akey: 'A:HI', message: 'm', n: 7 },
      { akey: 'B:HI', message: 'm', n: 3 },
    ],
    stale: 0,
  })
  // The eleventh activation tips the count into a flood. It is journalled at the clock's time, not
  // at the START carried by the value; otherwise it would drop out together with the first ten one
  // millisecond later.
  alarms.onValue('C', { v: 120, q: 'good', ts: START })
  expect(alarms.kpis()).toMatchObject({ alarmsLast10Min: 11, flood: true })
  // The window leaves out its own beginning, so rows exactly ten minutes old no longer count.
  clock.pass(1)
  expect(alarms.kpis()).toMatchObject({ alarmsLast10Min: 1, flood: false })
  // These alarms were raised before the clock was set back.
  clock.correct(-DAY)
  expect(alarms.kpis()).toMatchObject({ alarmsLast10Min: 0, top10Last24h: [] })
  // With the millisecond passed before the correction, C has now stood for exactly a day, which is
  // not yet stale; one more makes it so. Setting the clock back does not shorten this time.
  clock.pass(DAY - 1)
  expect(alarms.kpis().stale).toBe(0)
  clock.pass(1)
  expect(alarms.kpis().stale).toBe(1)
})

/** The state of one alarm, as far as the journal alone tells it. */
interface Replayed {
  active: boolean
  acked: boolean
  activeTs: number
  ackTs?: number | undefined
  ackBy?: string | undefined
  rtnTs?: number | undefined
  /** Without the end, which follows corrections of the clock that the journal does not tell. */
  shelved?: Omit<AlarmShelve, 'until'> | undefined
  suppressed: boolean
  outOfService: boolean
}

/**
 * Works out the states from the journal. `restarts` holds the last event before each restart, which puts every alarm in
 * service again.
 */
function replay(alarms: AlarmEngine, restarts: readonly number[]): [string, Replayed][] {
  const classes = new Map(CLASSES.map((cls) => [cls.id, cls]))
  const definitions = alarms.definitions()
  const priority = new Map(definitions.map(({ key, classId }) => [key, classes.get(classId)!.priority]))
  const states = new Map<string, Replayed>(
    definitions.map(({ key }) => [
      key,
      { active: false, acked: true, activeTs: 0, suppressed: false, outOfService: false },
    ]),
  )
  // Alarms acknowledged while shelved, suppressed or out of service. If one is still active when
  // it comes back into service, the acknowledgement is withdrawn.
  const ackedUnseen = new Set<string>()
  // Alarms raised while suppressed and not shown since. If such an alarm returns to normal first,
  // nobody has to acknowledge it.
  const unseen = new Set<string>()
  // `delete` stands last in the condition, so the key is used up only once the alarm is both
  // active and in service. Until then it waits for a later event.
  const askAgain = (key: string, state: Replayed) => {
    if (state.active && isInService(state) && ackedUnseen.delete(key)) {
      Object.assign(state, { acked: false, ackTs: undefined, ackBy: undefined })
    }
  }
  /** The alarms by when they came up, which no clock tells that may be set back. */
  const turns = new Map<string, number>()
  // Successive activations with the same time share a turn and so tie in the final sort, which
  // then leaves them in the order of their definitions.
  let last = { turn: 0, ts: 0 }
  const left = [...restarts]
  const restartBefore = (id: number) => {
    // Once `left` is empty, `undefined < id` is false and the loop ends.
    for (; left[0]! < id; left.shift()) {
      for (const [key, state] of states) {
        state.outOfService = false
        askAgain(key, state)
      }
    }
  }
  // The history comes latest first, hence the reversal; the large limit replaces the default of
  // 500, which would cut off the beginning.
  for (const { id, key, ts, event, user, comment, classId } of alarms.history({ limit: 1e6 }).reverse()) {
    restartBefore(id)
    const state = states.get(key)!
    // Checks the journal itself: an alarm cannot be raised twice without returning in between, nor
    // return without having been raised. The next line asks the same of suppression.
    if (event === 'ACTIVE' || event === 'RTN') expect(state.active).toBe(event === 'RTN')
    if (event === 'SUPPRESS' || event === 'UNSUPPRESS') expect(state.suppressed).toBe(event === 'UNSUPPRESS')
    if (event === 'ACTIVE' || event === 'ACK') ackedUnseen.delete(key)
    if (event === 'ACK' && !isInService(state)) ackedUnseen.add(key)
    if (event === 'ACTIVE') {
      if (ts !== last.ts) last = { turn: last.turn + 1, ts }
      turns.set(key, last.turn)
      const acked = !classes.get(classId)!.requireAck
      Object.assign(state, {
        active: true,
        acked,
        activeTs: ts,
        ackTs: undefined,
        ackBy: undefined,
        rtnTs: undefined,
      })
      if (comment === 'while suppressed') unseen.add(key)
      else unseen.delete(key)
    } else if (event === 'RTN') {
      Object.assign(state, { active: false, acked: state.acked || unseen.has(key), rtnTs: ts })
    } else if (event === 'ACK') Object.assign(state, { acked: true, ackTs: ts, ackBy: user })
    else if (event === 'SHELVE') {
      // The journal puts the duration before the reason, as in `60 min: r`, while the live list
      // holds just `r`.
      state.shelved = { by: user!, reason: comment!.replace(/^\d+ min: /, '') }
    } else if (event === 'UNSHELVE') state.shelved = undefined
    else if (event === 'SUPPRESS' || event === 'UNSUPPRESS') state.suppressed = event === 'SUPPRESS'
    else state.outOfService = event === 'OOS'
    if (event === 'UNSUPPRESS') unseen.delete(key)
    askAgain(key, state)
  }
  // Applies restarts that no later event followed.
  restartBefore(Number.POSITIVE_INFINITY)
  return [...states]
    .filter(([, state]) => state.active || !state.acked || state.shelved || state.outOfService)
    .sort(([a], [b]) => priority.get(a)! - priority.get(b)! || (turns.get(b) ?? 0) - (turns.get(a) ?? 0))
}

const stateOf = (alarm: ActiveAlarm): [string, Replayed] => [
  alarm.key,
  {
    active: alarm.active,
    acked: alarm.acked,
    activeTs: alarm.activeTs,
    ackTs: alarm.ackTs,
    ackBy: alarm.ackBy,
    rtnTs: alarm.rtnTs,
    shelved: alarm.shelved && { by: alarm.shelved.by, reason: alarm.shelved.reason },
    suppressed: alarm.suppressed ?? false,
    outOfService: alarm.outOfService ?? false,
  },
]

/** A small generator of repeatable random numbers from 0 to 1. */
function seeded(seed: number) {
  // The product is kept to 32 bits and made unsigned, so the result stays below 1 and `below(6)`
  // yields 0 to 5. The same seed repeats a failing run exactly.
  let state = seed
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}

test.each([1, 2, 3, 4, 5, 6])('the live list is what the journal tells, run %i', (seed) => {
  const random = seeded(seed)
  const below = (limit: number) => Math.floor(random() * limit)
  // What the engine hears when it asks whether to suppress. The steps change it between calls, and
  // `undefined` stands for no answer.
  let suppressing: ReturnType<Suppression> = false
  // Six tags with three alarms each mix deadbands, delays in both directions, both classes and a
  // suppressible alarm.
  const tags = Array.from({ length: 6 }, (_, index) =>
    tag(
      `T${index}`,
      { deadband: index, onDelayMs: index % 2 ? 1500 : 0 },
      { id: 'LO', type: 'LO', limit: 20, classId: 'info', offDelayMs: 2000 },
      { id: 'Q', type: 'quality', suppressWhen: 'x' },
    ),
  )
  const start = () => {
    const started = new AlarmEngine(db, { clock, evaluate: () => suppressing })
    started.configure(tags, CLASSES)
    return started
  }
  let alarms = start()
  const restarts: number[] = []
  const keys = alarms.definitions().map((definition) => definition.key)
  const anyKey = () => keys[below(keys.length)]!

  const steps = [
    () => alarms.onValue(`T${below(6)}`, { v: below(130), q: below(5) ? 'good' : 'bad', ts: clock.now() }),
    () => alarms.onValue(`T${below(6)}`, { v: below(2) ? 120 : 10, q: 'good', ts: clock.now() }),
    () => alarms.tick(),
    () => alarms.tick(),
    () => alarms.ack([anyKey(), anyKey(), anyKey()], 'ann'),
    () => alarms.shelve(anyKey(), 1 + below(90), 'r', 'bob'),
    () => alarms.unshelve(anyKey(), 'bob'),
    () => alarms.setOutOfService(anyKey(), below(2) === 1, 'eve'),
    () => {
      suppressing = ([true, false, 'perhaps'] as const)[below(3)]
    },
    () => alarms.configure(tags, CLASSES),
    // After this, the controllers do not answer until the next steps.
    () => {
      // Brings the journal up to date before its last id is noted as the point of the restart. An
      // empty journal gives 0, which lies before the first event.
      alarms.tick()
      alarms.writeWaiting()
      const ends = () =>
        alarms.active().flatMap(({ key, shelved }) => (shelved ? [[key, shelved.until]] : []))
      const before = ends()
      restarts.push(alarms.history({ limit: 1 })[0]?.id ?? 0)
      suppressing = undefined
      alarms = start()
      // Shelve ends are compared here because `Replayed` leaves them out.
      expect(ends()).toEqual(before)
      for (const { name } of tags) alarms.onValue(name, { v: null, q: 'uncertain', ts: clock.now() })
    },
  ]
  for (let step = 0; step < 1500; step++) {
    steps[below(steps.length)]!()
    // About one step in fifty moves the clock by an hour either way instead of letting time pass,
    // so neither the order nor the delays can rest on the wall clock alone.
    if (below(50)) clock.pass(below(1500))
    else clock.correct((below(2) ? 1 : -1) * 3_600_000)
    // Compares on each tenth step, so the cause of a mismatch may lie up to nine steps back.
    if (step % 10) continue
    expect(alarms.active().map(stateOf)).toEqual(replay(alarms, restarts))
    expect(alarms.isSounding()).toBe(hornState(alarms.active()))
  }
})

test('what a translated alarm said can be read when no project has its text any more', () => {
  const door = tag('Door', { message: 'string:door' })
  const strings = (text: string) => [{ id: 'door', values: { de: text } }]
  const settings = { languages: ['de'] } as Project['settings']
  const alarms = start([door])
  // The first attempt meets a database that refuses writes, as a full disk would. It must not
  // throw, and the second attempt must still store the text although nothing in the project has
  // changed.
  for (const isFull of [true, false]) {
    db.pragma(`query_only = ${isFull}`)
    alarms.keepTexts({ settings, strings: strings('Tür offen'), tags: [door] })
  }
  raise(alarms, 'Door')
  const messages = (read: AlarmEngine) => [read.history()[0]!.message, read.kpis().top10Last24h[0]!.message]
  // While the project still has the text, the reference itself is handed out.
  expect(messages(alarms)).toEqual(['string:door', 'string:door'])

  // Neither the tag nor its text is configured now, so the words can come only from what was kept
  // in the database.
  const later = start([])
  later.keepTexts({ settings, strings: [], tags: [] })
  expect(messages(later)).toEqual(['Tür offen', 'Tür offen'])
})
