import { messageOf } from '@zelmora/project-schema'
import { toast } from '@zelmora/ui'
import type { SystemApi } from '@zelmora/widgets'
import { useEffect, useState } from 'react'
import type { AppInfo, AppliedPolicy, FileFilter, HostApi } from '../../shared/host-api.ts'

/** For what only the desktop host can do. Fails with the text to show in a page outside the application. */
export function host(): HostApi {
  const { zm } = window
  if (!zm) throw new Error('Only available in the installed application')
  return zm
}

/** Browser bridges put the name of their channel before the text. */
const CHANNEL_PREFIX = /^Error invoking remote method '[^']*': (Error: )?/

/** The text to show for a failed call of the host. */
export function ipcError(failure: unknown): string {
  const message = messageOf(failure)
  return message.replace(CHANNEL_PREFIX, '')
}

/** `undefined` until it is known. */
export function useAppInfo(): AppInfo | undefined {
  const [info, setInfo] = useState<AppInfo>()
  useEffect(() => {
    window.zm?.info().then(setInfo, () => {})
  }, [])
  return info
}

/** Something of the host that changes by itself. */
export interface HostState<State> {
  ask(host: HostApi): Promise<State>
  follow(host: HostApi, take: (state: State) => void): () => void
}

/** `null` until it is known. The setter takes what an action of the host answers. */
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
 * Saves through the host and answers the path. A failure is told, so that nobody leaves with an empty stick; whoever
 * cancels hears nothing.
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
