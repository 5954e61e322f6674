/*
 * Pins the exact wording of the station's short texts, with the platform passed in as an argument,
 * so that the result does not depend on the machine running the tests.
 */
import { expect, test } from 'vitest'
import { accountsLine, consoleShortcut, formatHotkey, pairLabel, siteJsonPlace } from './station-texts.ts'

// Modifiers come out in a fixed order whatever the input order: Meta+Shift+k reads ⇧⌘K. Spaces and
// letter case do not matter, and the unknown "Hyper" is dropped.
test.each([
  ['Ctrl+Alt+Shift+F10', 'darwin', '⌃⌥⇧F10'],
  [' ctrl + alt+shift+f10', 'win32', 'Ctrl+Alt+Shift+F10'],
  ['Meta+Shift+k', 'darwin', '⇧⌘K'],
  ['Meta+Shift+k', 'win32', 'Shift+Win+K'],
  ['Meta+k', '', 'Meta+K'],
  ['Hyper+Control+Escape', 'linux', 'Ctrl+Escape'],
  ['', 'linux', ''],
  [null, 'linux', ''],
])('the hotkey %j reads on %s as %j', (hotkey, platform, text) => {
  expect(formatHotkey(hotkey, platform)).toBe(text)
})

test('the console is named by its hotkey, else by the gesture, else not at all', () => {
  expect(consoleShortcut({ hotkey: 'F9', gesture: true }, 'linux')).toBe('F9')
  expect(consoleShortcut({ hotkey: '', gesture: true }, 'linux')).toBe('five taps in a corner')
  expect(consoleShortcut({ hotkey: null, gesture: false }, 'linux')).toBeNull()
})

test('numbers, places and addresses read as sentences', () => {
  const accounts = { total: 3, canSignIn: 2, engineers: 1 }
  expect(accountsLine(accounts)).toBe('3 users from Studio, 2 can sign in')
  expect(accountsLine({ ...accounts, total: 1 })).toBe('1 user from Studio, 2 can sign in')
  expect(siteJsonPlace('darwin', '/data')).toBe('in the data folder (/data)')
  expect(siteJsonPlace('win32', '/data')).toBe('next to the Runtime or in the data folder')
  expect(pairLabel('http://127.0.0.1:3000/x')).toBe('Pair with 127.0.0.1:3000')
  for (const none of [undefined, 'nonsense', 'file:///x']) expect(pairLabel(none)).toBe(pairLabel(undefined))
})
