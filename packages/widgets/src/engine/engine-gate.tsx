import type { EngineHealth, RecoveryAction, RecoveryResult } from '@zelmora/plugin-api'
import { type ReactNode, useEffect, useReducer } from 'react'
import { RecoveryScreen } from './recovery-screen.tsx'
import { NOTHING_KNOWN, recoveryStep, showsRecovery } from './recovery-state.ts'

const ENGINE_BOOT_TIMEOUT_MS = 10_000
const POLL_MS = 500

/** The functions of the host for its engine process. */
export interface EngineHostApi {
  status(): Promise<EngineHealth>
  recover(action: RecoveryAction): Promise<RecoveryResult>
  /** Answers a function that ends the subscription. */
  onFatal(failed: (health: EngineHealth) => void): () => void
}

interface EngineGateProps {
  /** Absent in a plain browser. */
  api?: EngineHostApi | undefined
  connected: boolean
  appName: string
  note?: string | undefined
  /** The text of a button that dismisses the screen. Without it, the screen cannot be dismissed. */
  dismissLabel?: string | undefined
  timeoutMs?: number | undefined
  children?: ReactNode
}

/** Draws the application, and over it the recovery screen when there is no engine to work with. */
export function EngineGate(props: EngineGateProps) {
  const { api, connected, appName, note, dismissLabel, timeoutMs = ENGINE_BOOT_TIMEOUT_MS, children } = props
  const [state, step] = useReducer(recoveryStep, NOTHING_KNOWN)

  useEffect(() => {
    if (!api) return
    api.status().then(
      (health) => health.state === 'fatal' && step({ type: 'failed', health }),
      () => {},
    )
    return api.onFatal((health) => step({ type: 'failed', health }))
  }, [api])

  useEffect(() => {
    if (connected) {
      step({ type: 'connected' })
      return
    }
    const timer = setTimeout(() => step({ type: 'overdue' }), timeoutMs)
    return () => clearTimeout(timer)
  }, [connected, timeoutMs])

  const isPolling = state.busy !== undefined || (state.slow && !connected)
  useEffect(() => {
    if (!api || !isPolling) return
    const poll = () =>
      api.status().then(
        (health) => step({ type: 'status', health, connected }),
        () => {},
      )
    void poll()
    const timer = setInterval(poll, POLL_MS)
    return () => clearInterval(timer)
  }, [api, isPolling, connected])

  const run = async (action: RecoveryAction) => {
    if (!api) return
    step({ type: 'started', action })
    const result = await api
      .recover(action)
      .catch((error: unknown) => ({ ok: false, message: error instanceof Error ? error.message : '' }))
    step({ type: 'answered', action, result })
  }

  return (
    <>
      {children}
      {showsRecovery(state, connected) && (
        <RecoveryScreen
          appName={appName}
          note={note}
          health={state.health}
          busy={state.busy?.action}
          message={state.message}
          run={run}
          dismissLabel={dismissLabel}
          onDismiss={dismissLabel ? () => step({ type: 'dismissed', at: Date.now() }) : undefined}
        />
      )}
    </>
  )
}
