/*
 * Asks the user a question from plain code and answers with a promise. `confirmDialog` draws
 * `Question` in a React root of its own, waits for the choice, and takes root and host element
 * away afterwards. Being a separate root, it sees none of the contexts of the page's own tree.
 */
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { Button, type ButtonVariant } from './buttons.tsx'
import { Dialog } from './dialog.tsx'

type ConfirmChoice = 'cancel' | 'confirm' | 'save'

export interface ConfirmOptions {
  title?: string | undefined
  message: string
  confirmLabel?: string | undefined
  cancelLabel?: string | undefined
  /** With this label, the question has three answers: cancel, discard and save. */
  saveLabel?: string | undefined
  /**
   * Only matters for two answers; with `saveLabel`, the discard button is drawn as dangerous
   * anyway.
   */
  danger?: boolean | undefined
}

interface ConfirmButton {
  label: string
  choice: ConfirmChoice
  variant: ButtonVariant
}

function confirmButtons(options: ConfirmOptions): ConfirmButton[] {
  const { cancelLabel = 'Cancel', confirmLabel, saveLabel, danger } = options
  const cancel: ConfirmButton = { label: cancelLabel, choice: 'cancel', variant: 'ghost' }
  // Only a missing label leaves two answers; an empty one still makes three. "confirm" then means
  // discard, not save.
  if (saveLabel === undefined) {
    const variant = danger ? 'danger' : 'primary'
    return [cancel, { label: confirmLabel ?? 'OK', choice: 'confirm', variant }]
  }
  return [
    cancel,
    { label: confirmLabel ?? 'Discard', choice: 'confirm', variant: 'danger' },
    { label: saveLabel, choice: 'save', variant: 'primary' },
  ]
}

/** Asks in a dialog of its own. Closing the dialog in any other way counts as "cancel". */
export async function confirmDialog(options: ConfirmOptions): Promise<ConfirmChoice> {
  // Without a document, as on a server, nobody can be asked.
  if (typeof document === 'undefined') return 'cancel'
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  // A promise settles once, so a later call of `answer` changes nothing.
  const choice = await new Promise<ConfirmChoice>((answer) => {
    root.render(<Question options={options} answer={answer} />)
  })
  // The dialog has to close first, since it gives the focus back then.
  setTimeout(() => {
    root.unmount()
    host.remove()
  })
  return choice
}

function Question({ options, answer }: { options: ConfirmOptions; answer(choice: ConfirmChoice): void }) {
  const [open, setOpen] = useState(true)
  // Without a title, the message takes its place and the description is left out, so the text is
  // not shown twice.
  const { title, message } = options
  const choose = (choice: ConfirmChoice) => {
    // The host is still mounted at this point, so the dialog can draw itself closed before it is
    // removed.
    setOpen(false)
    answer(choice)
  }
  return (
    <Dialog
      open={open}
      onOpenChange={() => choose('cancel')}
      title={title ?? message}
      description={title !== undefined && title !== message ? message : undefined}
      footer={confirmButtons(options).map(({ label, choice, variant }) => (
        <Button key={choice} variant={variant} size="lg" onClick={() => choose(choice)}>
          {label}
        </Button>
      ))}
    />
  )
}
