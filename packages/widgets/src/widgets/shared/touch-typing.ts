import type { MouseEvent, PointerEvent } from 'react'

/**
 * Properties for the keys of a drawn keyboard. They act when they are pressed and not when they are clicked: when two
 * fingers type quickly, the browser sends no clicks. A click without a pointer comes from the keyboard or from
 * assistive technology.
 */
export function typing(press: () => void) {
  return {
    onPointerDown: (event: PointerEvent) => {
      if (event.button === 0) press()
    },
    onClick: (event: MouseEvent) => {
      if (event.detail === 0) press()
    },
  }
}
