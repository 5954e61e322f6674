/** The screens visited in one area of the window. */
export interface NavState {
  /** The screens, the oldest first. Those after `index` are the way forward. */
  readonly stack: readonly string[]
  /** The place of the current screen; -1 where there is none. */
  readonly index: number
}

/** The histories of the named slots. The main area's history is kept beside them. */
export type SlotMap = ReadonlyMap<string, NavState>

export const MAIN_SLOT = 'main'
const MAX_ENTRIES = 50
const EMPTY: NavState = { stack: [], index: -1 }

/**
 * The history with its first screen. Like all functions here, it answers the very same history when nothing changes.
 */
export function navInit(screenId?: string): NavState {
  return screenId ? { stack: [screenId], index: 0 } : EMPTY
}

export function navCurrent({ stack, index }: NavState): string | undefined {
  return stack[index]
}

export function navPush(state: NavState, screenId: string): NavState {
  if (screenId === navCurrent(state)) return state
  const stack = [...state.stack.slice(0, state.index + 1), screenId].slice(-MAX_ENTRIES)
  return { stack, index: stack.length - 1 }
}

export function navBack(state: NavState): NavState {
  return state.index > 0 ? { ...state, index: state.index - 1 } : state
}

export function navForward(state: NavState): NavState {
  return state.index < state.stack.length - 1 ? { ...state, index: state.index + 1 } : state
}

/** The slot that a navigation names. */
export function slotName(target?: string): string {
  return target?.trim() || MAIN_SLOT
}

export function slotScreen(main: NavState, slots: SlotMap, target?: string): string | undefined {
  const slot = slotName(target)
  return navCurrent(slot === MAIN_SLOT ? main : (slots.get(slot) ?? EMPTY))
}

export function pushSlot(slots: SlotMap, screenId: string, target?: string): SlotMap {
  return changeSlot(slots, target, (history) => navPush(history, screenId))
}

export function stepSlot(slots: SlotMap, direction: 'back' | 'forward', target?: string): SlotMap {
  return changeSlot(slots, target, direction === 'back' ? navBack : navForward)
}

function changeSlot(
  slots: SlotMap,
  target: string | undefined,
  change: (history: NavState) => NavState,
): SlotMap {
  const slot = slotName(target)
  if (slot === MAIN_SLOT) return slots
  return new Map(slots).set(slot, change(slots.get(slot) ?? EMPTY))
}
