import { type Project, ungrouped } from '@zelmora/project-schema'
import { Button, classes } from '@zelmora/ui'
import CornerDownLeft from 'lucide-react/icons/corner-down-left'
import Delete from 'lucide-react/icons/delete'
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { typing } from './shared/touch-typing.ts'
import './keyboard.css'

const LAYOUTS = {
  EN: ['qwertyuiop', 'asdfghjkl', 'zxcvbnm'],
  DE: ['qwertzuiopü', 'asdfghjklöä', 'yxcvbnmß'],
  IT: ['qwertyuiopè', 'asdfghjklòà', 'zxcvbnméìù'],
} as const
type Layout = keyof typeof LAYOUTS
const NUMBERS = ['789', '456', '123', '0.-']
/** Signs beside the numbers, for fields that take any text: passwords and addresses hold them. */
const SIGNS = ['!?@#$%&*', '/\\|_~^`+', '()[]{}<>', ':;,\'"=']

type TextField = HTMLInputElement | HTMLTextAreaElement

/** Types of input fields that take no text. */
const NO_TEXT = ['checkbox', 'radio', 'range', 'button', 'submit', 'file', 'color', 'hidden']

/**
 * The element if it is a field that the keyboard types into. Two marks change that: `data-osk="off"` keeps the keyboard
 * away, and "numeric" gives it digits.
 */
function textField(element: EventTarget | null): TextField | undefined {
  if (element instanceof HTMLTextAreaElement) return element
  const isText = element instanceof HTMLInputElement && !NO_TEXT.includes(element.type)
  return isText && element.dataset.osk !== 'off' ? element : undefined
}

function isNumeric({ type, dataset }: Pick<TextField, 'type' | 'dataset'>): boolean {
  return type === 'number' || dataset.osk === 'numeric'
}

/** In ms. The browser clicks so long after a finger went up, if it does at all. */
const LATE_CLICK_MS = 500

/** The text field that has the focus, wherever in the window it stands. */
function useFocusedField(): TextField | undefined {
  const [field, setField] = useState<TextField>()
  useEffect(() => {
    let isPressed = false
    const follow = (to: EventTarget | null) => {
      const isKeyboard = to instanceof Element && to.closest('[data-osk-panel]')
      if (!isPressed && !isKeyboard) setField(textField(to))
    }
    follow(document.activeElement)
    const end = new AbortController()
    document.addEventListener('focusin', ({ target }) => follow(target), end)
    document.addEventListener('focusout', ({ relatedTarget }) => follow(relatedTarget), end)
    // Dialogs move when the keyboard opens or closes. During a press, a button would move away from under the finger.
    const options = { capture: true, signal: end.signal }
    let released: ReturnType<typeof setTimeout>
    const press = () => {
      clearTimeout(released)
      isPressed = true
    }
    const releaseAfter = (ms: number) => () => {
      clearTimeout(released)
      released = setTimeout(() => {
        isPressed = false
        follow(document.activeElement)
      }, ms)
    }
    document.addEventListener('pointerdown', press, options)
    // The click comes after this event, and has to be over first.
    document.addEventListener('mouseup', releaseAfter(0), options)
    document.addEventListener('pointerup', releaseAfter(LATE_CLICK_MS), options)
    document.addEventListener('pointercancel', releaseAfter(0), options)
    return () => {
      clearTimeout(released)
      end.abort()
    }
  }, [])
  return field
}

const touch = globalThis.matchMedia?.('(pointer: coarse)')

function useTouch(): boolean {
  return useSyncExternalStore(
    (changed) => {
      touch?.addEventListener('change', changed)
      return () => touch?.removeEventListener('change', changed)
    },
    () => touch?.matches ?? false,
  )
}

/**
 * The window's keyboard, for panels without a real one: one for all screens, dialogs and pages. An operator shell draws
 * it once beside everything else; a stage without a shell draws its own.
 */
