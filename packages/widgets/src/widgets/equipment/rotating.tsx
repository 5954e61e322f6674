/*
 * Defines four machine symbols, a pump, a motor, a fan and a blower, which share the same run and
 * fault bindings. Each render function hands drawMachine a callback that receives the size, the
 * colours and the running state and returns the SVG shape. The shapes are memoised, so a render
 * with equal props leaves the drawing alone. Pump, motor and fan are built around the circle from
 * circleIn, while the blower stretches with both sides of its box. Running changes the inner
 * details to the background colour, and in the fan it also turns the rotor.
 */
import { CirclePlayIcon, CogIcon, FanIcon, WindIcon } from 'lucide-react'
import { memo } from 'react'
import {
  CHROME_COLORS,
  CHROME_LABEL_STATUS,
  DESIGN_STATE_EQUIP,
  type Option,
  type WidgetDef,
} from '../shared/definition.ts'
import { useMovingPart } from '../shared/moving-parts.ts'
import { chromePad, drawMachine, FaultBadge, labelOf, type MachineProps, RUN_AND_FAULT } from './common.tsx'

export const pump: WidgetDef = {
  type: 'core.pump',
  name: 'Pump',
  category: 'Process',
  icon: CirclePlayIcon,
  size: [110, 110],
  scaleWithBox: true,
  clickable: true,
  description: 'Centrifugal pump: hollow = stopped, filled = running, alarm colour on fault',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'P-101' },
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
  ],
  binds: RUN_AND_FAULT,
  // The pump passes a padding of its own, which depends on whether it has a label.
  render: (ctx) => drawMachine(ctx, (machine) => <Pump {...machine} />, chromePad(ctx, labelOf(ctx) !== '')),
}

/** The circle that a symbol fills, at the top of its box. */
function circleIn(w: number, h: number, margin: number): { cx: number; cy: number; r: number } {
  // Twelve px of the width stay free, six on either side, for parts that reach past the circle.
  // For 110 by 110 and a margin of 2, size is 98, so r is 47 and cx is 55. The pump's outlet then
  // ends at 55 + 47 + 4 = 106, within the box.
  const size = Math.min(w - 12, h)
  // The lower bound of 0 matters in a tiny box, since a circle with a negative radius is not valid
  // SVG.
  return { cx: w / 2, cy: size / 2 + 2, r: Math.max(0, size / 2 - margin) }
}

/**
 * The order of the shapes is the order of painting: the body covers the start of the outlet, and
 * the triangle lies on the body. The outlet's lower edge ends at 0.9 r, just inside the circle,
 * which is about 0.91 r wide at that height, so the two lines meet.
 */
const Pump = memo(function Pump({ w, h, isRunning, fill, stroke, strokeWidth, ...fault }: MachineProps) {
  const { cx, cy, r } = circleIn(w, h, 2)
  const line = { fill, stroke, strokeWidth }
  return (
    <>
      <path
        className="outline"
        {...line}
        d={`M${cx} ${cy - r}H${cx + r + 4}V${cy - 0.42 * r}H${cx + 0.9 * r}`}
      />
      <circle className="body outline" {...line} cx={cx} cy={cy} r={r} />
      <path
        d={`M${cx - 0.36 * r} ${cy - 0.48 * r}L${cx + 0.56 * r} ${cy}L${cx - 0.36 * r} ${cy + 0.48 * r}Z`}
        fill={isRunning ? 'var(--hmi-bg)' : 'none'}
        stroke={isRunning ? 'var(--hmi-bg)' : stroke}
        strokeWidth={1.5}
      />
      <FaultBadge x={cx + 0.5 * r} y={cy - r - 6} color={fault.faultColor} textScale={fault.textScale} />
    </>
  )
})

const SHAFTS: Option[] = [
  { value: 'right', label: 'Right' },
  { value: 'left', label: 'Left' },
  { value: 'up', label: 'Up' },
  { value: 'down', label: 'Down' },
]

export const motor: WidgetDef = {
  type: 'core.motor',
  name: 'Motor',
  category: 'Process',
  icon: CogIcon,
  size: [100, 100],
  scaleWithBox: true,
  clickable: true,
  description: 'Electric motor: hollow = stopped, filled = running, F badge on fault',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'M-101' },
    { key: 'orientation', label: 'Shaft', kind: 'select', default: 'right', options: SHAFTS },
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
  ],
  binds: RUN_AND_FAULT,
  // The shaft is handed on unchecked, as shaftPath accepts any value. Being a plain prop, it lets
  // the memoised motor redraw when the side changes.
  render: (ctx) => drawMachine(ctx, (machine) => <Motor {...machine} shaft={ctx.el.props.orientation} />),
}

/** The height of the motor, as a part of its width. */
const MOTOR_HEIGHT = 0.72
/**
 * The places of the vertical lines on the body, as parts of r from its centre. With r = 40 and a
 * centre at 50 they stand at x = 28, 40, 52 and 64.
 */
const FINS = [-0.55, -0.25, 0.05, 0.35]

