/*
 * Draws a heat exchanger with its duty and a valve with its opening. Each reads its bindings in
 * live mode and preview settings in the editor, reduces them to a number and a fault, and passes
 * plain values to a memoized drawing. Both show a partial amount in the same way: the coloured
 * shape is drawn at full size and filledTo clips off its upper part. The exchanger uses the common
 * frame with label and status, while the valve builds its own with just a label.
 */
import { clamp, isRecord } from '@zelmora/basics'
import { withUnits } from '@zelmora/project-schema'
import { ThermometerIcon, TriangleIcon } from 'lucide-react'
import { memo } from 'react'
import { fs } from '../../paint/text-style.ts'
import { fmtValue, NO_VALUE, num, valueOn } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import {
  levelColors,
  levelEnds,
  levelFillColor,
  levelFraction,
  levelReading,
  levelScale,
} from '../level/scale.ts'
import { dynFill, dynStroke, ownColor } from '../shared/colors.ts'
import {
  CHROME_COLORS,
  CHROME_LABEL_STATUS,
  DESIGN_PREVIEW,
  DESIGN_STATE_VALVE,
  isShown,
  LEVEL_COLOR_PROPS,
  LIMIT_PROPS,
  SHOW_LABEL,
  SHOW_VALUE,
  type WidgetDef,
} from '../shared/definition.ts'
import { QualityBox } from '../shared/frames.tsx'
import { designPreview, dnum, previewOn } from '../shared/preview.ts'
import { fitNumber, UNITS_GAP } from '../shared/text-fit.ts'
import { chromePad, Equipment, type EquipmentColors, equipColors, FaultBadge, labelOf } from './common.tsx'

export const heatExchanger: WidgetDef = {
  type: 'core.heatExchanger',
  name: 'Heat exchanger',
  category: 'Process',
  icon: ThermometerIcon,
  size: [140, 120],
  scaleWithBox: true,
  clickable: true,
  description: 'Shell-and-tube heat exchanger with duty indication',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'HX-1' },
    { key: 'min', label: 'Duty min', kind: 'number', default: 0 },
    { key: 'max', label: 'Duty max', kind: 'number', default: 100 },
    ...LIMIT_PROPS,
    SHOW_VALUE,
    ...CHROME_LABEL_STATUS,
    DESIGN_PREVIEW,
    ...CHROME_COLORS,
    ...LEVEL_COLOR_PROPS,
  ],
  binds: [
    { key: 'duty', label: 'Duty / load', types: ['number'] },
    { key: 'fault', label: 'Fault', types: ['bool'] },
  ],
  render: HeatExchanger,
}

/**
 * The bar, its colour and the editor's sample all use the same ends, so a fraction always refers
 * to the range that the limits are judged by.
 */
function HeatExchanger(ctx: WidgetCtx) {
  const { el, mode, b, locale, textScale } = ctx
  const { props, w, h } = el
  const tag = ctx.tag(ctx.bTag.duty)
  const ends = levelEnds(props, tag)
  const duty = levelReading(mode, num(b.duty), dnum(ctx, 'duty', ends), ends)
  const fault = mode === 'live' ? valueOn(b.fault) : designPreview(ctx, 'duty').fault
  // The outline and the tubes look the same when the exchanger works: only the duty tells that.
  const { faultColor, stroke, strokeWidth } = equipColors(ctx, { active: false, fault })
  const tones = levelColors(ctx, 'var(--hmi-liquid)')
  // An own running colour replaces the tone of the normal range only, so readings beyond a limit
  // keep their warning colours.
  tones.normal = ownColor(ctx, 'runningColor') ?? tones.normal

  const shown = mode === 'live' ? b.duty : { v: duty ?? null }
  const caption = fmtValue(shown, tag, undefined, undefined, locale, { units: '' })
  const size = fs({ textScale }, 11)
  // In some fonts, the blank before the units is wider than the gap.
  const room = w - UNITS_GAP
  // Caption and units are fitted together, and the result must be used for both below, since it
  // belongs to the returned size.
  const reading = fitNumber({ caption, units: tag?.units?.trim() ?? '', size, unitsSize: size }, room)
  // A fault hides the number in the status line. Without a value there is a dash; otherwise the
  // number appears without units and is fitted to the full width by itself.
  const status = fault
    ? 'Fault'
    : caption === NO_VALUE
      ? '—'
      : fitNumber({ caption, units: '', size, unitsSize: size }, w).caption
  return (
    <Equipment ctx={ctx} input="duty" status={status} faultColor={faultColor}>
      <Exchanger
        w={w}
        bottom={h - chromePad(ctx)}
        stroke={stroke}
        strokeWidth={strokeWidth}
        tubeColor={ownColor(ctx, 'strokeColor') ?? 'var(--hmi-equip)'}
        fraction={levelFraction(duty, ends)}
        fill={dynFill(faultColor ?? levelFillColor(duty, levelScale(props, ends), tones))}
        reading={isShown(ctx, 'showValue') ? withUnits(reading.caption, reading.units) : ''}
        readingSize={reading.size}
      />
    </Equipment>
  )
}

