import { resolve } from 'node:path'
import type { DbRuntimeConfig } from '@zelmora/plugin-api'
import { type Database, databaseSecretRef, SQLITE_FILE_RE } from '@zelmora/project-schema'

interface RuntimeConfigHost {
  readonly dataDir: string
  secret(ref: string): string | undefined
}

/** What a database's process is told, or why it gets none. */
export function runtimeConfig(
  database: Database,
  { dataDir, secret }: RuntimeConfigHost,
): DbRuntimeConfig | { refusal: string } {
  const { access, connectTimeoutMs, id, poolMax, queryTimeoutMs } = database
  const common = { id, access, poolMax, connectTimeoutMs, queryTimeoutMs }
  if (database.kind === 'sqlite') {
    const { autoCreate, file } = database.params
    // A project variable may have put any text here.
    if (!SQLITE_FILE_RE.test(file)) {
      return { refusal: `"${file}" is not a SQLite file name inside the station's databases folder` }
    }
    return { ...common, kind: 'sqlite', file: resolve(dataDir, 'databases', file), autoCreate }
  }
  const { secretRef: _name, ...params } = database.params
  return { ...common, kind: database.kind, ...params, password: secret(databaseSecretRef(database)!) }
}
