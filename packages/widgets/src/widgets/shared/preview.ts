/*
 * Works out what a widget shows in the editor, without live values. A sample is derived from the
 * bound tag, then the element's design state may replace its value and set fault and quality. The
 * result is also offered in the shape of a live value and as a number, so a drawing can treat both
 * modes alike.
 */
import { isRecord } from '@zelmora/basics'
import type { Quality, Vqt } from '@zelmora/plugin-api'
import type { Tag } from '@zelmora/project-schema'
import { num } from '../../values/value-format.ts'
import type { KeypadLimits, WidgetCtx } from '../../widget-context.ts'

/** What widgets show on the editor's canvas, where no engine gives them values. */

type Scalar = number | boolean | string

export interface DesignPreview {
  value: Scalar | undefined
  fault: boolean
  quality: Quality
  valueSet: boolean
  /** Whether the engineer has chosen the value. */
  explicit: boolean
}

type PreviewCtx = Pick<WidgetCtx, 'el' | 'bTag' | 'tag'>

/** A plausible value of a tag, the same on every canvas. */
export function designSample(tag: Tag | undefined, fallback: KeypadLimits = {}): Scalar | undefined {
  // Without a tag there is no sample, even if a fallback range is given.
  if (!tag) return undefined
  const { name, dataType, source, scaling, min, max } = tag
  const initial = source.type === 'memory' ? source.initial : undefined
  if (dataType === 'bool') return typeof initial === 'boolean' ? initial : false
  if (dataType === 'string') return initial === undefined ? name : String(initial)
  if (typeof initial === 'number') return initial

  let [low, high] = [fallback.min ?? 0, fallback.max ?? 100]
  // Scaling wins over the tag's limits, which count only as a pair: a tag with just a minimum
  // keeps the fallback range.
  if (scaling) [low, high] = [scaling.euMin, scaling.euMax]
  else if (min !== undefined && max !== undefined) [low, high] = [min, max]
  // The remainder is 0 to 400, so the value lies 35% to 75% up the range. "Tank.Level" leaves 29,
  // which gives 37.9 between 0 and 100.
  const value = low + (high - low) * (0.35 + (nameHash(name) % 401) / 1000)
  return dataType.startsWith('float') ? Math.round(value * 10) / 10 : Math.round(value)
}

function nameHash(name: string): number {
  let hash = 2_166_136_261
  for (let index = 0; index < name.length; index++) {
    hash = Math.imul(hash ^ name.charCodeAt(index), 16_777_619)
  }
  // Makes the signed 32-bit result non-negative; a negative remainder would push samples below the
  // 35% mark.
  return hash >>> 0
}

export function designPreview(ctx: PreviewCtx, bindKey: string, range?: KeypadLimits): DesignPreview {
  const sampled = scalar(designSample(ctx.tag(ctx.bTag[bindKey]), range))
  const preview: DesignPreview = {
    value: sampled,
    fault: false,
    quality: 'good',
    valueSet: sampled !== undefined,
    explicit: false,
  }
  const { designState } = ctx.el.props
  // A design state in text form sets only the fault; "running" or "open" leaves the sampled value
  // as it is.
  if (typeof designState === 'string') return { ...preview, fault: designState === 'fault' }
  if (!isRecord(designState)) return preview

  const { value, fault, quality } = designState
  preview.fault = fault === true || fault === 1 || fault === 'true' || fault === 'fault'
  if (quality === 'bad' || quality === 'uncertain') preview.quality = quality
  // Fault and quality are already set here, so they apply to the sampled value too.
  if (value === undefined || value === null) return preview
  const chosen = scalar(value)
  // A value that is no scalar, such as an object or NaN, leaves the preview without a value
  // instead of returning to the sample.
  return { ...preview, value: chosen, valueSet: chosen !== undefined, explicit: chosen !== undefined }
}

function scalar(value: unknown): Scalar | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  return typeof value === 'boolean' || typeof value === 'string' ? value : undefined
}

export function previewOn(value: unknown): boolean {
  return Boolean(value)
}

/** The preview in the form of a live value; `undefined` when there is nothing to show. */
export function dv(ctx: PreviewCtx, bindKey: string, range?: KeypadLimits): Vqt | undefined {
  const { value, quality } = designPreview(ctx, bindKey, range)
  // Tests for undefined alone, since 0 and false are values to show.
  return value === undefined ? undefined : { v: value, q: quality, ts: 0 }
}

export function dnum(ctx: PreviewCtx, bindKey: string, range?: KeypadLimits): number | undefined {
  return num(dv(ctx, bindKey, range))
}
