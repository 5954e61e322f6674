/*
 * Tests reports from their sources to the CSV and HTML that come out, against an in-memory
 * database made anew for each test. The alarm engine and the audit log are real and read that
 * database, while the historian is a stub with fixed figures. Tests put rows in with journal,
 * audit.log or an engine of their own, then call run or buildReport at the fixed time NOW in UTC.
 * The later tests pass hand-made sections to the HTML output and measure the column widths that it
 * writes.
 */
import type { AlarmEvent } from '@zelmora/plugin-api'
import { type Project, ReportDef } from '@zelmora/project-schema'
import type Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { testTag } from '../../test-support/test-project.ts'
import { AlarmEngine } from '../alarms/alarm-engine.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { buildReport, type ReportSources } from './build-report.ts'
import { reportToCsv, reportToHtml } from './report-output.ts'

/**
 * The definition names no period, and the reports here then span the 24 hours up to this instant.
 */
const NOW = Date.parse('2024-05-01T10:00:00Z')

/**
 * Just the parts that a report reads, hence the cast. The angle brackets in the name are there for
 * the escaping test.
 */
const project = {
  name: 'Plant <1>',
  tags: [{ name: 'Level', units: '%', decimals: 1 }],
  strings: [{ id: 'pump_trip', values: { en: 'Pump tripped' } }],
} as unknown as Project

/**
 * 'Gone' is not among the project's tags, which shows what a report does with a tag that was
 * removed.
 */
const definition = ReportDef.parse({
  id: 'daily',
  name: 'Daily, all',
  blocks: [
    { type: 'tagStats', tags: ['Level', 'Gone'] },
    { type: 'alarmSummary' },
    { type: 'auditExtract', limit: 2 },
  ],
})

let db: Database.Database
let audit: AuditLog
let sources: ReportSources

beforeEach(() => {
  db = openMemoryDb()
  audit = new AuditLog(db)
  // Chosen for rounding to one decimal, not as plausible statistics: 12.25 becomes 12.3, -0.04
  // becomes a plain 0 and 1.005 becomes 1.
  const figures = { count: 3, min: 12.25, max: 12, avg: -0.04, last: 1.005, lastTs: 1 }
  const none = { count: 0, min: null, max: null, avg: null, last: null, lastTs: null }
  sources = {
    historian: { stats: async (tag) => ({ tag, ...(tag === 'Level' ? figures : none) }) },
    alarms: new AlarmEngine(db),
    audit,
  }
})

/**
 * Writes straight into the table, since the engine would not let a test choose the time and kind
 * of each event. The message is the key unless another is given.
 */
function journal(
  hoursAgo: number,
  key: string,
  event: AlarmEvent['event'],
  message = key,
  comment: string | null = null,
) {
  db.prepare(
    `INSERT INTO alarm_events (ts, akey, tag, alarm_id, class_id, priority, event, message, comment)
     VALUES (?, ?, 'Pump', 'a', 'c', 1, ?, ?, ?)`,
  ).run(NOW - hoursAgo * 3_600_000, key, event, message, comment)
}

/**
 * Reads sources when it is called, so it sees what a test has logged or replaced before.
 */
const run = () => buildReport(definition, project, sources, NOW, 'UTC')

test('tag figures have the decimals of their tag', async () => {
  const [stats] = (await run()).sections
  expect(stats!.rows).toEqual([
    ['Level', '%', 12.3, 12, 0, 1, 3],
    ['Gone', '', null, null, null, null, 0],
  ])
})

