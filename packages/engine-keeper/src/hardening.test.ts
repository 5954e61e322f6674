/*
 * Checks which key presses are swallowed with and without a kiosk and developer tools, and when
 * those tools may open.
 */
import { expect, test } from 'vitest'
import { devToolsAllowed, shouldBlockInput } from './hardening.ts'

/**
 * The last part is the key, in its given case: 'Meta+Alt+i' gives the key 'i' with metaKey and
 * altKey held.
 */
function press(text: string) {
  const parts = text.split('+')
  const held = (name: string) => parts.includes(name)
  return {
    key: parts.at(-1)!,
    ctrlKey: held('Ctrl'),
    metaKey: held('Meta'),
    shiftKey: held('Shift'),
    altKey: held('Alt'),
  }
}

// On a kiosk with developer tools, Ctrl+r passes but Ctrl+Shift+R does not, as the kiosk's own
// list names it.
test.each([
  // The key, and whether it is swallowed: without a kiosk, the same with developer tools, on a kiosk, the same with
  // developer tools.
  ['F12', true, false, true, false],
  ['Ctrl+Shift+I', true, false, true, false],
  ['Meta+Alt+i', true, false, true, false],
  ['Ctrl+r', true, false, true, false],
  ['Ctrl+Shift+R', true, false, true, true],
  ['F5', true, false, true, false],
  ['Ctrl+u', true, false, true, false],
  ['Alt+F4', false, false, true, true],
  ['Meta+q', false, false, true, true],
  ['Ctrl+w', false, false, true, true],
  ['F11', false, false, true, true],
  ['Ctrl+c', false, false, false, false],
  ['F4', false, false, false, false],
  ['r', false, false, false, false],
] as const)('%s', (key, ...swallowed) => {
  // The order has to match the four columns above.
  const rules = [
    { kiosk: false, devTools: false },
    { kiosk: false, devTools: true },
    { kiosk: true, devTools: false },
    { kiosk: true, devTools: true },
  ]
  expect(rules.map((rule) => shouldBlockInput(press(key), rule))).toEqual(swallowed)
})

test('a kiosk gets developer tools only from who starts it', () => {
  // The empty environment keeps a ZM_DEV of the machine out of the result.
  expect([devToolsAllowed(false, false, {}), devToolsAllowed(false, true, {})]).toEqual([true, false])
  expect([devToolsAllowed(true, false, {}), devToolsAllowed(true, true, { ZM_DEV: '1' })]).toEqual([
    false,
    true,
  ])
})
