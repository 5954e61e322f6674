import { limitsText, ungrouped } from '@zelmora/project-schema'
import { Button, Dialog, refusalOf, SETTLING_MS } from '@zelmora/ui'
import Delete from 'lucide-react/icons/delete'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useEngine, useTagsVersion } from '../engine/engine-hooks.ts'
import { QualityOverlay } from '../values/quality-overlay.tsx'
import { worstMark } from '../values/value-format.ts'
import { typing } from '../widgets/shared/touch-typing.ts'
import { type KeypadKey, keypadKeyOf, readEntry, typeKey } from './input/keypad-entry.ts'
import { moveBesideFinger } from './input/keypad-place.ts'
import type { KeypadRequest } from './input/screen-operator.ts'

const KEYS = ['7', '8', '9', '⌫', '4', '5', '6', 'C', '1', '2', '3', 'OK', '±', '0', '.'] as const
const KEY_NAMES: Partial<Record<KeypadKey, string>> = { '⌫': 'Delete', C: 'Clear', '±': 'Change sign' }

interface KeypadProps {
  request: KeypadRequest
  /**
   * The language of all numbers on the keypad, the typed one included: "1.500" beside "1.234,5" would be read as 1500.
   */
  locale: string
  /**
   * Whether this keypad has taken the place of another one, for which somebody may still be typing on a real keyboard.
   */
  isReplacement: boolean
  /** Called without a number when the operator has cancelled. */
  onAnswer(value?: number): void
}

/** Takes a number for one tag. Each request gets a keypad of its own, so nothing typed for one tag goes to another. */
export function Keypad({
  request: { tag, title, limits, units },
  locale,
  isReplacement,
  onAnswer,
}: KeypadProps) {
  const [entry, setEntry] = useState('')
  /**
   * A key was pressed that may not have been meant for this keypad. Without it, the following digits would be another
   * number, so that the entry is void.
   */
  const [isBroken, setBroken] = useState(false)
  const { current, mark } = useCurrent(tag.name)
  const shownCurrent =
    typeof current === 'number' ? ungrouped(current.toFixed(tag.decimals), locale) : undefined
  const hasLimits = limits.min !== undefined || limits.max !== undefined
  const { text, value, error } = isBroken
    ? { text: entry, error: 'Press C and enter the number again' }
    : readEntry(entry, limits, locale)
  const canSubmit = value !== undefined
  const display = useRef<HTMLDivElement>(null)
  // The focus goes to the display, so that the keys of a real keyboard press nothing on the screen.
  useEffect(() => display.current?.focus(), [])

  const keys = useRef<HTMLDivElement>(null)
  const follow = useEffectEvent((event: PointerEvent) => {
    const key = (event.target as Element).closest(entry ? '.digit, .edit' : '.digit')
    if (refusalOf(event.pointerId) === 'all' && keys.current!.contains(key)) setBroken(true)
  })
  useLayoutEffect(() => {
    moveBesideFinger(keys.current!)
    const listener = (event: PointerEvent) => follow(event)
    addEventListener('pointerdown', listener, true)
    return () => removeEventListener('pointerdown', listener, true)
  }, [])
  const openedAt = useRef(performance.now())

  const press = (key: KeypadKey | 'OK') => {
    if (key === 'OK') {
      if (canSubmit) onAnswer(value)
    } else if (!isBroken) setEntry((typed) => typeKey(typed, key))
    else if (key === 'C' || key === '⌫') {
      setEntry('')
      setBroken(false)
    }
  }
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const key = keypadKeyOf(event, locale)
    const target = event.target as Element
    const dialog = target.closest('[role="dialog"]')
    const isElsewhere = dialog && !dialog.contains(display.current)
    if (isElsewhere || !(key || event.key === 'Enter')) return
    if (event.key === 'Enter' && target.closest('.cancel, .close')) return
    event.preventDefault()
    const isForOther = isReplacement && performance.now() - openedAt.current < SETTLING_MS
    if (key && !isForOther) press(key)
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])

  return (
    <Dialog
      open
      onOpenChange={() => onAnswer()}
      className="zm-keypad"
      title={title}
      description={
        <>
          Current <strong>{shownCurrent ?? '–'}</strong> {units} <QualityOverlay {...mark} />
          {hasLimits && ` · Range ${limitsText(limits, units, locale)}`}
        </>
      }
    >
      <div
        ref={display}
        className="display"
        tabIndex={-1}
        aria-live="polite"
        aria-invalid={error !== undefined}
      >
        <span className={entry ? 'entry' : 'hint'}>
          {text.replace(/[.,]/g, ungrouped('.', locale)) || (mark ? '–' : (shownCurrent ?? '0'))}
        </span>
        {units && <span className="units">{units}</span>}
      </div>
      <p className="error" role="alert">
        {error}
      </p>
      <div ref={keys} className="keys">
        {KEYS.map((key) =>
          key === 'OK' ? (
            <Button
              key={key}
              variant="primary"
              className="ok"
              disabled={!canSubmit}
              onClick={() => press(key)}
            >
              OK
            </Button>
          ) : (
            <Button
              key={key}
              className={/[\d.]/.test(key) ? 'digit' : 'edit'}
              aria-label={KEY_NAMES[key]}
              {...typing(() => press(key))}
            >
              {key === '⌫' ? <Delete aria-hidden size={20} /> : ungrouped(key, locale)}
            </Button>
          ),
        )}
      </div>
      <Button variant="ghost" size="lg" className="cancel" onClick={() => onAnswer()}>
        Cancel
      </Button>
    </Dialog>
  )
}

/** The present value of the tag. The keypad watches the tag itself, since it may stand on no screen. */
function useCurrent(tag: string) {
  useTagsVersion([tag])
  const value = useEngine()?.values.get(tag)
  return { current: value?.v, mark: worstMark([value]) }
}
