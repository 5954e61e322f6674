/*
 * Connects a real alarm engine and tag database to AlarmReactions and checks what an alarm sets
 * off: the horn, webhook calls, notices and audit rows. A value that is set goes through the tag
 * database to the engine, whose events reach the reactions, and these may write the horn back into
 * the same database. The horn follows synchronously and is checked at once, whereas webhook calls
 * need eventually. Each station has its own engine, database and lists of what was logged, noticed
 * and recorded.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AlarmNotify } from '@zelmora/project-schema'
import { afterEach, expect, test } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { deviceTag, memoryTag, runningState } from '../../test-support/test-project.ts'
import type { AuditEntry } from '../audit/audit-log.ts'
import { systemClock } from '../base/clock.ts'
import { TagDB } from '../tags/tag-database.ts'
import { AlarmEngine } from './alarm-engine.ts'
import { AlarmReactions, type NotifyTest } from './alarm-reactions.ts'

const servers: Server[] = []
afterEach(() => {
  // Taking the servers out of the list keeps the next test from closing them again.
  for (const server of servers.splice(0)) server.close()
})

/**
 * A bool memory tag, with one digital alarm if a class is given, so the alarm of Pump has the key
 * Pump:A. The alarm stands while the tag equals alarmState; false makes it an alarm on silence.
 */
const flag = (name: string, alarmClass?: string, alarmState = true) =>
  memoryTag(name, {
    dataType: 'bool',
    alarms: alarmClass
      ? [{ id: 'A', type: 'digital', alarmState, classId: alarmClass, message: 'string:trip' }]
      : [],
  })

const alarmClass = (id: string, notify?: object) => ({
  id,
  name: `Class ${id}`,
  kind: 'alarm',
  priority: 2,
  color: '#fff',
  notify,
})

/**
 * The class plain has no webhook settings, and posted gets those of the caller. The alarm text is
 * a project string with a variable in it, so a posted message shows whether both were resolved.
 */
function station(tags: object[], notify?: object) {
  const state = runningState({
    variables: [{ name: 'HALL', default: 'north' }],
    tags,
    alarmClasses: [alarmClass('plain'), alarmClass('posted', notify)],
    strings: [{ id: 'trip', values: { en: 'Pump ${HALL} tripped' } }],
  })
  const { project } = state
  const notices: unknown[] = []
  const lines: string[] = []
  const rows: AuditEntry[] = []
  const log = { log: (level: string, line: string) => lines.push(`${level}: ${line}`) }
  const db = openMemoryDb()
  const alarms = new AlarmEngine(db, log)
  const database = new TagDB({ clock: systemClock, log })
  const reactions = new AlarmReactions({
    clock: systemClock,
    log,
    state,
    stores: { alarms, audit: { log: (entry) => rows.push(entry) } },
    tags: database,
    events: {
      alarmsChanged: () => {},
      broadcast: () => {},
      noticeEngineers: (notice) => notices.push(notice),
    },
  })
  alarms.on('changed', () => reactions.onChanged())
  alarms.on('event', (event) => reactions.onEvent(event))
  // This closes the loop: a horn that is set comes back here as a value and can raise an alarm of
  // its own.
  database.subscribe((name, value) => alarms.onValue(name, value), 'alarms')
  database.configure(project.tags)
  alarms.configure(project.tags, project.alarmClasses)
  const set = (name: string, v: boolean | number) => database.set(name, { v, q: 'good', ts: Date.now() })
  return { alarms, reactions, set, horn: () => database.get('Horn')?.v, notices, lines, rows }
}

