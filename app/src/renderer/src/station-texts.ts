import type { Inspect } from '@zelmora/plugin-api'
import type { PolicyLayer } from '@zelmora/project-schema'
import { parseHotkey } from '@zelmora/widgets'
import { PLATFORM_URL } from '../../shared/host-api.ts'

/** Words for the station, its policy and its first project, which several pages use. */

export const SOURCE_LABEL: Record<PolicyLayer, string> = {
  default: 'default',
  project: 'project',
  'project.perOs': 'project (this OS)',
  site: 'site.json',
  cli: 'command line',
}

const GESTURE_LABEL = 'five taps in a corner'

/** A hotkey as people write it on a `platform`, which is named as Node does; empty without a hotkey. */
export function formatHotkey(text: string | null | undefined, platform: string): string {
  const hotkey = parseHotkey(text ?? '')
  if (!hotkey) return ''
  const isMac = platform === 'darwin'
  const names = isMac ? ['⌃', '⌥', '⇧', '⌘'] : ['Ctrl', 'Alt', 'Shift', platform === 'win32' ? 'Win' : 'Meta']
  const held = [hotkey.ctrl, hotkey.alt, hotkey.shift, hotkey.meta]
  const key = hotkey.key.charAt(0).toUpperCase() + hotkey.key.slice(1)
  return [...names.filter((_, index) => held[index]), key].join(isMac ? '' : '+')
}

/** How the station console is opened, in short; `null` when the window itself has no way. */
export function consoleShortcut(
  openers: { hotkey?: string | null | undefined; gesture: boolean },
  platform: string,
): string | null {
  return formatHotkey(openers.hotkey, platform) || (openers.gesture ? GESTURE_LABEL : null)
}

/** Who may open a file to deploy: an engineer, and anyone while the station is fresh. */
export function deployGate({ fresh, engineer }: { fresh: boolean; engineer: boolean }) {
  return fresh || engineer ? 'dialog' : 'login-first'
}

export const PASSWORDS_FROM_STUDIO =
  'Passwords are set in Zelmora Studio, Users, and reach this station with the next deploy.'

export function deployToastText(project: string, shortcut: string | null): { title: string; desc?: string } {
  return { title: `${project} is running.`, ...(shortcut && { desc: `Station console: ${shortcut}` }) }
}

export function accountsLine(accounts: Inspect['accounts'] | undefined): string | null {
  if (!accounts) return null
  const { total, canSignIn } = accounts
  return `${total} user${total === 1 ? '' : 's'} from Studio, ${canSignIn} can sign in`
}

/** Where the station looks for its site file. */
export function siteJsonPlace(platform: string, dataDir?: string): string {
  if (platform !== 'darwin') return 'next to the Runtime or in the data folder'
  return dataDir ? `in the data folder (${dataDir})` : 'in the data folder'
}

export function pairLabel(serverUrl: string | undefined): string {
  const given = serverUrl && URL.canParse(serverUrl) ? new URL(serverUrl).host : ''
  return `Pair with ${given || new URL(PLATFORM_URL).host}`
}
