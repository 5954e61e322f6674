export type KeyState = 'ok' | 'key_unavailable'

/** The station as a recipient of sealed passwords files. */
export interface SealIdentity {
  /** "none": a project editor's preview, which has no such key. */
  state: KeyState | 'none'
  publicKey?: string | undefined
  fingerprint?: string | undefined
  /** ISO 8601, UTC. */
  createdAt?: string | undefined
  /** Where the key that protects it lives. */
  storage: string
  warning?: string | undefined
}

/** What is known of one connection password without telling it. */
export interface SecretStatus {
  ref: string
  set: boolean
  /** When it was stored, ISO 8601, UTC. */
  at?: string | undefined
}

/** The connection passwords that are stored or wanted. */
export interface SecretsStatus {
  /** Whether passwords can be stored now. */
  available: boolean
  /** Where the key that protects them lives. */
  storage: string
  /** With the ids of the running connections and databases that read each. */
  refs: (SecretStatus & { usedBy: string[]; usedByDatabases: string[] })[]
}

/** The data key as the desktop host hands it over, with the key in base64. */
export interface HostDataKey {
  state: KeyState
  key?: string | undefined
  storage: string
  warning?: string | undefined
}
