import { ownValue, roundHalfUp } from '@zelmora/basics'
import type { Element } from '../records/elements.ts'
import { mapList, withFields } from '../records/keep-identity.ts'
import type { Project } from '../records/project.ts'
import { screenById } from '../records/project-index.ts'
import type { LayoutMatch, LayoutVariant, ScaleMode, Screen, ScrollOptions } from '../records/screens.ts'
import type { Size } from './box.ts'
import { applyConstraints, resizeElement } from './constraints.ts'

/** How a screen that was designed at one size is fitted into its window. */

const ASPECT_TOLERANCE = 1e-9
const SCORE_TOLERANCE = 1e-9
const SMALLEST_FIT = 0.05

/** Where the spare space goes: 0 leaves it after the screen, 1 before it. */
const ANCHOR_X: Readonly<Record<string, number>> = {
  tl: 0,
  t: 0.5,
  tr: 1,
  l: 0,
  c: 0.5,
  r: 1,
  bl: 0,
  b: 0.5,
  br: 1,
}
const ANCHOR_Y: Readonly<Record<string, number>> = {
  tl: 0,
  t: 0,
  tr: 0,
  l: 0.5,
  c: 0.5,
  r: 0.5,
  bl: 1,
  b: 1,
  br: 1,
}

function matchesLayout(match: LayoutMatch | undefined, display: Size): boolean {
  if (!match) return true
  const { minW = 0, maxW = Infinity, minH = 0, maxH = Infinity, minAspect = 0, maxAspect = Infinity } = match
  const aspect = display.h === 0 ? 1 : display.w / display.h
  return (
    display.w >= minW &&
    display.w <= maxW &&
    display.h >= minH &&
    display.h <= maxH &&
    aspect >= minAspect - ASPECT_TOLERANCE &&
    aspect <= maxAspect + ASPECT_TOLERANCE &&
    !(match.orientation === 'landscape' && display.w < display.h) &&
    !(match.orientation === 'portrait' && display.w > display.h)
  )
}

/** The layout variant that suits the display best; `undefined` when that is the screen's own layout. */
export function pickLayout(screen: Screen, display: Size): LayoutVariant | undefined {
  if (display.w === 0 || display.h === 0) return undefined
  let best: LayoutVariant | undefined
  let bestScore = misfit(screen, display)
  let bestPriority = 0
  for (const variant of screen.layouts) {
    if (!matchesLayout(variant.match, display)) continue
    const score = misfit(variant, display)
    const priority = variant.match?.priority ?? 0
    if (priority < bestPriority || (priority === bestPriority && score >= bestScore - SCORE_TOLERANCE))
      continue
    best = variant
    bestScore = score
    bestPriority = priority
  }
  return best
}

/** How badly a design suits a display. A difference in the aspect ratio counts four times as much as one in width. */
function misfit(design: { width: number; height: number }, display: Size): number {
  const aspects = display.w / display.h / (design.width / design.height)
  return Math.abs(Math.log(aspects)) * 4 + Math.abs(Math.log(display.w / design.width))
}

interface StageFitResult {
  /** From design pixels to window pixels. */
  scaleX: number
  scaleY: number
  /** The design size. */
  width: number
  height: number
  /** The screen's top-left corner in the available space, in window pixels; negative where it is cropped. */
  offsetX: number
  offsetY: number
  /** The size to which the elements are laid out; only for a screen that is not scaled. */
  frame?: Size
  /** The directions in which the window scrolls. */
  scroll?: { x: boolean; y: boolean }
}

interface StageFitOptions {
  anchor?: string | undefined
  scroll?: Partial<ScrollOptions> | undefined
}

