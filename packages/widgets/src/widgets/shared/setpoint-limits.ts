import type { Tag } from '@zelmora/project-schema'
import type { KeypadLimits } from '../../widget-context.ts'

/** What the operator may enter for a tag at one widget: the tighter of the widget's limits and the tag's. */
export function setpointLimits(
  props: Readonly<Record<string, unknown>>,
  tag: Pick<Tag, 'min' | 'max'> | undefined,
): KeypadLimits {
  const mins = [props.min, tag?.min].filter(isLimit)
  const maxes = [props.max, tag?.max].filter(isLimit)
  return {
    min: mins.length > 0 ? Math.max(...mins) : undefined,
    max: maxes.length > 0 ? Math.min(...maxes) : undefined,
  }
}

function isLimit(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

export function setpointUnits(own: unknown, tagUnits: string | undefined): string {
  return (typeof own === 'string' && own) || tagUnits || ''
}