// Both ends of the period belong to it: the event 24 hours ago counts and so does the one at NOW,
// while 'rare', at 25 hours, is left out. The pump alarm and 'old' both occurred twice; the pump
// comes first because its newest event is one hour old and that of 'old' two. 'old' shows the text
// of its newest event, not 'earlier text'.
test('counts the alarms of the whole period, the most frequent and then the latest first', async () => {
  journal(25, 'rare', 'ACTIVE')
  journal(24, 'old', 'ACTIVE')
  journal(23, 'old', 'ACTIVE', 'earlier text')
  journal(5, 'string:pump_trip', 'ACTIVE')
  journal(4, 'string:pump_trip', 'ACTIVE')
  journal(2, 'old', 'ACK', 'old')
  journal(1, 'string:pump_trip', 'RTN')
  journal(0, 'acked only', 'ACK')
  // Two activations while suppressed do not count as occurrences; the UNSUPPRESS that finds the
  // alarm still active does, which makes one.
  for (const hoursAgo of [3, 2]) journal(hoursAgo, 'seen late', 'ACTIVE', 'seen late', 'while suppressed')
  journal(1, 'seen late', 'UNSUPPRESS', 'seen late', 'still active')
  const [, alarms] = (await run()).sections
  expect(alarms!.columns.at(-1)).toBe('Last event · Local time (UTC+00:00)')
  expect(alarms!.rows).toEqual([
    ['Pump tripped', 'Pump', 2, 0, '2024-05-01 09:00:00 +00:00'],
    ['old', 'Pump', 2, 1, '2024-05-01 08:00:00 +00:00'],
    ['seen late', 'Pump', 1, 0, '2024-05-01 09:00:00 +00:00'],
    ['acked only', 'Pump', 0, 1, '2024-05-01 10:00:00 +00:00'],
  ])
})

test('takes no more of the audit trail than that shows at once', async () => {
  // Collects the limits that reach the audit log; the rows do not matter, so the stub answers
  // none.
  const asked: (number | undefined)[] = []
  sources.audit = {
    queryInSlices: async ({ limit } = {}) => {
      asked.push(limit)
      return []
    },
  }
  // One limit above the cap of 10,000 and one below it, which has to pass unchanged.
  for (const limit of [30_000, 50]) {
    const blocks = [{ type: 'auditExtract' as const, title: '', limit }]
    await buildReport({ ...definition, blocks }, project, sources, NOW, 'UTC')
  }
  expect(asked).toEqual([10_000, 50])
})

test('tells an alarm with the value that raised it, not with the one that ended it', async () => {
  const tank = testTag('Tank', {
    alarms: [{ id: 'HI', type: 'HI', limit: 15, classId: 'high', message: 'Tank too warm: {value} °C' }],
  })
  // A second engine on the same database writes the events that the engine in sources then reads.
  // Its clock stands one millisecond before NOW, so the events fall into the period.
  const alarms = new AlarmEngine(db, { clock: { now: () => NOW - 1, monotonic: () => 0 } })
  alarms.configure([tank], [])
  // The first value is above the limit of 15 and raises the alarm, the second is below it and ends
  // it.
  for (const v of [15.24, 9.533063077765588]) alarms.onValue('Tank', { v, q: 'good', ts: NOW })
  const told = async () => {
    const { sections } = await buildReport(definition, { ...project, tags: [tank] }, sources, NOW, 'UTC')
    return sections[1]!.rows[0]![0]
  }
  expect(await told()).toBe('Tank too warm: 15.2 °C')
  // The alarm was raised before the period of the report.
  db.exec("DELETE FROM alarm_events WHERE event = 'ACTIVE'")
  // What is left knows just the value that ended the alarm, so the report shows a gap and not a
  // misleading 9.5.
  expect(await told()).toBe('Tank too warm: … °C')
})

// Covers quotes doubled inside a quoted cell, a negative number left as it is, and the headings of
// a section without rows.
test('writes the report as CSV', async () => {
  audit.log({ ts: NOW, user: 'ann', action: 'tag.write', target: 'Level', oldValue: -5, newValue: 'a "b"' })
  expect(reportToCsv(await run())).toBe(`# Daily, all
# Project: Plant <1>
# Period: 2024-04-30 10:00:00 +00:00 .. 2024-05-01 10:00:00 +00:00
# Times: Local time (UTC+00:00), UTC

# Process values
Tag,Units,Min,Max,Average,Last,Samples
Level,%,12.3,12,0,1,3
Gone,,,,,,0

# Alarms
Alarm,Tag,Occurrences,Acks,Last event · Local time (UTC+00:00)

# Audit trail
Time · Local time (UTC+00:00),User,Action,Target,Old,New
2024-05-01 10:00:00 +00:00,ann,tag.write,Level,-5,"a ""b"""
`)
})

