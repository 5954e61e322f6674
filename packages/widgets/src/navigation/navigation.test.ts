/*
 * Checks screen histories, slots, access decisions, button targets, hotkeys and the corner gesture
 * through plain calls, with no DOM and no mocks. The history functions take a record and answer a
 * record, so the tests chain them and use `toBe` where the very same object must come back. The
 * tap detector is the exception: it keeps state between calls, so the order of its expectations
 * matters.
 */
import type { Permission, Screen } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import {
  navBack,
  navCurrent,
  navForward,
  navInit,
  navPush,
  pushSlot,
  type SlotMap,
  slotName,
  slotScreen,
  stepSlot,
} from './history.ts'
import { cornerTapDetector, hotkeyMatches, parseHotkey } from './hotkeys-and-gesture.ts'
import { navButtonTarget, navDecide } from './screen-access.ts'

/**
 * Starts from the empty history and pushes each id in turn, leaving the last one current. `reduce`
 * also passes an index and the array, which `navPush` ignores.
 */
const visit = (...ids: string[]) => ids.reduce(navPush, navInit())

test('a new screen after steps back replaces the way forward', () => {
  const back = navBack(navBack(visit('A', 'B', 'C')))
  expect(navCurrent(navForward(back))).toBe('B')
  // Two steps back leave index 0, so only `A` is kept before `D` is added; `B` and `C` are
  // dropped.
  expect(navPush(back, 'D')).toEqual({ stack: ['A', 'D'], index: 1 })
})

test('a history keeps its newest 50 screens, and stays the same record where nothing changes', () => {
  // Pushing `s0` to `s50` makes 51 entries; the cut to 50 drops `s0`, and the index is taken from
  // the shortened stack.
  const long = visit(...Array.from({ length: 51 }, (_, n) => `s${n}`))
  expect([long.stack.length, long.index, long.stack[0]]).toEqual([50, 49, 's1'])
  expect(navPush(long, 's50')).toBe(long)
  expect(navForward(long)).toBe(long)
  const one = navInit('A')
  expect(navBack(one)).toBe(one)
  expect(navInit('')).toEqual({ stack: [], index: -1 })
})

test('slots have histories of their own; the main one is kept by the caller', () => {
  expect([undefined, '', '  ', ' main ', ' Left ', 'Main'].map(slotName)).toEqual([
    'main',
    'main',
    'main',
    'main',
    'Left',
    'Main',
  ])
  const none: SlotMap = new Map()
  // The name is trimmed before it is compared, so ' main' counts as the main slot and the map
  // itself comes back without a copy.
  expect(pushSlot(none, 'A', ' main')).toBe(none)
  expect(stepSlot(none, 'back')).toBe(none)
  const side = pushSlot(pushSlot(none, 'A', 'side'), 'B', 'side')
  const main = navInit('M')
  expect([slotScreen(main, side, 'side'), slotScreen(main, side), slotScreen(main, side, 'other')]).toEqual([
    'B',
    'M',
    undefined,
  ])
  expect(slotScreen(main, stepSlot(side, 'back', 'side'), 'side')).toBe('A')
})

/**
 * These records hold just the fields that the decisions read, hence the cast through `unknown`.
 */
const screens = [
  { id: 'open' },
  { id: 'recipes', permission: 'recipe.load' },
  { id: 'north', area: 'north' },
  { id: 'face', kind: 'popup' },
  { id: 'frame', kind: 'layout' },
] as unknown as Screen[]

// An absent area list means no limit, while an empty one shuts out `north`. The `engineer`
// permission lifts the area limit, but `view` is still needed for a screen that names no
// permission.
test.each<
  [id: string, permissions: Permission[], user: boolean, areas: string[] | undefined, outcome: string]
>([
  ['open', ['view'], false, [], 'ok'],
  ['recipes', ['view'], true, undefined, 'forbidden'],
  ['recipes', ['view'], false, undefined, 'login'],
  ['north', ['view'], true, ['south'], 'forbidden'],
  ['north', ['view'], true, ['*'], 'ok'],
  ['north', ['view'], true, undefined, 'ok'],
  ['north', ['view', 'engineer'], true, [], 'ok'],
  ['face', ['view'], true, undefined, 'popup'],
  ['frame', ['view'], true, undefined, 'layout'],
  ['gone', ['view'], true, undefined, 'unknown'],
])('%s with %j, signed in: %s, in %j: %s', (id, permissions, user, areas, outcome) => {
  const decision = navDecide({ screens }, id, permissions, user, areas)
  expect(decision.ok ? 'ok' : decision.reason).toBe(outcome)
})

test('a button leads nowhere without a screen or with a layout', () => {
  expect(navButtonTarget(screens, ' open ')).toEqual({ clickable: true, screenId: 'open' })
  expect(navButtonTarget(screens, 'gone')).toMatchObject({ clickable: true })
  expect(navButtonTarget(screens, 'frame')).toEqual({ clickable: false, reason: 'layout' })
  expect(navButtonTarget(screens, undefined)).toEqual({ clickable: false, reason: 'empty' })
})

test('a hotkey takes exactly its modifiers', () => {
  const press = (key: string, ...held: string[]) => ({
    key,
    ctrlKey: held.includes('ctrl'),
    altKey: held.includes('alt'),
    shiftKey: held.includes('shift'),
    metaKey: held.includes('meta'),
  })
  const hotkey = parseHotkey('Control + Alt+Shift+F10')
  expect(hotkeyMatches(hotkey, press('F10', 'ctrl', 'alt', 'shift'))).toBe(true)
  expect(hotkeyMatches(hotkey, press('F10', 'ctrl', 'alt', 'shift', 'meta'))).toBe(false)
  expect(hotkeyMatches(hotkey, press('F10', 'ctrl', 'alt'))).toBe(false)
  expect(parseHotkey('Ctrl++')).toMatchObject({ ctrl: false, key: 'ctrl' })
  // Text without a key parses to `undefined`, which matches no press, not even one whose key is
  // empty.
  expect(hotkeyMatches(parseHotkey(' + '), press(''))).toBe(false)
})

test('five taps into the corner within three seconds complete the gesture', () => {
  const tap = cornerTapDetector()
  const taps = (...times: number[]) => times.map((time) => tap(80, 10, time))
  // The tap at 3000 is exactly 3000 ms after the first and still counts, as does x = 80 on the
  // border. Completion clears the count, so 3001 is the first tap of a new series.
  expect(taps(0, 100, 200, 300, 3000, 3001)).toEqual([false, false, false, false, true, false])
  expect(taps(3100, 3200, 3300)).toEqual([false, false, false])
  // One tap outside the corner discards the four collected since 3001.
  expect(tap(81, 0, 3400)).toBe(false)
  // Gaps of 3500 ms let each earlier tap expire, so the count stays at one.
  expect(taps(3500, 7000, 10_500, 14_000, 17_500)).not.toContain(true)
})
