import ChevronDown from 'lucide-react/icons/chevron-down'
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react'
import { classes } from './classes.ts'

interface InputProps extends ComponentProps<'input'> {
  invalid?: boolean | undefined
  mono?: boolean | undefined
}

export function Input({ invalid, mono, className, ...rest }: InputProps) {
  return (
    <input
      type="text"
      spellCheck={false}
      // The browser would offer the next user of a panel what this one types.
      autoComplete="off"
      aria-invalid={invalid || undefined}
      className={classes('zm-input', mono && 'mono', className)}
      {...rest}
    />
  )
}

interface SelectProps extends Omit<ComponentProps<'select'>, 'value' | 'onChange'> {
  value: string
  onChange(value: string): void
  options: readonly { value: string; label: string }[]
  /** What a closed list with the appearance "base-select" shows in place of the chosen label. */
  face?: ReactNode
}

export function Select({ value, onChange, options, face, className, ...rest }: SelectProps) {
  return (
    <span className={classes('zm-select', className)}>
      <select
        className="zm-input"
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={openFirst}
        {...rest}
      >
        {face && (
          <button type="button" aria-hidden tabIndex={-1}>
            {face}
          </button>
        )}
        {options.map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
      <ChevronDown aria-hidden size={16} />
    </span>
  )
}

/**
 * The keys that choose from an open list. In a closed one, each press would choose an option, so that nobody could just
 * look.
 */
const CHOOSING = /^(Arrow.+|Page.+|Home|End|[^ ])$/u

function openFirst(event: KeyboardEvent<HTMLSelectElement>): void {
  const { key, target, currentTarget: select, ctrlKey, altKey, metaKey } = event
  if (target !== select || !CHOOSING.test(key) || ctrlKey || altKey || metaKey) return
  event.preventDefault()
  select.showPicker()
}

/** The selector stands inside ":is", since not every browser knows ":open". */
const OPEN_LIST = ':is(select:open)'

// Escape closes an open list and nothing around it. This listener is the first, since dialogs and popups listen at the
// window, too.
globalThis.addEventListener?.(
  'keydown',
  (event) => {
    // Looks for an open list, and not at the target: a list that is just opening has no focus yet.
    if (event.key === 'Escape' && document.querySelector(OPEN_LIST)) event.stopImmediatePropagation()
  },
  true,
)

interface FieldProps extends ComponentProps<'label'> {
  label: ReactNode
  hint?: ReactNode
  error?: ReactNode
}

export function Field({ label, hint, error, children, className, ...rest }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children
    <label className={classes('zm-field', className)} {...rest}>
      <span className="label">{label}</span>
      {children}
      {error ? <span className="error">{error}</span> : hint && <span className="hint">{hint}</span>}
    </label>
  )
}

interface EmptyStateProps extends Omit<ComponentProps<'div'>, 'title'> {
  icon?: ReactNode
  title: ReactNode
  action?: ReactNode
}

export function EmptyState({ icon, title, action, children, className, ...rest }: EmptyStateProps) {
  return (
    <div className={classes('zm-empty', className)} {...rest}>
      {icon && <span className="icon">{icon}</span>}
      <strong>{title}</strong>
      {children && <p>{children}</p>}
      {action}
    </div>
  )
}
