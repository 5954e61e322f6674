import type { ProjectProblem, SecretsErrorCode, SiteSummary } from '@zelmora/project-schema'

/** The loaded project in short. */
export interface ProjectSummary {
  id: string
  /** As written by its author: variables in it are not filled in. */
  name: string
  hash?: string | undefined
  /** Milliseconds since 1970. */
  loadedAt?: number | undefined
  screens: number
  tags: number
  startScreen?: string | undefined
  theme: string
}

export interface RunningProject extends ProjectSummary {
  /** The file name of the project's stored package; `null` where there is none. */
  deployment: string | null
}

export interface SiteInfo extends SiteSummary {
  /** Where the station looks for its site file, in this order. */
  searched: string[]
  preview: boolean
}

/** What a deploy or rollback did to the station's accounts. */
export interface AccountCounts {
  created: number
  updated: number
  removed: number
}

export interface ItemDifferences {
  added: number
  removed: number
  changed: number
}

export type ProjectDifferences = Record<'tags' | 'screens' | 'connections' | 'scripts', ItemDifferences>

interface PackageInspection {
  name?: string | undefined
  id?: string | undefined
  /** SHA-256 of the file. */
  hash: string
  integrity: 'ok' | 'mismatch' | 'no-manifest'
  signature: 'valid' | 'invalid' | 'unsigned'
  signerFingerprint?: string | undefined
  created?: string | undefined
  createdWith?: string | undefined
  problems: ProjectProblem[]
  deployable: boolean
  /** The differences from the running project. */
  diff: ProjectDifferences
  /** Whether this very package runs already. */
  sameAsCurrent: boolean
  /** Present only for a deploy kit. */
  kit?: KitInspection | undefined
}

/** What a deploy of a file would do. */
export interface Inspect extends PackageInspection {
  /** Only numbers, since whoever inspects a file need not know its users. */
  accounts: { total: number; canSignIn: number; engineers: number }
  /** The deployment that runs now; `null`: none. */
  replaces: string | null
}

/** A setting that gets another value. */
export interface ValueChange {
  name: string
  /** Absent where the setting had no value. */
  from?: string | undefined
  /** Absent where the setting will have no value. */
  to?: string | undefined
}

export interface KitInspection {
  ok: boolean
  /** Why the kit was refused. */
  reason?: string | undefined
  releaseId?: string | undefined
  version?: string | undefined
  notes?: string | undefined
  created?: string | undefined
  stations: KitStation[]
  /**
   * The label that this station's site file gives it. `null`: the station runs a project, but has no label. Absent: the
   * station is empty and has none.
   */
  ownSite?: string | null | undefined
  secrets: SecretsVerdict | null
  /** "file": a passwords file that came beside the kit, which is used in place of the kit's own. */
  secretsSource: 'file' | 'kit' | null
}

export interface KitStation {
  /** The site file's path in the kit. */
  path: string
  /** The station's label. */
  site: string
  /** The number of errors in the site file. */
  errors: number
  /** The project's variables, and the station's own settings, that this site file changes. */
  changes: ValueChange[]
  /** Whether it would undo what somebody has corrected in this station's site file. */
  undoesCorrection: boolean
}

/** Whether the station can install a passwords file now. */
export interface SecretsVerdict {
  ok: boolean
  code?: SecretsErrorCode | 'secrets_unavailable' | undefined
  reason?: string | undefined
  /** The names of the passwords. */
  refs: string[]
  /** How the file opens: by the station itself, with the unlock code, or not at all. */
  unlock: 'station' | 'code' | 'locked'
}

export interface DeployResult extends PackageInspection {
  accounts: AccountCounts
  /** The name under which the station stored the package. */
  file: string
  /** This and the next two are present only for a deploy kit. */
  release?: { releaseId: string; version: string } | undefined
  /** The path of the site file that was written. */
  site?: string | undefined
  secrets?: { refs: string[]; unlock: 'station' | 'code' } | null | undefined
  /** Whether the user who deployed was signed out by the new accounts. */
  signedOut?: boolean | undefined
}

export interface StoredDeployment {
  file: string
  /** The project's name; "?" when the file does not tell. */
  name: string
  /** As the project's author gave it. */
  version?: string | undefined
  /** Bytes. */
  size: number
  /** Milliseconds since 1970. */
  ts: number
  current: boolean
  lastKnownGood: boolean
}

export interface RollbackResult {
  file: string
  accounts: AccountCounts
  signedOut?: boolean | undefined
}

/** What a rollback would change, as far as it may surprise. */
export interface RollbackInspection {
  /** The project's name. */
  name: string
  /** The deployment that runs now; `null`: none. */
  replaces: string | null
  /** The connections that would reach another device, with its address. */
  connections: ValueChange[]
  /** The values of variables and the station's own settings that would be others. */
  siteValues: ValueChange[]
  /** What somebody has done to the site file. It stays so, even if the project ran with another one. */
  siteChange?: SiteFileChange | undefined
}

/** A change by hand to the site file on the station. */
export type SiteFileChange = 'edited' | 'deleted'
