import { useEffect, useState } from 'react'

/** For what covers the rest of the window: whoever works by keyboard goes on where it was opened. */
export function useFocusReturn(): void {
  // At the first drawing: a field of what opens may take the focus before any effect.
  const [opener] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus()
    },
    [opener],
  )
}
