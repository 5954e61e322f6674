import {
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react'
import { classes } from './classes.ts'
import { doubtText, numberEdit, scrubValue, stepFactor, withinLimits, withoutNoise } from './number-entry.ts'
import { toast } from './toast-store.ts'

interface NumberInputProps {
  value?: number | undefined
  onChange(value: number): void
  /** A short label in front of the box; dragging it sideways changes the value. */
  prefix?: string | undefined
  suffix?: string | undefined
  step?: number | undefined
  min?: number | undefined
  max?: number | undefined
  disabled?: boolean | undefined
  placeholder?: string | undefined
  /** Whether the box stands for several different values. */
  mixed?: boolean | undefined
  size?: 'sm' | 'md' | undefined
  decimalSign?: string | undefined
  /** Called when somebody empties the box. Without it, an emptied box keeps its value. */
  onClear?: (() => void) | undefined
  'data-testid'?: string | undefined
  'aria-label'?: string | undefined
}

interface Drag {
  pointer: number
  x: number
  start: number
  reported: number
  /** Ends the watch for the moment when the window loses the focus. */
  blur: AbortController
}

export function NumberInput(props: NumberInputProps) {
  const { onChange, prefix, suffix, step = 1, min, max, disabled, mixed, size = 'md', onClear } = props
  const { decimalSign = '.' } = props
  const value = mixed ? undefined : props.value
  const shown = value === undefined ? '' : String(withoutNoise(value)).replace('.', decimalSign)
  const [edit] = useState(() => {
    const edit = numberEdit()
    edit.load(shown)
    return edit
  })
  /** `onChange` as it was when the user began to type: the purpose of the box may change meanwhile. */
  const begun = useRef(onChange)
  const hasJustFocus = useRef(false)
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value replaces what is typed, also when it looks the same
  useLayoutEffect(() => {
    edit.load(shown)
    redraw()
  }, [value, mixed, decimalSign])

  const commit = () => {
    const outcome = edit.commit(value, { min, max, decimalSign, clearable: onClear !== undefined })
    if (outcome.kind === 'none') return
    if (outcome.kind === 'set') begun.current(outcome.value)
    else if (outcome.kind === 'clear') onClear?.()
    else if (outcome.kind === 'ask') toast('warn', 'Not clear', doubtText(outcome.doubt))
    edit.load(shown)
    redraw()
  }

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { key, currentTarget: box, shiftKey: shift, altKey: alt } = event
    if (key === 'Enter') {
      commit()
      box.blur()
    } else if (key === 'Escape') {
      event.stopPropagation()
      edit.cancel(shown)
      redraw()
      box.blur()
    } else if (key === 'ArrowUp' || key === 'ArrowDown') {
      event.preventDefault()
      const by = step * stepFactor({ shift, alt }) * (key === 'ArrowUp' ? 1 : -1)
      const next = withinLimits(withoutNoise((value ?? 0) + by), { min, max })
      if (Number.isFinite(next)) onChange(next)
    }
  }

  return (
    <span className={classes('zm-input-group', size)} data-disabled={disabled || undefined}>
      {prefix && <DragHandle {...props} value={value} label={prefix} />}
      <input
        type="text"
        inputMode="decimal"
        autoComplete="off"
        spellCheck={false}
        data-own-escape
        data-osk="numeric"
        data-testid={props['data-testid']}
        aria-label={props['aria-label']}
        disabled={disabled}
        placeholder={mixed ? 'Mixed' : props.placeholder}
        value={edit.text}
        onChange={(event) => {
          if (!edit.isTyped) begun.current = onChange
          edit.type(event.currentTarget.value)
          redraw()
        }}
        onFocus={({ currentTarget: box }) => {
          hasJustFocus.current = true
          box.select()
        }}
        // The press that enters the box selects the whole number, which the next digit then replaces: a panel has no
        // keys for that.
        onClick={({ currentTarget: box }) => {
          if (hasJustFocus.current && box.selectionStart === box.selectionEnd) box.select()
          hasJustFocus.current = false
        }}
        onBlur={commit}
        onKeyDown={onKeyDown}
      />
      {suffix && <span className="suffix">{suffix}</span>}
    </span>
  )
}

function DragHandle({
  label,
  value,
  onChange,
  step,
  min,
  max,
  disabled,
}: NumberInputProps & { label: string }) {
  const drag = useRef<Drag>(undefined)
  const end = () => {
    if (!drag.current) return
    drag.current.blur.abort()
    drag.current = undefined
    document.body.classList.remove('zm-scrubbing')
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: a box that is disabled or goes ends its drag
  useEffect(() => end, [disabled])

  const begin = (event: PointerEvent<HTMLSpanElement>) => {
    if (disabled || event.button !== 0 || drag.current) return
    const start = value ?? 0
    const blur = new AbortController()
    drag.current = { pointer: event.pointerId, x: event.clientX, start, reported: start, blur }
    event.currentTarget.setPointerCapture(event.pointerId)
    document.body.classList.add('zm-scrubbing')
    addEventListener('blur', end, { signal: blur.signal })
  }

  const move = (event: PointerEvent<HTMLSpanElement>) => {
    const now = drag.current
    if (now?.pointer !== event.pointerId) return
    if (event.buttons === 0) {
      end()
      return
    }
    const { shiftKey: shift, altKey: alt } = event
    const next = scrubValue(now.start, event.clientX - now.x, { step, min, max, shift, alt })
    if (next === now.reported) return
    now.reported = next
    onChange(next)
  }

  return (
    <span
      className="prefix"
      title="Drag to change · Shift ×10 · Alt ×0.1"
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
    >
      {label}
    </span>
  )
}
