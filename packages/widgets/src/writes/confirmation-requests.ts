import type { EngineCall, TagValue } from '@zelmora/plugin-api'
import {
  type ConfirmMode,
  decimalsOf,
  type Element,
  effectiveConfirm,
  type Project,
  type Tag,
} from '@zelmora/project-schema'
import { fmtValue, stateName } from '../values/value-format.ts'
import { isChosen } from '../widgets/shared/numbers.ts'
import {
  type ConfirmedIntent,
  type CurrentValue,
  failureOf,
  toggledValue,
  UNKNOWN_TOGGLE,
  type WriteIntent,
  type WriteOrigin,
} from './write-intents.ts'

/** One line of the confirmation dialog. */
export interface ConfirmLine extends ConfirmedIntent {
  label: string
  mode: ConfirmMode
  old: TagValue | undefined
  /** The old and the new value as they are shown. */
  from: string
  to: string
  /** Why the line cannot be written. */
  error?: string
}

type TagOf = (name: string) => Tag | undefined
type ConfirmingElement = Pick<Element, 'type' | 'confirmOverride'>

function confirmModeFor(
  project: Pick<Project, 'settings'>,
  tag: Tag | undefined,
  element?: ConfirmingElement,
): ConfirmMode {
  if (tag) return effectiveConfirm(project, tag, element)
  const override = element?.confirmOverride ?? 'inherit'
  return override === 'inherit' ? 'none' : override
}

export function dialogNeeded(
  project: Pick<Project, 'settings'>,
  tagOf: TagOf,
  element: (ConfirmingElement & Pick<Element, 'props'>) | undefined,
  intents: readonly WriteIntent[],
): boolean {
  if (element?.confirmOverride === 'none') return false
  const prompt = element?.props.confirm
  if (typeof prompt === 'string' && prompt.trim() !== '') return true
  return intents.some(({ tag }) => confirmModeFor(project, tagOf(tag), element) !== 'none')
}

export function linesOf(
  project: Pick<Project, 'settings'>,
  tagOf: TagOf,
  element: ConfirmingElement | undefined,
  intents: readonly WriteIntent[],
  current: CurrentValue,
  locale?: string,
): ConfirmLine[] {
  return intents.map((intent) => {
    const tag = tagOf(intent.tag)
    const old = current(intent.tag)
    return {
      ...intent,
      label: tag?.description || intent.tag,
      mode: confirmModeFor(project, tag, element),
      old,
      ...shownChange(old, intent.value, tag, intent, locale),
    }
  })
}

/** A value as text: by its name where it has one, and first by the name that the operator has just chosen. */
function shownValue(
  value: TagValue | undefined,
  tag: Tag | undefined,
  { choices = [] }: Pick<WriteIntent, 'choices'>,
  locale?: string,
  decimals?: number,
): string {
  const choice = choices.find((choice) => choice.label !== choice.value && isChosen(choice.value, value))
  const name = choice?.label ?? stateName(value, tag)
  if (name !== undefined) return name
  return fmtValue(value === undefined ? undefined : { v: value }, tag, decimals, undefined, locale)
}

/** A value as text without any rounding, since the operator confirms the very number that is written. */
function shownInFull(
  value: TagValue | undefined,
  tag: Tag | undefined,
  intent: Pick<WriteIntent, 'choices'>,
  locale?: string,
): string {
  const isNumber = typeof value === 'number' && Number.isFinite(value)
  return shownValue(value, tag, intent, locale, isNumber ? decimalsOf(value, tag?.decimals ?? 1) : undefined)
}

/** The old value is as short as on the screen, unless the change would not be seen. */
function shownChange(
  old: TagValue | undefined,
  value: TagValue | undefined,
  tag: Tag | undefined,
  intent: Pick<WriteIntent, 'choices'>,
  locale?: string,
): Pick<ConfirmLine, 'from' | 'to'> {
  const to = shownInFull(value, tag, intent, locale)
  const from = shownValue(old, tag, intent, locale)
  return { from: from === to ? shownInFull(old, tag, intent, locale) : from, to }
}

const KEEPS_CHANGING = 'The value keeps changing. Cancel, check the value and try again.'

/** Asks the engine for the confirmation of each line. Never fails: a refusal is the line's error. */
export function requestTokens(
  call: EngineCall,
  lines: readonly ConfirmLine[],
  origin: WriteOrigin,
  tagOf: TagOf = () => undefined,
  locale?: string,
): Promise<ConfirmLine[]> {
  return Promise.all(
    lines.map((line) =>
      requestToken(call, line, origin, tagOf(line.tag), locale).catch((failure: unknown) => {
        const { code, message } = failureOf(failure)
        // An engine that does not know this method takes the write without a token.
        return code === 'unknown_method' ? line : { ...line, error: message || 'Refused' }
      }),
    ),
  )
}

async function requestToken(
  call: EngineCall,
  line: ConfirmLine,
  origin: WriteOrigin,
  tag: Tag | undefined,
  locale: string | undefined,
  isSecond = false,
): Promise<ConfirmLine> {
  const { value, meaning } = line
  if (value === undefined) return { ...line, error: UNKNOWN_TOGGLE }
  const reply = await call('confirm.request', { name: line.tag, value, meaning, ...origin })
  const old = reply.mode === 'none' ? reply.old : reply.expectedOld

  // The engine converts the value to the tag's type, and so may write another one than was entered.
  const checked = { ...line, old, ...shownChange(old, reply.value, tag, line, locale) }
  if (line.toggle) {
    const toggled = toggledValue(old)
    if (toggled === undefined) return { ...checked, error: UNKNOWN_TOGGLE }
    if (toggled !== value) {
      if (isSecond) return { ...checked, error: KEEPS_CHANGING }
      return requestToken(call, { ...checked, value: toggled }, origin, tag, locale, true)
    }
  }
  return reply.mode === 'none' ? checked : { ...checked, token: reply.token, expectedOld: reply.expectedOld }
}
