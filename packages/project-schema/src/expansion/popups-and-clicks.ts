import { roundHalfUp } from '@zelmora/basics'
import { typesWith } from '../elements/element-types.ts'
import type { Element } from '../records/elements.ts'
import type { Screen } from '../records/screens.ts'
import type { ResolvedElement } from './expand-elements.ts'
import { type ParamValues, paramValues } from './instance-inputs.ts'

export function screenParamDefaults(screen: Pick<Screen, 'params'>): ParamValues {
  return paramValues(screen.params)
}

/** The parameters of a screen opened with the given values. */
export function popupParams(screen: Pick<Screen, 'params'>, given: ParamValues = {}): ParamValues {
  return paramValues(screen.params, given)
}

/** The height of a popup's title bar. Every popup is placed as if it had one. */
const POPUP_TITLE_H = 40

/** How far each floating popup stands from the one below it. */
const CASCADE = 28

/** Where a popup opens: in the middle of the stage, floating ones stepped by their place in the stack. */
export function placePopup(
  stage: Pick<Screen, 'width' | 'height'>,
  popup: Pick<Screen, 'width' | 'height' | 'popup'>,
  stackIndex: number,
): { x: number; y: number } {
  const offset = popup.popup?.mode === 'floating' ? stackIndex * CASCADE : 0
  const place = (spare: number) => Math.max(0, roundHalfUp(spare / 2) + offset)
  return { x: place(stage.width - popup.width), y: place(stage.height - popup.height - POPUP_TITLE_H) }
}

/** Widgets that keep their own clicks inside a clickable instance. */
const INNER_CONTROL_TYPES: readonly string[] = typesWith('innerControl')

export function isInnerControl(
  element: Pick<Element, 'type' | 'events'> & Pick<ResolvedElement, 'hotspot'>,
): boolean {
  if (element.hotspot) return false
  const { click, press, release } = element.events
  return INNER_CONTROL_TYPES.includes(element.type) || [click, press, release].some((list) => list?.length)
}

/**
 * The click area that takes a click at a point of the screen; `targetId` is the element under the pointer. A clickable
 * instance around another one comes later in the list and goes first.
 */
export function claimedHotspot(
  elements: ResolvedElement[],
  x: number,
  y: number,
  targetId?: string | undefined,
): ResolvedElement | undefined {
  let claimed: ResolvedElement | undefined
  for (const element of elements) {
    if (element.id === targetId && isInnerControl(element)) return undefined
    if (element.hotspot && holds(element, x, y) && isWithin(element, targetId)) claimed = element
  }
  return claimed
}

function holds({ x: left, y: top, w, h }: ResolvedElement, x: number, y: number): boolean {
  return left <= x && x <= left + w && top <= y && y <= top + h
}

/** Whether the target, when there is one, is the click area, its instance or something inside it. */
function isWithin(clickArea: ResolvedElement, targetId: string | undefined): boolean {
  if (targetId === undefined || targetId === clickArea.id) return true
  const instanceId = clickArea.id.slice(0, -'#hit'.length)
  return targetId === instanceId || targetId.startsWith(`${instanceId}/`)
}
