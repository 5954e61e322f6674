import X from 'lucide-react/icons/x'
import { Dialog as RadixDialog } from 'radix-ui'
import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { classes } from './classes.ts'

interface DialogProps extends Omit<ComponentProps<'div'>, 'title'> {
  open: boolean
  onOpenChange(open: boolean): void
  title: ReactNode
  description?: ReactNode
  footer?: ReactNode
  wide?: boolean | undefined
}

/** Elements outside a dialog that may be used while it is open. */
const BESIDE = '.zm-toasts, [data-osk-panel]'
/** Fields in which Escape has a meaning of its own. */
const OWN_ESCAPE = '[data-own-escape]'

const openDialogs = new Set<() => void>()

/**
 * Closes all dialogs. Called when something opens over the whole window: no earlier question may stand in front of it.
 */
export function closeDialogs(): void {
  for (const close of [...openDialogs]) close()
}

export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  children,
  footer,
  wide,
  className,
  ...rest
}: DialogProps) {
  const content = useRef<HTMLDivElement>(null)
  // Noted while drawing, since a field of the dialog may take the focus before any effect runs.
  const [last, setLast] = useState<{ open: boolean; opener: Element | null }>({ open: false, opener: null })
  if (last.open !== open) setLast({ open, opener: open ? document.activeElement : last.opener })

  const close = useEffectEvent(() => onOpenChange(false))
  useEffect(() => {
    if (!open) return
    const closeThis = () => close()
    openDialogs.add(closeThis)
    return () => {
      openDialogs.delete(closeThis)
    }
  }, [open])

  const returnFocus = (event: Event) => {
    const back = last.opener
    const focused = document.activeElement
    const lost = !focused || focused === document.body || content.current?.contains(focused)
    if (!lost || back === document.body || !(back instanceof HTMLElement) || !back.isConnected) return
    event.preventDefault()
    back.focus()
  }

  return (
    <RadixDialog.Root open={open} onOpenChange={onOpenChange}>
      <RadixDialog.Portal>
        <RadixDialog.Overlay className="zm-scrim">
          <RadixDialog.Content
            ref={content}
            className={classes('zm-dialog', wide && 'wide', className)}
            {...(!description && { 'aria-describedby': undefined })}
            onCloseAutoFocus={returnFocus}
            onEscapeKeyDown={(event) => {
              if ((event.target as Element).closest(OWN_ESCAPE)) event.preventDefault()
            }}
            onInteractOutside={(event) => {
              const pressed = event.target as Element
              // A toast that the press has dismissed is no longer connected.
              if (!pressed.isConnected || pressed.closest(BESIDE)) event.preventDefault()
            }}
            {...rest}
          >
            <header>
              <RadixDialog.Title>{title}</RadixDialog.Title>
              {description && <RadixDialog.Description>{description}</RadixDialog.Description>}
            </header>
            {children && <div className="body">{children}</div>}
            {footer && <footer>{footer}</footer>}
            {/* The button comes last, so that a dialog opens with the focus on its first field or button. */}
            <RadixDialog.Close className="zm-icon-btn md close" aria-label="Close">
              <X aria-hidden size={16} />
            </RadixDialog.Close>
          </RadixDialog.Content>
        </RadixDialog.Overlay>
      </RadixDialog.Portal>
    </RadixDialog.Root>
  )
}
