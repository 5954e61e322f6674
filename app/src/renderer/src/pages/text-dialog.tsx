/*
 * Turns a dialog into a promise, so that a caller can await a line of text without rendering
 * anything itself. Each call mounts its own React root in a new element of the body, hands the
 * promise's resolver to the dialog as `answer`, and removes both once the question is settled.
 */
import { Button, Dialog, Field, Input } from '@zelmora/ui'
import { type FormEvent, useState } from 'react'
import { createRoot } from 'react-dom/client'

interface TextDialogOptions {
  title: string
  /** What the field holds at first. */
  value?: string | undefined
  label?: string | undefined
  confirmLabel?: string | undefined
}

/** Asks for one line of text, in a dialog of its own. `null` when the operator cancels. */
export async function textDialog(options: TextDialogOptions): Promise<string | null> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const text = await new Promise<string | null>((answer) => {
    // A root of its own shares no React context with the rest of the page.
    root.render(<TextQuestion {...options} answer={answer} />)
  })
  // Later, since the dialog closes first and gives the focus back.
  setTimeout(() => {
    root.unmount()
    host.remove()
  })
  return text
}

interface TextQuestionProps extends TextDialogOptions {
  answer(text: string | null): void
}

function TextQuestion({ title, value = '', label = 'Name', confirmLabel = 'OK', answer }: TextQuestionProps) {
  const [open, setOpen] = useState(true)
  const [text, setText] = useState(value)
  // Every way out ends here, with the text or with `null`. A promise settles only once, so a
  // second call could not change the answer.
  const close = (result: string | null) => {
    setOpen(false)
    answer(result)
  }
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    // The text is returned as typed: blanks count only for disabling the button and are not
    // trimmed.
    close(text)
  }
  return (
    <Dialog open={open} onOpenChange={() => close(null)} title={title}>
      <form className="zm-text-dialog" onSubmit={submit}>
        <Field label={label}>
          <Input
            autoFocus
            value={text}
            onFocus={(event) => event.currentTarget.select()}
            onChange={(event) => setText(event.currentTarget.value)}
          />
        </Field>
        <footer>
          <Button variant="ghost" size="lg" onClick={() => close(null)}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" size="lg" disabled={text.trim() === ''}>
            {confirmLabel}
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
