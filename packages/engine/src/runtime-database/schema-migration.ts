import type { Database } from 'better-sqlite3'

/** One step of a file's schema. It may run any number of statements. */
export type Migration = (db: Database) => void

/**
 * Brings an SQLite file to the newest schema: step n leads from version n to n + 1, each in a transaction of its own.
 * The file's user version says which steps it has seen. `label` names the file in the refusal of a newer one.
 */
export function migrateSchema(db: Database, label: string, migrations: readonly Migration[]): number {
  const target = migrations.length
  const current = db.pragma('user_version', { simple: true }) as number
  if (current > target) {
    throw new Error(
      `${label} has schema version ${current}, but this Zelmora build only knows up to version ${target}. ` +
        'It was written by a newer Zelmora; update Zelmora or restore a backup made by this version.',
    )
  }
  for (const [version, migrate] of migrations.entries()) {
    if (version < current) continue
    db.transaction(() => {
      migrate(db)
      db.pragma(`user_version = ${version + 1}`)
    })()
  }
  return target
}
