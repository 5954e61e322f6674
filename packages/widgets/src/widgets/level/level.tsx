/*
 * Turns an element's properties, tag and bound value into the plain values that LevelGraphic
 * draws. The ends of the scale are worked out first, since the scale, the reading and the fraction
 * all take them, and the fill colour follows from reading, scale and colours. The small functions
 * before Level map stored properties of unknown type to a valid choice. In live mode the reading
 * comes from the binding, otherwise from the design preview.
 */
import { finiteNumber } from '@zelmora/basics'
import { ChartColumnIcon } from 'lucide-react'
import { fmtValue, num } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { dynFill, dynStroke, ownColor } from '../shared/colors.ts'
import {
  DESIGN_PREVIEW,
  isShown,
  LEVEL_COLOR_PROPS,
  LIMIT_PROPS,
  type Option,
  SHOW_LABEL,
  SHOW_VALUE,
  type WidgetDef,
} from '../shared/definition.ts'
import { QualityBox } from '../shared/frames.tsx'
import { units } from '../shared/numbers.ts'
import { dnum } from '../shared/preview.ts'
import { L } from '../shared/texts.ts'
import { LevelGraphic, type Look, type Opening } from './graphics.tsx'
import { levelColors, levelEnds, levelFillColor, levelFraction, levelReading, levelScale } from './scale.ts'

/**
 * A value added here also needs a place in the Look type, in lookOf and in GRAPHICS; until lookOf
 * knows it, it is drawn as a bar.
 */
const LOOKS: Option[] = [
  { value: 'bar', label: 'Bar' },
  { value: 'vessel', label: 'Vessel' },
  { value: 'arc', label: 'Arc' },
]
const ORIENT: Option[] = [
  { value: 'horizontal', label: 'Horizontal' },
  { value: 'vertical', label: 'Vertical' },
]
const DIRECTION: Option[] = [
  { value: 'forward', label: 'Forward' },
  { value: 'reverse', label: 'Reverse' },
]
const OPENING: Option[] = [
  { value: 'up', label: 'Up' },
  { value: 'right', label: 'Right' },
  { value: 'down', label: 'Down' },
  { value: 'left', label: 'Left' },
]
const BAR_STYLE: Option[] = [
  { value: 'fill', label: 'Fill' },
  { value: 'pointer', label: 'Pointer' },
]

export const level: WidgetDef = {
  type: 'core.level',
  name: 'Level',
  category: 'Indicators',
  icon: ChartColumnIcon,
  size: [240, 96],
  scaleWithBox: true,
  description: 'Bar, vessel, or arc on one scale',
  props: [
    { key: 'look', label: 'Look', kind: 'select', default: 'bar', options: LOOKS },
    {
      key: 'orientation',
      label: 'Orientation',
      kind: 'select',
      default: 'horizontal',
      options: ORIENT,
      help: 'Bar defaults to horizontal. A vessel with no orientation is vertical. An arc ignores this.',
    },
    {
      key: 'direction',
      label: 'Direction',
      kind: 'select',
      default: 'forward',
      options: DIRECTION,
      help: 'Forward is left to right, bottom to top, or clockwise. Reverse is the opposite.',
    },
    {
      key: 'opening',
      label: 'Opening',
      kind: 'select',
      default: 'up',
      options: OPENING,
      help: 'Where the arc faces. Used only when look is arc.',
    },
    {
      key: 'barStyle',
      label: 'Bar style',
      kind: 'select',
      default: 'fill',
      options: BAR_STYLE,
      help: 'Fill grows with the value. Pointer is a marker. On an arc, fill paints the sweep and pointer paints the needle.',
    },
    { key: 'label', label: 'Label', kind: 'text', default: 'Level' },
    SHOW_LABEL,
    SHOW_VALUE,
    { key: 'showTicks', label: 'Show ticks', kind: 'bool', default: true, group: 'Chrome' },
    { key: 'min', label: 'Min', kind: 'number', default: 0 },
    { key: 'max', label: 'Max', kind: 'number', default: 100 },
    ...LIMIT_PROPS,
    { key: 'units', label: 'Units', kind: 'text' },
    { key: 'decimals', label: 'Decimals', kind: 'number', min: 0, max: 10, step: 1 },
    ...LEVEL_COLOR_PROPS,
    { key: 'strokeColor', label: 'Stroke', kind: 'color', group: 'Colours' },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'Value', types: ['number'] }],
  render: Level,
}

/**
 * Missing or unknown input falls back to the bar, because LevelGraphic looks the result up in
 * GRAPHICS, and a key that is absent there has no component to render.
 */
function lookOf(value: unknown): Look {
  return value === 'vessel' || value === 'arc' ? value : 'bar'
}

/**
 * An unknown opening becomes up; otherwise ARC_CENTER would give undefined and the angles of the
 * arc would be NaN.
 */
function openingOf(value: unknown): Opening {
  return value === 'right' || value === 'down' || value === 'left' ? value : 'up'
}

/**
 * A stored orientation goes first, so a vessel stored as horizontal lies; the look decides just
 * where nothing valid is stored.
 */
function levelOrientation(look: Look, stored: unknown): 'horizontal' | 'vertical' {
  if (stored === 'horizontal' || stored === 'vertical') return stored
  return look === 'vessel' ? 'vertical' : 'horizontal'
}

function Level(ctx: WidgetCtx) {
  const { el, mode, locale, textScale, alarm } = ctx
  const { props } = el
  const tag = ctx.tag(ctx.bTag.value)
  const look = lookOf(props.look)
  const ends = levelEnds(props, tag)
  const scale = levelScale(props, ends)
  // A missing live value stays undefined, which levelFraction turns into 0 and levelTone into
  // normal, so no fill is drawn. In the design, a scale of 0 to 100 without a sample reads 50.
  const reading = levelReading(mode, num(ctx.b.value), dnum(ctx, 'value', ends), ends)
  // These colours serve the three tones. If ctx.alarm has a colour, it replaces the one chosen by
  // tone.
  const colors = levelColors(ctx, look === 'vessel' ? 'var(--hmi-liquid)' : 'var(--hmi-equip-on)')

  // Live, the bound value itself is formatted and not the reading, so the caption does not depend
  // on num finding a number. In the design the reading is wrapped in the same shape, with null for
  // none.
  const shown = mode === 'live' ? ctx.b.value : { v: reading ?? null }
  // The units are passed as empty because LevelGraphic draws them beside the value, with a size of
  // their own.
  const caption = fmtValue(shown, tag, finiteNumber(props.decimals), undefined, locale, { units: '' })
  return (
    <QualityBox ctx={ctx}>
      <LevelGraphic
        {...scale}
        look={look}
        w={el.w}
        h={el.h}
        textScale={textScale}
        isVertical={levelOrientation(look, props.orientation) === 'vertical'}
        isReverse={props.direction === 'reverse'}
        isPointer={props.barStyle === 'pointer'}
        opening={openingOf(props.opening)}
        hasTicks={isShown(ctx, 'showTicks')}
        label={isShown(ctx, 'showLabel') ? L(ctx, props.label).trim() : ''}
        caption={isShown(ctx, 'showValue') ? caption : ''}
        units={typeof shown?.v === 'boolean' ? '' : units(ctx)}
        fraction={levelFraction(reading, ends)}
        fill={dynFill(alarm?.color ?? levelFillColor(reading, scale, colors))}
        stroke={dynStroke(ownColor(ctx, 'strokeColor') ?? 'var(--hmi-line-strong)')}
      />
    </QualityBox>
  )
}
