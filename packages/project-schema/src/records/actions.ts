import * as z from 'zod'
import { id, ident, limitedText, ParamValue, tagRef, wholeNumber } from './vocabulary.ts'

/**
 * One step that an element event or an alarm's Loop-In runs. A `target` names a screen slot of the layout screen in
 * use; absent, it is the slot "main".
 */
export const Action = z.discriminatedUnion('type', [
  z.object({ type: z.literal('navigate'), screenId: id, target: ident.optional() }),
  z.object({ type: z.literal('write'), tag: tagRef, value: ParamValue }),
  z.object({ type: z.literal('toggle'), tag: tagRef }),
  z.object({ type: z.literal('pulse'), tag: tagRef, ms: wholeNumber.min(50).default(500) }),
  /** Writes true while the element is pressed, and then the safe value. */
  z.object({
    type: z.literal('momentary'),
    tag: tagRef,
    /** Absent for false. */
    safeValue: ParamValue.optional(),
    /** The shortest time on: a shorter tap is held until it has passed. */
    pulseMs: wholeNumber.min(50).max(60_000).optional(),
    /** The engine releases a hold after that long. */
    maxHoldMs: wholeNumber.min(100).max(3_600_000).optional(),
  }),
  z.object({ type: z.literal('setpoint'), tag: tagRef }),
  z.object({ type: z.literal('script'), scriptId: id }),
  z.object({
    type: z.literal('openPopup'),
    screenId: id,
    params: z.record(z.string(), ParamValue).default({}),
  }),
  z.object({ type: z.literal('closePopup') }),
  z.object({ type: z.literal('back'), target: ident.optional() }),
  z.object({ type: z.literal('forward'), target: ident.optional() }),
  z.object({ type: z.literal('home'), target: ident.optional() }),
  z.object({ type: z.literal('login') }),
  z.object({ type: z.literal('logout') }),
  z.object({ type: z.literal('changePassword') }),
  z.object({ type: z.literal('switchUser') }),
  z.object({ type: z.literal('openStationConsole') }),
  z.object({ type: z.literal('setTheme'), theme: z.enum(['light', 'dark', 'toggle']) }),
  /** A language of the project, or "toggle" for the next one. */
  z.object({ type: z.literal('setLocale'), locale: limitedText(1, 16) }),
])
export type Action = z.infer<typeof Action>

/** The actions that write no tag. "script" is not among them: the script may write. */
export const NON_WRITING_ACTIONS = [
  'navigate',
  'openPopup',
  'closePopup',
  'back',
  'forward',
  'home',
  'login',
  'logout',
  'changePassword',
  'switchUser',
  'openStationConsole',
  'setTheme',
  'setLocale',
] as const satisfies readonly Action['type'][]

export interface MomentaryParams {
  /** Written when the hold ends. */
  safeValue: number | boolean | string
  /** The shortest on-time, in milliseconds. */
  pulseMs: number
  /** After so many milliseconds the engine ends the hold; null for no limit. */
  maxHoldMs: number | null
}

export function momentaryParams(action: Extract<Action, { type: 'momentary' }>): MomentaryParams {
  return {
    safeValue: action.safeValue ?? false,
    pulseMs: action.pulseMs ?? 0,
    maxHoldMs: action.maxHoldMs ?? null,
  }
}
