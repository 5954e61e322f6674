import type { ReportOutput } from '@zelmora/plugin-api'
import { ReportDef } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { openMemoryDb } from '../../../test-support/memory-db.ts'
import { AuditLog } from '../../audit/audit-log.ts'
import type { Session } from '../../sessions/session.ts'
import { reportMethods } from './reports.ts'

test('runs a report of the project in the time zone of the station', async () => {
  const db = openMemoryDb()
  const audit = new AuditLog(db)
  const project = {
    name: 'Plant',
    tags: [],
    reports: [ReportDef.parse({ id: 'daily', name: 'Daily', blocks: [{ type: 'auditExtract' }] })],
  }
  const parts = {
    clock: { now: () => 1000 },
    stores: { audit },
    state: { project, running: project, site: { station: { timezone: 'Asia/Kolkata' } } },
    sessions: { sessionUser: () => 'ann' },
  }
  const { run } = reportMethods(parts as never)['reports.run']!
  const session = {} as Session

  await expect(run(session, { reportId: 'other' })).rejects.toMatchObject({
    code: 'not_found',
    message: 'Unknown report',
  })
  expect(audit.query()).toEqual([])

  const { data, csv, html } = (await run(session, { reportId: 'daily' })) as ReportOutput
  expect(data).toMatchObject({ id: 'daily', generated: 1000, timezone: 'Asia/Kolkata' })
  expect(csv).toContain('1970-01-01 05:30:01 +05:30')
  expect(html).toContain('1970-01-01 05:30:01 +05:30')
  expect(audit.query()).toMatchObject([{ user: 'ann', action: 'report.run', target: 'daily' }])
})
