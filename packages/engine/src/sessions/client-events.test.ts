/*
 * Checks how collected changes reach clients, using a hand-built station whose tag values,
 * patches, project and monotonic time are plain variables that a test alters between two flushes.
 * Tag and alarm changes are only noted until `flushClients` runs, so the first three tests make
 * changes, flush, and compare the frames with what is expected. Two clients, one for each kind of
 * link, go through the same steps, and `flush` asserts that both received equal frames. Notices go
 * out at once and need no flush.
 */
import type { ActiveAlarm, UiPatch, Vqt } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { testProject } from '../../test-support/test-project.ts'
import type { ProjectState } from '../projects/project-state.ts'
import { ClientEvents } from './client-events.ts'
import type { Session, SessionLink } from './session.ts'

function station() {
  const sessions: Session[] = []
  const time = { at: 0 }
  const values = new Map<string, Vqt>()
  const patches = new Map<Session, UiPatch>()
  const state: ProjectState = { project: testProject({}), site: { values: {}, issues: [] } }
  const events = new ClientEvents({
    clock: { now: () => 7, monotonic: () => time.at },
    state,
    sessions: { all: () => sessions },
    tags: { get: (name) => values.get(name) },
    stores: { alarms: { active: () => [{ key: 'a' } as ActiveAlarm], unknown: () => [] } },
    overrides: { takeGlobal: () => null, patchFor: (session) => patches.get(session) },
  })
  // Builds only part of a session and casts it. `alarmsDirty` starts true, so the first flush
  // carries the alarms, and `takenAt` is absent, so no `alive` frame is sent until a test sets it.
  const attach = (link: Omit<SessionLink, 'station'>, perms: Permission[] = ['view']) => {
    const session = {
      link,
      perms: new Set(perms),
      subs: new Set(),
      alarmsDirty: true,
      unmarked: 0,
      markedAt: 0,
    }
    sessions.push(session as unknown as Session)
    return session as unknown as Session
  }
  /** One client that takes objects and one that takes text; both get the same. */
  const frames: unknown[] = []
  const texts: unknown[] = []
  // The JSON round trip copies each frame as it is now and drops undefined fields, which makes it
  // comparable with the parsed text of the other client.
  const clients = [
    attach({ send: (frame) => frames.push(JSON.parse(JSON.stringify(frame))) }),
    attach({
      send: () => {
        throw new Error('takes text')
      },
      sendText: (text) => texts.push(JSON.parse(text)),
    }),
  ]
  // Both lists are emptied after the comparison, so each call returns only what this one flush
  // sent.
  const flush = () => {
    events.flushClients()
    expect(texts).toEqual(frames)
    texts.length = 0
    return frames.splice(0)
  }
  return { attach, clients, events, flush, patches, state, time, values }
}

const vqt = (v: number): Vqt => ({ v, q: 'good', ts: 5 })

test('a client gets what it watches, once a flush and with the latest value', () => {
  const { clients, events, flush, patches, state, values } = station()
  for (const client of clients) patches.set(client, { rev: 1, set: [], clear: [] })
  // `__proto__` and the quoted name would go wrong in a careless record or text, and "gone" never
  // gets a value.
  const names = ['pump', '__proto__', 'with "quotes"', 'gone']
  for (const client of clients) events.subscribe(client, names)
  const alarms = { event: 'alarms', data: { active: [{ key: 'a' }], unknown: [] } }
  expect(flush()).toEqual([{ event: 'ui', data: { rev: 1, set: [], clear: [] } }, alarms])
  patches.clear()

  // Both rounds run before the flush, so only the second value, 2, may arrive.
  for (const value of [1, 2]) {
    for (const name of names.slice(0, 3)) {
      values.set(name, vqt(value))
      events.tagChanged(name)
    }
  }
  events.tagChanged('of nobody')
  const data = Object.fromEntries(names.slice(0, 3).map((name) => [name, vqt(2)]))
  expect(flush()).toEqual([{ event: 'tags', data }])
  expect(flush()).toEqual([])

  events.alarmsChanged()
  expect(flush()).toEqual([alarms])

  // A project was loaded that has none of the tags.
  values.clear()
  // Every watched name counts as changed again, yet none has a value, so the clients get an empty
  // record rather than no frame.
  events.resendAll()
  expect(flush()).toEqual([{ event: 'tags', data: {} }, alarms])

  // No project is left.
  state.project = undefined
  events.resendAll()
  // With no project, a missing value is replaced by this one, even for "gone". The 7 is the wall
  // clock of the station, not its monotonic time.
  const lost = { v: null, q: 'bad', ts: 7, sub: 'NoProject' }
  expect(flush()).toEqual([
    { event: 'tags', data: Object.fromEntries(names.map((name) => [name, lost])) },
    alarms,
  ])

  for (const client of clients) events.unsubscribe(client, ['pump', 'never subscribed'])
  events.tagChanged('pump')
  expect(flush()).toEqual([])
  // This change is pending when the clients are forgotten and must vanish with them, as must the
  // one reported afterwards.
  events.tagChanged('gone')
  for (const client of clients) events.forget(client)
  events.tagChanged('gone')
  expect(flush()).toEqual([])
})