export function stageFit(
  mode: ScaleMode,
  design: Size,
  available: Size,
  options: StageFitOptions = {},
): StageFitResult {
  const anchor = options.anchor ?? 'c'
  const anchorX = ownValue(ANCHOR_X, anchor) ?? 0.5
  const anchorY = ownValue(ANCHOR_Y, anchor) ?? 0.5
  const fitted = (scaleX: number, scaleY = scaleX): StageFitResult => ({
    scaleX,
    scaleY,
    width: design.w,
    height: design.h,
    // Adding 0 turns -0 into 0.
    offsetX: (available.w - design.w * scaleX) * anchorX + 0,
    offsetY: (available.h - design.h * scaleY) * anchorY + 0,
  })
  if (available.w === 0 || available.h === 0) return { ...fitted(1), offsetX: 0, offsetY: 0 }

  const ratioX = available.w / design.w
  const ratioY = available.h / design.h
  switch (mode) {
    case 'none': {
      const frame = { w: roundHalfUp(available.w), h: roundHalfUp(available.h) }
      return { scaleX: 1, scaleY: 1, width: frame.w, height: frame.h, offsetX: 0, offsetY: 0, frame }
    }
    case 'stretch':
      return { ...fitted(ratioX, ratioY), offsetX: 0, offsetY: 0 }
    case 'fill':
      return fitted(Math.max(ratioX, ratioY))
    case 'scroll': {
      const { axis = 'vertical', fitCross = true } = options.scroll ?? {}
      const acrossRatio = axis === 'vertical' ? ratioX : ratioY
      const scale = fitCross && axis !== 'both' ? acrossRatio : 1
      const fit = fitted(scale)
      return {
        ...fit,
        // A screen larger than the window starts at its edge: the rest is reached by scrolling.
        offsetX: Math.max(0, fit.offsetX),
        offsetY: Math.max(0, fit.offsetY),
        scroll: {
          x: axis !== 'vertical' && design.w * scale > available.w + 0.5,
          y: axis !== 'horizontal' && design.h * scale > available.h + 0.5,
        },
      }
    }
    default:
      return fitted(Math.max(SMALLEST_FIT, Math.min(ratioX, ratioY)))
  }
}

/** The top-level elements in the variant's frames; those without one follow their constraints. */
function variantElements(screen: Screen, variant: LayoutVariant | undefined): Element[] {
  if (!variant) return screen.elements
  const from = sizeOf(screen)
  const to = sizeOf(variant)
  return mapList(screen.elements, (element) => {
    const frame = ownValue(variant.frames, element.id)
    const resized = resizeElement(element, frame ?? applyConstraints(element, element.constraints, from, to))
    return frame?.hidden === undefined ? resized : withFields(resized, { hidden: frame.hidden })
  })
}

/** The screen laid out for a variant and, when the window takes it unscaled, for the window's own size. */
export function layoutScreen(
  screen: Screen,
  { variant, frame }: { variant?: LayoutVariant | undefined; frame?: Size | undefined } = {},
): Screen {
  const size = sizeOf(variant ?? screen)
  const elements = variantElements(screen, variant)
  const target =
    frame && frame.w > 0 && frame.h > 0 ? { w: roundHalfUp(frame.w), h: roundHalfUp(frame.h) } : size
  return withFields(screen, {
    width: target.w,
    height: target.h,
    elements:
      target.w === size.w && target.h === size.h
        ? elements
        : mapList(elements, (element) =>
            resizeElement(element, applyConstraints(element, element.constraints, size, target)),
          ),
  })
}

function sizeOf({ width, height }: { width: number; height: number }): Size {
  return { w: width, h: height }
}

/**
 * The screen with every top-level element that some layout variant shows: what the engine looks elements up in, as it
 * does not know which variant a window has chosen.
 */
export function screenForLookup(screen: Screen): Screen {
  const shownBySome = (id: string) =>
    screen.layouts.some(({ frames }) => ownValue(frames, id)?.hidden === false)
  return withFields(screen, {
    elements: mapList(screen.elements, (element) =>
      element.hidden && shownBySome(element.id) ? { ...element, hidden: false } : element,
    ),
  })
}

/** The layout screen that wraps a screen. */
export function screenLayoutId(project: Project, screen: Screen): string | undefined {
  if (screen.kind !== 'screen') return undefined
  const wanted = screen.layoutId ?? project.settings.display?.layoutId
  if (wanted === undefined) return undefined
  return screenById(project.screens, wanted)?.kind === 'layout' ? wanted : undefined
}
