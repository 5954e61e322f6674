import { Button, Dialog } from '@zelmora/ui'
import { type KeyboardEvent, type MouseEvent, useEffect, useRef } from 'react'
import type { ConfirmRequest } from './input/write-gate.ts'

interface ConfirmProps {
  request: ConfirmRequest
  /** Until then "Confirm" cannot be pressed. */
  isSettled: boolean
  onAnswer(isConfirmed: boolean): void
}

/** Shows what a write is about to change. Only a press that began after the operator could read it confirms. */
export function Confirm({ request, isSettled, onAnswer }: ConfirmProps) {
  const { title, body, lines, notice, danger, isPending } = request
  const canConfirm = isSettled && !isPending && !lines.some(({ error }) => error)
  const content = useRef<HTMLDivElement>(null)
  const confirm = useRef<HTMLButtonElement>(null)
  const isPressed = useRef(false)
  // Nothing that a key is still held for has the focus.
  useEffect(() => content.current?.focus(), [])
  useEffect(() => {
    if (canConfirm && document.activeElement === content.current) confirm.current?.focus()
  }, [canConfirm])

  const onConfirm = ({ nativeEvent }: MouseEvent) => {
    const hasPointer = (nativeEvent as unknown as { pointerId: number }).pointerId >= 0
    if (!hasPointer || isPressed.current) onAnswer(true)
  }
  return (
    <Dialog
      open
      onOpenChange={() => onAnswer(false)}
      className="zm-confirm"
      title={title}
      description={body}
      onKeyDownCapture={refuseRepeats}
      footer={
        <>
          <Button variant="ghost" size="lg" onClick={() => onAnswer(false)}>
            Cancel
          </Button>
          <Button
            ref={confirm}
            variant={danger ? 'danger' : 'primary'}
            size="lg"
            disabled={!canConfirm}
            onPointerDown={() => {
              isPressed.current = canConfirm
            }}
            onClick={onConfirm}
          >
            Confirm
          </Button>
        </>
      }
    >
      <div ref={content} tabIndex={-1}>
        {notice && (
          <p className="notice" role="status">
            {notice}
          </p>
        )}
        {lines.map(({ i, label, from, to, error }) => (
          <div key={i} className="line">
            <span className="label">{label}</span>
            <span className="change">
              <span className="from">{from}</span>
              <span aria-hidden> → </span>
              <span className="for-readers"> to </span>
              <strong>{to}</strong>
            </span>
            {error && (
              <p className="error" role="alert">
                {error}
              </p>
            )}
          </div>
        ))}
      </div>
    </Dialog>
  )
}

/** The key that opened the dialog may still be down. */
function refuseRepeats(event: KeyboardEvent): void {
  if (event.repeat && (event.key === 'Enter' || event.key === ' ')) event.preventDefault()
}
