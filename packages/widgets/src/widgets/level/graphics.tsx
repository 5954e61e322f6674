/*
 * Draws a level as an SVG bar, vessel or arc from one flat set of properties. LevelGraphic picks
 * the drawing by look; each drawing works out its geometry from the box and the text scale, fits
 * the texts, and places fill or marker, ticks and limit labels. Nothing is stored between renders.
 * The fraction comes in before any reversal, and each drawing mirrors it for a reversed scale.
 * SVG's y axis points down, which is why vertical places count 1 - fraction and positive angles
 * turn clockwise.
 */
import { roundDecimals } from '@zelmora/basics'
import { scaledPx } from '@zelmora/project-schema'
import { memo } from 'react'
import { textWidth } from '../../screen/text-measure.ts'
import { type FittedNumber, fitLabel, fitLine, fitNumber, UNITS_GAP } from '../shared/text-fit.ts'
import { type LevelScale, levelFraction } from './scale.ts'
import './level.css'

export type Look = 'bar' | 'vessel' | 'arc'
/** The side towards which the middle of an arc lies. Its gap is opposite. */
export type Opening = 'up' | 'right' | 'down' | 'left'

/** Everything that a level is drawn from. Sizes are pixels of the box. */
interface LevelFace extends LevelScale {
  look: Look
  w: number
  h: number
  textScale: number
  isVertical: boolean
  isReverse: boolean
  /** Whether a marker shows the value, and not a fill that grows. */
  isPointer: boolean
  opening: Opening
  hasTicks: boolean
  /** The label, and the value as text. Each is empty when it is not shown. */
  label: string
  caption: string
  units: string
  fraction: number
  fill: string
  stroke: string
}

const GRAPHICS = { bar: BarGraphic, vessel: VesselGraphic, arc: ArcGraphic }

/**
 * The fields of LevelFace are all primitives, so memo's shallow comparison skips the drawing while
 * the values are equal. An object or function made anew at each render of the parent would defeat
 * this.
 */
export const LevelGraphic = memo(function LevelGraphic(face: LevelFace) {
  const Graphic = GRAPHICS[face.look]
  const name = `${face.label} ${face.caption} ${face.units}`.trim()
  return (
    <svg className="hmi-drawing hmi-level" width={face.w} height={face.h} role="img" aria-label={name}>
      <Graphic {...face} />
    </svg>
  )
})

/**
 * Symmetric about the middle, so the ticks fall on the same places when the scale is reversed and
 * need no call to placed.
 */
const QUARTERS = [0, 0.25, 0.5, 0.75, 1]

const px = (value: number) => roundDecimals(value, 2)

interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** The place of a part of the scale, from the left or from the bottom. */
const placed = ({ isReverse }: Pick<LevelFace, 'isReverse'>, fraction: number) =>
  isReverse ? 1 - fraction : fraction

function BarGraphic(face: LevelFace) {
  const { w, h, textScale, isVertical, isPointer, hasTicks, label, caption, fraction, fill } = face
  const size = scaledPx(14, textScale)
  const line = scaledPx(15, textScale)
  // Room above the bar: 4 without texts, and before scaling 36 for a label and a value stacked
  // over a vertical bar, or 22 for a single line of text.
  const head = !label && !caption ? 4 : scaledPx(isVertical && label && caption ? 36 : 22, textScale)
  const x = !isVertical ? 8 : hasTicks ? 14 : 6
  const y = head + 4
  // The floor of 8 keeps both sizes positive in a tiny box. A horizontal bar in a width of 240
  // gets 240 - 8 - 8 = 224.
  const track = { x, y, width: Math.max(8, w - x - 8), height: Math.max(8, h - y - 8) }
  // Just the marker uses the mirrored place. filledPart takes the raw fraction, since a reversed
  // fill keeps its length and starts at the other end.
  const place = placed(face, fraction)
  const texts = w - (isVertical ? 8 : 16)
  // Beside a long number, a label keeps enough room to be recognised.
  const beside = isVertical || !label ? 0 : Math.min(labelWidth(face), 0.4 * texts) + 8
  // The value is fitted first, and a label on the same line then gets the room it leaves. In a
  // width of 240, texts is 224 and a long label reserves 0.4 * 224 + 8 = 97.6, so the value has
  // 126.4.
  const value = fittedValue(face, size, texts - beside)
  return (
    <>
      <rect className="track" {...track} rx={4} />
      {isVertical ? (
        <>
          <LabelText x={w / 2} y={line} anchor="middle" room={texts} {...face} />
          <ValueText x={w / 2} y={label ? scaledPx(28, textScale) : line} anchor="middle" {...value} />
        </>
      ) : (
        <>
          <LabelText x={8} y={line} anchor="start" room={texts - (caption ? value.width + 8 : 0)} {...face} />
          <ValueText x={w - 8} y={line} anchor="end" {...value} />
        </>
      )}
      {!isPointer && fraction > 0 && <rect {...filledPart(track, face)} rx={4} fill={fill} />}
      {isPointer &&
        (isVertical ? (
          <rect {...track} y={px(y + track.height * (1 - place) - 1.5)} height={3} fill={fill} />
        ) : (
          <rect {...track} x={px(x + track.width * place - 1.5)} width={3} fill={fill} />
        ))}
      {hasTicks &&
        QUARTERS.map((quarter) =>
          isVertical ? (
            <Tick key={quarter} x={x} y={y + track.height * quarter} dx={5} />
          ) : (
            <Tick key={quarter} x={x + track.width * quarter} y={y + track.height} dy={-5} />
          ),
        )}
      <LimitLabels
        {...face}
        at={(fraction) =>
          isVertical
            ? [x + track.width + scaledPx(10, textScale), y + track.height * (1 - fraction) + 3]
            : [x + track.width * fraction, y - 2]
        }
      />
    </>
  )
}

