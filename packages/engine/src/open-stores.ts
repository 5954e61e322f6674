import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DEPLOYMENTS_DIR } from '@zelmora/basics/node'
import type Database from 'better-sqlite3'
import { Auth } from './accounts/accounts.ts'
import { AlarmEngine } from './alarms/alarm-engine.ts'
import { AuditLog } from './audit/audit-log.ts'
import type { EngineParts } from './engine-parts.ts'
import { Historian } from './historian/historian.ts'
import { dismissDeployNote, undoInterruptedDeploy } from './projects/interrupted-deploy.ts'
import { RecipeService } from './recipes/recipe-service.ts'
import { Recipes } from './recipes/station-recipes.ts'
import { letCopyGo } from './runtime-database/runtime-backups.ts'
import { openRuntimeDb } from './runtime-database/runtime-database.ts'
import { type HeldOutputNotes, openHeldOutputNotes } from './writes/held-output-notes.ts'

/** What a station keeps on its disk. */
export interface Stores {
  db: Database.Database
  audit: AuditLog
  accounts: Auth
  historian: Historian
  alarms: AlarmEngine
  recipes: RecipeService
  heldOutputs: HeldOutputNotes
  close(): void
}

/**
 * Opens everything in the data folder that outlives the engine; closing it also releases the folder's lock. When one
 * store fails, none stays open. The parts of the station are made afterwards, also those that the stores will ask
 * later.
 */
export function openStores(
  { options, clock, log }: Pick<EngineParts, 'options' | 'clock' | 'log'>,
  parts: () => Pick<EngineParts, 'databases' | 'scripts' | 'tags'>,
  unlock: () => void,
): Stores {
  const { dataDir } = options
  const closers = [unlock]
  /** Closes the stores, the last one first. A store that fails to close does not keep the others open. */
  const close = () => {
    try {
      closers.pop()?.()
    } finally {
      if (closers.length > 0) close()
    }
  }
  try {
    mkdirSync(join(dataDir, DEPLOYMENTS_DIR), { recursive: true })
    const db = openRuntimeDb(dataDir, 'NORMAL', () => letCopyGo(dataDir))
    closers.push(() => db.close())
    const heldOutputs = openHeldOutputNotes(dataDir, log.log)
    closers.push(() => heldOutputs.close())
    // Done before anything reads the passwords. A backup that was made during a deploy still has that deploy's note,
    // though the deploy has ended.
    if (options.restored) dismissDeployNote(db)
    else if (undoInterruptedDeploy(db, dataDir)) {
      log.log('warn', 'deploy undone: the engine stopped before its end')
    }
    const audit = new AuditLog(db, options.station || 'local', clock.now)
    const accounts = new Auth(db, audit, { now: clock.now, log: log.log })
    // Until a project loads, only the built-in administrator has rights.
    accounts.setRoles([])
    const historian = new Historian(join(dataDir, 'historian'), {
      flushMs: options.historianFlushMs ?? 1000,
      now: clock.now,
    })
    closers.push(() => historian.close())
    const alarms = new AlarmEngine(db, {
      evaluate: (expression) => parts().scripts.evaluateCondition(expression),
      heard: () => parts().tags.heardConnections(),
      log: log.log,
      clock,
    })
    const recipes = new RecipeService(new Recipes(db, audit, clock.now), () => parts().databases, {
      log,
      stores: { audit },
    })
    return { db, audit, accounts, historian, alarms, recipes, heldOutputs, close }
  } catch (error) {
    close()
    throw error
  }
}
