/*
 * Draws a variable-speed drive and a belt conveyor. Both get their running and fault state and
 * their colours from the shared equipment helpers, then hand plain values to a memoized drawing,
 * which React skips while those values stay the same. The conveyor goes through drawMachine,
 * whereas the drive composes Equipment itself because it also has a speed with its own scale,
 * colours and units. The belt's motion bypasses React: a callback writes the dash offset straight
 * to the SVG path.
 */
import { ArrowLeftRightIcon, GaugeIcon } from 'lucide-react'
import { memo } from 'react'
import { fs } from '../../paint/text-style.ts'
import { fmtValue, num } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import {
  levelColors,
  levelEnds,
  levelFillColor,
  levelFraction,
  levelReading,
  levelScale,
} from '../level/scale.ts'
import { dynFill, ownColor } from '../shared/colors.ts'
import {
  CHROME_COLORS,
  CHROME_LABEL_STATUS,
  DESIGN_STATE_EQUIP,
  isShown,
  LEVEL_COLOR_PROPS,
  LIMIT_PROPS,
  P,
  SHOW_VALUE,
  type WidgetDef,
} from '../shared/definition.ts'
import { useMovingPart } from '../shared/moving-parts.ts'
import { fitNumber, UNITS_GAP } from '../shared/text-fit.ts'
import {
  chromePad,
  drawMachine,
  Equipment,
  equipColors,
  equipRunFault,
  type MachineProps,
  RUN_AND_FAULT,
  sampleNumber,
} from './common.tsx'

export const vfd: WidgetDef = {
  type: 'core.vfd',
  name: 'VFD',
  category: 'Process',
  icon: GaugeIcon,
  size: [120, 140],
  scaleWithBox: true,
  clickable: true,
  description: 'Variable-frequency drive with speed display and run/fault states',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'VFD-1' },
    { key: 'min', label: 'Speed min', kind: 'number', default: 0 },
    { key: 'max', label: 'Speed max', kind: 'number', default: 100 },
    ...LIMIT_PROPS,
    { key: 'units', label: 'Units', kind: 'text', default: '%' },
    SHOW_VALUE,
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
    ...LEVEL_COLOR_PROPS,
  ],
  binds: [...RUN_AND_FAULT, { key: 'speed', label: 'Speed', types: ['number'] }],
  render: Vfd,
}

/**
 * Turns the speed binding into a reading, a bar fraction and a colour, all based on the same ends,
 * so that bar and limits agree. In the editor, a sample within those ends stands in for the live
 * value.
 */
function Vfd(ctx: WidgetCtx) {
  const { el, mode, b, locale, textScale } = ctx
  const { props, w, h } = el
  const state = equipRunFault(ctx)
  const { runningColor, ...colors } = equipColors(ctx, state)
  const tag = ctx.tag(ctx.bTag.speed)
  const ends = levelEnds(props, tag)
  const speed = levelReading(mode, num(b.speed), sampleNumber(ctx, 'speed', ends), ends)
  const tones = levelColors(ctx, runningColor)
  // A fault outranks the colour that the speed would get from its limits.
  const barColor = colors.faultColor ?? levelFillColor(speed, levelScale(props, ends), tones)

  const shown = mode === 'live' ? b.speed : { v: speed ?? null }
  // A boolean value gets no units. Otherwise the fallback handed to P is the tag's units, or a
  // percent sign where these are missing or empty.
  const units = typeof shown?.v === 'boolean' ? '' : String(P<unknown>(ctx, 'units', tag?.units || '%'))
  return (
    <Equipment
      ctx={ctx}
      input="speed"
      status={state.fault ? 'Fault' : state.active ? 'Running' : 'Stopped'}
      faultColor={colors.faultColor}
    >
      <Drive
        {...colors}
        w={w}
        h={h}
        pad={chromePad(ctx)}
        textScale={textScale}
        isRunning={state.active}
        speed={
          isShown(ctx, 'showValue') ? fmtValue(shown, tag, undefined, undefined, locale, { units: '' }) : ''
        }
        units={units}
        fraction={levelFraction(speed, ends)}
        barColor={dynFill(barColor)}
      />
    </Equipment>
  )
}

interface DriveProps extends MachineProps {
  /**
   * The height kept for the texts below. Vfd passes the element's whole height as h, unlike
   * drawMachine, which has already taken the pad off; the drawing must therefore subtract it
   * wherever it needs the lower edge of the cabinet.
   */
  pad: number
  /** The speed as text; empty when it is not shown. */
  speed: string
  units: string
  fraction: number
  barColor: string
}

/** Where the speed bar lies, and how far the readout above it has to shrink. */
export function vfdLayout(h: number, pad: number, hasValue: boolean, textScale: number) {
  const bodyBottom = h - pad - 2
  const readout = fs({ textScale }, 36)
  const wanted = hasValue ? 12 + readout : 16
  // The bar moves up when the body is too low for its wanted place, but not above 48 with a
  // readout or 16 without. With h 100, pad 54 and a text scale of 1.5, it wants 66, the body would
  // allow 30, and the result is 48.
  const barY = Math.min(wanted, Math.max(hasValue ? 48 : 16, bodyBottom - 14))
  // The display begins at 12 and ends 8 above the bar, so barY - 20 is the height left for it. In
  // the case of barY 48 and a text scale of 1.5, that is 28 for a display of 42, hence a scale of
  // 2/3.
  const readoutScale = hasValue ? Math.min(1, (barY - 20) / fs({ textScale }, 28)) : 1
  return { barY, readoutScale }
}

