import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { within } from '@zelmora/basics'
import type { NotifyResult, TagValue } from '@zelmora/plugin-api'
import type { AlarmNotify } from '@zelmora/project-schema'

/** What a webhook is told. The default body keeps the order of the fields. */
export interface NotifyPayload {
  event: 'ACTIVE' | 'TEST'
  key: string
  tag: string
  alarmId: string
  classId: string
  priority: number
  message: string
  value: TagValue
  /** Milliseconds since 1970. */
  ts: number
}

/** The fields that a template may name as "{{field}}". */
const PLACEHOLDERS: ReadonlySet<string> = new Set<keyof NotifyPayload>([
  'key',
  'tag',
  'alarmId',
  'classId',
  'priority',
  'message',
  'value',
  'ts',
  'event',
])

const ANSWER_TIMEOUT_MS = 5000

interface NotifyOptions {
  log?: (text: string) => void
  timeoutMs?: number
  /** Finds the address of a host. */
  find?: (host: string) => Promise<unknown>
}

/** The searches for addresses that are under way, by host name. */
const searches = new Map<string, Promise<unknown>>()

/** The class's template filled in, as JSON; the payload itself without a template or when it gives broken JSON. */
export function buildNotifyBody(settings: AlarmNotify | undefined, payload: NotifyPayload): string {
  const template = settings?.payloadTemplate?.trim()
  if (!template) return JSON.stringify(payload)

  const filled = template.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) =>
    PLACEHOLDERS.has(name) ? String(payload[name as keyof NotifyPayload] ?? '') : placeholder,
  )
  const trimmed = filled.trim()
  if (!/^[{[]/.test(trimmed)) return JSON.stringify({ text: filled, ...payload })
  try {
    JSON.parse(trimmed)
    return trimmed
  } catch {
    return JSON.stringify(payload)
  }
}

/** Posts an alarm to its class's webhook, once. Every failure is a result, never an exception. */
export async function notifyAlarmActive(
  settings: AlarmNotify | undefined,
  payload: NotifyPayload,
  { log, timeoutMs = ANSWER_TIMEOUT_MS, find = lookup }: NotifyOptions = {},
): Promise<NotifyResult> {
  const bodyPreview = buildNotifyBody(settings, payload)
  if (!settings?.enabled) return { status: 'skipped', reason: 'notify disabled', bodyPreview }
  const url = settings.webhookUrl?.trim()
  if (!url) {
    log?.(`alarm notify dry-run (no webhook): ${payload.key} — ${payload.message}`)
    return { status: 'skipped', reason: 'webhookUrl unset (dry-run)', bodyPreview }
  }
  if (typeof fetch !== 'function') return { status: 'failed', error: 'fetch unavailable', bodyPreview }

  try {
    const headers = new Headers({ 'content-type': 'application/json', accept: 'application/json' })
    for (const [name, value] of Object.entries(settings.headers ?? {})) headers.set(name, value)
    const signal = AbortSignal.timeout(timeoutMs)
    await within(timeoutMs, searchFor(new URL(url), find), tooLate)
    const response = await fetch(url, {
      method: 'POST',
      headers,
      body: bodyPreview,
      // A followed redirect would arrive as a GET without the body and carry the headers to another server.
      redirect: 'manual',
      signal,
    })
    // The connection stays taken until the unread body is given up.
    response.body?.cancel().catch(() => {})
    if (response.ok) return { status: 'posted', statusCode: response.status, bodyPreview }
    log?.(`alarm notify failed: ${payload.key} HTTP ${response.status}`)
    return { status: 'failed', error: `HTTP ${response.status}`, bodyPreview }
  } catch (error) {
    const reason = failureText(error)
    log?.(`alarm notify failed: ${payload.key} ${reason}`)
    return { status: 'failed', error: reason, bodyPreview }
  }
}

/**
 * Completes once the host's address is known. The system searches for few at a time, and takes 10 s for a name that
 * nobody answers for: all calls to a host share one search, so that they hold up no other host's.
 */
function searchFor({ hostname }: URL, find: (host: string) => Promise<unknown>): Promise<unknown> {
  // An address stands for itself, and one of IPv6 comes in brackets.
  if (hostname.startsWith('[') || isIP(hostname)) return Promise.resolve()
  const search = searches.get(hostname) ?? find(hostname).finally(() => searches.delete(hostname))
  searches.set(hostname, search)
  return search
}

function tooLate(): never {
  throw new DOMException('The host was not found in time', 'TimeoutError')
}

/** A code such as "ECONNREFUSED". The full message may name the address, which not everyone may see. */
function failureText(error: unknown): string {
  if (!(error instanceof Error)) return 'Error'
  const { code } = (error.cause ?? error) as { code?: unknown }
  return typeof code === 'string' ? code : error.name
}
