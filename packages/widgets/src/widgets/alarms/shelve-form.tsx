/*
 * Renders a form that collects a duration and a reason for one alarm and sends them through the
 * engine call it is given. Whether it can be submitted is worked out anew at each render from the
 * two inputs and the busy flag, and decides both the button and the handler. A call that succeeds
 * ends in `onDone`; one that fails ends in a toast and leaves the input as it was.
 */
import type { EngineCall } from '@zelmora/plugin-api'
import { Button, Field, Input, Select, toast } from '@zelmora/ui'
import { type FormEvent, useState } from 'react'
import { failureOf } from '../../writes/write-intents.ts'
import { SHELVE_CHOICES, SHELVE_DEFAULT_MINUTES, shelveReady } from './alarm-rows.ts'
import { ShelvedNote } from './shelved-note.tsx'

export interface ShelveRequest {
  key: string
  message: string
}

interface AlarmShelveFormProps {
  call: EngineCall
  request: ShelveRequest
  /** Called once the alarm is shelved or the operator cancels. */
  onDone(): void
}

/** Takes one alarm out of service for a while. */
export function AlarmShelveForm({ call, request: { key, message }, onDone }: AlarmShelveFormProps) {
  const [minutes, setMinutes] = useState(SHELVE_DEFAULT_MINUTES)
  const [reason, setReason] = useState('')
  const [isBusy, setBusy] = useState(false)
  const canSubmit = !isBusy && shelveReady(minutes, reason)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Checked here as well as on the button, so that a submit during a running call, or with input
    // that `shelveReady` refuses, sends nothing.
    if (!canSubmit) return
    setBusy(true)
    try {
      // Awaited, so that a rejected call skips `onDone` and reaches the toast.
      await call('alarms.shelve', { key, minutes, reason: reason.trim() })
      onDone()
    } catch (failure) {
      toast('err', 'Shelve failed', failureOf(failure).message)
    } finally {
      // Runs after a failure too, or the form would stay disabled and could not be sent again.
      setBusy(false)
    }
  }
  return (
    <form className="shelve" onSubmit={submit} aria-label={`Shelve ${message}`}>
      <p className="alarm">
        Shelve <strong>{message}</strong>
      </p>
      <ShelvedNote alarmKey={key} />
      <Field label="Duration" className="duration">
        <Select
          value={String(minutes)}
          onChange={(value) => setMinutes(Number(value))}
          options={SHELVE_CHOICES}
        />
      </Field>
      <Field label="Reason" className="reason">
        <Input
          value={reason}
          placeholder="Why this alarm is shelved"
          onChange={(event) => setReason(event.currentTarget.value)}
        />
      </Field>
      <div className="answers">
        <Button type="submit" variant="primary" size="lg" disabled={!canSubmit}>
          Shelve
        </Button>
        <Button variant="ghost" size="lg" onClick={onDone}>
          Cancel
        </Button>
      </div>
    </form>
  )
}