async function receiver(status: number) {
  const bodies: string[] = []
  const server = createServer((request, response) => {
    request.on('data', (chunk) => bodies.push(String(chunk)))
    request.on('end', () => response.writeHead(status).end())
  })
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // The query stands for a secret, which must not turn up in the audit row of a test run.
  return { bodies, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook?key=hidden` }
}

test('the horn sounds until every alarm is acknowledged, shelved or gone', () => {
  const { alarms, horn, set } = station([flag('Horn'), flag('Pump', 'plain'), flag('Fan', 'plain')])
  expect(horn()).toBe(false)
  set('Pump', true)
  set('Fan', true)
  expect(horn()).toBe(true)
  alarms.ack(['Pump:A'], 'eva')
  expect(horn()).toBe(true)
  alarms.shelve('Fan:A', 5, 'noise', 'eva')
  expect(horn()).toBe(false)
  // Fan is still active and was never acknowledged, so putting it back makes the horn sound again.
  alarms.unshelve('Fan:A', 'eva')
  expect(horn()).toBe(true)
  // Nobody acknowledged Fan, so here its return to normal alone silences the horn.
  set('Fan', false)
  expect(horn()).toBe(false)
})

test('a horn with an alarm on its own silence comes to rest', () => {
  const { alarms, lines } = station([flag('Horn', 'plain', false)])
  // The silent horn raises its alarm, which turns the horn on, which ends the alarm and would turn
  // it off again. syncHorn looks at most twice for each outer call, so the journal stays short
  // instead of growing without end.
  alarms.onValue('Horn', { v: false, q: 'good', ts: 1 })
  expect(alarms.history().length).toBeLessThan(10)
  expect(lines).toEqual([])
})

test('only a memory tag is the horn', () => {
  const { horn, set } = station([deviceTag('Horn'), flag('Pump', 'plain')])
  set('Pump', true)
  // The reactions leave a device tag alone, so it still has no value although an alarm sounds.
  expect(horn()).toBeNull()
})

test('an activation is posted with the text that people read, unless it is shelved', async () => {
  const { bodies, url } = await receiver(200)
  const { alarms, lines, notices, set } = station([flag('Pump', 'posted'), flag('Fan', 'posted')], {
    enabled: true,
    webhookUrl: url,
  })
  // Shelved before it comes up, so its activation is not handed to the notifications. It is set
  // before Pump and would be ahead of it in the queue.
  alarms.shelve('Fan:A', 5, 'noise', 'eva')
  set('Fan', true)
  set('Pump', true)
  await eventually(() => expect(lines).toEqual(['info: alarm notify posted: Pump:A → HTTP 200']))
  expect(bodies.map((body) => JSON.parse(body))).toMatchObject([
    { event: 'ACTIVE', key: 'Pump:A', classId: 'posted', message: 'Pump north tripped', value: true },
  ])
  expect(notices).toEqual([])
})

test('a number is posted without the digits that calculating leaves behind', async () => {
  const { bodies, url } = await receiver(200)
  // For a low alarm with limit -1, the value -1.8 is beyond the limit and raises it.
  const alarm = { id: 'A', type: 'LO', limit: -1, classId: 'posted', message: 'Room: {value} Pa' }
  const { alarms, set } = station([memoryTag('Room', { alarms: [alarm] as never })], {
    enabled: true,
    webhookUrl: url,
  })
  set('Room', -1.7999999999999998)
  await eventually(() => expect(bodies).toHaveLength(1))
  expect(JSON.parse(bodies[0]!)).toMatchObject({ message: 'Room: -1.8 Pa', value: -1.8 })
  // The journal keeps the exact value as text; only the message and the posted value are
  // shortened.
  expect(alarms.history()).toMatchObject([{ message: 'Room: -1.8 Pa', value: '-1.7999999999999998' }])
})

test('a webhook that fails, and one without an address, are noticed', async () => {
  const { url } = await receiver(500)
  const failing = station([flag('Pump', 'posted')], { enabled: true, webhookUrl: url })
  failing.set('Pump', true)
  // A class that is enabled without an address still goes through the queue, but ends in a dry-run
  // notice. A second station keeps the two outcomes in separate lists, so the expected order does
  // not depend on which finishes first.
  const dry = station([flag('Pump', 'posted')], { enabled: true })
  dry.set('Pump', true)
  await eventually(() =>
    expect([...failing.notices, ...dry.notices]).toEqual([
      { kind: 'warn', title: 'Alarm notify failed', desc: 'Pump:A: HTTP 500' },
      {
        kind: 'info',
        title: 'Alarm notify (dry-run)',
        desc: 'Pump north tripped · Pump:A — set class webhook URL to POST',
      },
    ]),
  )
})

test('a test run uses unsaved settings and leaves a record without secrets', async () => {
  const { bodies, url } = await receiver(204)
  const { reactions, rows } = station([])
  const run = (test: NotifyTest) => reactions.notifyTest('eva', test)

  // This class has no notify settings and none are passed along, so the run is skipped but still
  // recorded.
  const unsaved = { id: 'new', name: 'New', priority: 1 }
  expect(await run({ classId: 'new', unsavedClass: unsaved })).toMatchObject({ reason: 'notify disabled' })
  const settings = AlarmNotify.parse({ enabled: true, webhookUrl: url })
  // The saved class has no webhook settings; those passed along are used instead.
  expect(await run({ classId: 'plain', settings })).toMatchObject({ status: 'posted', statusCode: 204 })
  expect(JSON.parse(bodies[0]!)).toMatchObject({
    event: 'TEST',
    key: 'plain:test',
    message: 'Notify test: Class plain',
  })
  const action = { user: 'eva', action: 'alarm.notifyTest' }
  // Of the address only the origin is kept, so the path and the key in the query are gone.
  expect(rows).toEqual([
    { ...action, target: 'new', newValue: { status: 'skipped', reason: 'notify disabled', url: undefined } },
    {
      ...action,
      target: 'plain',
      newValue: { status: 'posted', reason: undefined, url: `${new URL(url).origin}/…` },
    },
  ])

  // The first run saved nothing, so without unsavedClass this id is looked up in the project and
  // not found.
  await expect(run({ classId: 'new' })).rejects.toMatchObject({
    code: 'not_found',
    message: 'Unknown alarm class new',
  })
})
