import { type ParamValues, placePopup, popupParams, type Screen } from '@zelmora/project-schema'

export interface Popup {
  /** Tells apart popups of one screen. */
  key: number
  screenId: string
  modal: boolean
  params: ParamValues
  /** In the coordinates of the stage's screen. */
  x: number
  y: number
}

/** From bottom to top. */
export type PopupStack = readonly Popup[]

type StageSize = Pick<Screen, 'width' | 'height'>

/** `stage` is the screen that the popup opens over, as it is laid out. */
export function openPopup(
  stack: PopupStack,
  stage: StageSize,
  screen: Screen,
  given?: ParamValues,
): PopupStack {
  const screenId = screen.id
  const params = popupParams(screen, given)
  const same = stack.find(
    (open) => open.screenId === screenId && JSON.stringify(open.params) === JSON.stringify(params),
  )
  if (same) return raisePopup(stack, same.key)
  const modal = screen.popup?.mode !== 'floating'
  const left = modal ? stack.filter((open) => open.screenId !== screenId) : stack
  const key = Math.max(0, ...stack.map((open) => open.key)) + 1
  return [...left, { key, screenId, modal, params, ...placePopup(stage, screen, left.length) }]
}

export function closePopup(stack: PopupStack, key: number): PopupStack {
  return stack.filter((open) => open.key !== key)
}

export function raisePopup(stack: PopupStack, key: number): PopupStack {
  const raised = stack.find((open) => open.key === key)
  return !raised || raised === stack.at(-1) ? stack : [...closePopup(stack, key), raised]
}

export function movePopup(stack: PopupStack, key: number, place: Pick<Popup, 'x' | 'y'>): PopupStack {
  return stack.map((open) => (open.key === key ? { ...open, ...place } : open))
}

/** Where the popups stand once the stage's screen has another size: none is lost beyond its edges. */
export function followStage(stack: PopupStack, from: StageSize, to: StageSize): PopupStack {
  const follow = (at: number, before: number, now: number) => Math.max(0, Math.round(at + (now - before) / 2))
  return stack.map((popup) => ({
    ...popup,
    x: follow(popup.x, from.width, to.width),
    y: follow(popup.y, from.height, to.height),
  }))
}

/** The popup that everything below has to wait for. */
export function topmostModal(stack: PopupStack): Popup | undefined {
  return stack.findLast(({ modal }) => modal)
}
