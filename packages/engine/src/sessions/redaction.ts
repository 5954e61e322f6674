import type { AlarmNotify, Project } from '@zelmora/project-schema'

/**
 * What a session without the permission "engineer" does not get to read: addresses, header values, password names
 * and other secret-like settings, and all but the leading code of a device error.
 */

/** Keys whose texts, lists and records are left out. The whole key has to match, in any letter case. */
const SECRET_KEY = new Set([
  'secret',
  'secrets',
  'secretref',
  'secretrefs',
  'password',
  'passwd',
  'passphrase',
  'token',
  'tokens',
  'accesstoken',
  'refreshtoken',
  'apikey',
  'api_key',
  'clientsecret',
  'privatekey',
  'authorization',
  'auth_token',
  'credential',
  'credentials',
  'webhook',
  'webhookurl',
  'webhookurls',
  'hash',
  'pinhash',
  'pin_hash',
  'passwordhash',
  'phc',
])

/** Shorter values are too common in ordinary texts to be cut out of them. */
const SHORTEST_KNOWN_VALUE = 4

/** A copy of a JSON value without its secret-like entries. */
export function stripSecretKeys<Value>(value: Value): Value {
  return strip(value) as Value
}

function strip(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(strip)
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value).filter(
    ([key, entry]) => !(SECRET_KEY.has(key.toLowerCase()) && mayHoldSecret(entry)),
  )
  return Object.fromEntries(entries.map(([key, entry]) => [key, strip(entry)]))
}

function mayHoldSecret(value: unknown): boolean {
  return typeof value === 'string' || (typeof value === 'object' && value !== null)
}

/** A copy of a project without secret-like entries; of an alarm's notification only whether it is on remains. */
export function redactProjectSecrets(project: Project): Project {
  const alarmClasses = project.alarmClasses.map((alarmClass) => {
    const { notify } = alarmClass
    if (!notify) return alarmClass
    return { ...alarmClass, notify: typeof notify.enabled === 'boolean' ? { enabled: notify.enabled } : {} }
  })
  return stripSecretKeys({ ...project, alarmClasses })
}

/** Cuts an alarm class's webhook address and header values, and every other address, out of a text. */
export function scrubNotifyText(text: string, notify: AlarmNotify | undefined): string {
  const { webhookUrl = '', headers = {} } = notify ?? {}
  const known = [webhookUrl, webhookUrl.trim(), ...Object.values(headers)]
    .filter((value) => value.trim().length >= SHORTEST_KNOWN_VALUE)
    // The longest first: a shorter value inside a longer one would leave pieces of that one.
    .sort((a, b) => b.length - a.length)
  return redactUrlsIn(known.reduce((rest, value) => rest.replaceAll(value, '[redacted]'), text))
}

/**
 * An address in a text. The search begins only where a run of scheme characters does: a long text without an address
 * would otherwise be searched again from each of its letters.
 */
const ADDRESS = /(?<![a-z0-9+.-])([0-9+.-]*)([a-z][a-z0-9+.-]*:\/\/[^\s"'<>]+)/gi

function redactUrlsIn(text: string): string {
  return text.replace(ADDRESS, (_all, before: string, url: string) => before + redactUrl(url))
}

/** Scheme and host of an address: user, password, path and query are gone. */
export function redactUrl<Url extends string | undefined>(url: Url): Url | string {
  if (!url) return url
  if (!URL.canParse(url)) return '(invalid URL)'
  const { protocol, host } = new URL(url)
  return `${protocol}//${host}/…`
}

/** The code at the beginning of a device error, such as "ECONNREFUSED: connect …". */
export function causeCode(cause: string): string {
  const code = cause
    .replace(/^retrying(?: in \d+ s)?: /, '')
    .split(':', 1)[0]!
    .trim()
  return /^[a-z][a-z0-9_]{0,63}$/i.test(code) ? code : 'DriverError'
}

/** A copy of connection states with each last error cut to its code. */
export function redactConnectionStates<State extends { diag: { lastError?: string | undefined } }>(
  states: readonly State[],
): State[] {
  return states.map((state) => {
    const { lastError } = state.diag
    return lastError === undefined
      ? state
      : { ...state, diag: { ...state.diag, lastError: causeCode(lastError) } }
  })
}
