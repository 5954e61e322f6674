import { fmtLocalDateTime } from '@zelmora/project-schema'
import { noteSwap } from '@zelmora/ui'
import { useLayoutEffect, useRef } from 'react'
import { useAlarms } from '../../engine/engine-hooks.ts'

/** In a form that shelves an alarm: what somebody else has shelved it for since the form was opened. */
export function ShelvedNote({ alarmKey }: { alarmKey: string }) {
  const shelved = useAlarms().find(({ key }) => key === alarmKey)?.shelved
  const note = useRef<HTMLParagraphElement>(null)
  const text =
    shelved && `${shelved.by} has shelved it until ${fmtLocalDateTime(shelved.until)}: “${shelved.reason}”`
  // Whoever is about to press "Shelve" has not read this text yet.
  useLayoutEffect(() => {
    const form = text && note.current?.closest('[role=dialog], form')
    if (form) noteSwap(form)
  }, [text])
  return (
    text && (
      <p ref={note} role="alert" className="shelved-note">
        {text}. Shelving it again replaces that.
      </p>
    )
  )
}
