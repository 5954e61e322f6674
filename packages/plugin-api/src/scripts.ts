import type { TagValue } from './values.ts'

/** What a script asks of the panel that ran it. */
export type ScriptUiAction =
  | { type: 'navigate'; screenId: string; target?: string | undefined }
  | { type: 'openPopup'; screenId: string; params: unknown }
  | { type: 'closePopup' }
  | { type: 'home' | 'back' | 'forward'; target?: string | undefined }

/** The `uiAction` event; a panel carries out each `id` once. */
export type ScriptUiActionEvent = ScriptUiAction & { scriptId: string; cid: string; id: string }

/** The outcome of one run of script code. */
export interface ScriptRunResult {
  ok: boolean
  /** What the run returned, as plain data. */
  value?: unknown
  error?: string | undefined
  /** How long the run took, in milliseconds. */
  ms: number
  /** The lines that the run logged. */
  logs: string[]
  uiActions?: ScriptUiAction[] | undefined
}

export interface ScriptTestResult extends ScriptRunResult {
  dryRun: boolean
  /** The tag writes that a dry run recorded instead of carrying them out. */
  writes?: { tag: string; value: unknown }[] | undefined
}

export interface ScriptStats {
  runs: number
  errors: number
  lastError?: string | undefined
  /** How long the last run took, in milliseconds. */
  lastMs?: number | undefined
}

/** What a script can give a widget's property. */
export type UiValue = Exclude<TagValue, null>

/** Changes of the script overrides that a session sees: the scopes of `clear` go first, then `set` is applied. */
export interface UiPatch {
  /** Rises by one with every patch of the session. */
  rev: number
  /** The patch replaces everything that the client holds. */
  full?: true | undefined
  set: [screenId: string, elementId: string, key: string, value: UiValue][]
  clear: ([screenId: string] | [screenId: string, elementId: string] | UiAddress)[]
}

export type UiAddress = [screenId: string, elementId: string, key: string]

/** One override with its origin. */
export interface UiListRow {
  screenId: string
  elementId: string
  key: string
  v: UiValue
  /** The script that set it. */
  by: string
  cid?: string | undefined
  /** Who ran the script. */
  actor: string
  /** Milliseconds since 1970. */
  ts: number
}

export interface UiList {
  global: UiListRow[]
  sessions: { sessionId: number; user?: string | undefined; rows: UiListRow[] }[]
}
