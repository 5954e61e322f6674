/*
 * Draws a control loop as a head with an auto/manual button above three rows, each with a name, a
 * bar and, if wanted, a number. A render first settles the text scale from the height, then reads
 * the loop's values, live or sampled, and then divides the width into columns at that scale. The
 * setpoint and output rows open the keypad when pressed, and the mode button writes the switched
 * mode. A row or button gets its press only where the operator may write the tag, and the output
 * also needs a known mode that is not auto.
 */
import { finiteNumber } from '@zelmora/basics'
import { withUnits } from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import { ActivityIcon } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { fs } from '../../paint/text-style.ts'
import { textWidth } from '../../screen/text-measure.ts'
import { fmtValue, num, valueOn } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { switchedValue } from '../../writes/write-intents.ts'
import { mayWrite } from '../../writes/write-refusals.ts'
import { DESIGN_PREVIEW, isShown, P, SHOW_LABEL, type WidgetDef } from '../shared/definition.ts'
import { ControlBox, shownQuality } from '../shared/frames.tsx'
import { barFraction, switchNames } from '../shared/numbers.ts'
import { designPreview, previewOn } from '../shared/preview.ts'
import { fitNumber, fitScale, scaleOfLines } from '../shared/text-fit.ts'
import { labelOf, sampleNumber } from './common.tsx'
import './pid-faceplate.css'

/**
 * The keys under props and binds are looked up by the same strings further down, as in
 * el.props.pvMin and b.auto, so a key that is renamed here has to be renamed there too.
 */
export const pidFaceplate: WidgetDef = {
  type: 'core.pidFaceplate',
  name: 'PID',
  category: 'Process',
  icon: ActivityIcon,
  size: [200, 160],
  scaleWithBox: true,
  clickable: true,
  description: 'Compact PID faceplate: PV / SP / OUT with auto/manual',
  props: [
    { key: 'label', label: 'Loop name', kind: 'text', default: 'PIC-101' },
    SHOW_LABEL,
    { key: 'showValue', label: 'Show values', kind: 'bool', default: true, group: 'Chrome' },
    { key: 'pvUnits', label: 'PV units', kind: 'text', default: 'bar' },
    { key: 'outUnits', label: 'OUT units', kind: 'text', default: '%' },
    { key: 'pvMin', label: 'PV min', kind: 'number', default: 0 },
    { key: 'pvMax', label: 'PV max', kind: 'number', default: 10 },
    DESIGN_PREVIEW,
  ],
  binds: [
    { key: 'pv', label: 'Process value', types: ['number'] },
    { key: 'sp', label: 'Setpoint', types: ['number'], writes: true },
    { key: 'out', label: 'Output', types: ['number'], writes: true },
    { key: 'auto', label: 'Auto mode', types: ['bool'], writes: true },
  ],
  render: PidFaceplate,
}

/** The present state of the control loop. */
interface Loop {
  /**
   * In live mode each of the three numbers is undefined while its binding gives none. Samples fall
   * back to fixed numbers instead.
   */
  pv: number | undefined
  sp: number | undefined
  out: number | undefined
  isAuto: boolean
}

interface Range {
  min: number
  max: number
}

/** The names in the head for the values of the mode's tag. */
const MODES = switchNames('MAN', 'AUTO')

/**
 * The output is drawn on this range whatever its units say. Only the process value and the
 * setpoint share the range from the props.
 */
const PERCENT: Range = { min: 0, max: 100 }

/** The font sizes of the head and the three values, which stand below each other, and the height around them, in px. */
const LINES = [13, 12, 12, 12]
const FRAME_AND_GAPS = 36

/**
 * Outside live mode each number is sampled with the range that its bar uses, and 4.2, 4 and 48
 * serve where no sample is found.
 */
function loopOf(ctx: WidgetCtx, range: Range): Loop {
  const { mode, b } = ctx
  if (mode === 'live') return { pv: num(b.pv), sp: num(b.sp), out: num(b.out), isAuto: valueOn(b.auto) }
  // Only an explicit preview decides the mode on the canvas; without one the loop is shown in
  // auto.
  const { value, explicit } = designPreview(ctx, 'auto')
  return {
    pv: sampleNumber(ctx, 'pv', range) ?? 4.2,
    sp: sampleNumber(ctx, 'sp', range) ?? 4,
    out: sampleNumber(ctx, 'out', PERCENT) ?? 48,
    isAuto: explicit ? previewOn(value) : true,
  }
}

