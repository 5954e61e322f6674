/*
 * Draws the buttons of the interface: plain ones, icon buttons with a tooltip, a bar of exclusive
 * choices and status items. Except for the bar, they pass further props on to the native button,
 * and they set `type="button"` so that a press does not submit a surrounding form. `Button` also
 * follows the promise of its handler and ignores presses until it settles.
 */
import { Tooltip as RadixTooltip } from 'radix-ui'
import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useRef,
  useState,
} from 'react'
import { classes } from './classes.ts'

export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger' | 'link'

export interface ButtonProps extends ComponentProps<'button'> {
  /**
   * "default" and "outline" are accepted too, but drawn as "secondary".
   */
  variant?: ButtonVariant | 'default' | 'outline' | undefined
  size?: 'xs' | 'sm' | 'md' | 'lg' | 'xl' | undefined
}

/** Until the promise that `onClick` answers has ended, the button shows that it works, and further presses do nothing. */
export function Button({ variant = 'secondary', size = 'md', className, onClick, ...rest }: ButtonProps) {
  const drawn = variant === 'default' || variant === 'outline' ? 'secondary' : variant
  return (
    <button
      type="button"
      className={classes('zm-btn', drawn, size, className)}
      {...rest}
      {...useWork(onClick)}
    />
  )
}

type Press = (event: MouseEvent<HTMLButtonElement>) => unknown

/**
 * `Button` spreads the result after the caller's props, so this `onClick` and `aria-busy` win over
 * theirs.
 */
function useWork(onClick: Press | undefined) {
  const [isWorking, setWorking] = useState(false)
  // The second of two quick presses may come before the state is drawn.
  const isBusy = useRef(false)
  const press = async (event: MouseEvent<HTMLButtonElement>) => {
    if (isBusy.current) return
    const work = onClick?.(event)
    // A handler that answers no promise never makes the button busy, so each press runs it again.
    if (!(work instanceof Promise)) return
    isBusy.current = true
    setWorking(true)
    try {
      await work
    } finally {
      // Runs after a rejection as well, so a failed action can be tried again. The error itself is
      // not caught here.
      isBusy.current = false
      setWorking(false)
    }
  }
  // Without a handler there is none to wrap. While idle, `undefined` leaves the attribute out
  // altogether.
  return { onClick: onClick && press, 'aria-busy': isWorking || undefined }
}

/**
 * Radix needs this provider somewhere above each tooltip, and so above each `IconButton`.
 */
export const TooltipProvider = RadixTooltip.Provider

interface TooltipProps {
  content: ReactNode
  shortcut?: string | undefined
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined
  /** What the tooltip explains; it must take a `ref` and event handlers. */
  children: ReactElement
}

function Tooltip({ content, shortcut, side = 'bottom', children }: TooltipProps) {
  return (
    <RadixTooltip.Root delayDuration={350}>
      <RadixTooltip.Trigger asChild>{children}</RadixTooltip.Trigger>
      <RadixTooltip.Portal>
        <RadixTooltip.Content className="zm-tooltip" side={side} sideOffset={6} collisionPadding={8}>
          {content}
          {shortcut && <kbd>{shortcut}</kbd>}
        </RadixTooltip.Content>
      </RadixTooltip.Portal>
    </RadixTooltip.Root>
  )
}

interface IconButtonProps extends ComponentProps<'button'> {
  /**
   * Serves as the tooltip's text and as the accessible name, since an icon has no text of its own.
   */
  label: string
  shortcut?: string | undefined
  /**
   * Left out, the button has no pressed state at all; `false` announces a toggle that is off.
   */
  active?: boolean | undefined
  size?: 'sm' | 'md' | undefined
}

export function IconButton({ label, shortcut, active, size = 'md', className, ...rest }: IconButtonProps) {
  return (
    <Tooltip content={label} shortcut={shortcut}>
      <button
        type="button"
        className={classes('zm-icon-btn', size, active && 'active', className)}
        aria-label={label}
        aria-pressed={active}
        {...rest}
      />
    </Tooltip>
  )
}

interface SegmentedProps<Value extends string> {
  value: Value
  /**
   * `NoInfer` leaves `value` alone to decide the type, so an option that does not fit is an error
   * instead of widening it.
   */
  onChange(value: NoInfer<Value>): void
  options: readonly { value: NoInfer<Value>; label: ReactNode; title?: string | undefined }[]
  'aria-label'?: string | undefined
}

export function Segmented<Value extends string>({
  value,
  onChange,
  options,
  ...rest
}: SegmentedProps<Value>) {
  // This is -1 when no option has the value. Nothing is checked then, but the first option still
  // takes the Tab key; the others are reached with the arrows.
  const checked = options.findIndex((option) => option.value === value)
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const forward = event.key === 'ArrowRight' || event.key === 'ArrowDown'
    if (!forward && event.key !== 'ArrowLeft' && event.key !== 'ArrowUp') return
    // Otherwise the arrow keys would scroll the page as well.
    event.preventDefault()
    // Adding `length - 1` is a step back without a negative remainder. With three options, left
    // from 0 gives (0 + 2) % 3 = 2, and right from 2 gives (2 + 1) % 3 = 0.
    const next = (Math.max(checked, 0) + (forward ? 1 : options.length - 1)) % options.length
    // Focus moves along with the choice. The index fits because the bar's buttons are drawn in the
    // order of the options, so a label must not contain a button.
    event.currentTarget.querySelectorAll('button')[next]?.focus()
    onChange(options[next]!.value)
  }
  return (
    <div role="radiogroup" className="zm-seg" onKeyDown={onKeyDown} {...rest}>
      {options.map((option, index) => (
        // biome-ignore lint/a11y/useSemanticElements: a native radio cannot be drawn as one part of a bar
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={index === checked}
          tabIndex={index === Math.max(checked, 0) ? 0 : -1}
          title={option.title}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  )
}

interface StatusItemProps extends ComponentProps<'button'> {
  tone?: 'neutral' | 'success' | 'warning' | 'danger' | undefined
  active?: boolean | undefined
}

export function StatusItem({ tone = 'neutral', active, className, ...rest }: StatusItemProps) {
  return (
    <button
      type="button"
      className={classes('zm-status-item', tone, active && 'active', className)}
      {...rest}
    />
  )
}
