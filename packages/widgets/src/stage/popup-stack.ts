import { clamp } from '@zelmora/basics'
import { type ParamValues, placePopup, popupParams, type Screen } from '@zelmora/project-schema'

export interface Popup {
  /** A number that is unique among all popups of the window. */
  key: number
  /** Rises with each popup that is opened or pressed, among all popups of the window. The highest lies on top. */
  turn: number
  screenId: string
  modal: boolean
  params: ParamValues
  /** The place of the popup in the coordinates of the stage's screen. */
  x: number
  y: number
}

/** The popups from bottom to top. */
export type PopupStack = readonly Popup[]

type StageSize = Pick<Screen, 'width' | 'height'>
type Place = Pick<Popup, 'x' | 'y'>
/** The part of a stage's screen that can be seen, in the screen's coordinates. */
export type Sight = StageSize & Place

let turns = 0

/** The piece of a title bar that must stay in view, so that a finger can hold it beside "Close". */
const HELD = { width: 96, height: 40 }

export function openPopup(stack: PopupStack, sight: Sight, screen: Screen, given?: ParamValues): PopupStack {
  const screenId = screen.id
  const params = popupParams(screen, given)
  const same = stack.find(
    (open) => open.screenId === screenId && JSON.stringify(open.params) === JSON.stringify(params),
  )
  if (same) {
    const x = clamp(same.x, sight.x, sight.x + Math.max(0, sight.width - screen.width))
    const y = clamp(same.y, sight.y, sight.y + Math.max(0, sight.height - screen.height - HELD.height))
    return raisePopup(place(stack, same.key, { x, y }), same.key)
  }
  const modal = screen.popup?.mode !== 'floating'
  const left = modal ? stack.filter((open) => open.screenId !== screenId) : stack
  const { x, y } = placePopup(sight, screen, left.length)
  turns += 1
  return [...left, { key: turns, turn: turns, screenId, modal, params, x: sight.x + x, y: sight.y + y }]
}

export function closePopup(stack: PopupStack, key: number): PopupStack {
  return stack.filter((open) => open.key !== key)
}

export function raisePopup(stack: PopupStack, key: number): PopupStack {
  const raised = stack.find((open) => open.key === key)
  if (!raised || raised.turn === turns) return stack
  turns += 1
  return [...closePopup(stack, key), { ...raised, turn: turns }]
}

/** Moves a popup, but only so far that a finger can still drag it back. `width` is that of the popup. */
export function movePopup(
  stack: PopupStack,
  stage: StageSize,
  { key, width, x, y }: Place & { key: number; width: number },
): PopupStack {
  return place(stack, key, {
    x: clamp(x, Math.min(0, HELD.width - width), Math.max(0, stage.width - HELD.width)),
    y: clamp(y, 0, Math.max(0, stage.height - HELD.height)),
  })
}

function place(stack: PopupStack, key: number, place: Place): PopupStack {
  return stack.map((open) => (open.key === key ? { ...open, ...place } : open))
}

/** The popups' places after the stage's screen has changed its size, so that none is lost beyond its edges. */
export function followStage(stack: PopupStack, from: StageSize, to: StageSize): PopupStack {
  const follow = (at: number, before: number, now: number, held: number) =>
    clamp(Math.round(at + (now - before) / 2), 0, Math.max(0, now - held))
  return stack.map((popup) => ({
    ...popup,
    x: follow(popup.x, from.width, to.width, HELD.width),
    y: follow(popup.y, from.height, to.height, HELD.height),
  }))
}

/** The topmost modal popup. Everything below it has to wait until it is closed. */
export function topmostModal(stack: PopupStack): Popup | undefined {
  return stack.findLast(({ modal }) => modal)
}