function filledPart({ x, y, width, height }: Box, { isVertical, isReverse, fraction }: LevelFace): Box {
  if (isVertical) {
    // A height of 62 at y 26 and a fraction of 0.25 give 15.5 filled. Forward, this begins at 26 +
    // 62 - 15.5 = 72.5 and rests on the bottom; reversed, it hangs from 26.
    const filled = px(height * fraction)
    return { x, y: isReverse ? y : px(y + height - filled), width, height: filled }
  }
  const filled = px(width * fraction)
  return { x: isReverse ? px(x + width - filled) : x, y, width: filled, height }
}

function VesselGraphic(face: LevelFace) {
  const { w, h, textScale, isVertical, hasTicks, label, fraction, fill, stroke } = face
  const x = 12
  const y = 8
  const width = Math.max(16, w - 24)
  const height = Math.max(16, h - y - (label ? scaledPx(22, textScale) : 10))
  // A lying vessel has half-round ends, a standing one corners of 18 at most. The limits of half
  // the width and half the height keep the corners from overlapping: 216 by 78 gives 39 lying and
  // 18 standing.
  const rx = Math.min(isVertical ? Math.min(18, width / 5) : height / 2, width / 2, height / 2)
  const body = { x, y, width, height, rx: px(rx) }
  return (
    <>
      {/* The wall covers the ends of pipes. */}
      <rect {...body} fill="var(--hmi-bg)" />
      <rect className="track outline" {...body} stroke={stroke} strokeWidth={1.5} />
      {fraction > 0 && <rect {...body} fill={fill} style={{ clipPath: emptyPart(face) }} />}
      <ValueText
        x={w / 2}
        y={y + height / 2 + 4}
        anchor="middle"
        isOverFill
        {...fittedValue(face, scaledPx(Math.min(22, w / 8), textScale), width - 8)}
      />
      <LabelText x={w / 2} y={h - 2} anchor="middle" room={w - 4} {...face} />
      {hasTicks &&
        QUARTERS.map((quarter) =>
          isVertical ? (
            <Tick key={quarter} x={4} y={y + height * quarter} dx={6} />
          ) : (
            <Tick key={quarter} x={x + width * quarter} y={y + height} dy={5} />
          ),
        )}
      <LimitLabels
        {...face}
        at={(fraction) =>
          isVertical
            ? [x + width + scaledPx(12, textScale), y + height * (1 - fraction) + 3]
            : [x + width * fraction, y - 2]
        }
      />
    </>
  )
}

/** The clip for the empty part. The liquid has the shape of the whole body, of which this part is cut off. */
function emptyPart({ isVertical, isReverse, fraction }: LevelFace): string {
  // inset takes its cuts in the order top, right, bottom, left. A fraction of 0.25 cuts off 75%:
  // from the top of a standing vessel, from the right of a lying one, and from the opposite side
  // when reversed.
  const empty = `${px(100 * (1 - fraction))}%`
  if (isVertical) return isReverse ? `inset(0 0 ${empty} 0)` : `inset(${empty} 0 0 0)`
  return isReverse ? `inset(0 0 0 ${empty})` : `inset(0 ${empty} 0 0)`
}

/** Angles in this file are degrees, clockwise from the right. */
const ARC_SPAN = 240
const ARC_CENTER: Readonly<Record<Opening, number>> = { up: -90, right: 0, down: 90, left: 180 }

