import { Auth } from '../src/accounts/accounts.ts'
import type { Hasher } from '../src/accounts/sign-in.ts'
import { AlarmEngine } from '../src/alarms/alarm-engine.ts'
import { AuditLog } from '../src/audit/audit-log.ts'
import { systemClock } from '../src/base/clock.ts'
import { SystemLog } from '../src/base/system-log.ts'
import { Drivers } from '../src/connections/driver-wiring.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import type { EngineParts } from '../src/engine-parts.ts'
import { ScriptOverrides } from '../src/overrides/script-overrides.ts'
import { ActivationLock } from '../src/projects/activation-lock.ts'
import { ProjectLoader } from '../src/projects/load-project.ts'
import { Dispatcher } from '../src/rpc/dispatch.ts'
import { MethodTable } from '../src/rpc/method-table.ts'
import { sessionMethods } from '../src/rpc/methods/session.ts'
import { tagMethods } from '../src/rpc/methods/tags.ts'
import { RenderedElements } from '../src/screens/rendered-elements.ts'
import { ClientEvents } from '../src/sessions/client-events.ts'
import { ClientSessions } from '../src/sessions/client-sessions.ts'
import { TagDB } from '../src/tags/tag-database.ts'
import { ConfirmTokens } from '../src/writes/confirmation-tokens.ts'
import { HeldOutputs } from '../src/writes/held-outputs.ts'
import { WritePath } from '../src/writes/write-path.ts'
import { openMemoryDb } from './memory-db.ts'

const nothing = () => {}

/**
 * The engine without a disk, scripts and history, which starts in a millisecond. Projects load, clients sign in and
 * write as they do there. It has no timers: the test calls what the engine does by the clock.
 */
export function memoryStation({
  driverFactory,
  hasher,
}: Pick<EngineOptions, 'driverFactory'> & { hasher?: Hasher }) {
  const clock = systemClock
  const log = new SystemLog(nothing, clock.now)
  const db = openMemoryDb()
  const audit = new AuditLog(db)
  const accounts = new Auth(db, audit, hasher && { hasher })
  const alarms = new AlarmEngine(db)
  const parts = {
    options: { dataDir: '', driverFactory },
    clock,
    log,
    stores: {
      db,
      audit,
      accounts,
      alarms,
      historian: { configure: nothing, status: { ok: true } },
      recipes: { configure: nothing },
    },
    state: { site: { values: {}, issues: [] } },
    keys: { secrets: new Map() },
    databases: { configure: nothing, unload: async () => {} },
    expressions: { configure: nothing, evalAll: nothing },
    scripts: {
      prepare: async () => {},
      swap: nothing,
      takeDown: nothing,
      configure: nothing,
      startTimers: nothing,
      runStartup: nothing,
    },
  } as unknown as EngineParts
  parts.tags = new TagDB(parts)
  parts.screens = new RenderedElements(parts)
  parts.tokens = new ConfirmTokens(parts)
  parts.writes = new WritePath(parts)
  parts.holds = new HeldOutputs(parts)
  parts.sessions = new ClientSessions(parts)
  parts.events = new ClientEvents(parts)
  parts.overrides = new ScriptOverrides(parts)
  parts.drivers = new Drivers(parts)
  parts.activation = new ActivationLock(parts)
  parts.loader = new ProjectLoader(parts)
  parts.tags.subscribe((name, value) => alarms.onValue(name, value), 'alarms')
  parts.tags.subscribe((name) => parts.events.tagChanged(name), 'sessions')
  alarms.on('changed', () => parts.events.alarmsChanged())

  const methods = new MethodTable()
  methods.add(sessionMethods(parts))
  methods.add(tagMethods(parts))
  return { ...parts, dispatcher: new Dispatcher({ clock, methods }) }
}
