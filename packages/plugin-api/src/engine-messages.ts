import type { Permission, RuntimePolicyInput } from '@zelmora/project-schema'
import type { DeployResult, Inspect, KitInspection } from './deployment.ts'
import type { Restored } from './engine-health.ts'
import type { HostDataKey, SealIdentity } from './keys.ts'
import type { LogLevel } from './station.ts'

/** How the process that hosts the engine sets it up. */
export interface EngineInitOptions {
  dataDir: string
  /** The station's label in audit rows. */
  station?: string | undefined
  /** Set for the project editor: every session has every right, passwords stay in memory, no site file is read. */
  previewMode?: boolean | undefined
  /** The data key that the host keeps; without it the engine uses a key file of its own. */
  dataKey?: HostDataKey | undefined
  /** The one site file to read. Without it, `siteDirs` and then the data folder are searched for "site.json". */
  sitePath?: string | undefined
  siteDirs?: string[] | undefined
  /** The host has restored a backup since the engine ran last. */
  restored?: Restored | undefined
  driverHostPath?: string | undefined
  dbHostPath?: string | undefined
}

/** What the desktop host's main process asks the engine itself, past all sessions. */
export interface HostCalls {
  /** With `siteUnreadable`, it is unknown what the site file says of the policy. */
  runtimePolicyInputs(): Pick<RuntimePolicyInput, 'project' | 'site'> & { siteUnreadable?: boolean }
  /** `busy`: a project is being deployed, put back or loaded. `deployed`: the package that runs, or is to be loaded. */
  stationState(): { fresh: boolean; busy: boolean; deployed: string | undefined }
  inspectKit(params: { data: Uint8Array; secrets?: string | undefined }): KitVerdict
  installKit(params: {
    data: Uint8Array
    secrets?: string | undefined
    /** The station's site file in the kit, or its label. */
    station?: string | undefined
    actor: string
    comment?: string | undefined
    /** Deploys only while the station has neither a project nor an account. */
    requireFresh?: boolean | undefined
    /** Deploys only while this deployment runs; `null` stands for none. */
    replaces?: string | null | undefined
  }): Pick<DeployResult, 'file' | 'release' | 'site' | 'secrets'>
  /** For how many ms the engine may be busy with one thing and answer nothing. Without end while it is debugged. */
  longestWork(): number
  stationIdentity(): SealIdentity
  resetSealKey(params: { actor: string; dataKey: HostDataKey }): SealIdentity
  /** The user of a window, and what that user may do. */
  sessionPerms(params: { clientId: number }): { user: string | null; permissions: Permission[] }
}

/** A deploy kit as the main process needs to know it. */
export type KitVerdict = Pick<
  KitInspection,
  'ok' | 'reason' | 'version' | 'created' | 'stations' | 'ownSite' | 'secrets' | 'secretsSource'
> &
  Pick<Inspect, 'replaces'>

/** Fails with the code of a refusal, or "engine_stopped". */
export type HostCall = <Name extends keyof HostCalls>(
  method: Name,
  ...params: Parameters<HostCalls[Name]>
) => Promise<ReturnType<HostCalls[Name]>>

/** What the desktop host's main process sends to its engine process. */
export type HostToEngineMessage =
  | { type: 'init'; options: EngineInitOptions }
  /** Travels with one message port, which becomes a session. `clientId` names the window in "sessionPerms". */
  | { type: 'connect'; station?: string | undefined; clientId?: number | undefined }
  /** Answered by one "callResult" with the same id. */
  | { type: 'call'; id: number; method: string; params?: object | undefined }
  | { type: 'stop' }

/** What the engine process reports back. */
export type EngineToHostMessage =
  | { type: 'ready' }
  /**
   * The answer of "longestWork". It is sent before the scripts of a project run, since the engine answers nothing
   * meanwhile.
   */
  | { type: 'longestWork'; ms: number }
  /** The start failed. `error` is the stack trace. */
  | { type: 'fatal'; error: string }
  | { type: 'log'; level: LogLevel; msg: string }
  /** A project was loaded, so that the station policy may have changed. */
  | { type: 'policyChanged' }
  | { type: 'callResult'; id: number; result?: unknown; error?: undefined }
  | { type: 'callResult'; id: number; error: string; code?: string | undefined }
