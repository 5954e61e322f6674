import { lstatSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

/** What a kiosk lets its operator do, where a file dialog or a browser would be a way out of the application. */

interface Requester {
  kiosk: boolean
  engineer: boolean
}

/** Where an open dialog is refused, a save still ends in the exports folder. */
export function fileDialogRoute(requester: Requester & { kind: 'open' | 'save' }) {
  if (!requester.kiosk || requester.engineer) return 'dialog'
  return requester.kind === 'save' ? 'exports' : 'refuse'
}

export function externalLinkRoute({ kiosk, engineer }: Requester): 'open' | 'refuse' {
  return !kiosk || engineer ? 'open' : 'refuse'
}

/** Who first uses an empty station sets it up. */
export function incomingRoute({ kiosk, engineer, fresh }: Requester & { fresh: boolean }) {
  return !kiosk || engineer || fresh ? 'give' : 'login-first'
}

const LONGEST_NAME = 120
/** On Windows these are devices, whatever follows the first dot. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d) *(\..*)?$/i

/** A file name that is safe on every system. */
export function exportFileName(name: string): string {
  const base = name.replaceAll('\\', '/').replace(/\/+$/, '').replace(/^.*\//s, '')
  const safe = base
    .replace(/[^A-Za-z0-9_.\- ()]+/g, '_')
    .replace(/^[. ]+/, '')
    .slice(0, LONGEST_NAME)
    // Windows drops them, so that another file than the one looked for would be written.
    .replace(/[. ]+$/, '')
  if (!safe) return 'export'
  return DEVICE_NAME.test(safe) ? `_${safe}` : safe
}

/** A path in the station's exports folder that nothing has yet. */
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

/** Also by a link that leads nowhere: writing to it would follow it. */
function isTaken(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined
}
