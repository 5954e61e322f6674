import type { LogLevel, Vqt } from '@zelmora/plugin-api'
import type { AuditEntry, AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import { hostScript } from '../base/host-script.ts'
import type { Log } from '../base/log.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { SecretStore } from '../keys/password-store.ts'
import { DATABASE_ERROR } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { DatabaseProcessFactory } from './database-process.ts'

/** What the database manager may use of the engine. It is made before the stores are open, so nothing is kept. */
export interface DatabaseManagerHost {
  readonly clock: Clock
  readonly dataDir: string
  /** The station's label. */
  readonly station: string
  /** The script that each database process runs. */
  hostPath(): string
  /** One line for the log sink alone. */
  log: Log
  /** One entry of the system log; sessions without "engineer" read `safe`. */
  event(level: LogLevel, message: string, safe?: string): void
  /** The password stored under a name. */
  secret(ref: string): string | undefined
  tag(name: string): Vqt | undefined
  /** Raises or ends the alarm about databases and loggers. `detail` names them, separated by ", ". */
  setErrorTag(on: boolean, detail?: string): void
  /** Tells of what has happened already: it never fails. */
  audit(entry: AuditEntry): void
  /** Absent: real processes. */
  makeProcess?: DatabaseProcessFactory | undefined
}

interface DatabaseHostParts {
  options: Pick<EngineOptions, 'dataDir' | 'station' | 'dbHostPath'>
  clock: Clock
  log: Pick<SystemLog, 'sink' | 'event' | 'log'>
  keys: { secrets: Pick<SecretStore, 'get'> }
  tags: Pick<TagDB, 'get' | 'set'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

export function databaseHost(parts: DatabaseHostParts): DatabaseManagerHost {
  const { clock, log, options, tags } = parts
  return {
    clock,
    dataDir: options.dataDir,
    station: options.station ?? 'local',
    hostPath: () => options.dbHostPath ?? hostScript('db-host.cjs'),
    log: log.sink,
    event: (level, message, safe) => log.event('database', level, message, safe),
    secret: (ref) => parts.keys.secrets.get(ref),
    tag: (name) => tags.get(name),
    setErrorTag(on, detail) {
      const sub = on && detail ? { sub: detail } : {}
      tags.set(DATABASE_ERROR, { v: on, q: 'good', ts: clock.now(), ...sub })
    },
    audit: (entry) => recordAfterwards(parts, entry),
  }
}
