/// <reference path="../../styles.d.ts" />
import type { Quality } from '@zelmora/plugin-api'
import type { AlarmClass, ParamValue, Project, Screen } from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import {
  type ComponentType,
  createContext,
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
} from 'react'
import { qualityOf } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { designPreview } from './preview.ts'
import './frames.css'

/** Parts that widgets share with the screen that draws them, without depending on the screen's code. */

interface EmbeddedScreen {
  project: Project
  screen: Screen
  mode: 'live' | 'design'
  params?: Readonly<Record<string, ParamValue>> | undefined
  vars?: Readonly<Record<string, ParamValue>> | undefined
  isWaiting?: boolean | undefined
}

/** The view of a whole screen, for widgets that draw one. The screen's module enters itself here when it loads. */
export const screenEmbed: { View: ComponentType<EmbeddedScreen> | undefined } = { View: undefined }

/** The layer above the elements of the screen around a widget. */
export const ScreenOverlay = createContext<HTMLElement | null>(null)

interface QualityBoxProps extends HTMLAttributes<HTMLDivElement> {
  ctx: WidgetCtx
  /** The binding whose quality the box shows. */
  input?: string
  children: ReactNode
}

/**
 * Fills the element and shows whether its value can be trusted: a bad one is hatched and its numbers change colour, and
 * without a good one every part of class "outline" is dashed.
 */
export function QualityBox({ ctx, input = 'value', className, ...box }: QualityBoxProps) {
  return <div {...box} className={classes('hmi-quality', `q-${shownQuality(ctx, input)}`, className)} />
}

/** The quality of what a binding shows. */
export function shownQuality(ctx: WidgetCtx, input: string): Quality | undefined {
  return ctx.mode === 'live' ? qualityOf(ctx.b[input]) : designPreview(ctx, input).quality
}

/**
 * Fills the element around controls that act by themselves. Presses, clicks and keys that they use reach neither the
 * element nor a clickable instance around it. The end of a press passes through, since the press may have begun
 * elsewhere.
 */
export function ControlBox({ className, ...box }: HTMLAttributes<HTMLDivElement>) {
  return (
    // biome-ignore lint/a11y: it only keeps the events of what it holds
    <div
      {...box}
      className={classes('hmi-control', className)}
      onPointerDown={keep}
      onClick={keep}
      onDoubleClick={keep}
      onKeyDown={keepActivation}
    />
  )
}

function keep(event: SyntheticEvent): void {
  event.stopPropagation()
}

function keepActivation(event: KeyboardEvent): void {
  if (event.key === 'Enter' || event.key === ' ') event.stopPropagation()
}

interface AlarmShapeProps {
  shape: AlarmClass['shape'] | undefined
  color: string
  priority: number
  size?: number
}

const DARK_DIGIT = '#1b1d21'

/** The symbol of an alarm: colour, shape and number each tell its class. */
export function AlarmShape({ shape, color, priority, size = 18 }: AlarmShapeProps) {
  const unit = size / 18
  const dark = priority === 3 || (shape === 'square' && color.toLowerCase() === '#ffc53d')
  return (
    <svg className="hmi-alarm-shape" width={size} height={size} viewBox={`0 0 ${size} ${size}`} aria-hidden>
      <path d={outline(shape, size)} fill={color} stroke="rgb(0 0 0 / 35%)" strokeWidth={0.8 * unit} />
      <text
        x={size / 2}
        y={size / 2 + (shape === 'triangle' ? 4 : 3.6) * unit}
        textAnchor="middle"
        fontSize={0.52 * size}
        fontWeight={800}
        fontFamily="Inter Variable, sans-serif"
        fill={dark ? DARK_DIGIT : '#ffffff'}
      >
        {priority}
      </text>
    </svg>
  )
}

function outline(shape: AlarmShapeProps['shape'], size: number): string {
  const half = size / 2
  const unit = size / 18
  const far = size - unit
  switch (shape) {
    case 'diamond':
      return polygon([half, unit], [far, half], [half, far], [unit, half])
    case 'triangle':
      return polygon([half, 1.5 * unit], [far, size - 2 * unit], [unit, size - 2 * unit])
    case 'square':
      return polygon(
        [2 * unit, 2 * unit],
        [size - 2 * unit, 2 * unit],
        [size - 2 * unit, size - 2 * unit],
        [2 * unit, size - 2 * unit],
      )
    case 'hexagon':
      return polygon(
        [0.27 * size, 2 * unit],
        [0.73 * size, 2 * unit],
        [far, half],
        [0.73 * size, size - 2 * unit],
        [0.27 * size, size - 2 * unit],
        [unit, half],
      )
    default: {
      const radius = half - 1.5 * unit
      const arc = `a${radius} ${radius} 0 1 0`
      return `M${half - radius} ${half}${arc} ${2 * radius} 0${arc} ${-2 * radius} 0z`
    }
  }
}

function polygon(...points: [x: number, y: number][]): string {
  return `M${points.map((point) => point.join(' ')).join('L')}z`
}
