import type { HeldEvent, TagValue } from '@zelmora/plugin-api'
import { type Permission, Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import type { AuditEntry } from '../audit/audit-log.ts'
import { systemClock } from '../base/clock.ts'
import type { LogLevel } from '../base/log.ts'
import type { DriverWriteItem, DriverWriteResult } from '../connections/driver-process.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ProjectState } from '../projects/project-state.ts'
import { RenderedElements } from '../screens/rendered-elements.ts'
import type { Session } from '../sessions/session.ts'
import { systemTags } from '../tags/system-tags.ts'
import { TagDB } from '../tags/tag-database.ts'
import { ConfirmTokens } from './confirmation-tokens.ts'
import { HeldOutputs } from './held-outputs.ts'
import { WritePath } from './write-path.ts'

/**
 * The write path and the held outputs over a small project, with the real tags and tokens around them. The device, the
 * clients and the audit trail are played: their fields can be read and their behaviour changed.
 */
export function writeStation(document: object) {
  const project = Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'p', name: 'P', ...document })
  const options: Pick<EngineOptions, 'previewMode' | 'confirmStaleMs' | 'holdHeartbeatMs'> = {}
  const state: ProjectState = { project, running: project, site: { values: {}, issues: [] } }
  const clients = new Map<number, Session>()
  const device = new PlayedDevice()
  const lines: [LogLevel, string][] = []
  const rows: AuditEntry[] = []
  const held: HeldEvent[] = []
  const audit = {
    full: false,
    log(entry: AuditEntry) {
      if (audit.full) throw new Error('database or disk is full')
      rows.push(entry)
    },
  }

  const clock = systemClock
  const log = { log: (level: LogLevel, line: string) => lines.push([level, line]) }
  const sessions = {
    find: (id: number) => clients.get(id),
    sessionUser: (session: Session) => session.user ?? 'anonymous',
    sessionActor: (session: Session) => ({
      user: session.user ?? 'anonymous',
      sessionId: session.id,
      station: session.link.station,
    }),
  }
  const events = {
    send: (_session: Session, _event: string, data: object) => held.push(data as HeldEvent),
    subscribe: () => {},
    unsubscribe: () => {},
  }
  const common = { clock, log, options, state, sessions, events }
  const tags = new TagDB(common)
  const tokens = new ConfirmTokens(common)
  const screens = new RenderedElements({ ...common, tags })
  const drivers = new Map([['plc', device]])
  const parts = { ...common, tags, tokens, screens, drivers, stores: { audit } }
  const writes: WritePath = new WritePath({
    ...parts,
    holds: { noteWriteOk: (tag) => holds.noteWriteOk(tag) },
  })
  const holds = new HeldOutputs({ ...parts, writes })
  tags.configure([...project.tags, ...systemTags()])

  return {
    ...parts,
    writes,
    holds,
    device,
    audit,
    /** Everything that was logged, written to the audit trail and told to clients about holds. */
    lines,
    rows,
    held,
    signIn(
      user: string | null,
      perms: Permission[] = ['view', 'operate', 'setpoint'],
      areas = ['*'],
    ): Session {
      const id = clients.size + 1
      const session: Session = {
        id,
        link: { station: `panel${id}`, send: () => {} },
        user,
        roles: [],
        perms: new Set(perms),
        areas: new Set(areas),
        lastActivity: clock.now(),
        idleSince: clock.monotonic(),
        lastSeen: clock.monotonic(),
        subs: new Set(),
        alarmsDirty: false,
      }
      clients.set(id, session)
      return session
    },
    disconnect: (session: Session) => clients.delete(session.id),
  }
}

/** Takes every value at once, unless told otherwise. */
class PlayedDevice {
  /** What arrived, in order. */
  readonly written: [tag: string, value: unknown][] = []
  /** Answers the failure of a write, if it fails. */
  respond: (tag: string, value: unknown) => string | undefined | Promise<string | undefined> = () => undefined

  async write([item]: DriverWriteItem[]): Promise<DriverWriteResult[]> {
    const { id, value } = item!
    this.written.push([id, value])
    const error = await this.respond(id, value)
    return [{ id, ok: error === undefined, error }]
  }
}

/** A tag of the device "plc" that operators write. */
export const output = (name: string, fields: object = {}) => ({
  name,
  dataType: 'bool',
  access: 'RW',
  source: { type: 'device', connectionId: 'plc', address: 'C1' },
  ...fields,
})

export const plc = { id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '192.0.2.1' } }

/** What a driver delivers. */
export const reading = (v: TagValue) => ({ v, q: 'good' as const, ts: Date.now() })
