import type { ActiveAlarm, UiPatch, Vqt } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { testProject } from '../../test-support/test-project.ts'
import type { ProjectState } from '../projects/project-state.ts'
import { ClientEvents } from './client-events.ts'
import type { Session, SessionLink } from './session.ts'

function station() {
  const sessions: Session[] = []
  const values = new Map<string, Vqt>()
  const patches = new Map<Session, UiPatch>()
  const state: ProjectState = { project: testProject({}), site: { values: {}, issues: [] } }
  const events = new ClientEvents({
    clock: { now: () => 7 },
    state,
    sessions: { all: () => sessions },
    tags: { get: (name) => values.get(name) },
    stores: { alarms: { active: () => [{ key: 'a' } as ActiveAlarm] } },
    overrides: { takeGlobal: () => null, patchFor: (session) => patches.get(session) },
  })
  const attach = (link: Omit<SessionLink, 'station'>, perms: Permission[] = []) => {
    const session = { link, perms: new Set(perms), subs: new Set(), alarmsDirty: true }
    sessions.push(session as unknown as Session)
    return session as unknown as Session
  }
  /** One client that takes objects and one that takes text; both get the same. */
  const frames: unknown[] = []
  const texts: unknown[] = []
  const clients = [
    attach({ send: (frame) => frames.push(JSON.parse(JSON.stringify(frame))) }),
    attach({
      send: () => {
        throw new Error('takes text')
      },
      sendText: (text) => texts.push(JSON.parse(text)),
    }),
  ]
  const flush = () => {
    events.flushClients()
    expect(texts).toEqual(frames)
    texts.length = 0
    return frames.splice(0)
  }
  return { attach, clients, events, flush, patches, state, values }
}

const vqt = (v: number): Vqt => ({ v, q: 'good', ts: 5 })

test('a client gets what it watches, once a flush and with the latest value', () => {
  const { clients, events, flush, patches, state, values } = station()
  for (const client of clients) patches.set(client, { rev: 1, set: [], clear: [] })
  const names = ['pump', '__proto__', 'with "quotes"', 'gone']
  for (const client of clients) events.subscribe(client, names)
  const alarms = { event: 'alarms', data: { active: [{ key: 'a' }] } }
  expect(flush()).toEqual([{ event: 'ui', data: { rev: 1, set: [], clear: [] } }, alarms])
  patches.clear()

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

  // A project load that removed every tag.
  values.clear()
  events.resendAll()
  expect(flush()).toEqual([{ event: 'tags', data: {} }, alarms])

  // No project is left.
  state.project = undefined
  events.resendAll()
  const lost = { v: null, q: 'bad', ts: 7, sub: 'NoProject' }
  expect(flush()).toEqual([
    { event: 'tags', data: Object.fromEntries(names.map((name) => [name, lost])) },
    alarms,
  ])

  for (const client of clients) events.unsubscribe(client, ['pump', 'never subscribed'])
  events.tagChanged('pump')
  expect(flush()).toEqual([])
  events.tagChanged('gone')
  for (const client of clients) events.forget(client)
  events.tagChanged('gone')
  expect(flush()).toEqual([])
})

test('only engineers read the address in a notice', () => {
  const { attach, events } = station()
  const got: unknown[] = []
  const take = {
    send: (frame: unknown) => got.push(frame),
    sendText: (text: string) => got.push(JSON.parse(text)),
  }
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
