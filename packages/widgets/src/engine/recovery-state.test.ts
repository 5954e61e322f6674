/*
 * Plays sequences of events through `recoveryStep`, starting from `NOTHING_KNOWN`, and checks the
 * state that results or whether `showsRecovery` would show the screen for it. The events shared by
 * the tests are built once, since a step returns a new state and changes neither its input nor the
 * event.
 */
import type { EngineHealth } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { NOTHING_KNOWN, type RecoveryEvent, recoveryStep, showsRecovery } from './recovery-state.ts'

/**
 * The default start of 100 lies before the dismissal at 200 used below, so that failure counts as
 * dismissed.
 */
const health = (state: EngineHealth['state'], since = 100): EngineHealth => ({
  state,
  since,
  dataDir: '/data',
  backups: [],
  restarts: 0,
})
const after = (...events: RecoveryEvent[]) => events.reduce(recoveryStep, NOTHING_KNOWN)
const fatal: RecoveryEvent = { type: 'status', health: health('fatal'), connected: true }
const restore: RecoveryEvent = { type: 'started', action: 'restoreBackup' }
const accepted: RecoveryEvent = {
  type: 'answered',
  action: 'restoreBackup',
  result: { ok: true, message: 'Restored' },
}

test('offers no second action while the first still waits for the failed engine to end', () => {
  // The action has no answer yet, so neither repeated report of the failure ends it.
  const waiting = after(fatal, restore, fatal, { type: 'failed', health: health('fatal') })
  expect(waiting.busy?.action).toBe('restoreBackup')
  // Once the action was answered, the next failure is a new one: it ends the busy state but keeps
  // the message.
  const failedAgain = after(fatal, restore, accepted, fatal)
  expect([failedAgain.busy, failedAgain.message]).toEqual([undefined, { ok: true, text: 'Restored' }])
})

test('goes once the engine is ready and reached', () => {
  const running = after(fatal, restore, accepted)
  // Being ready is not enough: without a connection the action stays busy, which alone keeps the
  // screen up.
  const ready = (connected: boolean) =>
    recoveryStep(running, { type: 'status', health: health('ready'), connected })
  expect([showsRecovery(ready(false), false), showsRecovery(ready(true), true)]).toEqual([true, false])
})

test('shows why an action failed, and offers all again', () => {
  // A refusal without a message falls back to the text 'Failed'.
  const refused = after(fatal, restore, { type: 'answered', action: 'restoreBackup', result: { ok: false } })
  expect([refused.busy, refused.message]).toEqual([undefined, { ok: false, text: 'Failed' }])
  // Opening the folder never becomes the busy action, so its failure replaces the message and
  // leaves the restore running.
  const folder = after(
    fatal,
    restore,
    { type: 'started', action: 'openDataFolder' },
    {
      type: 'answered',
      action: 'openDataFolder',
      result: { ok: false, message: 'No folder' },
    },
  )
  expect([folder.busy?.action, folder.message?.text]).toEqual(['restoreBackup', 'No folder'])
})

test('stays dismissed until a later failure or an action', () => {
  const dismissed = after(fatal, { type: 'dismissed', at: 200 })
  expect(showsRecovery(dismissed, true)).toBe(false)
  expect(showsRecovery(recoveryStep(dismissed, restore), true)).toBe(true)
  // 201 is just after the dismissal at 200. A failure that began at 200 would stay hidden.
  expect(showsRecovery(recoveryStep(dismissed, { type: 'failed', health: health('fatal', 201) }), true)).toBe(
    true,
  )
})

test('waits for an engine only while there is none', () => {
  const overdue = after({ type: 'overdue' })
  expect([showsRecovery(overdue, false), showsRecovery(overdue, true)]).toEqual([true, false])
})
