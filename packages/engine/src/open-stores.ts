import type Database from 'better-sqlite3'
import type { Auth } from './accounts/accounts.ts'
import type { AlarmEngine } from './alarms/alarm-engine.ts'
import type { AuditLog } from './audit/audit-log.ts'
import type { Historian } from './historian/historian.ts'
import type { RecipeService } from './recipes/recipe-service.ts'

/** What a station keeps on its disk. */
export interface Stores {
  db: Database.Database
  audit: AuditLog
  accounts: Auth
  historian: Historian
  alarms: AlarmEngine
  recipes: RecipeService
}
