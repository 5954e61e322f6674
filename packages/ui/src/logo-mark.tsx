import type { ComponentProps } from 'react'
import { classes } from './classes.ts'

const GRID = 24

/** The colours of the tile, of the two bars, and of the stroke that joins them. */
const INKS = {
  'mark-tile': { tile: '#1d1e21', bars: '#f3f3f4', stroke: '#8a8d94' },
  'mark-on-light': { bars: '#0e0f11', stroke: '#6b6e75' },
  'mark-on-dark': { bars: '#f3f3f4', stroke: '#8a8d94' },
  'mark-mono-dark': { bars: '#0e0f11', stroke: '#0e0f11' },
  'mark-mono-light': { bars: '#f3f3f4', stroke: '#f3f3f4' },
} satisfies Record<string, { tile?: string; bars: string; stroke: string }>

/** Where the bars begin and end, and how thick they are, in units of the grid. */
const CUTS = {
  standard: { left: 7, right: 17, top: 6.5, bottom: 17.5, bar: 3 },
  small: { left: 6, right: 18, top: 6, bottom: 18, bar: 4 },
}

interface MarkProps extends ComponentProps<'svg'> {
  variant?: keyof typeof INKS | 'lockup-on-light' | 'lockup-on-dark' | undefined
  /** Pixels. */
  size?: number | undefined
  /** "small" is heavier. Where it is absent, the size decides. */
  cut?: keyof typeof CUTS | undefined
  /** An inner outline of the tile. */
  keyline?: boolean | undefined
  /** A margin around the mark, in 24ths of its width. */
  pad?: number | undefined
  title?: string | undefined
}

export function Mark({ variant = 'mark-tile', size, cut, keyline, pad = 0, title, ...rest }: MarkProps) {
  const drawn = size ?? GRID
  const shape = cut ?? (drawn < GRID ? 'small' : 'standard')
  if (keyline && (variant !== 'mark-tile' || size === undefined || shape === 'small')) {
    throw new Error('Only a tile of a given size in the standard cut has a keyline')
  }
  if (variant === 'lockup-on-light' || variant === 'lockup-on-dark') {
    throw new Error('The outlines of the wordmark are not part of the window')
  }
  const { tile, bars, stroke }: { tile?: string; bars: string; stroke: string } = INKS[variant]
  const span = GRID + 2 * pad
  const pixel = span / drawn / (globalThis.devicePixelRatio || 1)
  const snap = (at: number) => Math.round((at + pad) / pixel) * pixel - pad
  const { left, right, top, bottom, bar } = CUTS[shape]
  const [x1, x2, y1, y4] = [snap(left), snap(right), snap(top), snap(bottom)]
  const [y2, y3] = [snap(top + bar), snap(bottom - bar)]
  const named = title !== undefined || rest['aria-label'] !== undefined
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: without a name it is hidden from assistive technology
    <svg
      width={drawn}
      height={drawn}
      viewBox={`${-pad} ${-pad} ${span} ${span}`}
      focusable="false"
      {...(named ? { role: 'img' } : { 'aria-hidden': true })}
      {...rest}
    >
      {title !== undefined && <title>{title}</title>}
      {tile && <rect width={GRID} height={GRID} rx={4} fill={tile} />}
      {keyline && (
        <rect
          x={pixel / 2}
          y={pixel / 2}
          width={GRID - pixel}
          height={GRID - pixel}
          rx={4 - pixel / 2}
          fill="none"
          stroke="#4d5056"
          strokeWidth={pixel}
        />
      )}
      <path d={`M${x2 - bar * 1.5} ${y2}H${x2}L${x1 + bar * 1.5} ${y3}H${x1}Z`} fill={stroke} />
      <path d={`M${x1} ${y1}H${x2}V${y2}H${x1}ZM${x1} ${y3}H${x2}V${y4}H${x1}Z`} fill={bars} />
    </svg>
  )
}

export function ZelmoraLogo({ size = 22, className }: { size?: number; className?: string }) {
  return <Mark size={size} keyline={size >= GRID} title="Zelmora" className={classes('zm-logo', className)} />
}
