/*
 * Builds the data of a report, without any layout, from the historian, the alarm journal and the
 * audit trail. buildReport works out the period once, puts it with the project and the sources
 * into a Frame, and has buildSection make one section per block in the order of the definition.
 * Figures stay numbers or null for the output to format, while times become text in the report's
 * zone here. An error in one source fails the whole report.
 */
import { shownDecimals } from '@zelmora/basics'
import type { AlarmEvent, ReportData, ReportSection } from '@zelmora/plugin-api'
import {
  alarmMessage,
  alarmTemplate,
  type Project,
  type ReportBlock,
  type ReportDef,
  recordedText,
  resolveString,
} from '@zelmora/project-schema'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import { isOccurrence } from '../alarms/alarm-journal.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import type { Historian } from '../historian/historian.ts'
import { reportPeriod } from './report-period.ts'
import { fmtZoned, osTimeZone, timeLabel } from './zoned-time.ts'

/** Older events of a period are left out. */
const MAX_ALARM_EVENTS = 100_000
/** As many as the audit trail itself shows at once. */
const MAX_AUDIT_ROWS = 10_000

/**
 * Narrowed to the one method that is used of each source, so a test can pass a plain object.
 */
export interface ReportSources {
  historian: Pick<Historian, 'stats'>
  alarms: Pick<AlarmEngine, 'historyInSlices'>
  audit: Pick<AuditLog, 'queryInSlices'>
}

/** What every section of one report shares. */
interface Frame {
  project: Project
  sources: ReportSources
  /**
   * Milliseconds since 1970, like to; each section asks its source for this same span.
   */
  from: number
  to: number
  zone: string
  /** Tells in the headings of columns how their times are written. */
  label: string
}

/** In the project's active language. */
export async function buildReport(
  definition: ReportDef,
  project: Project,
  sources: ReportSources,
  now = Date.now(),
  zone = osTimeZone(),
): Promise<ReportData> {
  // The same now sets the period and the time of generation, so the two cannot drift apart while
  // the sections are built.
  const { from, to } = reportPeriod(definition, now, zone)
  const frame = { project, sources, from, to, zone, label: timeLabel(from, to, zone) }
  const sections: ReportSection[] = []
  for (const block of definition.blocks) {
    const title = resolveString(project, block.title)
    // One block after the other, which keeps the order and does not put all queries on the sources
    // at once. The title is resolved here, so the builders get it as finished text.
    sections.push(await buildSection({ ...block, title }, frame))
  }
  return {
    id: definition.id,
    title: resolveString(project, definition.name),
    project: project.name,
    from,
    to,
    generated: now,
    sections,
    timezone: zone,
  }
}

/**
 * Has no default on purpose of the types: a new kind of block without a case is a compile error,
 * since the function could then end without a value.
 */
function buildSection(block: ReportBlock, frame: Frame): Promise<ReportSection> {
  switch (block.type) {
    case 'tagStats':
      return tagStats(block, frame)
    case 'alarmSummary':
      return alarmSummary(block, frame)
    case 'auditExtract':
      return auditExtract(block, frame)
  }
}

async function tagStats(
  { title, tags }: Extract<ReportBlock, { type: 'tagStats' }>,
  { project, sources, from, to }: Frame,
): Promise<ReportSection> {
  const definitions = new Map(project.tags.map((tag) => [tag.name, tag]))
  const rows: ReportSection['rows'] = []
  for (const name of tags) {
    // A tag that the project no longer has still gets its row, with empty units and two decimals.
    const { units = '', decimals = 2 } = definitions.get(name) ?? {}
    const { min, max, avg, last, count } = await sources.historian.stats(name, from, to)
    // Null means that there is no figure; it is passed on so that the output does not show it as
    // 0.
    const figures = [min, max, avg, last].map((value) =>
      value === null ? null : shownDecimals(value, decimals),
    )
    rows.push([name, resolveString(project, units), ...figures, count])
  }
  return { title, columns: ['Tag', 'Units', 'Min', 'Max', 'Average', 'Last', 'Samples'], rows }
}

/** One row per alarm, the most frequent first. */
async function alarmSummary(
  { title }: Extract<ReportBlock, { type: 'alarmSummary' }>,
  { project, sources, from, to, zone, label }: Frame,
): Promise<ReportSection> {
  // Keyed by the alarm's key. The journal hands over the newest event first, so the first event
  // seen of a key is its newest, and raised keeps the latest occurrence. The order of insertion
  // also decides ties below.
  const alarms = new Map<
    string,
    { newest: AlarmEvent; raised?: AlarmEvent; lastTs: number; occurrences: number; acks: number }
  >()
  for (const event of await sources.alarms.historyInSlices({ from, to, limit: MAX_ALARM_EVENTS })) {
    let alarm = alarms.get(event.key)
    if (!alarm) {
      // The counts start at 0 because this first event goes through the checks below like the
      // later ones.
      alarm = { newest: event, lastTs: event.ts, occurrences: 0, acks: 0 }
      alarms.set(event.key, alarm)
    }
    // After a time correction the newest event need not have the latest time.
    alarm.lastTs = Math.max(alarm.lastTs, event.ts)
    if (isOccurrence(event)) {
      // Stays unset where the period holds no occurrence, for example when an alarm was raised
      // earlier and just acknowledged in it.
      alarm.raised ??= event
      alarm.occurrences += 1
    }
    if (event.event === 'ACK') alarm.acks += 1
  }
  // The sort is stable: of two alarms with 2 occurrences each, the one with the newer event stays
  // in front. The text comes from the newest event, but its value from the occurrence, so an alarm
  // raised at 15.24 and ended at 9.5 is told with 15.24.
  const rows = [...alarms.values()]
    .sort((a, b) => b.occurrences - a.occurrences)
    .map(({ newest, raised, lastTs, occurrences, acks }) => [
      // The newest value may be the one that ended the alarm.
      alarmMessage(project, {
        ...newest,
        message: alarmTemplate(project, newest),
        value: raised ? raised.value : '…',
      }),
      newest.tag,
      occurrences,
      acks,
      timeCell(lastTs, zone),
    ])
  return { title, columns: ['Alarm', 'Tag', 'Occurrences', 'Acks', `Last event · ${label}`], rows }
}

async function auditExtract(
  { title, limit }: Extract<ReportBlock, { type: 'auditExtract' }>,
  { sources, from, to, zone, label }: Frame,
): Promise<ReportSection> {
  // A block that asks for 30,000 rows gets at most 10,000; one that asks for 50 gets at most 50.
  const rows = await sources.audit.queryInSlices({ from, to, limit: Math.min(limit, MAX_AUDIT_ROWS) })
  return {
    title,
    columns: [`Time · ${label}`, 'User', 'Action', 'Target', 'Old', 'New'],
    rows: rows.map(({ ts, user, action, target, oldValue = '', newValue = '' }) => [
      timeCell(ts, zone),
      user,
      action,
      target,
      recordedText(oldValue),
      recordedText(newValue),
    ]),
  }
}

/**
 * An instant of 0 gives an empty cell and not a date in 1970.
 */
function timeCell(instant: number, zone: string): string {
  return instant === 0 ? '' : fmtZoned(instant, zone)
}
