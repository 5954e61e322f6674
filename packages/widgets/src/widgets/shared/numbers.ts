import { clamp, finiteNumber } from '@zelmora/basics'
import type { TagValue } from '@zelmora/plugin-api'
import { isIntegerType, type Tag, tighterLimits } from '@zelmora/project-schema'
import type { KeypadLimits, WidgetCtx } from '../../widget-context.ts'
import type { Choice } from '../../writes/write-intents.ts'
import { P } from './definition.ts'

/** What the operator may enter for a tag at one widget: the tighter of the widget's limits and the tag's. */
export function setpointLimits(
  props: Readonly<Record<string, unknown>>,
  tag: (Pick<Tag, 'min' | 'max'> & Partial<Pick<Tag, 'dataType' | 'scaling'>>) | undefined,
): KeypadLimits {
  const own = { min: finiteNumber(props.min), max: finiteNumber(props.max) }
  return {
    ...tighterLimits(own, tag ?? {}),
    isWhole: tag?.dataType && isIntegerType(tag.dataType) && !tag.scaling,
  }
}

/** Why a fraction is not written to a tag that would round it. */
export const NO_DECIMALS = 'No decimals'

export function isAllowed(value: number, { min, max, isWhole }: KeypadLimits): boolean {
  return value >= (min ?? value) && value <= (max ?? value) && (!isWhole || Number.isInteger(value))
}

export function setpointUnits(own: unknown, tagUnits: string | undefined): string {
  return (typeof own === 'string' && own) || tagUnits || ''
}

/** The widget's own units, else those of the tag bound under the key. */
export function units(ctx: Pick<WidgetCtx, 'el' | 'bTag' | 'tag'>, bindKey = 'value'): string {
  return setpointUnits(P<unknown>(ctx, 'units', undefined), ctx.tag(ctx.bTag[bindKey])?.units)
}

const ON = ['true', '1', 'on']
const OFF = ['false', '0', 'off']

/**
 * The value that a choice in a list, which projects hold as text, writes into a tag. `undefined`: the tag cannot take
 * it, so nothing may be written.
 */
export function choiceValue(text: string, tag: Pick<Tag, 'dataType'> | undefined): TagValue | undefined {
  if (tag?.dataType === 'string') return text
  if (tag?.dataType === 'bool') {
    const word = text.trim().toLowerCase()
    return ON.includes(word) || (OFF.includes(word) ? false : undefined)
  }
  return /^-?\d+(\.\d+)?$/.test(text) ? Number(text) : text
}

/** What a switch calls the values of a bool, and of a register that holds one. */
export function switchNames(off: string, on: string): Choice[] {
  return [
    { value: 'false', label: off },
    { value: 'true', label: on },
    { value: '0', label: off },
    { value: '1', label: on },
  ]
}

/** Whether the choice stands for the value that a tag has. */
export function isChosen(text: string, value: TagValue | undefined): boolean {
  if (typeof value === 'boolean') return choiceValue(text, { dataType: 'bool' }) === value
  return text === String(value ?? '')
}

/** How much of a bar from `min` to `max` a value fills. */
export function barFraction(value: number, min: number, max: number): number {
  return clamp((value - min) / (max - min || 1), 0, 1)
}
