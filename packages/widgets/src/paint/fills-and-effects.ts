/*
 * Turns paints, effects and corner radii into CSS values without touching the DOM or keeping
 * state. `fillsCss` takes a solid bottom fill as the background colour and passes the rest,
 * reversed, to `layersCss`, which draws each paint through `paintImage`. Colours from fills,
 * gradients and shadows end in `cssColor`, so tokens become custom properties that the style sheet
 * resolves. Strokes reuse the same layer, radius and opacity helpers.
 */
import { roundDecimals } from '@zelmora/basics'
import {
  type BlurEffect,
  type Effect,
  type GradientPaint,
  type Paint,
  type Sides4,
  sides4,
  tokenNameOf,
} from '@zelmora/project-schema'
import type { Css } from './css.ts'

/** Paints, effects and corner radii of the project as style declarations. */

export interface PaintEnv {
  /**
   * Without this function, or when it answers nothing for an asset, the image layer is left out.
   */
  assetUrl?: ((assetId: string) => string | undefined) | undefined
}

/**
 * A key is set only when a visible effect supplies it, so callers can test for its presence.
 */
interface EffectValues {
  boxShadow?: string
  filter?: string
  backdropFilter?: string
}

/**
 * `token:accent` becomes `var(--tok-accent)`; a colour that names no token passes through
 * unchanged.
 */
export function cssColor(color: string): string {
  const token = tokenNameOf(color)
  return token === undefined ? color : `var(--tok-${token})`
}

/**
 * Mixing in CSS also works for tokens, whose actual colour is unknown here. Opacity 0.5 on white
 * gives `color-mix(in srgb, white 50%, transparent)`.
 */
export function withAlpha(color: string, opacity: number): string {
  if (opacity >= 1) return cssColor(color)
  return opacity <= 0 ? 'transparent' : `color-mix(in srgb, ${cssColor(color)} ${pct(opacity)}, transparent)`
}

function pct(fraction: number): string {
  return `${roundDecimals(fraction * 100, 2)}%`
}

/**
 * Only an explicit `false` hides; a missing flag counts as visible.
 */
export function isVisible({ visible }: { visible?: boolean | undefined }): boolean {
  return visible !== false
}

/** A paint as a background image; empty for an image whose asset has no address. */
export function paintImage(paint: Paint, { assetUrl }: PaintEnv = {}): string {
  const { opacity = 1 } = paint
  switch (paint.type) {
    case 'solid': {
      const color = withAlpha(paint.color, opacity)
      // CSS stacks images but allows just one background colour, so a solid layer is written as a
      // gradient between two equal colours.
      return `linear-gradient(${color}, ${color})`
    }
    case 'image': {
      const url = assetUrl?.(paint.assetId)
      // A double quote would end the `url("...")` string early, so it is percent-encoded.
      return url ? `url("${url.replaceAll('"', '%22')}")` : ''
    }
    default:
      return gradient(paint, opacity)
  }
}

function gradient({ type, stops, angle = 90, center: [x, y] = [0.5, 0.5] }: GradientPaint, opacity: number) {
  // CSS lifts a stop that lies before its predecessor up to that position, so the stops must
  // ascend. `toSorted` works on a copy and leaves the project's paint untouched.
  const colors = stops
    .toSorted((a, b) => a.pos - b.pos)
    .map(({ color, pos }) => `${withAlpha(color, opacity)} ${pct(pos)}`)
    .join(', ')
  const at = `at ${pct(x)} ${pct(y)}`
  if (type === 'linear') return `linear-gradient(${angle}deg, ${colors})`
  return type === 'radial'
    ? `radial-gradient(ellipse farthest-side ${at}, ${colors})`
    : `conic-gradient(from ${angle}deg ${at}, ${colors})`
}

/** The background for some fills, of which the first lies at the bottom. */
export function fillsCss(fills: readonly Paint[] | undefined, env: PaintEnv = {}): Css {
  const visible = fills?.filter(isVisible) ?? []
  const bottom = visible[0]
  if (!bottom) return {}
  const isColor = bottom.type === 'solid'
  // The background colour lies beneath all background images, so only the bottom fill can use it.
  // It is then sliced off the layers; a gradient or image at the bottom stays as the last layer.
  const css: Css = isColor ? { backgroundColor: withAlpha(bottom.color, bottom.opacity ?? 1) } : {}
  // Style sheets list the topmost layer first.
  return { ...css, ...layersCss(visible.slice(isColor ? 1 : 0).reverse(), env) }
}

/** Background layers, the topmost first. */
export function layersCss(paints: readonly Paint[], env: PaintEnv): Css {
  // Paint and image are filtered as pairs, so the size and repeat lists below keep the same order
  // and length as the images.
  const layers = paints
    .map((paint) => ({ paint, image: paintImage(paint, env) }))
    .filter(({ image }) => image !== '')
  if (layers.length === 0) return {}
  const list = (textOf: (paint: Paint) => string) => layers.map(({ paint }) => textOf(paint)).join(', ')
  const css: Css = { backgroundImage: layers.map(({ image }) => image).join(', ') }
  if (layers.some(({ paint }) => paint.type === 'image')) {
    css.backgroundSize = list(imageSize)
    css.backgroundRepeat = list((paint) => (isTiled(paint) ? 'repeat' : 'no-repeat'))
    css.backgroundPosition = list(() => 'center')
  }
  return css
}

function isTiled(paint: Paint): boolean {
  return paint.type === 'image' && paint.fit === 'tile'
}

function imageSize(paint: Paint): string {
  if (paint.type !== 'image') return 'auto'
  // A scale of 0.5 gives `50% auto`: tiles half as wide as the box, with their proportions kept.
  if (paint.fit === 'tile') return `${pct(paint.scale ?? 1)} auto`
  return paint.fit === 'fit' ? 'contain' : 'cover'
}

/**
 * Shadows add up, but each kind of blur has one slot, so the last visible one of a kind wins.
 */
export function effectsCss(effects: readonly Effect[] | undefined): EffectValues {
  const values: EffectValues = {}
  const shadows: string[] = []
  for (const effect of effects?.filter(isVisible) ?? []) {
    if (isBlur(effect)) {
      const blur = `blur(${(effect.radius ?? 8) / 2}px)`
      values[effect.type === 'layerBlur' ? 'filter' : 'backdropFilter'] = blur
      continue
    }
    const { x = 0, y = 2, blur = 8, spread = 0, color = '#0000001f' } = effect
    const inset = effect.type === 'innerShadow' ? 'inset ' : ''
    shadows.push(`${inset}${x}px ${y}px ${blur}px ${spread}px ${cssColor(color)}`)
  }
  // Style sheets have the topmost shadow first.
  if (shadows.length > 0) values.boxShadow = shadows.reverse().join(', ')
  return values
}

function isBlur(effect: Effect): effect is BlurEffect {
  return effect.type === 'layerBlur' || effect.type === 'backgroundBlur'
}

/** The corner radii. `grow` widens them for a box that lies around the element's own. */
export function radiusCss(radius: number | Sides4 | undefined, grow = 0): string | undefined {
  const corners = sides4(radius)
  if (corners.every((corner) => corner === 0)) return undefined
  // A square corner stays square however far the box grows: `[8, 0, 8, 0]` with `grow` 2 gives
  // `10px 0px 10px 0px`. A negative `grow` cannot push a radius below zero.
  return corners.map((corner) => `${corner > 0 ? Math.max(0, corner + grow) : 0}px`).join(' ')
}
