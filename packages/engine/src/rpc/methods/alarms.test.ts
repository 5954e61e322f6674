import type { Permission } from '@zelmora/project-schema'
import { beforeEach, expect, test, vi } from 'vitest'
import { openMemoryDb } from '../../../test-support/memory-db.ts'
import { memoryTag, testProject } from '../../../test-support/test-project.ts'
import { AlarmEngine } from '../../alarms/alarm-engine.ts'
import type { AlarmReactions } from '../../alarms/alarm-reactions.ts'
import { AuditLog } from '../../audit/audit-log.ts'
import { RpcError } from '../../base/errors.ts'
import { coversArea, type Session } from '../../sessions/session.ts'
import { alarmMethods } from './alarms.ts'

const notifyTest = vi.fn<AlarmReactions['notifyTest']>(async () => ({ status: 'skipped' }))
let alarms: AlarmEngine
let audit: AuditLog
let call: (method: keyof ReturnType<typeof alarmMethods>, params?: object) => unknown

const tag = (name: string, area?: string) =>
  memoryTag(name, {
    dataType: 'bool',
    area,
    alarms: [{ id: 'A', type: 'digital', classId: 'x', message: name }],
  })

beforeEach(() => {
  const db = openMemoryDb()
  audit = new AuditLog(db)
  alarms = new AlarmEngine(db)
  const tags = [tag('Mine', 'Line 1'), tag('Theirs', 'Line 2'), tag('Any')]
  const project = testProject({ tags })
  alarms.configure(project.tags, [])
  for (const { name } of tags) alarms.onValue(name, { v: true, q: 'good', ts: 1 }, 1)

  const session = { areas: new Set(['Line 1']), perms: new Set<Permission>() } as unknown as Session
  const inArea = ({ areas }: Session, area: string | undefined) => coversArea(areas, area)
  const methods = alarmMethods({
    stores: { alarms, audit },
    sessions: {
      sessionUser: () => 'eva',
      inArea,
      assertAlarmArea(of, key) {
        const area = alarms.areaOf(String(key))
        if (area === null) throw new RpcError('not_found', 'Unknown alarm')
        if (!inArea(of, area)) throw new RpcError('forbidden', 'not yours')
      },
    },
    alarmReactions: { notifyTest },
  })
  call = (method, params = {}) => methods[method].run(session, params as Record<string, unknown>)
})

const rows = () =>
  audit
    .query()
    .reverse()
    .map(({ action, comment, newValue, target }) => [action, target, newValue, comment])

test('acknowledging everything leaves the alarms of other areas alone', () => {
  expect(call('alarms.ack', { all: true, comment: 'seen' })).toEqual(['Mine:A', 'Any:A'])
  expect(alarms.active().filter(({ acked }) => !acked)).toMatchObject([{ key: 'Theirs:A' }])
  expect(rows()).toEqual([
    ['alarm.ack', 'Mine:A', undefined, 'seen'],
    ['alarm.ack', 'Any:A', undefined, 'seen'],
  ])
})

test('one alarm of another area among those named refuses them all, an unknown one does not', () => {
  expect(() => call('alarms.ack', { keys: ['Mine:A', 'Theirs:A'] })).toThrow('not yours')
  expect(rows()).toEqual([])
  expect(call('alarms.ack', { keys: ['Gone:A', 'Mine:A', 'Mine:A'] })).toEqual(['Mine:A'])
  expect(call('alarms.ack', { keys: 'Mine:A' })).toEqual([])
})

test('shelves for a number of minutes and records them as sent', () => {
  const shelve = (minutes: unknown) => () =>
    call('alarms.shelve', { key: 'Mine:A', minutes, reason: 'noise' })
  for (const minutes of ['', ' ', 'x', null, undefined, true, Number.NaN]) {
    expect(shelve(minutes)).toThrow(
      expect.objectContaining({ code: 'invalid', message: 'Shelve duration must be a number of minutes' }),
    )
  }
  expect(shelve(20_000)).toThrow('Shelve duration must be 1 min .. 7 days')
  expect(rows()).toEqual([])
  expect(shelve('30')()).toBe(true)
  expect(call('alarms.unshelve', { key: 'Mine:A' })).toBe(true)
  expect(call('alarms.unshelve', { key: 'Mine:A' })).toBe(true)
  expect(rows()).toEqual([
    ['alarm.shelve', 'Mine:A', '{"minutes":"30"}', 'noise'],
    ['alarm.unshelve', 'Mine:A', undefined, undefined],
    ['alarm.unshelve', 'Mine:A', undefined, undefined],
  ])
})

test('a test of a webhook takes unsaved settings, but no others', async () => {
  await expect(call('alarms.notifyTest', { classId: 'x', notify: { headers: 5 } })).rejects.toMatchObject({
    code: 'invalid',
  })
  await call('alarms.notifyTest', { classId: 'x', class: { id: 'y', name: 'Y', priority: 1 }, notify: {} })
  await call('alarms.notifyTest', { classId: 'x', class: { id: 'x', name: 'X', priority: 1 } })
  expect(notifyTest.mock.calls).toMatchObject([
    ['eva', { classId: 'x', unsavedClass: undefined, settings: {} }],
    ['eva', { unsavedClass: { name: 'X' }, settings: undefined }],
  ])
})

test('takes an alarm out of service and puts it back', () => {
  call('alarms.setOutOfService', { key: 'Any:A', oos: 1, comment: 'repair' })
  expect(alarms.active().find(({ key }) => key === 'Any:A')).toMatchObject({ outOfService: true })
  call('alarms.setOutOfService', { key: 'Any:A' })
  expect(rows()).toEqual([
    ['alarm.oos', 'Any:A', undefined, 'repair'],
    ['alarm.in_service', 'Any:A', undefined, undefined],
  ])
})
