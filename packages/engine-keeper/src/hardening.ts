import { type KeyPattern, type KeyPress, matchesKey } from '@zelmora/desktop'

/** The application shows its own pages and nothing else, and a kiosk has no key that leaves it. */

const PAGE_POLICY =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; " +
  "font-src 'self' data:; connect-src 'self'"
/** A page server under development reloads its pages by inline scripts and sockets. */
const DEVELOPMENT_POLICY =
  "default-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; " +
  "connect-src 'self' http://localhost:* http://127.0.0.1:* ws://localhost:* ws://127.0.0.1:*"

export function contentSecurityPolicy(devAddress: string | undefined): string {
  return devAddress ? DEVELOPMENT_POLICY : PAGE_POLICY
}

const DEVELOPER_KEYS: KeyPattern[] = [
  { key: 'F12' },
  { key: 'i', mod: true, shift: true },
  { key: 'j', mod: true, shift: true },
  { key: 'c', mod: true, shift: true },
  { key: 'i', mod: true, alt: true },
  // Reloading, and the page's source.
  { key: 'r', mod: true },
  { key: 'F5' },
  { key: 'u', mod: true },
]
/** Keys that close the window, end the application or leave full screen. */
const KIOSK_KEYS: KeyPattern[] = [
  { key: 'F4', alt: true },
  { key: 'w', mod: true },
  { key: 'q', mod: true },
  { key: 'F11' },
  { key: 'r', mod: true, shift: true },
]

interface InputRules {
  kiosk: boolean
  devTools: boolean
}

export function blockedKeys({ kiosk, devTools }: InputRules): KeyPattern[] {
  return [...(devTools ? [] : DEVELOPER_KEYS), ...(kiosk ? KIOSK_KEYS : [])]
}

export function shouldBlockInput(press: KeyPress, rules: InputRules): boolean {
  return blockedKeys(rules).some((pattern) => matchesKey(press, pattern))
}

/** Whether the browser's developer tools may open. On a kiosk, only whoever starts the application may allow them. */
export function devToolsAllowed(
  packaged: boolean,
  kiosk: boolean,
  env: Record<string, string | undefined> = process.env,
): boolean {
  return env.ZM_DEV === '1' || (!packaged && !kiosk)
}
