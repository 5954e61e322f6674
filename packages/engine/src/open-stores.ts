import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type Database from 'better-sqlite3'
import { Auth } from './accounts/accounts.ts'
import { AlarmEngine } from './alarms/alarm-engine.ts'
import { AuditLog } from './audit/audit-log.ts'
import { recordAfterwards } from './audit/record-afterwards.ts'
import { lockFolder } from './base/folder-lock.ts'
import type { EngineParts } from './engine-parts.ts'
import { Historian, type HistorianStatus } from './historian/historian.ts'
import type { RetentionAction } from './historian/retention.ts'
import { undoInterruptedDeploy } from './projects/interrupted-deploy.ts'
import { RecipeService } from './recipes/recipe-service.ts'
import { Recipes } from './recipes/station-recipes.ts'
import { scheduleBackups } from './runtime-database/runtime-backups.ts'
import { openRuntimeDb } from './runtime-database/runtime-database.ts'
import { HISTORIAN_ERROR } from './tags/system-tags.ts'

/** What a station keeps on its disk. */
export interface Stores {
  db: Database.Database
  audit: AuditLog
  accounts: Auth
  historian: Historian
  alarms: AlarmEngine
  recipes: RecipeService
  close(): void
}

/** Opens everything in the data folder that outlives the engine. When one store fails, none stays open. */
export function openStores(parts: EngineParts): Stores {
  const { options, clock, log } = parts
  const { dataDir } = options
  const closers: (() => void)[] = []
  /** The last one opened comes first. One that fails keeps none from being closed. */
  const close = () => {
    try {
      closers.pop()?.()
    } finally {
      if (closers.length > 0) close()
    }
  }
  try {
    mkdirSync(join(dataDir, 'deployments'), { recursive: true })
    closers.push(lockFolder(dataDir))
    const db = openRuntimeDb(dataDir)
    closers.push(() => db.close())
    // Before anything reads the passwords.
    if (undoInterruptedDeploy(db, dataDir))
      log.log('warn', 'deploy undone: the engine stopped before its end')
    const backups = scheduleBackups(db, dataDir, log.log)
    closers.push(() => clearInterval(backups))
    const audit = new AuditLog(db, options.station || 'local', clock.now)
    const accounts = new Auth(db, audit, { now: clock.now })
    // Until a project loads, only the built-in administrator has rights.
    accounts.setRoles([])
    parts.keys.openKeys()
    const historian = openHistorian(parts, audit)
    closers.push(() => historian.close())
    const alarms = new AlarmEngine(db, {
      evaluate: (expression) => parts.scripts.evaluateCondition(expression),
      log: log.log,
      now: clock.now,
    })
    const recipes = new RecipeService(new Recipes(db, audit, clock.now), () => parts.databases, audit)
    return { db, audit, accounts, historian, alarms, recipes, close }
  } catch (error) {
    close()
    throw error
  }
}

function openHistorian({ options, clock, log, tags }: EngineParts, audit: AuditLog): Historian {
  const historian = new Historian(join(options.dataDir, 'historian'), {
    flushMs: options.historianFlushMs ?? 1000,
    now: clock.now,
  })
  historian.onHealth = (status) => {
    log.log(...healthLine(status))
    tags.set(HISTORIAN_ERROR, { v: !status.ok, q: 'good', ts: clock.now() })
  }
  historian.onRetention = (action) => {
    const row = {
      user: 'system',
      action: action.action === 'drop' ? 'historian.drop' : 'historian.delete',
      target: action.file,
      newValue: { tags: action.tags, floorDays: historian.retentionFloorDays },
    }
    recordAfterwards({ log, stores: { audit } }, row)
    log.log('info', retentionLine(action))
  }
  return historian
}

function healthLine({ ok, error, buffered, lost }: HistorianStatus): ['info' | 'error', string] {
  if (!ok) return ['error', `historian write failed: ${error}; ${buffered} sample(s) buffered, retrying`]
  const losses = lost > 0 ? ` (${lost} sample(s) lost while the buffer was full)` : ''
  return ['info', `historian writes recovered${losses}`]
}

function retentionLine({ file, action, tags }: RetentionAction): string {
  const entries = tags.map(
    ({ tag, retentionDays, rows }) => `${tag} ${retentionDays} d${rows ? `, ${rows} rows` : ''}`,
  )
  return `historian retention: ${action === 'drop' ? 'dropped' : 'pruned'} ${file} (${entries.join('; ')})`
}
