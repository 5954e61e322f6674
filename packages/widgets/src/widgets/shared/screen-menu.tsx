import { clamp } from '@zelmora/basics'
import type { Size } from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import { type ReactNode, type RefObject, use, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Css } from '../../paint/css.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { ScreenOverlay } from './frames.tsx'
import './screen-menu.css'

const GAP = 4

/** Whether the menu begins where its button begins, or ends where the button ends. */
type Align = 'start' | 'end'

interface ScreenMenuProps {
  ctx: Pick<WidgetCtx, 'contentScale' | 'textScale'>
  /** The button that the menu belongs to. */
  opener: RefObject<HTMLElement | null>
  align: Align
  /** Called after a press elsewhere, and after Escape. */
  onClose(): void
  className?: string
  children: ReactNode
}

/** A menu beside its button and above all elements of the screen, also where the widget's own box would cut it. */
export function ScreenMenu({ ctx, opener, align, onClose, className, children }: ScreenMenuProps) {
  const overlay = use(ScreenOverlay)!
  const menu = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState<Css>()
  useLayoutEffect(() => {
    const { offsetWidth: w, offsetHeight: h } = menu.current!
    const screen = { w: overlay.offsetWidth, h: overlay.offsetHeight }
    setPlace(menuPlace(boxIn(overlay, opener.current!), { w, h }, screen, align))
  }, [overlay, opener, align])
  const close = useRef(onClose)
  close.current = onClose
  useEffect(() => {
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    const closeOutside = ({ target }: PointerEvent) => {
      const isInside = [opener, menu].some(({ current }) => current?.contains(target as Node))
      if (!isInside) close.current()
    }
    const closeByKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      close.current()
      opener.current?.focus()
    }
    addEventListener('pointerdown', closeOutside, options)
    addEventListener('keydown', closeByKey, options)
    return () => end.abort()
  }, [opener])
  const { contentScale = 1, textScale } = ctx
  return createPortal(
    <div
      ref={menu}
      className={classes('hmi-menu', className)}
      style={{ ...place, '--zm-ts': contentScale * textScale } as Css}
      // Gives the focus back before an item closes the menu: whatever the item opens later returns the focus to the
      // button.
      onClickCapture={() => opener.current?.focus()}
    >
      {children}
    </div>,
    overlay,
  )
}

interface Box extends Size {
  x: number
  y: number
}

/**
 * The place of an element over the screen. It is measured, since frames, layouts and scaling may lie between the two.
 */
function boxIn(overlay: HTMLElement, element: HTMLElement): Box {
  const screen = overlay.getBoundingClientRect()
  const { left, top, width, height } = element.getBoundingClientRect()
  const scaleX = screen.width / overlay.offsetWidth
  const scaleY = screen.height / overlay.offsetHeight
  return {
    x: (left - screen.left) / scaleX,
    y: (top - screen.top) / scaleY,
    w: width / scaleX,
    h: height / scaleY,
  }
}

/** The place of a menu: below its button if there is room, and always on the screen. */
export function menuPlace(opener: Box, menu: Size, screen: Size, align: Align) {
  const above = opener.y - GAP
  const below = screen.h - opener.y - opener.h - GAP
  const left = align === 'start' ? opener.x : opener.x + opener.w - menu.w
  return {
    left: clamp(left, 0, Math.max(0, screen.w - menu.w)),
    ...(below >= Math.min(menu.h, above)
      ? { top: screen.h - below, maxHeight: below }
      : { bottom: screen.h - above, maxHeight: above }),
  }
}
