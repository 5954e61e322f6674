import { tmpdir } from 'node:os'
import { Auth } from '../src/accounts/accounts.ts'
import type { Hasher } from '../src/accounts/sign-in.ts'
import { AlarmEngine } from '../src/alarms/alarm-engine.ts'
import { AuditLog } from '../src/audit/audit-log.ts'
import { systemClock } from '../src/base/clock.ts'
import { SystemLog } from '../src/base/system-log.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import { EngineParts } from '../src/engine-parts.ts'
import { Historian } from '../src/historian/historian.ts'
import { SecretStore } from '../src/keys/password-store.ts'
import { RecipeService } from '../src/recipes/recipe-service.ts'
import { Recipes } from '../src/recipes/station-recipes.ts'
import { ScriptHost } from '../src/scripts/project-sandboxes.ts'
import { openMemoryDb } from './memory-db.ts'

export interface MemoryStationOptions extends Partial<EngineOptions> {
  hasher?: Hasher
  /** False: projects load without their sandboxes, which take longer than all else. */
  scripts?: boolean
}

/**
 * The parts of the product on a database in memory, which are there in a millisecond. The disk is never touched, and
 * nothing happens by the clock: the test calls what the engine does then.
 */
export function memoryStation({
  hasher,
  scripts = true,
  ...options
}: MemoryStationOptions = {}): EngineParts {
  const clock = systemClock
  const log = new SystemLog(options.log ?? (() => {}), clock.now)
  const db = openMemoryDb()
  const audit = new AuditLog(db)
  const stores = {
    db,
    audit,
    accounts: new Auth(db, audit, hasher && { hasher }),
    // It writes there only when it is flushed.
    historian: new Historian(tmpdir(), { repeat: noTimer }),
    alarms: new AlarmEngine(db, { evaluate: (expression) => parts.scripts.evaluateCondition(expression) }),
    recipes: new RecipeService(new Recipes(db, audit, clock.now), () => parts.databases, audit),
    close: () => db.close(),
  }
  const parts: EngineParts = new EngineParts({ options: { dataDir: '', ...options }, clock, log, stores })
  parts.keys.secrets = new SecretStore({ dir: '', memory: true, log: log.log })
  if (!scripts) parts.scripts.prepare = async () => new ScriptHost({})
  return parts
}

const noTimer = (() => ({ unref() {} })) as unknown as typeof setInterval
