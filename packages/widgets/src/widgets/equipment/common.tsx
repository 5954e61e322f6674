import { isRecord } from '@zelmora/basics'
import type { ReactNode } from 'react'
import { fs } from '../../paint/text-style.ts'
import { num, valueOn } from '../../values/value-format.ts'
import type { KeypadLimits, WidgetCtx } from '../../widget-context.ts'
import { dynFill, dynStroke, ownColor } from '../shared/colors.ts'
import { type BindSpec, isShown } from '../shared/definition.ts'
import { QualityBox } from '../shared/frames.tsx'
import { designPreview, designSample, previewOn } from '../shared/preview.ts'
import { fitLine } from '../shared/text-fit.ts'
import { L } from '../shared/texts.ts'
import './equipment.css'

/** What all symbols of plant equipment share: hollow at rest, filled when running, framed in colour with a fault. */

export const RUN_AND_FAULT: BindSpec[] = [
  { key: 'running', label: 'Running', types: ['bool'] },
  { key: 'fault', label: 'Fault', types: ['bool'] },
]

/** Both can be true: a machine can still run with a fault. */
interface EquipmentState {
  active: boolean
  fault: boolean
}

export function equipRunFault(ctx: WidgetCtx): EquipmentState {
  if (ctx.mode === 'live') return { active: valueOn(ctx.b.running), fault: valueOn(ctx.b.fault) }
  const { designState } = ctx.el.props
  if (!isRecord(designState)) return { active: designState === 'running', fault: designState === 'fault' }
  const { value, fault } = designPreview(ctx, 'running')
  return { active: previewOn(value), fault }
}

/** The colours of a symbol. Fill and outline have the names of the drawing's properties. */
export interface EquipmentColors {
  fill: string
  stroke: string
  strokeWidth: number
  /** Present only with a fault. */
  faultColor: string | undefined
  runningColor: string
}

export function equipColors(
  ctx: Pick<WidgetCtx, 'el' | 'alarm'>,
  { active, fault }: EquipmentState,
): EquipmentColors {
  const faultColor = fault ? (ownColor(ctx, 'faultColor') ?? ctx.alarm?.color ?? 'var(--alarm-2)') : undefined
  const runningColor = ownColor(ctx, 'runningColor') ?? 'var(--hmi-equip-on)'
  const restColor = ownColor(ctx, 'strokeColor') ?? 'var(--hmi-equip)'
  return {
    fill: dynFill(active ? runningColor : (ownColor(ctx, 'fillColor') ?? 'var(--hmi-bg)')),
    stroke: dynStroke(faultColor ?? (active ? runningColor : restColor)),
    strokeWidth: fault ? 2.5 : 1.5,
    faultColor,
    runningColor,
  }
}

/** The height below a symbol that its texts take. A label that is blank keeps its room, so that rows stay in line. */
export function chromePad(ctx: WidgetCtx, hasLabel = isShown(ctx, 'showLabel')): number {
  const hasStatus = isShown(ctx, 'showStatus')
  if (hasLabel && hasStatus) return fs(ctx, 36)
  return hasLabel || hasStatus ? fs(ctx, 22) : 4
}

export function labelOf(ctx: WidgetCtx): string {
  return isShown(ctx, 'showLabel') ? L(ctx, ctx.el.props.label).trim() : ''
}

/** The sample of a bound tag as a number, for the editor's canvas. */
export function sampleNumber(ctx: WidgetCtx, bindKey: string, range?: KeypadLimits): number | undefined {
  const v = designSample(ctx.tag(ctx.bTag[bindKey]), range)
  return v === undefined ? undefined : num({ v })
}

interface EquipmentProps {
  ctx: WidgetCtx
  /** The binding whose quality the symbol shows. */
  input?: string
  status: string
  faultColor: string | undefined
  /** The symbol itself. */
  children: ReactNode
}

/** A symbol with its name and status below. */
export function Equipment({ ctx, input = 'running', status, faultColor, children }: EquipmentProps) {
  const { w, h } = ctx.el
  const label = labelOf(ctx)
  const hasStatus = isShown(ctx, 'showStatus')
  return (
    <QualityBox ctx={ctx} input={input}>
      <svg
        className="hmi-drawing hmi-equipment"
        width={w}
        height={h}
        role="img"
        aria-label={`${label} ${status}`.trim()}
      >
        {children}
        {label && (
          <text
            className="label"
            x={w / 2}
            y={h - fs(ctx, hasStatus ? 18 : 6)}
            fontSize={fitLine(label, fs(ctx, 13), w)}
          >
            {label}
          </text>
        )}
        {hasStatus && (
          <text
            className="status"
            x={w / 2}
            y={h - fs(ctx, 3)}
            fontSize={fitLine(status, fs(ctx, 11), w)}
            style={{ fill: faultColor && `var(--on-face, ${faultColor})` }}
          >
            {status}
          </text>
        )}
      </svg>
    </QualityBox>
  )
}

/**
 * The properties of a machine's drawing. They are plain values, so that it is not drawn again while they stay the same.
 */
export interface MachineProps extends Omit<EquipmentColors, 'runningColor'> {
  w: number
  /** The height without the texts below. */
  h: number
  isRunning: boolean
  textScale: number
}

/** A machine that runs, stands still or has tripped. */
export function drawMachine(
  ctx: WidgetCtx,
  draw: (machine: MachineProps) => ReactNode,
  pad = chromePad(ctx),
): ReactNode {
  const state = equipRunFault(ctx)
  const { runningColor: _, ...colors } = equipColors(ctx, state)
  const status = state.fault ? 'Tripped' : state.active ? 'Running' : 'Stopped'
  const { w, h } = ctx.el
  const machine = { ...colors, w, h: h - pad, isRunning: state.active, textScale: ctx.textScale }
  return (
    <Equipment ctx={ctx} status={status} faultColor={colors.faultColor}>
      {draw(machine)}
    </Equipment>
  )
}

interface FaultBadgeProps {
  x: number
  y: number
  color: string | undefined
  textScale: number
  /** For small symbols. */
  small?: boolean
}

/** A mark by which a fault can be seen without its colour, too. */
export function FaultBadge({ x, y, color, textScale, small = false }: FaultBadgeProps) {
  if (!color) return null
  const [width, height, base, size, rx] = small ? [16, 14, 11, 10, 3] : [20, 16, 12, 10.5, 4]
  const scaled = (pixels: number) => fs({ textScale }, pixels)
  return (
    <g className="fault-badge">
      <rect x={x} y={y} width={scaled(width)} height={scaled(height)} rx={rx} fill={color} />
      <text x={x + scaled(width / 2)} y={y + scaled(base)} fontSize={scaled(size)}>
        F
      </text>
    </g>
  )
}
