import { messageOf } from '@zelmora/basics'
import type { SiteConfig } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { SystemLog } from '../base/system-log.ts'
import { metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { DEFAULT_RETENTION_FLOOR_DAYS } from './historian.ts'

const NAMED = 'retentionFloorDays'

interface FloorParts {
  log: Pick<SystemLog, 'log'>
  stores: { db: Database }
}

/**
 * For how many days all history is kept at least: as many as a site file has named last. One that names none, or cannot
 * be read, must not delete the history of years.
 */
export function retentionFloorOf({ stores }: Pick<FloorParts, 'stores'>, { station }: SiteConfig): number {
  return station?.retentionFloorDays ?? Number(metaGet(stores.db, NAMED) ?? DEFAULT_RETENTION_FLOOR_DAYS)
}

/** Called once the project runs with its site file, since a load that fails must not lower the floor. */
export function keepRetentionFloor({ log, stores }: FloorParts, { station }: SiteConfig): void {
  const named = station?.retentionFloorDays?.toString()
  try {
    if (named !== undefined && named !== metaGet(stores.db, NAMED)) metaSet(stores.db, NAMED, named)
  } catch (error) {
    log.log('warn', `historian.retentionFloorDays could not be noted: ${messageOf(error)}`)
  }
}
