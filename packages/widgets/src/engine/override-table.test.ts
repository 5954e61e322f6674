/*
 * Checks how the override store takes numbered patches and tells its subscribers, and how
 * overrides are listed and their values shortened. Each store test begins with a full patch, and
 * the later steps depend on the revision and content left by the earlier ones.
 */
import type { UiPatch } from '@zelmora/plugin-api'
import { expect, test, vi } from 'vitest'
import { UiStore, uiListRows, uiValueText } from './override-table.ts'

const patch = (rev: number, fields: Partial<UiPatch> = {}): UiPatch => ({
  rev,
  set: [],
  clear: [],
  ...fields,
})

test('applies patches in order, and tells when one is missing or old', () => {
  const store = new UiStore()
  expect(store.apply(patch(3, { full: true, set: [['main', 'pump', 'text', 'A']] }))).toBe('ok')
  const before = store.overrides('main')
  expect(store.apply(patch(3, { clear: [['main']] }))).toBe('stale')
  expect(store.overrides('main')).toBe(before)
  // Clearing comes before setting within one patch: in the other order, the new text B would be
  // lost with the old A.
  expect(store.apply(patch(4, { clear: [['main', 'pump']], set: [['main', 'pump', 'text', 'B']] }))).toBe(
    'ok',
  )
  // Revision 5 is missing after 4, yet the patch still takes effect, as the key read from "side"
  // below shows.
  expect(store.apply(patch(6, { set: [['side', 'x', '__proto__', 1]] }))).toBe('gap')
  expect(store.overrides('main').get('pump')).toEqual({ text: 'B' })
  // Plain assignment to this name on an ordinary object would change its prototype or do nothing,
  // and leave no key.
  expect(Object.keys(store.overrides('side').get('x')!)).toEqual(['__proto__'])
  store.forget()
  // The screens outlast the forgetting, until a full patch replaces them.
  expect(store.apply(patch(1))).toBe('gap')
  expect(store.screens()).toEqual(['main', 'side'])
  expect(store.apply(patch(1, { full: true }))).toBe('ok')
  expect(store.screens()).toEqual([])
})

test('removes what has nothing left, and tells only the screens that changed', () => {
  const store = new UiStore()
  store.apply(
    patch(1, {
      full: true,
      set: [
        ['main', 'a', 'k', 1],
        ['main', 'a', 'l', 2],
        ['side', 'b', 'k', 1],
      ],
    }),
  )
  const [main, side] = [vi.fn(), vi.fn()]
  store.subscribe('main', main)
  const stop = store.subscribe('side', side)
  const version = store.version('main')
  // Two clears on "main" make one call, and an unknown screen is passed over.
  store.apply(patch(2, { clear: [['main', 'a', 'k'], ['nowhere'], ['main', 'a', 'l']] }))
  expect([main.mock.calls.length, side.mock.calls.length]).toEqual([1, 0])
  expect(store.screens()).toEqual(['side'])
  expect(store.version('main')).toBeGreaterThan(version)
  stop()
  store.apply(patch(3, { clear: [['side']] }))
  expect(side).not.toHaveBeenCalled()
  // Screens without overrides share one object, so comparing by identity sees no change.
  expect(store.overrides('side')).toBe(store.overrides('main'))
})

test('lists overrides by place, those for everyone first', () => {
  const row = (screenId: string, key: string) =>
    ({ screenId, elementId: 'e', key, v: key, by: 'script', actor: 'eve', ts: 1 }) as const
  // Screen and key come before session, and sessions sort as numbers: as text, 12 would precede 2.
  const rows = uiListRows({
    global: [row('b', 'x'), row('a', 'x')],
    sessions: [
      { sessionId: 12, rows: [row('a', 'x')] },
      { sessionId: 2, user: 'eve', rows: [row('a', 'x'), row('a', 'B')] },
    ],
  })
  expect(
    rows.map(({ screenId, key, session, sessionUser }) => [screenId, key, session, sessionUser]),
  ).toEqual([
    ['a', 'B', 2, 'eve'],
    ['a', 'x', undefined, undefined],
    ['a', 'x', 2, 'eve'],
    ['a', 'x', 12, undefined],
    ['b', 'x', undefined, undefined],
  ])
})

test('cuts a long value to 80 characters', () => {
  // The quotes count: 78 letters make exactly 80, while 79 would make 81, so the ellipsis takes
  // the last place.
  expect(uiValueText('a'.repeat(78))).toBe(`"${'a'.repeat(78)}"`)
  expect(uiValueText('a'.repeat(79))).toBe(`"${'a'.repeat(78)}…`)
})
