/** A copy of the runtime database that the engine made. */
export interface BackupFile {
  /** The full path. */
  file: string
  name: string
  /** In bytes. */
  size: number
  /** When it was written, in ms since 1970. */
  mtime: number
}

/** What the desktop host knows of its engine process. */
export interface EngineHealth {
  /** "fatal": it does not start, and only a recovery action tries again. */
  state: 'starting' | 'ready' | 'fatal'
  /** Only with "fatal"; several lines. */
  error?: string | undefined
  dataDir: string
  /** Newest first. */
  backups: BackupFile[]
  /** Since the application started, the recovery actions included. */
  restarts: number
  /** The last start or failure, in ms since 1970. */
  since: number
}

export type RecoveryAction = 'openDataFolder' | 'restoreBackup' | 'startFresh' | 'retry'

export interface RecoveryResult {
  ok: boolean
  message?: string | undefined
}
