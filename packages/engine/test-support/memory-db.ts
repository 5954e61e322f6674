import Database from 'better-sqlite3'
import { prepareRuntimeDb } from '../src/runtime-database/runtime-database.ts'

/** A new runtime database in memory. */
export function openMemoryDb(): Database.Database {
  const db = new Database(':memory:')
  prepareRuntimeDb(db)
  return db
}
