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
  const message = failure instanceof Error ? failure.message : String(failure)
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

/** The policy in force; `null` until it is known. */
export function useStationPolicy(): AppliedPolicy | null {
  const [policy, setPolicy] = useState<AppliedPolicy | null>(null)
  useEffect(() => {
    const { zm } = window
    if (!zm) return
    let isOutdated = false
    zm.policy().then(
      (answer) => {
        if (!isOutdated) setPolicy(answer)
      },
      () => {},
    )
    const unsubscribe = zm.onPolicy((pushed) => {
      isOutdated = true
      setPolicy(pushed)
    })
    return () => {
      isOutdated = true
      unsubscribe()
    }
  }, [])
  return policy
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
