import { numberFromText, ownValue } from '@zelmora/basics'
import { fillTemplate, hasTemplate } from '../expansion/templates.ts'
import type { Database } from '../records/databases.ts'
import type { ParamValue } from '../records/vocabulary.ts'

/** The settings that a database may take from a project variable. */
export const DATABASE_VAR_KEYS: readonly string[] = ['host', 'port', 'database', 'user', 'file']

export const TLS_OFF_WARNING = 'With TLS off the password and the data cross the network unencrypted.'

/**
 * A copy with the values of variables in its settings: in their templates, and in settings that are mapped to a
 * variable.
 */
export function databaseWithVars(database: Database, vars: Readonly<Record<string, ParamValue>>): Database {
  const params: Record<string, unknown> = { ...database.params }
  for (const [key, setting] of Object.entries(params)) {
    if (typeof setting === 'string' && hasTemplate(setting)) params[key] = fillTemplate(setting, { vars })
  }
  for (const [key, name] of Object.entries(database.vars ?? {})) {
    const value = ownValue(vars, name)
    if (value === undefined || !DATABASE_VAR_KEYS.includes(key)) continue
    if (key !== 'port') params[key] = String(value)
    else params.port = portFrom(value) ?? params.port
  }
  return { ...database, params } as Database
}

function portFrom(value: ParamValue): number | undefined {
  const port = typeof value === 'string' ? numberFromText(value) : Number(value)
  return port !== undefined && Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined
}

/** The name under which a station keeps the database's password; `null` for a file, which has none. */
export function databaseSecretRef(database: Database): string | null {
  return database.kind === 'sqlite' ? null : database.params.secretRef || `database:${database.id}`
}

/** Whether a host name certainly means this machine. */
export function isLoopbackHost(host: string | undefined): boolean {
  const name = (host ?? '')
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.$/, '')
  if (name === 'localhost' || name.endsWith('.localhost')) return true
  if (name === '::1' || name === '0:0:0:0:0:0:0:1') return true
  const groups = /^127\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(name)?.slice(1)
  return groups?.every((group) => Number(group) <= 255) ?? false
}
