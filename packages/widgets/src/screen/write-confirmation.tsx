import { Button, Dialog, SETTLING_MS } from '@zelmora/ui'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import type { ConfirmRequest } from './input/write-gate.ts'

interface ConfirmProps {
  request: ConfirmRequest
  onAnswer(isConfirmed: boolean): void
}

/** Shows what a write is about to change. */
export function Confirm({ request, onAnswer }: ConfirmProps) {
  const { title, body, lines, notice, danger, isPending } = request
  const canConfirm = !isPending && !lines.some(({ error }) => error)
  const content = useRef<HTMLDivElement>(null)
  const confirm = useRef<HTMLButtonElement>(null)
  // The focus goes to the dialog and not to a button, which a key that is still held down would press.
  useEffect(() => content.current?.focus(), [])
  // A key that was meant for an earlier question must not confirm this one: presses in quick succession all belong to
  // the first question.
  useEffect(() => {
    if (!canConfirm) return
    let settled: ReturnType<typeof setTimeout> | undefined
    const settle = () => {
      clearTimeout(settled)
      settled = setTimeout(() => {
        if (document.activeElement === content.current) confirm.current?.focus()
      }, SETTLING_MS)
    }
    settle()
    addEventListener('keydown', settle, true)
    return () => {
      removeEventListener('keydown', settle, true)
      clearTimeout(settled)
    }
  }, [canConfirm])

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
            onClick={() => onAnswer(true)}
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

/** Ignores repeats, since the key that has opened the dialog may still be held down. */
function refuseRepeats(event: KeyboardEvent): void {
  if (event.repeat && (event.key === 'Enter' || event.key === ' ')) event.preventDefault()
}
