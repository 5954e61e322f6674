import { AlarmEngine } from '../src/alarms/alarm-engine.ts'
import { AuditLog } from '../src/audit/audit-log.ts'
import { systemClock } from '../src/base/clock.ts'
import { SystemLog } from '../src/base/system-log.ts'
import { Drivers, type DriversParts } from '../src/connections/driver-wiring.ts'
import { TagDB } from '../src/tags/tag-database.ts'
import { openMemoryDb } from './memory-db.ts'
import { PlayedDevice } from './played-device.ts'
import { runningState } from './test-project.ts'

/** The drivers of a small project around the real tags, alarms and logs. Devices say only what the test plays. */
export function connectionStation(document: object) {
  const state = runningState(document)
  const { alarmClasses, tags: definitions } = state.project
  const devices: PlayedDevice[] = []
  const options: DriversParts['options'] = {
    dataDir: '/data',
    driverFactory(...given) {
      const device = new PlayedDevice(...given)
      device.silent = true
      devices.push(device)
      return device
    },
  }
  const passwords = new Map<string, string>()
  const lines: string[] = []
  const clock = systemClock
  const log = new SystemLog((level, message) => lines.push(`${level}: ${message}`))
  const db = openMemoryDb()
  const tags = new TagDB({ clock, log })
  const stores = { db, audit: new AuditLog(db), alarms: new AlarmEngine(db) }
  tags.configure(definitions)
  tags.subscribe((name, value) => stores.alarms.onValue(name, value), 'alarms')
  stores.alarms.configure(definitions, alarmClasses)
  const parts = { options, state, clock, log, tags, stores, keys: { secrets: passwords } }
  return { ...parts, drivers: new Drivers(parts), passwords, devices, lines }
}