function ArcGraphic(face: LevelFace) {
  const { w, h, textScale, isReverse, isPointer, opening, hasTicks, label, fraction, fill } = face
  const labelHeight = label ? scaledPx(16, textScale) : 0
  const radius = Math.max(16, Math.min(w - 16, h - labelHeight - 12) / 2)
  const [cx, cy] = [w / 2, (h - labelHeight) / 2]
  // Opening up gives -90 - 120 = -210 as the start and 30 as the end. The free 120 degrees lie
  // around 90, which is the bottom.
  const start = ARC_CENTER[opening] - ARC_SPAN / 2
  const end = start + ARC_SPAN
  const angleOf = (fraction: number) => start + ARC_SPAN * placed(face, fraction)
  // With the opening up, a fraction of 0.25 lies at -210 + 60 = -150, or reversed at -210 + 180 =
  // -30. The coloured arc runs from start to this angle, or reversed from this angle to end,
  // because arcPath draws clockwise.
  const angle = angleOf(fraction)
  const lineWidth = Math.max(6, 0.14 * radius)
  const arc = { className: 'arc', strokeWidth: px(lineWidth) }
  // Must come before the needle, whose inner end depends on the fitted width. The room is the
  // inner diameter of the band less 4.
  const value = fittedValue(
    face,
    scaledPx(Math.max(14, 0.32 * radius), textScale),
    2 * radius - lineWidth - 4,
  )
  const needleEnd = radius - 0.2 * lineWidth
  // The needle begins beside the value, which it would otherwise cross, but is never too short to be seen.
  const needleStart = Math.min(textEdge(value, angle), 0.75 * needleEnd)
  const needle = { from: polar(cx, cy, needleStart, angle), to: polar(cx, cy, needleEnd, angle) }
  return (
    <>
      <path {...arc} className="arc rest" d={arcPath(cx, cy, radius, start, end)} />
      {!isPointer && fraction > 0.001 && (
        <path
          {...arc}
          d={isReverse ? arcPath(cx, cy, radius, angle, end) : arcPath(cx, cy, radius, start, angle)}
          stroke={fill}
        />
      )}
      {(isPointer || fraction > 0) && (
        <line
          className="needle"
          x1={needle.from.x}
          y1={needle.from.y}
          x2={needle.to.x}
          y2={needle.to.y}
          stroke={fill}
        />
      )}
      {hasTicks &&
        QUARTERS.map((quarter) => {
          const outer = radius - lineWidth / 2 - 2
          const from = polar(cx, cy, outer, start + ARC_SPAN * quarter)
          // The ends and the middle get 7 pixels, the quarters between them 4. These fractions are
          // exact in binary, so the strict comparison holds.
          const to = polar(cx, cy, outer - (quarter % 0.5 === 0 ? 7 : 4), start + ARC_SPAN * quarter)
          return <line key={quarter} className="tick" x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
        })}
      <LimitLabels
        {...face}
        at={(fraction) => {
          // This fraction has already been through placed in LimitLabels; angleOf would mirror it
          // a second time.
          const angle = start + ARC_SPAN * fraction
          const { x, y } = polar(cx, cy, radius + lineWidth / 2 + scaledPx(10, textScale), angle)
          return [x, y]
        }}
      />
      <ValueText x={cx} y={cy + 4} anchor="middle" {...value} />
      <LabelText x={w / 2} y={h - 2} anchor="middle" room={w - 4} {...face} />
    </>
  )
}

/** How far the value in the middle of an arc reaches in a direction. */
function textEdge({ caption, size, width }: FittedNumber, degrees: number): number {
  if (!caption) return 0
  const angle = (degrees * Math.PI) / 180
  // The distance along the ray to the side of the text, compared below with that to its top or
  // bottom; the nearer one is where the ray leaves. Width 40 and size 14 give 26 at 0 degrees and
  // 10.22 at -90. A sine of zero gives Infinity, which Math.min passes over.
  const side = (width / 2 + 6) / Math.abs(Math.cos(angle))
  // The digits stand on a line 4 pixels below the middle.
  const height = Math.sin(angle) < 0 ? 0.73 * size : 10
  return Math.min(side, height / Math.abs(Math.sin(angle)))
}

function polar(cx: number, cy: number, radius: number, degrees: number): { x: number; y: number } {
  const angle = (degrees * Math.PI) / 180
  return { x: px(cx + radius * Math.cos(angle)), y: px(cy + radius * Math.sin(angle)) }
}