const LAMPS = [
  { x: 22, opacity: 0.45 },
  { x: 38, opacity: 0.6 },
  { x: 54, opacity: 0.75 },
]

/**
 * An empty speed text does double duty: it hides the display and makes vfdLayout move the bar up.
 */
const Drive = memo(function Drive({ w, h, pad, textScale, speed, units, fraction, ...look }: DriveProps) {
  const { isRunning, fill, stroke, strokeWidth, faultColor, barColor } = look
  const { barY, readoutScale } = vfdLayout(h, pad, speed !== '', textScale)
  // Display, digits and units all go through this one function, so they shrink together when the
  // bar leaves too little room.
  const scaled = (pixels: number) => fs({ textScale }, pixels) * readoutScale
  // Clamped because SVG does not allow a negative width, which a very narrow element would
  // otherwise give.
  const inner = Math.max(0, w - 28)
  const lampY = h - pad - 18
  const size = scaled(Math.min(18, w / 6))
  const value = fitNumber({ caption: speed, units, size, unitsSize: scaled(11) }, inner - 4)
  return (
    <>
      <rect
        className="cabinet outline"
        x={8}
        y={4}
        width={Math.max(0, w - 16)}
        height={Math.max(0, h - pad - 6)}
        rx={8}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      {speed && (
        <>
          <rect className="display" x={14} y={12} width={inner} height={scaled(28)} rx={4} />
          <text
            className="value"
            x={w / 2}
            y={12 + scaled(20)}
            fontSize={value.size}
            style={{ fill: faultColor }}
          >
            {value.caption}
            {value.units && (
              <tspan className="units" dx={UNITS_GAP} fontSize={value.unitsSize}>
                {value.units}
              </tspan>
            )}
          </text>
        </>
      )}
      <rect className="bar-track" x={14} y={barY} width={inner} height={10} rx={5} />
      <rect className="bar" x={14} y={barY} width={inner * fraction} height={10} rx={5} fill={barColor} />
      {lampY - 4 > barY + 10 &&
        LAMPS.map(({ x, opacity }) => (
          <circle key={x} cx={x} cy={lampY} r={4} opacity={opacity} fill={isRunning ? fill : stroke} />
        ))}
    </>
  )
})

export const conveyor: WidgetDef = {
  type: 'core.conveyor',
  name: 'Conveyor',
  category: 'Process',
  icon: ArrowLeftRightIcon,
  size: [220, 64],
  scaleWithBox: true,
  clickable: true,
  description: 'Belt conveyor; animated when running',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'CV-1' },
    {
      key: 'direction',
      label: 'Direction',
      kind: 'select',
      default: 'right',
      options: [
        { value: 'right', label: 'Right →' },
        { value: 'left', label: '← Left' },
      ],
    },
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
  ],
  binds: RUN_AND_FAULT,
  // The element's own fill is read here because MachineProps carries only the resolved fill, from
  // which the belt could not tell an own colour from a default.
  render: (ctx) => {
    const ownFill = ownColor(ctx, 'fillColor')
    const isLeft = ctx.el.props.direction === 'left'
    return drawMachine(ctx, (machine) => <Conveyor {...machine} ownFill={ownFill} isLeft={isLeft} />)
  },
}

interface ConveyorProps extends MachineProps {
  /** A fill of the element's own, which the belt keeps in every state. */
  ownFill: string | undefined
  isLeft: boolean
}

/** A dash and its gap on the belt, in pixels. */
const BELT_PERIOD = 18
/** The speed of the belt in pixels per millisecond. */
const BELT_SPEED = 20 / 1200

/**
 * The height comes from drawMachine without the texts, so the belt lies at 45 percent of the
 * drawing's part and not of the whole element.
 */
const Conveyor = memo(function Conveyor({ w, h, isRunning, isLeft, ownFill, ...look }: ConveyorProps) {
  const { fill, stroke, strokeWidth } = look
  const y = 0.45 * h
  const items = useMovingPart<SVGPathElement>(isRunning, (part, ms) => {
    // The path runs from left to right, and a falling dash offset moves dashes towards its end, so
    // a belt to the right needs the negative sign. The remainder wraps after one dash and gap,
    // where the pattern repeats without a jump: at 540 ms the offset is -9, at 1080 ms it is back
    // at 0.
    part.setAttribute('stroke-dashoffset', String(((isLeft ? ms : -ms) * BELT_SPEED) % BELT_PERIOD))
  })
  // An own fill wins in every state; otherwise the belt takes the running colour or, at rest, that
  // of the track.
  const belt = ownFill ? dynFill(ownFill) : isRunning ? fill : dynFill('var(--hmi-track)')
  // The arrow's tip lies 14 pixels ahead of its tail. At a width of 220 that is 186 and 172 to the
  // right, 34 and 48 to the left.
  const [tip, tail] = isLeft ? [34, 48] : [w - 34, w - 48]
  return (
    <>
      {[16, w - 16].map((x) => (
        <circle key={x} cx={x} cy={y} r={12} fill="var(--hmi-bg)" stroke={stroke} strokeWidth={1.5} />
      ))}
      <rect
        className="outline"
        x={16}
        y={y - 8}
        width={Math.max(0, w - 32)}
        height={16}
        rx={2}
        fill={belt}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      {isRunning && <path ref={items} className="belt-items" d={`M28 ${y}H${w - 28}`} />}
      <path
        className={isRunning && !ownFill ? 'direction on-belt' : 'direction'}
        d={`M${tail} ${y - 5}L${tip} ${y}L${tail} ${y + 5}`}
      />
    </>
  )
})
