import {
  type Anchor,
  applyTokens,
  type LayoutVariant,
  layoutScreen,
  type Project,
  pickLayout,
  type ScaleMode,
  type Screen,
  type Size,
  stageFit,
  tokenMap,
} from '@zelmora/project-schema'

/** How a stage shows its screen at present. */
export interface LayoutReport {
  /** "base" is the screen's own layout. */
  layout: string
  name: string
  width: number
  height: number
  scale: number
  mode: ScaleMode
}

export interface StageLayout {
  screen: Screen
  report: LayoutReport
  anchor: Anchor
  /** The size of the box around the screen, in window pixels. */
  frame: Size
  letterbox?: string | undefined
  scale: { x: number; y: number }
  /** The place of the screen's corner in the frame. */
  offset: { x: number; y: number }
  /**
   * The space of the stage beside the screen, in the screen's pixels. It is a little larger, so that a layer over it
   * leaves no line uncovered.
   */
  spare: { top: number; right: number; bottom: number; left: number }
  scroll?: { x: boolean; y: boolean } | undefined
}

/** Lays out a screen in a stage. `choice` is "auto", "base", or the id of a layout variant. */
export function layoutStage(project: Project, screen: Screen, choice: string, available: Size): StageLayout {
  const { display } = project.settings
  const variant = variantOf(screen, choice, available)
  const design = { w: (variant ?? screen).width, h: (variant ?? screen).height }
  const mode = variant?.scaleMode ?? screen.scaleMode
  const anchor = screen.anchor ?? display?.anchor ?? 'c'
  const letterbox = screen.letterbox ?? display?.letterbox
  const fit = stageFit(mode, design, available, { anchor, scroll: screen.scroll })
  const laidOut = layoutScreen(screen, { variant, frame: fit.frame })

  const { scaleX, scaleY, scroll } = fit
  const isFull =
    mode === 'fill' || mode === 'scroll' || (mode === 'fit' && (anchor !== 'c' || letterbox !== undefined))
  // Where a screen covers its frame, rounding to whole pixels would leave a gap at one side.
  const snap = mode === 'fill' ? (offset: number) => offset : Math.round
  const size = { w: laidOut.width * scaleX, h: laidOut.height * scaleY }
  return {
    screen: laidOut,
    report: {
      layout: variant?.id ?? 'base',
      name: variant?.name ?? 'Base',
      width: laidOut.width,
      height: laidOut.height,
      scale: Math.min(scaleX, scaleY),
      mode,
    },
    anchor,
    frame: isFull ? available : size,
    letterbox:
      isFull && letterbox
        ? applyTokens(letterbox, tokenMap(project.styles, project.settings.theme))
        : undefined,
    scale: { x: scaleX, y: scaleY },
    // Otherwise the stage itself centres the frame.
    offset: isFull ? { x: snap(fit.offsetX), y: snap(fit.offsetY) } : { x: 0, y: 0 },
    spare: {
      top: beside(fit.offsetY, scaleY),
      right: beside(available.w - fit.offsetX - size.w, scaleX),
      bottom: beside(available.h - fit.offsetY - size.h, scaleY),
      left: beside(fit.offsetX, scaleX),
    },
    scroll,
  }
}

function beside(windowPixels: number, scale: number): number {
  return windowPixels > 0 ? Math.ceil((windowPixels + 1) / scale) : 0
}

function variantOf(screen: Screen, choice: string, available: Size): LayoutVariant | undefined {
  return choice === 'auto' ? pickLayout(screen, available) : screen.layouts.find(({ id }) => id === choice)
}
