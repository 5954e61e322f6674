/*
 * Checks the texts that go into exported files: the wording of an audit source, the two CSV
 * formats and the name of a report file. The functions are called directly with small records, so
 * no page is rendered and no engine is needed.
 */
import type { AlarmEvent, AuditMeta } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { alarmHistoryCsv } from './alarms-page.tsx'
import { auditCsv, auditSource } from './audit-page.tsx'
import { fileName } from './reports-page.tsx'

/** The files that leave the station, and their words. */

test.each<[AuditMeta | undefined, string]>([
  [undefined, ''],
  [{ cid: 'c1' }, ''],
  [{ source: { kind: 'ui' } }, 'Screen'],
  [{ source: { kind: 'ui', screenId: 'overview', elementId: 'p1' } }, 'Screen overview › p1'],
  [{ source: { kind: 'script', scriptId: 'leadlag' }, onBehalfOf: 'op' }, 'Script leadlag for op'],
  [{ source: { kind: 'recipe', recipe: 'Mix/Normal', scriptId: 's1' } }, 'Recipe Mix/Normal (script s1)'],
  [{ source: { kind: 'alarm' }, confirmed: true }, 'Alarm · confirmed'],
])('the source %j reads "%s"', (meta, text) => {
  expect(auditSource(meta)).toBe(text)
})

test('a device text cannot forge lines of the alarm history, nor a user name formulas', () => {
  const row = { ts: 0, event: 'ACTIVE', priority: 1, tag: 'LT', alarmId: 'hi', message: 'Level "high", now' }
  // The line break in the value would start a second line if it were not escaped, and the equals
  // sign would make the user a formula in a spreadsheet.
  const events = [{ ...row, value: '1\n2', user: '=1+1' }] as AlarmEvent[]
  const [head, line, ...more] = alarmHistoryCsv(events, ({ message }) => message).split('\n')
  expect(head).toBe('time,event,priority,tag,alarm,message,value,user,comment')
  expect(more).toEqual([])
  // The first 19 characters are the formatted time, which is not under test here.
  expect(line!.slice(19)).toBe(`,ACTIVE,1,LT,hi,"Level \\u0022high\\u0022, now","1\\n2",'=1+1,""`)
})

test('every cell of the audit trail is a literal, the missing ones too', () => {
  const row = { id: 1, ts: 0, user: 'ann', action: 'alarm.ack', target: 'LT:hi', hash: 'ab', prevHash: '' }
  // The six empty cells run from old to correlation.
  expect(auditCsv([row]).split('\n')).toEqual([
    'time,user,action,target,old,new,station,comment,source,correlation,hash',
    '"1970-01-01T00:00:00.000Z","ann","alarm.ack","LT:hi","","","","","","","ab"',
  ])
})

test('a report is named after its time in UTC', () => {
  // The 59 seconds are cut off and not rounded up, so 14:05:59 gives 14-05.
  const made = { id: 'daily', generated: Date.parse('2026-10-11T14:05:59Z') }
  expect(fileName(made, 'pdf')).toBe('daily-2026-10-11-14-05.pdf')
})
