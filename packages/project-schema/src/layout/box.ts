import { roundHalfUp } from '@zelmora/basics'
import { elementType } from '../elements/element-types.ts'
import type { Element } from '../records/elements.ts'
import type { Sides4 } from '../records/paint-and-text-style.ts'

export interface Size {
  w: number
  h: number
}

/** In pixels, relative to the top-left corner of the container. */
export interface Box extends Size {
  x: number
  y: number
}

/** Whether the element holds children of its own. */
export function isFrameLike(element: Element): boolean {
  return elementType(element.type).container === true
}

/** One value for all four sides, or four: top, right, bottom, left (corners: from top-left, clockwise). */
export function sides4(value: number | Sides4 | undefined, whenAbsent = 0): Sides4 {
  if (Array.isArray(value)) return value
  const side = value ?? whenAbsent
  return [side, side, side, side]
}

/** A size within its bounds; a minimum above the maximum wins. */
export function clampSize(size: number, minimum = 1, maximum = Number.POSITIVE_INFINITY): number {
  return Math.max(minimum, Math.min(maximum, size))
}

export function wholePixels({ x, y, w, h }: Box): Box {
  return { x: roundHalfUp(x), y: roundHalfUp(y), w: roundHalfUp(w), h: roundHalfUp(h) }
}

export function sameSize(a: Size, b: Size): boolean {
  return a.w === b.w && a.h === b.h
}
