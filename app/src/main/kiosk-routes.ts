import { lstatSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

/** What operators may do on a kiosk, where a file dialog or a browser would be a way out of the application. */

interface Requester {
  kiosk: boolean
  engineer: boolean
}

/** Where a dialog is refused, a file can still be saved in the exports folder. */
export function fileDialogRoute(requester: Requester & { kind: 'open' | 'save' }) {
  if (!requester.kiosk || requester.engineer) return 'dialog'
  return requester.kind === 'save' ? 'exports' : 'refuse'
}

export function externalLinkRoute({ kiosk, engineer }: Requester): 'open' | 'refuse' {
  return !kiosk || engineer ? 'open' : 'refuse'
}

/** Whether a file may be handed over. On an empty station it may, since whoever uses that first sets it up. */
export function incomingRoute({ kiosk, engineer, fresh }: Requester & { fresh: boolean }) {
  return !kiosk || engineer || fresh ? 'give' : 'login-first'
}

const LONGEST_NAME = 120
/** These names stand for devices on Windows, whatever follows their first dot. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d) *(\..*)?$/i

/** A file name that is safe on every system. */
export function exportFileName(name: string): string {
  const base = name.replaceAll('\\', '/').replace(/\/+$/, '').replace(/^.*\//s, '')
  const safe = base
    .replace(/[^A-Za-z0-9_.\- ()]+/g, '_')
    .replace(/^[. ]+/, '')
    .slice(0, LONGEST_NAME)
    // Windows drops these characters, so that the file would get another name than the one that was found free.
    .replace(/[. ]+$/, '')
  if (!safe) return 'export'
  return DEVICE_NAME.test(safe) ? `_${safe}` : safe
}

/** A path in the station's exports folder at which there is nothing yet. */
export function kioskExportPath(dataDir: string, name: string): string {
  const folder = join(dataDir, 'exports')
  mkdirSync(folder, { recursive: true })
  const fileName = exportFileName(name)
  const dot = fileName.lastIndexOf('.')
  const stem = dot < 0 ? fileName : fileName.slice(0, dot) || 'export'
  const extension = dot < 0 ? '' : fileName.slice(dot)
  let path = join(folder, fileName)
  for (let number = 2; isTaken(path); number += 1) path = join(folder, `${stem} (${number})${extension}`)
  return path
}

/** Also true for a link that leads nowhere, since a file written there would be created at its target. */
function isTaken(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined
}
