import { type RefObject, useEffect, useRef } from 'react'

/**
 * Moves rotors, belts and the dashes of flows. Hundreds of them share one timer, which sets an attribute: style
 * animations would keep the window busy all the time.
 */

const STEP_MS = 100

const parts = new Set<(ms: number) => void>()
const reducedMotion = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)')
let timer: ReturnType<typeof setInterval> | undefined

function step(): void {
  if (document.hidden || reducedMotion?.matches) return
  const now = performance.now()
  for (const move of parts) move(now)
}

function moveWhileSeen(element: Element, move: (ms: number) => void): () => void {
  const stop = () => {
    parts.delete(move)
    if (parts.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
  // Only a whole drawing has a box that can be observed.
  const box = (element as Partial<SVGElement>).ownerSVGElement ?? element
  const observer = new IntersectionObserver((entries) => {
    if (!entries.at(-1)!.isIntersecting) return stop()
    parts.add(move)
    timer ??= setInterval(step, STEP_MS)
  })
  observer.observe(box)
  return () => {
    observer.disconnect()
    stop()
  }
}

/**
 * For the `ref` of a part that moves while `isMoving` holds. `move` sets one attribute, which the drawing itself leaves
 * alone, from the time in ms that all parts share.
 *
 *   const rotor = useMovingPart<SVGGElement>(running, (part, ms) => part.setAttribute('transform', turned(ms)))
 */
export function useMovingPart<Part extends Element>(
  isMoving: boolean,
  move: (part: Part, ms: number) => void,
): RefObject<Part | null> {
  const part = useRef<Part>(null)
  const latest = useRef(move)
  latest.current = move
  useEffect(() => {
    const element = part.current
    if (isMoving && element) return moveWhileSeen(element, (ms) => latest.current(element, ms))
  }, [isMoving])
  return part
}
