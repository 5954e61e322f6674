import { messageOf } from '@zelmora/basics'
import { toast } from '@zelmora/ui'
import type { SystemApi } from '@zelmora/widgets'
import { useEffect, useState } from 'react'
import type { AppInfo, AppliedPolicy, FileFilter, HostApi } from '../../shared/host-api.ts'

/**
 * The functions that only the desktop host has. In a page outside the application this fails, with the text to show.
 */
export function host(): HostApi {
  const { zm } = window
  if (!zm) throw new Error('Only available in the installed application')
  return zm
}

/** Browser bridges put this before the text of a failure. */
const CHANNEL_PREFIX = /^Error invoking remote method '[^']*': (Error: )?/

/** The text to show for a failed call of the host. */
export function ipcError(failure: unknown): string {
  const message = messageOf(failure)
  return message.replace(CHANNEL_PREFIX, '')
}

/** What the host tells of the application; `undefined` until it has answered. */
export function useAppInfo(): AppInfo | undefined {
  const [info, setInfo] = useState<AppInfo>()
  useEffect(() => {
    window.zm?.info().then(setInfo, () => {})
  }, [])
  return info
}

/** A state of the host that changes by itself. */
export interface HostState<State> {
  ask(host: HostApi): Promise<State>
  follow(host: HostApi, take: (state: State) => void): () => void
}

/**
 * Follows a state of the host; `null` until it is known. The setter takes the new state that an action of the host has
 * answered.
 */
export function useHostState<State>(source: HostState<State>): [State | null, (state: State) => void] {
  const [state, setState] = useState<State | null>(null)
  useEffect(() => {
    const { zm } = window
    if (!zm) return
    let isOutdated = false
    const answer = (answered: State) => {
      if (!isOutdated) setState(answered)
    }
    source.ask(zm).then(answer, () => {})
    const unsubscribe = source.follow(zm, (pushed) => {
      isOutdated = true
      setState(pushed)
    })
    return () => {
      isOutdated = true
      unsubscribe()
    }
  }, [source])
  return [state, setState]
}

const POLICY: HostState<AppliedPolicy> = {
  ask: (host) => host.policy(),
  follow: (host, take) => host.onPolicy(take),
}

/** The policy in force; `null` until it is known. */
export function useStationPolicy(): AppliedPolicy | null {
  return useHostState(POLICY)[0]
}

export const CSV_FILTERS: FileFilter[] = [{ name: 'CSV', extensions: ['csv'] }]

/** How screens and their widgets save a file. */
export function runtimeSaveFile(save: HostApi['saveFile']): NonNullable<SystemApi['saveFile']> {
  return (name, content) => save({ name, content, ...(/\.csv$/i.test(name) && { filters: CSV_FILTERS }) })
}

/**
 * Saves a file through the host, and answers its path. A failure is shown, so that nobody leaves with an empty stick.
 * Whoever cancels sees nothing.
 *
 *   const path = await saveOrTell((host) => host.savePdf({ name, html }))
 */
export async function saveOrTell(save: (host: HostApi) => Promise<string | null>): Promise<string | null> {
  try {
    return await save(host())
  } catch (failure) {
    toast('err', 'Export failed', ipcError(failure))
    return null
  }
}
