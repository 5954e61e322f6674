import type { EngineCall, RequestOptions, TagValue } from '@zelmora/plugin-api'
import type { Action, TagMeaning } from '@zelmora/project-schema'
import { pressedSince } from '@zelmora/ui'
import type { EngineClient } from '../engine/engine-client.ts'

/** One write that an operator has asked for. */
export interface WriteIntent {
  /** The place of the action in its list; -1 for a single write. */
  i: number
  tag: string
  /** Absent for a toggle that cannot tell which way to switch. */
  value?: TagValue | undefined
  toggle?: true
  /** What the tag meant when the operator began the entry. */
  meaning?: TagMeaning | undefined
  /** The values from which the operator has chosen. */
  choices?: readonly Choice[] | undefined
}

/** One of the values that an element offers, as text, with the element's name for it. */
export interface Choice {
  value: string
  label: string
}

/** An intent with the confirmation that the engine gave for it. */
export interface ConfirmedIntent extends WriteIntent {
  token?: string | undefined
  expectedOld?: TagValue | undefined
}

/** The screen and the element that a write comes from. */
export interface WriteOrigin {
  screenId: string
  elementId?: string
}

/** Where an entry comes from, and what its tag meant when it began. */
export interface EntryOrigin extends Partial<WriteOrigin> {
  meaning?: TagMeaning | undefined
}

export type CurrentValue = (tag: string) => TagValue | undefined

export const UNKNOWN_TOGGLE =
  'The current value is unknown, so the toggle cannot tell which way to switch. Nothing was written.'

export function toggledValue(value: TagValue | undefined): boolean | undefined {
  return value === undefined || value === null ? undefined : !value
}

/** In ms. Somebody who presses a switch has not yet seen what it has shown for a shorter time. */
const REACTION_MS = 300

/**
 * Answers what the present press on a switch writes: the opposite of what the switch showed when somebody decided to
 * press it. Undefined where the window does not know the tag's value.
 */
export function switchedValue(
  client: Pick<EngineClient, 'wasOn'> | null | undefined,
  tag: string,
): boolean | undefined {
  return toggledValue(client?.wasOn(tag, pressedSince() - REACTION_MS))
}

export function toggleTags(actions: readonly Action[]): string[] {
  return [...new Set(actions.flatMap((action) => (action.type === 'toggle' ? [action.tag] : [])))]
}

export function intentsOf(actions: readonly Action[], current: CurrentValue): WriteIntent[] {
  return actions.flatMap((action, i): WriteIntent[] => {
    switch (action.type) {
      case 'write':
        return [{ i, tag: action.tag, value: action.value }]
      case 'toggle':
        return [{ i, tag: action.tag, value: toggledValue(current(action.tag)), toggle: true }]
      case 'pulse':
        return [{ i, tag: action.tag, value: true }]
      default:
        return []
    }
  })
}

/**
 * Reads the present values from the engine, since a toggle must not rely on what the window was told last. A tag
 * without a value is left out, and so are all tags when the engine does not answer.
 */
export async function readCurrent(
  call: EngineCall,
  names: readonly string[],
  options?: RequestOptions,
): Promise<Map<string, TagValue>> {
  if (names.length === 0) return new Map()
  const rows = await call('tags.read', { names }, options).catch(() => [])
  return new Map(rows.flatMap(({ name, v }) => (v === undefined || v === null ? [] : [[name, v] as const])))
}

export type WriteOutcome =
  | { ok: true }
  /** `askAgain`: the engine wants a new confirmation. */
  | { ok: false; askAgain: boolean; error: string }

export async function writeIntent(
  call: EngineCall,
  { tag, value = null, meaning, token, expectedOld = null }: ConfirmedIntent,
  origin: WriteOrigin,
  options?: RequestOptions,
): Promise<WriteOutcome> {
  const confirm = token === undefined ? undefined : { token, expectedOld }
  try {
    await call('tags.write', { name: tag, value, meaning, ...origin, ...(confirm && { confirm }) }, options)
    return { ok: true }
  } catch (failure) {
    const { code, message } = failureOf(failure)
    return { ok: false, askAgain: wantsConfirmation(code), error: message || 'Write failed' }
  }
}

export function wantsConfirmation(code: string): boolean {
  return code.toLowerCase().startsWith('confirm')
}

export function failureOf(failure: unknown): { code: string; message: string } {
  const { code, message } = (failure ?? {}) as { code?: unknown; message?: unknown }
  return {
    code: typeof code === 'string' ? code : '',
    message: typeof message === 'string' ? message : '',
  }
}
