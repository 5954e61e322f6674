import type { Constraints, Element } from '../records/elements.ts'
import { mapList, withFields } from '../records/keep-identity.ts'
import { type Box, isFrameLike, type Size, sameSize, wholePixels } from './box.ts'

/** How an element follows a container that changes size: it keeps its distances, or it stretches or scales. */

const DEFAULT_CONSTRAINTS: Constraints = { h: 'left', v: 'top' }

/** The new position and size on one axis. */
export function axis(
  position: number,
  size: number,
  oldParentSize: number,
  newParentSize: number,
  mode: Constraints['h'] | Constraints['v'],
): [position: number, size: number] {
  const growth = newParentSize - oldParentSize
  switch (mode) {
    case 'right':
    case 'bottom':
      return [position + growth, size]
    case 'center':
      return [position + growth / 2, size]
    case 'stretch':
      return [position, Math.max(1, size + growth)]
    case 'scale': {
      const factor = oldParentSize === 0 ? 1 : newParentSize / oldParentSize
      return [position * factor, Math.max(1, size * factor)]
    }
    default:
      return [position, size]
  }
}

export function applyConstraints(
  box: Box,
  constraints: Partial<Constraints> | undefined,
  oldParent: Size,
  newParent: Size,
): Box {
  const { h, v } = { ...DEFAULT_CONSTRAINTS, ...constraints }
  const [x, w] = axis(box.x, box.w, oldParent.w, newParent.w, h)
  const [y, height] = axis(box.y, box.h, oldParent.h, newParent.h, v)
  return wholePixels({ x, y, w, h: height })
}

/**
 * The element in a new box. The children of a container follow by their constraints, unless its auto layout places
 * them again anyway.
 */
export function resizeElement(element: Element, { x, y, w, h }: Box): Element {
  const resized = withFields(element, { x, y, w, h })
  if (!element.children || element.layout || !isFrameLike(element) || sameSize(element, resized))
    return resized
  return withFields(resized, {
    children: mapList(element.children, (child) =>
      resizeElement(child, applyConstraints(child, child.constraints, element, resized)),
    ),
  })
}