/** The path of an arc, clockwise from the first angle to the second. */
function arcPath(cx: number, cy: number, radius: number, from: number, to: number): string {
  // The remainder of a negative number is negative in JavaScript, hence the added turn. A whole
  // turn becomes 0 and yields an empty path, so ARC_SPAN has to stay below 360.
  const sweep = (((to - from) % 360) + 360) % 360
  if (sweep < 0.05) return ''
  const start = polar(cx, cy, radius, from)
  const end = polar(cx, cy, radius, to)
  const r = px(radius)
  return `M${start.x} ${start.y}A${r} ${r} 0 ${sweep > 180 ? 1 : 0} 1 ${end.x} ${end.y}`
}

function Tick({ x, y, dx = 0, dy = 0 }: { x: number; y: number; dx?: number; dy?: number }) {
  return <line className="tick" x1={px(x)} y1={px(y)} x2={px(x + dx)} y2={px(y + dy)} />
}

interface TextPlace {
  x: number
  y: number
  anchor: 'start' | 'middle' | 'end'
}

function LabelText({ x, y, anchor, room, label, textScale }: TextPlace & { room: number } & LevelFace) {
  // Works in two steps: fitLine picks a font size for the room, and fitLabel then gives the text
  // to show at that size. Where this differs from the label, the title holds the full one.
  const size = px(fitLine(label, scaledPx(12, textScale), room, 12))
  const shown = fitLabel(label, room, size)
  if (!shown) return null
  return (
    <text className="label" x={x} y={y} textAnchor={anchor} fontSize={size}>
      {shown !== label && <title>{label}</title>}
      {shown}
    </text>
  )
}

function labelWidth({ label, textScale }: LevelFace): number {
  return textWidth(label, scaledPx(12, textScale))
}

function fittedValue({ caption, units, textScale }: LevelFace, size: number, room: number): FittedNumber {
  // With a floor of 10, size 14 gives units of 10 and not 7.7, and size 32 gives 17.6.
  const unitsSize = Math.max(scaledPx(10, textScale), 0.55 * size)
  return fitNumber({ caption, units, size, unitsSize }, room)
}

interface ValueTextProps extends TextPlace, FittedNumber {
  /** Whether the text lies on the liquid, where it must stay readable. */
  isOverFill?: boolean
}

function ValueText({ x, y, anchor, isOverFill, caption, units, size, unitsSize, width }: ValueTextProps) {
  if (!caption) return null
  const text = (
    <text
      className={isOverFill ? 'value over-fill' : 'value'}
      x={x}
      y={y}
      textAnchor={anchor}
      fontSize={px(size)}
    >
      {caption}
      {units && (
        <tspan className="units" dx={UNITS_GAP} fontSize={px(unitsSize)}>
          {units}
        </tspan>
      )}
    </text>
  )
  // The ground is centred on x, so isOverFill requires the anchor middle. It is drawn before the
  // text, which it would otherwise cover. Size 20 at y 50 gives a ground from 30 to 56.
  if (!isOverFill) return text
  return (
    <>
      <rect
        className="ground"
        x={px(x - width / 2 - 3)}
        y={px(y - size)}
        width={px(width + 6)}
        height={px(1.3 * size)}
        rx={3}
      />
      {text}
    </>
  )
}

/** The limits, those first that keep their place: where "H" stood close to "HH", it would read as a third limit. */
const LIMITS = [
  { key: 'hh', label: 'HH' },
  { key: 'll', label: 'LL' },
  { key: 'hi', label: 'H' },
  { key: 'lo', label: 'L' },
] as const

/** Labels of the limits. `at` gives the middle of a label for its place on the scale. */
function LimitLabels({ at, ...face }: LevelFace & { at(fraction: number): [x: number, y: number] }) {
  if (!face.hasTicks) return null
  const size = scaledPx(10, face.textScale)
  const shown: { label: string; x: number; y: number }[] = []
  for (const { key, label } of LIMITS) {
    const limit = face[key]
    // levelFraction would put a missing limit at 0 and so label a limit that is not set.
    if (limit === undefined) continue
    const [x, y] = at(placed(face, levelFraction(limit, face)))
    // Both distances must be small for a clash. At size 10 that is less than 6.5 down, and less
    // than half the joint text width plus 2.5 across. A crowded label is dropped, not moved.
    const isCrowded = shown.some(
      (other) =>
        Math.abs(other.y - y) < 0.65 * size &&
        Math.abs(other.x - x) < textWidth(other.label + label, size) / 2 + 0.25 * size,
    )
    if (!isCrowded) shown.push({ label, x, y })
  }
  return shown.map(({ label, x, y }) => (
    <text key={label} className="limit" x={px(x)} y={px(y)} textAnchor="middle" fontSize={size}>
      {label}
    </text>
  ))
}
