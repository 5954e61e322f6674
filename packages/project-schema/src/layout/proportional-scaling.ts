import { roundHalfUp } from '@zelmora/basics'
import { elementType } from '../elements/element-types.ts'
import type { Element } from '../records/elements.ts'
import { mapList, withFields } from '../records/keep-identity.ts'
import { type Box, type Size, sameSize } from './box.ts'

/**
 * How the elements of a component master follow the size of an instance. Texts and plain groups keep their aspect
 * ratio. Snapping takes edges to whole pixels, so that neighbours that touched still touch.
 */

const FACTOR_TOLERANCE = 1e-9

/** One factor for both axes. That is the factor of the axis that was resized, or the smaller one when both were. */
export function groupScale(factorX: number, factorY: number): number {
  const movedX = hasMoved(factorX)
  const movedY = hasMoved(factorY)
  if (movedX && movedY) return Math.min(factorX, factorY)
  if (movedX) return factorX
  return movedY ? factorY : 1
}

function hasMoved(factor: number): boolean {
  return Number.isFinite(factor) && Math.abs(factor - 1) > FACTOR_TOLERANCE
}

export function scaleLayer(element: Element, factorX: number, factorY: number, snap = true): Element {
  return scaleChild(element, factorX, factorY, snap, Math.abs(factorX - factorY) < FACTOR_TOLERANCE)
}

/** `carried`: the scale is uniform or comes from a plain group above, so that a plain group takes it as it is. */
function scaleChild(
  element: Element,
  factorX: number,
  factorY: number,
  snap: boolean,
  carried: boolean,
): Element {
  const uniform = elementType(element.type).keepsRatio ? groupScale(factorX, factorY) : undefined
  const box = scaledBox(element, uniform ?? factorX, uniform ?? factorY, snap)
  return carried && isPlainGroup(element) ? carryGroup(element, box, snap) : resizeScaled(element, box, snap)
}

function scaledBox({ x, y, w, h }: Box, factorX: number, factorY: number, snap: boolean): Box {
  const box = { x: x * factorX, y: y * factorY, w: w * factorX, h: h * factorY }
  if (!snap) return box
  const left = roundHalfUp(box.x)
  const top = roundHalfUp(box.y)
  return {
    x: left,
    y: top,
    w: Math.max(1, roundHalfUp(box.x + box.w) - left),
    h: Math.max(1, roundHalfUp(box.y + box.h) - top),
  }
}

/** The element in a new box (its own where a field is left out), its children scaled with it. */
function resizeScaled(element: Element, newBox: Partial<Box>, snap = true): Element {
  const { x = element.x, y = element.y, w = element.w, h = element.h } = newBox
  const box = { x, y, w, h }
  if (isPlainGroup(element)) {
    return carryGroup(element, { ...box, ...proportionalSize(element, box, snap) }, snap)
  }
  const resized = withFields(element, box)
  if (element.type !== 'core.frame' || element.layout || !element.children || sameSize(element, box))
    return resized
  const [factorX, factorY] = sizeRatios(element, box)
  return withFields(resized, {
    children: mapList(element.children, (child) => scaleLayer(child, factorX, factorY, snap)),
  })
}

/** The size nearest to the wanted one that keeps the group's aspect ratio. */
function proportionalSize(group: Size, wanted: Size, snap: boolean): Size {
  if (group.w <= 0 || group.h <= 0 || sameSize(group, wanted)) return { w: wanted.w, h: wanted.h }
  const factor = groupScale(wanted.w / group.w, wanted.h / group.h)
  const size = { w: group.w * factor, h: group.h * factor }
  if (!snap) return size
  return { w: Math.max(1, roundHalfUp(size.w)), h: Math.max(1, roundHalfUp(size.h)) }
}

/** A plain group in exactly this box, its children scaled by the same ratios. */
function carryGroup(group: Element, { x, y, w, h }: Box, snap: boolean): Element {
  const resized = withFields(group, { x, y, w, h })
  if (!group.children || sameSize(group, resized)) return resized
  const [factorX, factorY] = sizeRatios(group, resized)
  return withFields(resized, {
    children: mapList(group.children, (child) => scaleChild(child, factorX, factorY, snap, true)),
  })
}

function sizeRatios(from: Size, to: Size): [x: number, y: number] {
  return [from.w === 0 ? 1 : to.w / from.w, from.h === 0 ? 1 : to.h / from.h]
}

function isPlainGroup(element: Element): boolean {
  return element.type === 'core.group' && !element.layout
}
