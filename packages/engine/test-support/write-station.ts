import type { HeldEvent, LogLevel } from '@zelmora/plugin-api'
import { Connection, type Permission } from '@zelmora/project-schema'
import type { AuditEntry } from '../src/audit/audit-log.ts'
import { systemClock } from '../src/base/clock.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import { RenderedElements } from '../src/screens/rendered-elements.ts'
import type { Session } from '../src/sessions/session.ts'
import { systemTags } from '../src/tags/system-tags.ts'
import { TagDB } from '../src/tags/tag-database.ts'
import { ConfirmTokens } from '../src/writes/confirmation-tokens.ts'
import { HeldOutputs } from '../src/writes/held-outputs.ts'
import { WritePath } from '../src/writes/write-path.ts'
import { openMemoryDb } from './memory-db.ts'
import { PlayedDevice } from './played-device.ts'
import { plc, runningState } from './test-project.ts'

/**
 * The write path and the held outputs over a small project, with the real tags and tokens around them. The device, the
 * clients and the audit trail are played: their fields can be read and their behaviour changed.
 */
export function writeStation(document: object) {
  const options: Pick<EngineOptions, 'previewMode' | 'confirmStaleMs' | 'holdHeartbeatMs'> = {}
  const state = runningState(document)
  const clients = new Map<number, Session>()
  const device = new PlayedDevice(Connection.parse(plc), [], '')
  const lines: [LogLevel, string][] = []
  const rows: AuditEntry[] = []
  const held: HeldEvent[] = []
  const audit = {
    full: false,
    log(entry: AuditEntry) {
      if (audit.full) throw new Error('database or disk is full')
      rows.push(entry)
    },
    logAll(entries: readonly AuditEntry[]) {
      for (const entry of entries) audit.log(entry)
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
  const parts = { ...common, tags, tokens, screens, drivers, stores: { audit, db: openMemoryDb() } }
  const writes: WritePath = new WritePath({
    ...parts,
    holds: { noteWriteOk: (tag) => holds.noteWriteOk(tag) },
  })
  const holds = new HeldOutputs({ ...parts, writes })
  tags.configure([...state.project.tags, ...systemTags()])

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
