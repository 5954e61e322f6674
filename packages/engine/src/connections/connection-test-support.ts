import { EventEmitter } from 'node:events'
import { type Connection, Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { AlarmEngine } from '../alarms/alarm-engine.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { systemClock } from '../base/clock.ts'
import { SystemLog } from '../base/system-log.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ProjectState } from '../projects/project-state.ts'
import { prepareRuntimeDb } from '../runtime-database/runtime-database.ts'
import { TagDB } from '../tags/tag-database.ts'
import type {
  DriverDiagnostics,
  DriverEvents,
  DriverFactory,
  DriverItem,
  DriverProcess,
} from './driver-process.ts'
import { Drivers } from './driver-wiring.ts'

/** A driver process without a process: tests say what its device does. */
export class PlayedDriver extends EventEmitter<DriverEvents> implements DriverProcess {
  readonly connection: Connection
  readonly items: readonly DriverItem[]
  extra: Record<string, unknown>
  status = 'stopped'
  lastError: string | undefined
  diag: DriverDiagnostics = { status: 'stopped', reads: 0, writes: 0, errors: 0 }
  restarts = 0
  /** Children that run: more than one would be one without an owner. */
  running = 0
  /** How long a stop takes. */
  exit: Promise<void> = Promise.resolve()

  constructor(connection: Connection, items: readonly DriverItem[], extra: Record<string, unknown>) {
    super()
    this.connection = connection
    this.items = items
    this.extra = extra
  }

  start(): void {
    this.running += 1
  }

  async stop(): Promise<void> {
    await this.exit
    this.running = 0
    this.report('stopped')
  }

  report(status: string, lastError?: string): void {
    this.status = status
    this.lastError = lastError
    this.emit('status', status)
  }

  setExtra(extra: Record<string, unknown>): void {
    this.extra = extra
  }

  write: DriverProcess['write'] = async () => []
  browse = async (nodeId: string) => [nodeId]
  refreshDiag(): void {}
}

/** Connections around the real tags, alarms and logs. */
export function connectionStation(document: object) {
  const project = Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'p', name: 'P', ...document })
  const state: ProjectState = { project, running: project, site: { values: {}, issues: [] } }
  const made: PlayedDriver[] = []
  const driverFactory: DriverFactory = (connection, items, _hostScript, extra = {}) => {
    const driver = new PlayedDriver(connection, items, extra)
    made.push(driver)
    return driver
  }
  const options: Pick<EngineOptions, 'driverFactory' | 'driverHostPath'> = { driverFactory }
  const passwords = new Map<string, string>()
  const lines: string[] = []
  const clock = systemClock
  const log = new SystemLog((level, message) => lines.push(`${level}: ${message}`))
  const db = new Database(':memory:')
  prepareRuntimeDb(db)
  const tags = new TagDB({ clock, log })
  const stores = { db, audit: new AuditLog(db), alarms: new AlarmEngine(db) }
  tags.configure(project.tags)
  tags.subscribe((name, value) => stores.alarms.onValue(name, value), 'alarms')
  stores.alarms.configure(project.tags, project.alarmClasses)
  const parts = { options, state, clock, log, tags, stores, keys: { secrets: passwords } }
  return { ...parts, drivers: new Drivers(parts), passwords, made, lines }
}

export const plc = { id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '192.0.2.1' } }
export const opc = {
  id: 'opc',
  name: 'OPC',
  driver: 'opcua',
  params: { endpointUrl: 'opc.tcp://192.0.2.2', auth: 'username', username: 'zm' },
}

export const deviceTag = (name: string, connectionId = 'plc', more: object = {}) => ({
  name,
  dataType: 'int16',
  access: 'R',
  source: { type: 'device', connectionId, address: 'hr:1' },
  ...more,
})