interface ExchangerProps {
  w: number
  /** The lower edge of the shell. */
  bottom: number
  stroke: string
  strokeWidth: number
  /**
   * The colour at rest, kept apart from the stroke so that a fault recolours the shell and not the
   * tubes.
   */
  tubeColor: string
  fraction: number
  fill: string
  /** Empty when the reading is not shown. */
  reading: string
  readingSize: number
}

/**
 * Places of the tubes as fractions of the shell's height. With a height of 76 the first lies at 8
 * + 76 * 0.25 = 27.
 */
const TUBES = [0.25, 0.4, 0.55, 0.7]

const Exchanger = memo(function Exchanger(props: ExchangerProps) {
  const { w, bottom, stroke, strokeWidth, tubeColor, fraction, fill, reading, readingSize } = props
  // The shell begins 8 below the top, hence the subtraction. Clamping keeps a very low element
  // from getting a negative height. The tubes fade with the duty, from an opacity of 0.5 at a
  // fraction of 0 to 1 at a fraction of 1.
  const height = Math.max(0, bottom - 8)
  const shell = { x: 18, y: 8, width: Math.max(0, w - 36), height, rx: 6 }
  return (
    <>
      <rect className="cabinet outline" {...shell} stroke={stroke} strokeWidth={strokeWidth} />
      <path
        d={TUBES.map((place) => `M28 ${8 + height * place}H${w - 28}`).join('')}
        stroke={dynStroke(tubeColor)}
        strokeWidth={2}
        opacity={0.5 + 0.5 * fraction}
      />
      <rect className="duty" {...shell} fill={fill} style={{ clipPath: filledTo(fraction) }} />
      {reading && (
        <text className="reading" x={w / 2} y={bottom + 2} fontSize={readingSize}>
          {reading}
        </text>
      )}
    </>
  )
})

/** A clip that keeps the lower part of a shape. */
function filledTo(fraction: number): string {
  // The first inset counts from the top: a fraction of 0.3 cuts off 70 percent and leaves the
  // lowest 30.
  return `inset(${100 * (1 - fraction)}% 0 0 0)`
}

export const valve: WidgetDef = {
  type: 'core.valve',
  name: 'Valve',
  category: 'Process',
  icon: TriangleIcon,
  size: [72, 72],
  scaleWithBox: true,
  clickable: true,
  description: '2-way valve: filled = open, hollow = closed',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'XV-01' },
    SHOW_LABEL,
    DESIGN_STATE_VALVE,
    { key: 'fillColor', label: 'Fill', kind: 'color', group: 'Colours' },
    { key: 'strokeColor', label: 'Stroke', kind: 'color', group: 'Colours' },
    { key: 'runningColor', label: 'Open colour', kind: 'color', group: 'Colours' },
  ],
  binds: [
    { key: 'open', label: 'Open', types: ['bool', 'number'] },
    { key: 'position', label: 'Position', types: ['number'] },
    { key: 'fault', label: 'Fault', types: ['bool'] },
  ],
  render: Valve,
}

