import type { EngineHealth, RecoveryAction, RecoveryResult } from '@zelmora/plugin-api'

/** What the window knows of an engine that does not answer. */
export interface RecoveryState {
  health?: EngineHealth | undefined
  /** Whether the engine could not be reached in time. */
  slow: boolean
  busy?: { action: RecoveryAction; answered: boolean } | undefined
  message?: { ok: boolean; text: string } | undefined
  /** Milliseconds since 1970. */
  dismissedAt?: number | undefined
}

export type RecoveryEvent =
  | { type: 'connected' | 'overdue' }
  /** The host's answer when it is asked. */
  | { type: 'status'; health: EngineHealth; connected: boolean }
  /** The host tells by itself that the engine has failed. */
  | { type: 'failed'; health: EngineHealth }
  | { type: 'started'; action: RecoveryAction }
  | { type: 'answered'; action: RecoveryAction; result: RecoveryResult }
  | { type: 'dismissed'; at: number }

export const NOTHING_KNOWN: RecoveryState = { slow: false }

export function recoveryStep(state: RecoveryState, event: RecoveryEvent): RecoveryState {
  switch (event.type) {
    case 'connected':
      return { ...state, slow: false }
    case 'overdue':
      return { ...state, slow: true }
    case 'status':
      if (event.health.state === 'ready' && event.connected) {
        return { ...state, health: undefined, busy: undefined, slow: false }
      }
      return event.health.state === 'fatal' ? failed(state, event.health) : { ...state, health: event.health }
    case 'failed':
      return failed(state, event.health)
    case 'started': {
      const busy = event.action === 'openDataFolder' ? state.busy : { action: event.action, answered: false }
      return { ...state, message: undefined, busy }
    }
    case 'answered':
      return answered(state, event.action, event.result)
    case 'dismissed':
      return { ...state, dismissedAt: event.at }
  }
}

/**
 * The engine has failed. While an action waits for the failed engine to end, the host may tell of that old failure
 * again.
 */
function failed(state: RecoveryState, health: EngineHealth): RecoveryState {
  return { ...state, health, busy: state.busy?.answered ? undefined : state.busy }
}

function answered(
  state: RecoveryState,
  action: RecoveryAction,
  { ok, message }: RecoveryResult,
): RecoveryState {
  const isBusy = state.busy?.action === action
  if (!ok) {
    return {
      ...state,
      busy: isBusy ? undefined : state.busy,
      message: { ok, text: message || 'Failed' },
    }
  }
  return {
    ...state,
    busy: isBusy ? { action, answered: true } : state.busy,
    message: message ? { ok, text: message } : state.message,
  }
}

/**
 * Whether the recovery screen is shown. A dismissal holds until a failure that began after it, or until an action runs.
 */
export function showsRecovery(state: RecoveryState, connected: boolean): boolean {
  const { busy, dismissedAt, health, slow } = state
  if (busy) return true
  if (dismissedAt !== undefined && (health?.since ?? 0) <= dismissedAt) return false
  return health?.state === 'fatal' || (slow && !connected)
}
