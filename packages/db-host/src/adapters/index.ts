/*
 * Picks the adapter by the config's `kind`, which also narrows the config to what that adapter
 * takes.
 */
import type { DbAdapter, DbRuntimeConfig } from '@zelmora/plugin-api'
import { DbFailure } from '../failures.ts'
import { mysqlAdapter } from './mysql.ts'
import { postgresAdapter } from './postgres.ts'
import { mssqlAdapter } from './sql-server.ts'
import { sqliteAdapter } from './sqlite.ts'

export function adapterFor(config: DbRuntimeConfig): DbAdapter {
  switch (config.kind) {
    case 'postgres':
      return postgresAdapter(config)
    case 'mysql':
      return mysqlAdapter(config)
    case 'mssql':
      return mssqlAdapter(config)
    case 'sqlite':
      return sqliteAdapter(config)
    default:
      // By its type the config has no kind left here, hence the cast to name it.
      throw new DbFailure('db_error', `Unknown database kind ${(config as { kind: unknown }).kind}`)
  }
}