/** The position in percent: 0 is closed. */
export function valveOpening(ctx: WidgetCtx): { position: number; fault: boolean } {
  const { b, mode, el } = ctx
  if (mode === 'live') {
    // A finite position, even 0, outranks the open input, which decides only where no usable
    // number has arrived.
    const position = b.position?.v
    return { position: positionOf(position, valueOn(b.open)), fault: valueOn(b.fault) }
  }
  const { designState } = el.props
  if (!isRecord(designState)) {
    // A design state that is plain text knows just the two ends: 'open' gives 100 and anything
    // else 0, 'fault' included.
    return { position: designState === 'open' ? 100 : 0, fault: designState === 'fault' }
  }
  const { value, fault } = designPreview(ctx, 'position')
  // The one preview value serves both ways: a number is the position itself, anything else is read
  // as on or off.
  return { position: positionOf(value, previewOn(value)), fault }
}

/**
 * NaN and infinite numbers count as no position. Finite ones are limited to the range from 0 to
 * 100, so 150 becomes 100.
 */
function positionOf(position: unknown, isOpen: boolean): number {
  if (typeof position === 'number' && Number.isFinite(position)) return clamp(position, 0, 100)
  return isOpen ? 100 : 0
}

function Valve(ctx: WidgetCtx) {
  const { w, h, bindings } = ctx.el
  const { position, fault } = valveOpening(ctx)
  // Only a fully open valve counts as active. A partly open one keeps the fill and outline of
  // rest, and ValveBody lays the open colour over its lower part.
  const { runningColor, ...colors } = equipColors(ctx, { active: position === 100, fault })
  const label = labelOf(ctx)
  // The quality shown is that of the position where one is bound, and otherwise that of the open
  // input. A hidden or blank label gives its room back to the body, unlike chromePad, which keeps
  // the room of a blank label.
  return (
    <QualityBox ctx={ctx} input={bindings.position ? 'position' : 'open'}>
      <svg className="hmi-drawing hmi-equipment" width={w} height={h} role="img" aria-label={label}>
        <ValveBody
          {...colors}
          w={w}
          h={h - (label ? fs(ctx, 16) : 4)}
          position={position}
          openFill={dynFill(runningColor)}
          textScale={ctx.textScale}
        />
        {label && (
          <text className="valve-label" x={w / 2} y={h - 1} fontSize={fs(ctx, 11)}>
            {label}
          </text>
        )}
      </svg>
    </QualityBox>
  )
}

interface ValveBodyProps extends Omit<EquipmentColors, 'runningColor'> {
  w: number
  /** The height without the label. */
  h: number
  position: number
  openFill: string
  textScale: number
}

const ValveBody = memo(function ValveBody({ w, h, position, openFill, ...look }: ValveBodyProps) {
  const { fill, stroke, strokeWidth, faultColor, textScale } = look
  // The centre, where the two triangles meet, and the top of the stem. With an h of 100 the centre
  // lies at 62, the stem reaches up to 20, and the body spans 62 ± 24.
  const [x, y, top] = [w / 2, 0.62 * h, 0.2 * h]
  const half = 0.24 * h
  const line = { stroke, strokeWidth }
  const body = `M6 ${y - half}L${x} ${y}L6 ${y + half}ZM${w - 6} ${y - half}L${x} ${y}L${w - 6} ${y + half}Z`
  return (
    <>
      <path className="outline" {...line} d={`M${x} ${y}V${top}`} />
      <path className="outline" {...line} d={`M${x - 10} ${top}a10 10 0 0 1 20 0Z`} fill="var(--hmi-bg)" />
      <path className="body outline" {...line} d={body} fill={fill} />
      {position > 0 && position < 100 && (
        <path d={body} fill={openFill} style={{ clipPath: filledTo(position / 100) }} />
      )}
      <FaultBadge x={x + 6} y={2} color={faultColor} textScale={textScale} small />
    </>
  )
})
