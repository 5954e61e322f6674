import { type KeyPress, matchesKey } from './key-patterns.ts'
import type { PageGuard } from './page-messages.ts'

const MOVING_KEYS = ['arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'home', 'end']
/** Of the keys with Ctrl or Meta, only these do what the browser does for them: they edit text. */
const EDITING_KEYS = new Set([...'acvxyz', 'insert', 'delete', 'backspace', ...MOVING_KEYS])
/** The same for keys with Shift as well. The other editing keys then open pages of the browser. */
const EDITING_KEYS_WITH_SHIFT = new Set([...'vz', ...MOVING_KEYS])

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
  // Escape with Shift opens the browser's task manager, and alone it stops a page that loads.
  if (key === 'escape' && (press.shiftKey || document.readyState !== 'complete')) return true
  const mod = press.ctrlKey || press.metaKey
  // Ctrl and Alt together type a character of the keyboard's third level.
  if (mod && press.altKey) return false
  if (mod) return !(press.shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS).has(key)
  return press.altKey && !isCharacterOfOption(press)
}

/** On macOS the Alt key types characters. */
function isCharacterOfOption({ key }: KeyPress): boolean {
  return key.length === 1 && /^Mac/.test(navigator.platform)
}

/** Refuses dropped files, except where a part of the page takes them itself. */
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
