/** Where an audited action came from. */
export interface AuditSource {
  kind: 'ui' | 'script' | 'recipe' | 'alarm' | 'engine' | 'sim'
  screenId?: string | undefined
  elementId?: string | undefined
  scriptId?: string | undefined
  /** "<recipe type id>/<recipe name>" */
  recipe?: string | undefined
}

/** The structured context of an audit row. Each writer fills the fields that its action has. */
export interface AuditMeta {
  /** Ties the rows of one request, script run or recipe load together. */
  cid?: string | undefined
  source?: AuditSource | undefined
  /** The operator confirmed the write. */
  confirmed?: boolean | undefined
  outcome?: 'ok' | 'failed' | 'refused' | undefined
  /** Why it failed or was refused. */
  code?: string | undefined
  sessionId?: number | undefined
  /** The signed-in user for whom a script or recipe acted. */
  onBehalfOf?: string | undefined
  /** A held output that went back to its safe value: why, which hold, and whose it was. */
  release?: { reason: string; holdId: string; of: string } | undefined
  /** A recipe that is kept in a project database. */
  store?: 'database' | undefined
  databaseId?: string | undefined
  /** For each SQL text of a script, the first 16 hex digits of its SHA-256. */
  sqlSha256?: string[] | undefined
  /** How many values the SQL texts were given. */
  params?: number | undefined
}

export interface AuditRow {
  id: number
  /** Milliseconds since 1970. */
  ts: number
  user: string
  action: string
  target: string
  /** Values are texts: anything but a text is kept as its JSON. */
  oldValue?: string | undefined
  newValue?: string | undefined
  station?: string | undefined
  comment?: string | undefined
  meta?: AuditMeta | undefined
  hash: string
  prevHash: string
}

/** What a check of the whole audit trail found: `brokenAt` is the id of the first row that does not hold. */
export type AuditCheck = { ok: true; rows: number } | { ok: false; rows: number; brokenAt: number }

export interface AuditQuery {
  /** Milliseconds since 1970, both inclusive. */
  from?: number | undefined
  to?: number | undefined
  user?: string | undefined
  /** Part of the action's name; "%" and "_" are wildcards. */
  action?: string | undefined
  limit?: number | undefined
}
