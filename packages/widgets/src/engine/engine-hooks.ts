import type { ActiveAlarm, ConnectionState, SessionInfo, UnknownAlarm } from '@zelmora/plugin-api'
import { coversArea } from '@zelmora/project-schema'
import { createContext, useCallback, useContext, useEffect, useReducer, useState } from 'react'
import type { ClientEvents, EngineClient } from './engine-client.ts'
import { windowFrames } from './frame-collector.ts'

/** `null` while the window has no engine. */
export const EngineContext = createContext<EngineClient | null>(null)

export function useEngine(): EngineClient | null {
  return useContext(EngineContext)
}

/** Watches the tags and draws the view again when one has changed, at most once per frame. */
export function useTagsVersion(names: readonly string[]): number {
  const client = useEngine()
  const [version, step] = useReducer((version: number) => version + 1, 0)
  const list = names.join('|')
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list of the same names changes nothing
  useEffect(() => {
    if (!client) return
    const changed = () => windowFrames.request(step)
    const releases = names.map((name) => client.watch(name, changed))
    return () => {
      for (const release of releases) release()
      windowFrames.cancel(step)
    }
  }, [client, list])
  return version
}

/** The value that `read` takes from the client. The component is drawn again after each such event. */
export function useEvent<Value>(
  event: keyof ClientEvents,
  read: (client: EngineClient) => Value,
  initial: Value,
): Value {
  const client = useEngine()
  const redraw = useRedraw()
  useEffect(() => {
    // Draws once more, since an event may have come between the first drawing and this subscription.
    redraw()
    return client?.on(event, redraw)
  }, [client, event, redraw])
  return client ? read(client) : initial
}

function useRedraw(): () => void {
  return useReducer((count: number) => count + 1, 0)[1]
}

const NO_ALARMS: readonly ActiveAlarm[] = []
const NO_UNKNOWN_ALARMS: readonly UnknownAlarm[] = []
const NO_CONNECTIONS: readonly ConnectionState[] = []

export const useAlarms = () => useEvent('alarms', (client) => client.alarms, NO_ALARMS)
export const useUnknownAlarms = () =>
  useEvent<readonly UnknownAlarm[] | null>('alarms', (client) => client.unknownAlarms, NO_UNKNOWN_ALARMS)
export const useConnections = () => useEvent('connections', (client) => client.connections, NO_CONNECTIONS)

/** False while the window may show an outdated state, such as that there are no alarms. */
export const useEngineHeard = () => useEvent('connections', (client) => client.isHeard, true)

/** Whether the engine lets the user acknowledge and shelve the alarm, given the permission for it. */
export function useOwnAlarms(): (alarm: Pick<ActiveAlarm, 'area'>) => boolean {
  const areas = new Set(useEvent('session', ({ session }) => session?.areas, undefined))
  return ({ area }) => coversArea(areas, area)
}

/**
 * The session, and a function that sets it to the answer of a sign-in or sign-out, which the engine does not repeat as
 * an event.
 */
export function useSession(): [SessionInfo | null, (session: SessionInfo | null) => void] {
  const client = useEngine()
  const redraw = useRedraw()
  const session = useEvent('session', (client) => client.session, null)
  const setSession = useCallback(
    (session: SessionInfo | null) => {
      if (client) client.session = session
      redraw()
    },
    [client, redraw],
  )
  useEffect(() => {
    client?.call('session.info').then(setSession, () => {})
  }, [client, setSession])
  return [session, setSession]
}

/** The present time in milliseconds since 1970, renewed every `ms`. */
export function useNow(ms = 1000): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), ms)
    return () => clearInterval(timer)
  }, [ms])
  return now
}
