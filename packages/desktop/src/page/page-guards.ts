import { type KeyPress, matchesKey } from './key-patterns.ts'
import type { PageGuard } from './page-messages.ts'

/** Editing keys are the only ones with Ctrl or Meta that keep what the browser does for them. */
const EDITING_KEYS = new Set([
  ...'acvxyz',
  'insert',
  'delete',
  'backspace',
  'arrowleft',
  'arrowright',
  'arrowup',
  'arrowdown',
  'home',
  'end',
])

/** Keeps the browser under the page out of sight: its keys, menus, zoom and what it does with dropped files. */
export function guardPage(guard: PageGuard, onAccelerator: (index: number) => void): void {
  addEventListener(
    'keydown',
    (event) => {
      if (guard.swallowed.some((pattern) => matchesKey(event, pattern))) {
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      const accelerator = guard.accelerators.findIndex((pattern) => matchesKey(event, pattern))
      if (accelerator >= 0 && !event.repeat) onAccelerator(accelerator)
      if (accelerator >= 0 || isBrowserKey(event)) event.preventDefault()
    },
    true,
  )
  const prevent = (event: Event) => event.preventDefault()
  addEventListener('contextmenu', prevent)
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false })
  // A middle click opens links in windows and scrolls by itself.
  addEventListener('auxclick', (event) => event.button === 1 && event.preventDefault())
  addEventListener('dragover', refuseDrop)
  addEventListener('drop', refuseDrop)
  addEventListener('blur', keepFocusFromFrames)
}

function isBrowserKey(press: KeyPress): boolean {
  const key = press.key.toLowerCase()
  if (/^f\d+$/.test(key) || key.startsWith('browser')) return true
  // The browser's task manager.
  if (key === 'escape' && press.shiftKey) return true
  const mod = press.ctrlKey || press.metaKey
  // With both, a character of the keyboard's third level is typed.
  if (mod && press.altKey) return false
  if (mod) return !EDITING_KEYS.has(key)
  return press.altKey && !isCharacterOfOption(press)
}

/** On macOS the Alt key types characters. */
function isCharacterOfOption({ key }: KeyPress): boolean {
  return key.length === 1 && /^Mac/.test(navigator.platform)
}

/** Only where no part of the page takes the files itself. */
function refuseDrop(event: DragEvent): void {
  if (event.defaultPrevented) return
  event.preventDefault()
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
}

/** A frame that has the focus would give its keys to the browser, past this guard. */
function keepFocusFromFrames(): void {
  setTimeout(() => {
    if (!(document.activeElement instanceof HTMLIFrameElement)) return
    document.activeElement.blur()
    focus()
  })
}
