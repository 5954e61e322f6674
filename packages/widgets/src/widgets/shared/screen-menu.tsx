import { classes } from '@zelmora/ui'
import { type ReactNode, type RefObject, use, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Css } from '../../paint/css.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { ScreenOverlay } from './frames.tsx'
import './screen-menu.css'

const GAP = 4

interface ScreenMenuProps {
  ctx: Pick<WidgetCtx, 'contentScale' | 'textScale'>
  /** The button that the menu belongs to. */
  opener: RefObject<HTMLElement | null>
  /** A press elsewhere, or Escape. */
  onClose(): void
  className?: string
  children: ReactNode
}

/** A menu beside its button and above all elements of the screen, also where the widget's own box would cut it. */
export function ScreenMenu({ ctx, opener, onClose, className, children }: ScreenMenuProps) {
  const overlay = use(ScreenOverlay)!
  const [place] = useState(() => menuPlace(ctx, opener.current!, overlay))
  const menu = useRef<HTMLDivElement>(null)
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
  return createPortal(
    <div ref={menu} className={classes('hmi-menu', className)} style={place}>
      {children}
    </div>,
    overlay,
  )
}

/** Towards the middle of the screen. Measured, for frames, layouts and scaling may lie between the two. */
function menuPlace(
  { contentScale = 1, textScale }: ScreenMenuProps['ctx'],
  opener: HTMLElement,
  overlay: HTMLElement,
): Css {
  const { offsetWidth: width, offsetHeight: height } = overlay
  const screen = overlay.getBoundingClientRect()
  const button = opener.getBoundingClientRect()
  const left = ((button.left - screen.left) * width) / screen.width
  const right = ((screen.right - button.right) * width) / screen.width
  const above = ((button.top - screen.top) * height) / screen.height - GAP
  const below = ((screen.bottom - button.bottom) * height) / screen.height - GAP
  return {
    ...(left <= right ? { left } : { right }),
    ...(above <= below
      ? { top: height - below, maxHeight: below }
      : { bottom: height - above, maxHeight: above }),
    '--zm-ts': contentScale * textScale,
  }
}