function PidFaceplate(given: WidgetCtx) {
  const { el, b, bTag } = given
  // The scale goes into the context before anything is measured, because the font sizes and the
  // column widths below are all taken from it. At a height of 160, 160 - 36 = 124 px are left for
  // the four lines.
  const ctx = { ...given, textScale: scaleOfLines(LINES, given.textScale, el.h - FRAME_AND_GAPS) }
  const range = { min: finiteNumber(el.props.pvMin) ?? 0, max: finiteNumber(el.props.pvMax) ?? 10 }
  const { pv, sp, out, isAuto } = loopOf(ctx, range)
  const hasValues = isShown(ctx, 'showValue')
  const pvUnits = P<unknown>(ctx, 'pvUnits', '')
  const outUnits = P<unknown>(ctx, 'outUnits', '%')
  const columns = pidColumns(el.w, ctx.textScale, hasValues)

  // While a bound mode is not known, it must neither be switched nor taken for manual.
  const isModeKnown = !el.bindings.auto || num(b.auto) !== undefined
  // Each of these may be missing, and its button is then disabled. The mode button writes what
  // switchedValue finds, and only where that is undefined the opposite of the mode shown.
  const { auto, sp: spTag, out: outTag } = bTag
  const isBad = (input: string) => shownQuality(ctx, input) === 'bad'
  const label = labelOf(ctx)
  // The size is measured on OUT alone, the longest of the three names, so that PV, SP and OUT fit
  // their column at one common size.
  const nameSize = fs(ctx, 11) * fitScale(textWidth('OUT', fs(ctx, 11)), columns.name)
  // Builds the inside of one row. A missing value still gets a bar, measured as 0, while the
  // caption is formatted from no value at all. A tag with no decimals or with 0 is shown with 1,
  // and a tag with 4 keeps its 4.
  const reading = (input: 'pv' | 'sp' | 'out', value: number | undefined, range: Range, units: unknown) => {
    const shown = value === undefined ? undefined : { v: value }
    // A dose of 0.0004 must not read 0.0.
    const decimals = Math.max(1, ctx.tag(bTag[input])?.decimals ?? 1)
    // The units are left out of this caption, since fitNumber weighs them beside the digits and
    // withUnits joins the two at the end.
    const caption = fmtValue(shown, undefined, decimals, undefined, ctx.locale, { units: '' })
    const size = fs(ctx, 12)
    // Small digits are drawn a little wider than they measure, and would be cut at the edge.
    const room = 0.98 * columns.value
    // Of a column of 72 px, 0.98 * 72 = 70.56 px are offered to the digits and units together.
    const fitted = fitNumber({ caption, units: String(units).trim(), size, unitsSize: size }, room)
    return (
      <>
        <span className="name" style={{ fontSize: nameSize }}>
          {input.toUpperCase()}
        </span>
        <span className="bar">
          <span
            className="fill"
            style={{ width: `${100 * barFraction(value ?? 0, range.min, range.max)}%` }}
          />
        </span>
        {hasValues && (
          <span className="value" style={{ fontSize: fitted.size }}>
            {withUnits(fitted.caption, fitted.units)}
          </span>
        )}
      </>
    )
  }
  // A bad tag marks its own row or button, and one bad tag among the four is enough to mark the
  // whole faceplate. The column widths go out as custom properties, so the layout can use the same
  // widths to which the text was fitted.
  return (
    <div
      className={classes('hmi-quality hmi-pid', ['pv', 'sp', 'out', 'auto'].some(isBad) && 'q-bad')}
      style={
        {
          '--zm-ts': ctx.textScale,
          '--name-column': `${columns.name}px`,
          '--value-column': hasValues ? `${columns.value}px` : undefined,
        } as CSSProperties
      }
    >
      <div className="head">
        {label && <span className="name">{label}</span>}
        <Press
          className={classes('mode', isAuto && 'auto', isBad('auto') && 'bad')}
          press={
            auto && isModeKnown && mayWrite(ctx, auto)
              ? () => void ctx.write(auto, switchedValue(ctx.client, auto) ?? !isAuto, MODES)
              : undefined
          }
        >
          {isAuto ? 'AUTO' : 'MAN'}
        </Press>
      </div>
      <div className={classes('row pv', isBad('pv') && 'bad')}>{reading('pv', pv, range, pvUnits)}</div>
      <Press
        className={classes('row sp', isBad('sp') && 'bad')}
        press={spTag && mayWrite(ctx, spTag) ? () => ctx.openKeypad(spTag) : undefined}
      >
        {reading('sp', sp, range, pvUnits)}
      </Press>
      <Press
        className={classes('row out', isBad('out') && 'bad')}
        press={
          outTag && isModeKnown && !isAuto && mayWrite(ctx, outTag) ? () => ctx.openKeypad(outTag) : undefined
        }
      >
        {reading('out', out, PERCENT, outUnits)}
      </Press>
    </div>
  )
}

/** The bar of a row is never narrower than this. */
const PID_BAR_MIN = 24

/** The widths of the names and values, which shrink where the bar would become too short. */
export function pidColumns(
  w: number,
  textScale: number,
  hasValues: boolean,
): { name: number; value: number } {
  const name = fs({ textScale }, 36)
  const value = hasValues ? fs({ textScale }, 72) : 0
  // Without the value column there is one gap of 6 px less.
  const frameAndGaps = 18 + (hasValues ? 12 : 6)
  // Held at 0, so that a very narrow widget gets columns of no width and not of a negative one.
  const room = Math.max(0, w - frameAndGaps - PID_BAR_MIN)
  const wanted = name + value
  if (wanted <= room) return { name, value }
  // Both columns give up the same share. With values and a width of 150, the room is 150 - 30 - 24
  // = 96, so wanted widths of 36 and 72 become 32 and 64. Rounding down to hundredths keeps their
  // sum within the room.
  const shrunk = (width: number) => Math.floor((100 * width * room) / wanted) / 100
  return { name: shrunk(name), value: shrunk(value) }
}

interface PressProps {
  className: string
  /** Absent where a press does nothing, neither here nor on the element around it. */
  press: (() => void) | undefined
  children: ReactNode
}

/**
 * The button is drawn with or without a press, so a row keeps its content where writing is not
 * possible and is merely disabled.
 */
function Press({ className, press, children }: PressProps) {
  return (
    <ControlBox className={className}>
      <button type="button" disabled={!press} onClick={press}>
        {children}
      </button>
    </ControlBox>
  )
}
