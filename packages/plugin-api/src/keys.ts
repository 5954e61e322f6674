export type KeyState = 'ok' | 'key_unavailable'

/** The station as a recipient of sealed passwords files. */
export interface SealIdentity {
  state: KeyState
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

/** The data key as the desktop host hands it over, with the key in base64. */
export interface HostDataKey {
  state: KeyState
  key?: string | undefined
  storage: string
  warning?: string | undefined
}