const Motor = memo(function Motor({
  w,
  h,
  isRunning,
  fill,
  stroke,
  strokeWidth,
  shaft,
  ...fault
}: MachineProps & { shaft: unknown }) {
  // The margin of 4 makes room for the shaft of 10 px. For 100 by 100, r is 40 and cx is 50, so a
  // shaft on the right runs from 90 to 100, exactly to the edge.
  const { cx, cy, r } = circleIn(w, h, 4)
  // Half the height of the body: 28.8 for r = 40, which gives a body of 80 by 57.6.
  const half = MOTOR_HEIGHT * r
  return (
    <>
      <path
        className="outline"
        d={shaftPath(shaft, cx, cy, r, half)}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      <rect
        className="body outline"
        x={cx - r}
        y={cy - half}
        width={2 * r}
        height={2 * half}
        rx={0.18 * r}
        fill={fill}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      <path
        d={FINS.map((place) => `M${cx + place * r} ${cy - half}v${2 * half}`).join('')}
        stroke={isRunning ? 'var(--hmi-bg)' : stroke}
        strokeWidth={1.25}
        opacity={0.7}
      />
      <FaultBadge x={cx + 0.45 * r} y={cy - r - 4} color={fault.faultColor} textScale={fault.textScale} />
    </>
  )
})

/**
 * The line starts in the middle of the chosen side and runs 10 px outwards. Up and down start at
 * half and not at r, because the body is lower than it is wide. A value that is none of the named
 * sides ends as right, which is also the default of the prop.
 */
function shaftPath(side: unknown, cx: number, cy: number, r: number, half: number): string {
  if (side === 'left') return `M${cx - r} ${cy}h-10`
  if (side === 'up') return `M${cx} ${cy - half}v-10`
  if (side === 'down') return `M${cx} ${cy + half}v10`
  return `M${cx + r} ${cy}h10`
}

export const fan: WidgetDef = {
  type: 'core.fan',
  name: 'Fan',
  category: 'Process',
  icon: FanIcon,
  size: [100, 100],
  scaleWithBox: true,
  clickable: true,
  description: 'Axial fan: blades spin visually when running',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'FAN-1' },
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
  ],
  binds: RUN_AND_FAULT,
  render: (ctx) => drawMachine(ctx, (machine) => <Fan {...machine} />),
}

/**
 * Angles in degrees, one fifth of a turn apart. They also serve as the keys of the blades, so no
 * angle may occur twice.
 */
const BLADES = [0, 72, 144, 216, 288]
/**
 * The time of one full turn.
 */
const TURN_MS = 1400

const Fan = memo(function Fan({ w, h, isRunning, fill, stroke, strokeWidth, ...fault }: MachineProps) {
  const { cx, cy, r } = circleIn(w, h, 2)
  // The angle is set on the element itself, so a step of the movement needs no render. At 350 ms
  // it is 360 * 350 / 1400 = 90 degrees, and at 1750 ms, one turn later, 90 again. The rotor has
  // no transform in the markup, so a render does not overwrite it. The group around it moves the
  // origin to the centre, without which the blades would turn about the corner of the drawing.
  const rotor = useMovingPart<SVGGElement>(isRunning, (part, ms) => {
    part.setAttribute('transform', `rotate(${Math.round((360 * (ms % TURN_MS)) / TURN_MS)})`)
  })
  // The blades need a colour that stands out from the body, which is filled while the fan runs and
  // hollow while it stands still.
  const color = isRunning ? 'var(--hmi-bg)' : stroke
  return (
    <>
      <circle
        className="body outline"
        cx={cx}
        cy={cy}
        r={r}
        fill={fill}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      <g transform={`translate(${cx} ${cy})`}>
        <g ref={rotor}>
          {BLADES.map((angle) => (
            <path
              key={angle}
              d={`M0 0H${0.85 * r}`}
              transform={`rotate(${angle})`}
              stroke={color}
              strokeWidth={3.5}
            />
          ))}
          <circle r={0.18 * r} fill={color} />
        </g>
      </g>
      <FaultBadge x={cx + 0.45 * r} y={cy - r - 4} color={fault.faultColor} textScale={fault.textScale} />
    </>
  )
})

export const blower: WidgetDef = {
  type: 'core.blower',
  name: 'Blower',
  category: 'Process',
  icon: WindIcon,
  size: [120, 100],
  scaleWithBox: true,
  clickable: true,
  description: 'Centrifugal blower / air handler',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'BLW-1' },
    ...CHROME_LABEL_STATUS,
    DESIGN_STATE_EQUIP,
    ...CHROME_COLORS,
  ],
  binds: RUN_AND_FAULT,
  render: (ctx) => drawMachine(ctx, (machine) => <Blower {...machine} />),
}

const Blower = memo(function Blower({ w, h, isRunning, fill, stroke, strokeWidth }: MachineProps) {
  // The 14 px on the right hold the outlet, which is 10 px long. For 120 by 100 the body ends at x
  // = 106 and y = 70, and the outlet reaches x = 116.
  const right = w - 14
  const bottom = 0.7 * h
  return (
    <>
      <path
        className="body outline"
        d={`M12 ${bottom}Q12 8 ${0.45 * w} 8H${right}V${0.35 * h}Q${right} ${bottom} ${0.55 * w} ${bottom}Z`}
        fill={fill}
        stroke={stroke}
        strokeWidth={strokeWidth}
      />
      <circle
        cx={0.38 * w}
        cy={0.42 * h}
        r={0.22 * h}
        fill={isRunning ? 'var(--hmi-bg)' : 'none'}
        stroke={stroke}
        strokeWidth={1.5}
      />
      <path
        className="outline"
        d={`M${right} 8h10V${0.28 * h}h-10`}
        fill={fill}
        stroke={stroke}
        strokeWidth={1.5}
      />
    </>
  )
})
