/** A project that was deployed to the station. */
export interface DeployedProject {
  /** The name of its package file. */
  file: string
  name: string
  /** In ISO 8601. */
  deployedAt: string
}

/** A copy of the runtime database that the engine made. */
export interface BackupFile {
  /** The full path. */
  file: string
  name: string
  /** In bytes. */
  size: number
  /** When it was written, in ms since 1970. */
  mtime: number
  /** The project that the station runs with this copy. Without one, the station would be empty. */
  project?: DeployedProject | undefined
}

/** What a restore has changed. */
export interface Restored {
  /** The copy's file name. */
  backup: string
  /** The project that ran before. */
  before?: DeployedProject | undefined
  now?: DeployedProject | undefined
  /** The folder with the database that the backup has replaced. */
  replaced?: string | undefined
}

/** What the desktop host knows of its engine process. */
export interface EngineHealth {
  /** "fatal": it does not start, and only a recovery action tries again. */
  state: 'starting' | 'ready' | 'fatal'
  /** Present only with "fatal"; it has several lines. */
  error?: string | undefined
  dataDir: string
  /** The backups that can still be restored, the next one first. */
  backups: BackupFile[]
  /** How often the engine was started again since the application started, also by recovery actions. */
  restarts: number
  /** Time of the last start or failure, in ms since 1970. */
  since: number
}

export type RecoveryAction = 'openDataFolder' | 'restoreBackup' | 'startFresh' | 'retry'

export interface RecoveryResult {
  ok: boolean
  message?: string | undefined
}
