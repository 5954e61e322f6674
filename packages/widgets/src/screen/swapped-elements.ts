import { noteSwap } from '@zelmora/ui'
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { sameContent } from './same-content.ts'
import type { PlannedElement, ScreenPlan } from './screen-plan.ts'

/**
 * For a screen that turns to another machine while it stays, as in a faceplate: a press that was meant for the one before
 * must not reach it. Elements that mean the same for both take presses all the time.
 */
export function useSwappedElements({ byId }: ScreenPlan, screen: RefObject<HTMLElement | null>): void {
  const last = useRef(byId)
  useLayoutEffect(() => {
    const before = last.current
    last.current = byId
    for (const [id, planned] of byId) {
      const known = before.get(id)
      if (!known || sameContent(meaningOf(known), meaningOf(planned))) continue
      const element = screen.current!.querySelector(`[data-el="${CSS.escape(id)}"]`)
      if (element) noteSwap(element)
    }
  }, [byId, screen])
}

function meaningOf({ el, bTag }: PlannedElement): unknown {
  return [el.events, bTag]
}
