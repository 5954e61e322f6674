import { clamp, finiteNumber } from '@zelmora/basics'
import type { Tag } from '@zelmora/project-schema'
import type { WidgetCtx } from '../../widget-context.ts'
import { ownColor } from '../shared/colors.ts'

/** Where a number stands on its scale, and which colour it has. */

type Props = Readonly<Record<string, unknown>>

interface LevelEnds {
  min: number
  max: number
}

/** Values between `lo` and `hi` are normal. Values below `ll` and above `hh` are alarms. */
export interface LevelScale extends LevelEnds {
  lo: number | undefined
  hi: number | undefined
  ll: number | undefined
  hh: number | undefined
}

export type Tone = 'normal' | 'warn' | 'alarm'
type ToneColors = Record<Tone, string>

/** The ends of the scale. The tag's own range holds only where the properties say nothing. */
export function levelEnds(props: Props, tag: Pick<Tag, 'min' | 'max'> | undefined): LevelEnds {
  return {
    min: finiteNumber(props.min ?? tag?.min) ?? 0,
    max: finiteNumber(props.max ?? tag?.max) ?? 100,
  }
}

export function levelScale(props: Props, ends: LevelEnds): LevelScale {
  return {
    ...ends,
    lo: finiteNumber(props.loLimit),
    hi: finiteNumber(props.hiLimit),
    ll: finiteNumber(props.llLimit),
    hh: finiteNumber(props.hhLimit),
  }
}

/** The number that is drawn. On the editor's canvas that is the sample, or else the middle of the scale. */
export function levelReading(
  mode: WidgetCtx['mode'],
  live: number | undefined,
  designed: number | undefined,
  { min, max }: LevelEnds,
): number | undefined {
  return finiteNumber(mode === 'live' ? live : (finiteNumber(designed) ?? (min + max) / 2))
}

/** The place of a value from 0 at `min` to 1 at `max`, which may be the smaller one. */
export function levelFraction(value: number | undefined, { min, max }: LevelEnds): number {
  const span = max - min
  if (value === undefined || span === 0 || !Number.isFinite(span)) return 0
  return clamp((value - min) / span, 0, 1)
}

/**
 * With LL or HH set, L and H are the warning limits. Alone, L and H are the alarm limits, and the warning begins a tenth
 * of the way between them before each.
 */
export function levelTone(value: number | undefined, { min, max, lo, hi, ll, hh }: LevelScale): Tone {
  if (value === undefined) return 'normal'
  const isOutside = (low = -Infinity, high = Infinity) => value < low || value > high
  if (ll !== undefined || hh !== undefined) {
    if (isOutside(ll, hh)) return 'alarm'
    return isOutside(lo, hi) ? 'warn' : 'normal'
  }
  if (isOutside(lo, hi)) return 'alarm'
  const band = Math.abs((hi ?? max) - (lo ?? min)) / 10
  const isNear = (lo !== undefined && value <= lo + band) || (hi !== undefined && value >= hi - band)
  return isNear && band > 0 ? 'warn' : 'normal'
}

export function levelColors(ctx: Pick<WidgetCtx, 'el'>, fallbackNormal: string): ToneColors {
  return {
    normal: ownColor(ctx, 'normalColor') ?? fallbackNormal,
    warn: ownColor(ctx, 'warnColor') ?? 'var(--warn)',
    alarm: ownColor(ctx, 'alarmColor') ?? 'var(--alarm-2)',
  }
}

export function levelFillColor(value: number | undefined, scale: LevelScale, colors: ToneColors): string {
  return colors[levelTone(value, scale)]
}