test('a client that has much to take gets the newest of everything once it has caught up', () => {
  const { clients, events, flush, time, values } = station()
  const names = Array.from({ length: 150 }, (_, index) => `tag${index}`)
  const change = (changed: string[], value: number) => {
    for (const name of changed) {
      values.set(name, vqt(value))
      events.tagChanged(name)
    }
    // Time moves before the flush, so the second flush runs at 200, the mark that the clients
    // later confirm.
    time.at += 100
    return flush()
  }
  const take = (at: number) => {
    for (const client of clients) client.takenAt = at
  }
  const alarms = { event: 'alarms', data: { active: [{ key: 'a' }], unknown: [] } }
  const valuesOf = (changed: string[], value: number) => ({
    event: 'tags',
    data: Object.fromEntries(changed.map((name) => [name, vqt(value)])),
  })
  for (const client of clients) events.subscribe(client, [...names, 'left', 'late'])
  // The first flush counts 150 values and 1 alarm, 151 in all, which is within the limit of 200.
  // The second brings the count to 301, so it ends with an `alive` mark.
  take(0)
  // A distant client need not confirm every flush before the next.
  expect(change(names, 1)).toEqual([valuesOf(names, 1), alarms])
  expect(change(names, 2)).toEqual([valuesOf(names, 2), { event: 'alive', data: { at: 200 } }])

  // The mark of 200 is unconfirmed here, so changes pile up without being sent.
  for (const value of [3, 4]) {
    events.alarmsChanged()
    expect(change(['tag0', 'left', 'late'], value)).toEqual([])
  }
  for (const client of clients) events.unsubscribe(client, ['left'])
  take(200)
  // The value 3 is skipped, "late" arrives with its 4, "left" is dropped, and two alarm changes
  // become one frame.
  expect(change(['tag0'], 5)).toEqual([{ event: 'tags', data: { late: vqt(4), tag0: vqt(5) } }, alarms])
  expect(flush()).toEqual([])
})

test('after a sign-out, a client gets values again only when somebody is there who may see them', () => {
  const { clients, events, flush, values } = station()
  for (const client of clients) events.subscribe(client, ['pump'])
  flush()
  for (const client of clients) client.perms = new Set()
  for (const value of [1, 2]) {
    values.set('pump', vqt(value))
    events.tagChanged('pump')
    expect(flush()).toEqual([])
  }
  for (const client of clients) client.perms = new Set(['view'])
  // No new change is reported here: the one held back during the sign-out is delivered with its
  // latest value.
  expect(flush()).toEqual([{ event: 'tags', data: { pump: vqt(2) } }])
})

test('only engineers read the address in a notice', () => {
  const { attach, events } = station()
  const got: unknown[] = []
  const take = {
    send: (frame: unknown) => got.push(frame),
    sendText: (text: string) => got.push(JSON.parse(text)),
  }
  // Sessions are served in the order of attaching, so the engineer's frame comes first in `got`.
  attach(take, ['engineer'])
  attach(take, ['view'])
  const notify = { webhookUrl: 'https://hooks.example/secret', headers: { 'X-Key': 'k3yk3y' } }
  const notice = {
    kind: 'warn',
    title: 'Alarm',
    desc: 'https://hooks.example/secret with k3yk3y failed',
  } as const
  events.noticeEngineers(notice, notify as never)
  const [full, scrubbed] = got
  expect(full).toEqual({ event: 'notice', data: { ...notice, audience: 'engineer' } })
  expect(scrubbed).toEqual({
    event: 'notice',
    data: { ...notice, desc: '[redacted] with [redacted] failed', audience: 'engineer' },
  })
})