export function OnScreenKeyboard({ project }: { project: Project | null }) {
  const field = useFocusedField()
  const isTouch = useTouch()
  const [layout, setLayout] = useState<Layout>('EN')
  const [isShifted, setIsShifted] = useState(false)
  /** The field for which somebody chose the numbers. The next one begins with letters. */
  const [numbersFor, setNumbersFor] = useState<TextField>()
  const panel = useRef<HTMLDivElement>(null)

  const mode = project?.settings.login?.keyboard ?? 'auto'
  const isOpen = field !== undefined && (mode === 'on' || (mode === 'auto' && isTouch))
  const takesNumber = field !== undefined && isNumeric(field)
  const showsNumbers = takesNumber || numbersFor === field
  // biome-ignore lint/correctness/useExhaustiveDependencies: its height depends on the keys that it shows
  useLayoutEffect(() => {
    const keys = panel.current
    if (!isOpen || !keys) return
    const { style } = document.documentElement
    // Dialogs make room for the keyboard. Only then can be seen whether it would cover their field.
    style.setProperty('--keyboard-height', `${keys.offsetHeight}px`)
    field.scrollIntoView({ block: 'nearest' })
    const side = freeSide(field, keys)
    keys.dataset.side = side
    keys.style.top = side === 'top' ? `${belowAlarms(field, keys)}px` : ''
    return () => {
      style.removeProperty('--keyboard-height')
    }
  }, [isOpen, field, showsNumbers])
  if (!isOpen) return null

  /**
   * The field that gets what is typed now: a slow panel may still show the keys of the field before. There is none once
   * a press elsewhere has ended the typing.
   */
  const typedField = () => {
    const { activeElement } = document
    return panel.current?.contains(activeElement) ? field : textField(activeElement)
  }
  /** Changes the text as if it were typed on a real keyboard, so that the field treats it in the same way. */
  const edit = (command: 'insertText' | 'delete', text?: string) => {
    const typed = typedField()
    if (!typed) return
    typed.focus()
    document.execCommand(command, false, text)
    setIsShifted(false)
  }
  const numbers = takesNumber
    ? NUMBERS.map((row) => ungrouped(row, project?.settings.locale))
    : NUMBERS.map((row, index) => row + SIGNS[index])
  const rows = showsNumbers ? numbers : LAYOUTS[layout]
  const columns = Math.max(...rows.map((row) => row.length))
  return createPortal(
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a look of its own
    <div
      ref={panel}
      className={classes('zm-osk', showsNumbers && 'numbers', takesNumber && 'pad')}
      role="group"
      aria-label="On-screen keyboard"
      data-osk-panel
      data-theme={project?.settings.theme}
      style={{ '--columns': columns } as object}
      onMouseDown={(event) => event.preventDefault()}
    >
      {rows.map((row) => (
        <div key={row} className="row">
          {[...row].map((letter) => {
            const text = isShifted && !showsNumbers ? letter.toUpperCase() : letter
            return (
              <Button
                key={letter}
                className="letter"
                tabIndex={-1}
                {...typing(() => edit('insertText', text))}
              >
                {text}
              </Button>
            )
          })}
        </div>
      ))}
      {/* These keys change or close the keyboard, and so act only after the whole click: the rest of it would hit
          whatever appears there. */}
      <div className="row controls">
        {(Object.keys(LAYOUTS) as Layout[]).map((name) => (
          <Button key={name} tabIndex={-1} aria-pressed={name === layout} onClick={() => setLayout(name)}>
            {name}
          </Button>
        ))}
        <Button
          className="wide"
          tabIndex={-1}
          aria-pressed={isShifted}
          onClick={() => setIsShifted(!isShifted)}
        >
          Shift
        </Button>
        <Button
          className="space"
          tabIndex={-1}
          aria-label="Space"
          {...typing(() => edit('insertText', ' '))}
        />
        <Button tabIndex={-1} aria-label="Backspace" {...typing(() => edit('delete'))}>
          <Delete aria-hidden size={20} />
        </Button>
        <Button tabIndex={-1} onClick={() => setNumbersFor(numbersFor === field ? undefined : field)}>
          {showsNumbers ? 'ABC' : '123'}
        </Button>
        <Button tabIndex={-1} aria-label="Enter" onClick={() => pressEnter(typedField())}>
          <CornerDownLeft aria-hidden size={20} />
        </Button>
        <Button className="wide" tabIndex={-1} onClick={() => field.blur()}>
          Close
        </Button>
      </div>
    </div>,
    document.body,
  )
}

/**
 * Does the same as Enter on a real keyboard: depending on the field, takes over its text, begins a new line, or submits
 * the form.
 */
function pressEnter(field: TextField | undefined): void {
  if (!field) return
  field.focus()
  const key = new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true })
  if (!field.dispatchEvent(key)) return
  if (field instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak')
  else defaultButton(field.form)?.click()
}

/** The button that Enter presses in a form. While it is disabled, Enter does not submit the form. */
function defaultButton(form: HTMLFormElement | null): HTMLButtonElement | undefined {
  return [...(form?.elements ?? [])].find(
    (control): control is HTMLButtonElement =>
      control instanceof HTMLButtonElement && control.type === 'submit',
  )
}

/** The upper edge of a keyboard at the top: below the alarm banner, as far as the field leaves room for both. */
function belowAlarms(field: Element, panel: HTMLElement): number {
  const banner = document.querySelector('.hmi-alarm-banner')?.getBoundingClientRect()
  const hasRoom = banner && banner.bottom + panel.offsetHeight <= field.getBoundingClientRect().top
  return hasRoom ? banner.bottom : 0
}

/** The side for the keyboard: the bottom, unless it would cover the field there. */
function freeSide(field: Element, panel: HTMLElement): 'top' | 'bottom' {
  const { top, bottom } = field.getBoundingClientRect()
  const coveredBelow = bottom - (innerHeight - panel.offsetHeight)
  return coveredBelow > 0 && coveredBelow > panel.offsetHeight - top ? 'top' : 'bottom'
}
