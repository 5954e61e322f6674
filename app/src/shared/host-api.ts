import type {
  EngineHealth,
  RecoveryAction,
  RecoveryResult,
  SealIdentity,
  ValueChange,
} from '@zelmora/plugin-api'
import type { RuntimePolicyResult } from '@zelmora/project-schema'

/** What the page can ask of the desktop host, and every record that crosses. Main process, bridge and page share it. */

/** The address of the maker's platform. This reserved name never resolves, until the maker sets the real one. */
export const PLATFORM_URL = 'https://platform.invalid'

/** The window message that carries the engine's port to the page. */
export const ENGINE_PORT_MESSAGE = 'zm-engine-port'

/** A package or kit as the page gets it. */
export interface IncomingFile {
  name: string
  /** The whole file in base64. */
  data: string
  /** The passwords file of the same release. */
  secrets?: SecretsFile | undefined
}

export interface SecretsFile {
  name: string
  text: string
}

/** A file that the system handed over and nobody has taken yet. */
export interface IncomingAnnouncement {
  name: string
  /** In bytes. */
  size: number
}

export interface FileFilter {
  name: string
  /** Without the dot. */
  extensions: string[]
}

export interface SaveFileOptions {
  name: string
  content: string
  /** Set when the content is the base64 text of the bytes to write. */
  base64?: boolean | undefined
  filters?: FileFilter[] | undefined
}

export interface SavePdfOptions {
  name: string
  /** A whole document. Its scripts do not run. */
  html: string
}

/** The station policy as this machine carries it out. */
export interface AppliedPolicy extends RuntimePolicyResult {
  autoStart: AppliedAutoStart
}

export interface AppliedAutoStart {
  applied: 'none' | 'loginItem' | 'xdg'
  detail: string
}

export interface AppInfo {
  version: string
  shellVersion: string
  shellRuntimeVersion: string
  /** As Node names it: "win32", "darwin", "linux". */
  platform: string
  hostname: string
  dataDir: string
  kiosk: boolean
  /** The site file named on the command line or by ZM_SITE. */
  sitePath?: string | undefined
  policy: AppliedPolicy
}

/** A short notice of the main process. */
export interface RuntimeNotice {
  kind: 'ok' | 'err' | 'warn' | 'info'
  title: string
  desc: string
}

export type UpdateMode = RuntimePolicyResult['effective']['update']['install']

export interface UpdateState {
  state:
    | 'idle'
    | 'checking'
    | 'available'
    | 'not-available'
    | 'downloading'
    | 'downloaded'
    | 'error'
    /** Switched off by the environment or by a development build; `error` says which. */
    | 'disabled'
    /** Switched off by the station policy. */
    | 'off'
  version?: string | undefined
  /** Whole percent of the download. */
  percent?: number | undefined
  /** ISO 8601, UTC. */
  checkedAt?: string | undefined
  feed?: string | undefined
  policy?: UpdateMode | undefined
  error?: string | undefined
}

export interface RemoteRelease {
  releaseId: string
  version: string
  project?: string | null | undefined
  notes?: string | null | undefined
  /** The station in the kit that this one is. */
  site?: string | null | undefined
  /** ISO 8601, UTC. */
  at: string
  state:
    | 'downloading'
    | 'refused'
    | 'awaiting-confirmation'
    | 'scheduled'
    | 'installing'
    | 'installed'
    | 'failed'
  message?: string | undefined
  passwords?: 'none' | 'sealed' | 'missing' | 'unchecked' | undefined
  /** What its site file changes on this station. */
  siteValues?: ValueChange[] | undefined
  /** The release waits on an empty station until somebody confirms the station's seal key. */
  firstRelease?: boolean | undefined
}

export interface RemotePairing {
  userCode: string
  verifyUrl: string
  verifyUrlComplete: string
  /** ISO 8601, UTC. */
  expiresAt: string
}

export interface RemoteState {
  serverUrl: string
  paired: boolean
  stationId?: string | undefined
  name?: string | undefined
  release?: RemoteRelease | undefined
  installedReleaseId?: string | undefined
  /** Where the station's token is kept. Present only while the station is paired. */
  tokenStorage?: string | undefined
  pairing?: RemotePairing | undefined
  lastPoll?: { at: string; ok: boolean; error?: string | undefined } | undefined
}

type Unsubscribe = () => void
type Subscribe<T> = (callback: (payload: T) => void) => Unsubscribe

/** `window.zm`. A refused request fails with the text to show. */
export interface HostApi {
  readonly app: 'runtime'
  /** The port arrives as the window message "zm-engine-port". */
  requestEnginePort(): void
  booted(): void
  readonly engine: {
    status(): Promise<EngineHealth>
    recover(action: RecoveryAction): Promise<RecoveryResult>
    onFatal: Subscribe<EngineHealth>
  }
  openPackage(): Promise<IncomingFile | null>
  openSecrets(): Promise<SecretsFile | null>
  openCsv(): Promise<IncomingFile | null>
  /** The listener is called at once when a file waits already. */
  onIncoming: Subscribe<IncomingAnnouncement>
  takeIncoming(): Promise<IncomingFile | null>
  onOpenConsole: Subscribe<void>
  resetSealKey(): Promise<SealIdentity>
  /** Answers the path, or null when nothing was saved. */
  saveFile(options: SaveFileOptions): Promise<string | null>
  savePdf(options: SavePdfOptions): Promise<string | null>
  info(): Promise<AppInfo>
  policy(): Promise<AppliedPolicy>
  onPolicy: Subscribe<AppliedPolicy>
  quit(): Promise<void>
  onEngineRestarted: Subscribe<void>
  onNotice: Subscribe<RuntimeNotice>
  /**
   * A notice that stays until somebody dismisses it, or the next one takes its place. `null`: the last one no longer
   * holds.
   */
  onLastingNotice: Subscribe<RuntimeNotice | null>
  onUpdate: Subscribe<{ version: string; mode: UpdateMode }>
  onUpdateDownloaded: Subscribe<{ version: string }>
  downloadUpdate(): Promise<void>
  installUpdate(): Promise<void>
  updateState(): Promise<UpdateState>
  checkUpdate(): Promise<UpdateState>
  onUpdateState: Subscribe<UpdateState>
  readonly remote: {
    openPairLink(): Promise<void>
    state(): Promise<RemoteState>
    pairStart(name?: string): Promise<RemoteState>
    pairCancel(): Promise<RemoteState>
    pairKey(key: string, name?: string): Promise<RemoteState>
    unpair(): Promise<RemoteState>
    setServer(url: string): Promise<RemoteState>
    check(): Promise<RemoteState>
    install(): Promise<RemoteState>
    onState: Subscribe<RemoteState>
  }
}

declare global {
  interface Window {
    /** Missing in a page outside the application, such as a remote view. */
    readonly zm?: HostApi
  }
}
