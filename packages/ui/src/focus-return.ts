import { useEffect, useState } from 'react'

/**
 * For parts that cover the rest of the window. When they close, the focus returns to where they were opened, so that
 * whoever works by keyboard goes on there.
 */
export function useFocusReturn(): void {
  // Noted at the first drawing, since a field of the new part may take the focus before any effect runs.
  const [opener] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus()
    },
    [opener],
  )
}