// A cell that starts like a formula gets an apostrophe in front. The number +49.5 stays as it is.
// A carriage return or a semicolon may begin a new cell in some spreadsheets, so what follows one
// is treated as a start too.
test.each([
  ['=HYPERLINK("http://x")', `"'=HYPERLINK(""http://x"")"`],
  ['@SUM(1)', `'@SUM(1)`],
  ['-1+cmd', `'-1+cmd`],
  ['\tx', `'\tx`],
  ['+49.5', '+49.5'],
  ['ann\r=1+1', `"ann\r'=1+1"`],
  ['x;=1+1', "x;'=1+1"],
])('a name typed at the sign-in does not run in a spreadsheet: %j', async (user, cell) => {
  audit.log({ ts: NOW, user, action: 'auth.login_failed', target: 'x' })
  expect(reportToCsv(await run())).toContain(`+00:00,${cell},auth.login_failed`)
})

test('the page escapes what it shows and says where there is nothing', async () => {
  audit.log({ ts: NOW, user: '<script>"&', action: 'a', target: 'x' })
  const html = reportToHtml(await run())
  expect(html).toContain('Plant &lt;1&gt;')
  expect(html).toContain('<td>&lt;script&gt;&quot;&amp;</td>')
  expect(html).toContain('<td class="number">12.3</td>')
  // A figure that is missing shows a dash, while missing units leave the cell empty.
  expect(html).toContain('<td>Gone</td><td></td><td class="number">–</td>')
  // No alarm was journaled here; the note spans the five columns of the alarm section.
  expect(html).toContain('<td class="none" colspan="5">No data in period</td>')
  expect(html).not.toContain('<script')
})

test('long names of tags keep room beside long figures', async () => {
  const row = ['Waterworks.North.FilterHall2.Flow.Total', 'm³', 123456789, 123456789, 123456789, 123456789, 3]
  const section = { title: 'Values', columns: row.map(() => 'Average'), rows: [row] }
  const html = reportToHtml({ ...(await run()), sections: [section] })
  // Seven equal columns would have about 14.3 percent each, so the name has to get more than its
  // even share.
  expect(Number(/<col style="width: (.+?)%">/.exec(html)![1])).toBeGreaterThan(20)
})

// The second case has the longest text that a number can take, and the third has figures that
// arrive as text, as in the audit section.
test.each([
  ['figures', ['Energy', 'kWh', 120956789012.7886, 120956789012.7886, 120956789012.7886, 400, 86400]],
  ['the longest figures', ['Energy', 'kWh', -Number.MAX_VALUE, -Number.MAX_VALUE, -Number.MAX_VALUE, 0, 0]],
  [
    'written figures',
    ['ann', 'tag.write', 'Energy', '-120.956.789.012,7886', '-120956789012.7886', '12', 'x'],
  ],
])('%s stay whole and apart on paper', async (_, row) => {
  const section = { title: 'Values', columns: row.map(() => ''), rows: [row] }
  const html = reportToHtml({ ...(await run()), sections: [section] })
  // The height of a letter in millimetres: 10.5 points at 25.4/72 mm each are about 3.7 mm, times
  // the factor by which the table was shrunk, or 1 if it was not.
  const letter = Number(/<table style="font-size: (.+?)em">/.exec(html)?.[1] ?? 1) * 10.5 * (25.4 / 72)
  const widths = Array.from(html.matchAll(/<col style="width: (.+?)%">/g), ([, width]) => Number(width))
  // An A4 page is 210 mm wide with 14 mm of margin on each side, so 100 percent are 182 mm. At
  // full size the first case would need about 187 mm, which is why the type has to shrink.
  const millimetres = widths.map((width) => (width / 100) * (210 - 2 * 14))
  // The width that the cells need: digits of a wide typeface, and a gap as wide as a letter is high.
  const needed = row.map((cell) => (String(cell).length * 0.64 + 1) * letter)
  // Lists the widths that are too small, so a failure shows them.
  expect(millimetres.filter((width, column) => width < needed[column]!)).toEqual([])
})
