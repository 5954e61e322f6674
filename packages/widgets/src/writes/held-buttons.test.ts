/*
 * Drives the registry of held outputs with an engine and a clock that move only when a test says
 * so. A hold or pulse sends a request that stays open until `answer` settles the oldest one, while
 * `tell` plays an event from the engine and `pass` moves the time. A test can thus let go or end a
 * hold before or after the answer, then check what was sent and what is still drawn as held.
 */
import type { HeldEvent } from '@zelmora/plugin-api'
import { expect, it } from 'vitest'
import { settled, WindowTestClock } from '../../test-support/window-test-clock.ts'
import type { EngineClient } from '../engine/engine-client.ts'
import { ClientHolds, heldRegistry } from './held-buttons.ts'

const ORIGIN = { screenId: 'main', elementId: 'start' }

/** A registry with an engine that answers only when the test tells it to. */
function makeHolds() {
  const calls: string[] = []
  const answers: ((answer: object | Error) => Promise<void>)[] = []
  const listeners = new Map<string, (data: never) => void>()
  const clock = new WindowTestClock()
  const notices: string[] = []

  const client = {
    call: (method: string, params: object = {}) => {
      // Objects and undefined values are left out, so a release without a reason reads
      // 'tags.release Run' and a confirmation token does not appear.
      calls.push(
        [
          method,
          ...Object.values(params).filter((value) => value !== undefined && typeof value !== 'object'),
        ].join(' '),
      )
      // Releases and pings fail at once, so the tests also show that the registry ignores those
      // failures.
      if (method !== 'tags.hold' && method !== 'tags.pulse') return Promise.reject(new Error('not answered'))
      return new Promise((resolve, reject) => {
        answers.push(async (answer) => {
          if (answer instanceof Error) reject(answer)
          else resolve(answer)
          // Lets the registry finish its work on the answer before the test goes on.
          await settled()
        })
      })
    },
    on: (event: string, listener: (data: never) => void) => {
      listeners.set(event, listener)
      return () => listeners.delete(event)
    },
  } as unknown as EngineClient
  const holds = new ClientHolds(client, clock)
  holds.notify = (level, title, body) => notices.push(`${level}: ${title}: ${body}`)
  return {
    holds,
    notices,
    answer: (answer: object | Error) => answers.shift()!(answer),
    tell: (event: Partial<HeldEvent>) => listeners.get('held')!({ tag: 'Run', ok: true, ...event } as never),
    disconnect: () => listeners.get('disconnected')!(undefined as never),
    /** The requests that the engine has got since the last call. */
    asked: () => calls.splice(0),
    pass: (ms: number) => clock.pass(ms),
  }
}

it('looks held at once and lets go of all tags of a button', async () => {
  const { holds, answer, asked } = makeHolds()
  const results = ['Run', 'Fan'].map((tag) => holds.hold('a', tag, ORIGIN))
  expect([holds.isHeld('a'), holds.isHeld('b'), holds.size]).toEqual([true, false, 2])
  await answer({ holdId: 'h1' })
  await answer({ holdId: 'h2' })
  expect(await Promise.all(results)).toEqual([true, true])
  // Drops the two hold requests from the record, so that only the releases are compared below.
  asked()
  holds.release('a')
  expect([holds.isHeld('a'), asked()]).toEqual([false, ['tags.release h1', 'tags.release h2']])
})

it('ends a hold that was let go before the engine answered', async () => {
  const { holds, answer, asked } = makeHolds()
  void holds.hold('a', 'Run', ORIGIN)
  // There is no hold id yet, so this release goes by tag name. The entry stays until the answer
  // brings the id, and is then released once more by that id.
  holds.release('a')
  // The release is sent at once, since the device may take long to answer.
  expect([holds.isHeld('a'), asked()]).toEqual([true, ['tags.hold Run main start', 'tags.release Run']])
  await answer({ holdId: 'h1' })
  expect([holds.isHeld('a'), asked()]).toEqual([false, ['tags.release h1']])
})

it('ends a hold that is granted after everything was let go', async () => {
  const { holds, answer, asked } = makeHolds()
  const result = holds.hold('a', 'Run', ORIGIN)
  asked()
  // The second call finds nothing held, so it answers false and sends no request.
  expect([holds.releaseAll('blur'), holds.releaseAll('blur')]).toEqual([true, false])
  expect([holds.isHeld('a'), asked()]).toEqual([false, ['tags.releaseAll blur']])
  // The entry is gone by now, so the hold just granted must be ended by its id, or the engine
  // would go on holding it.
  await answer({ holdId: 'h1' })
  expect([await result, asked()]).toEqual([false, ['tags.release h1']])
})

it('is no longer held when the engine told the end before the answer', async () => {
  const { holds, answer, tell } = makeHolds()
  void holds.hold('a', 'Run', ORIGIN)
  // No entry has this id yet. The registry remembers it while a request is open, and drops the
  // entry as soon as the answer names h1.
  tell({ holdId: 'h1', reason: 'hold_failed' })
  await answer({ holdId: 'h1' })
  expect(holds.isHeld('a')).toBe(false)
})

it('tells why the engine let go, and when the output may still be on', async () => {
  const { holds, answer, tell, notices } = makeHolds()
  void holds.hold('a', 'Run', ORIGIN)
  await answer({ holdId: 'h1' })
  tell({ holdId: 'h1', reason: 'max_hold' })
  expect(holds.size).toBe(0)
  // An ordinary release gives no notice. A failed one does, even for a hold that the registry does
  // not know.
  tell({ holdId: 'h2', reason: 'release' })
  tell({ holdId: 'h3', reason: 'release', ok: false })
  expect(notices).toEqual([
    'warn: Run released: The button was held longer than allowed and was released.',
    'err: Release of Run failed: The Runtime keeps retrying and raised an alarm.',
  ])
})

it('explains refusals and holds nothing', async () => {
  const { holds, answer, notices } = makeHolds()
  for (const code of ['limit', 'confirm_required']) {
    const result = holds.hold('a', 'Run', ORIGIN)
    await answer(Object.assign(new Error('Too high'), { code }))
    expect([await result, holds.size]).toEqual([false, 0])
  }
  expect(notices).toEqual([
    'err: Run not held: Too high',
    expect.stringContaining('which a held button cannot do'),
  ])
  // A refused pulse is handed back to the caller with its code, while a refused hold is told
  // through `notify`.
  const pulse = holds.pulse('a', 'Run', 500, ORIGIN)
  await answer(Object.assign(new Error('Ask first'), { code: 'confirm_required' }))
  expect(await pulse).toEqual({ ok: false, code: 'confirm_required', error: 'Ask first' })
})

it('keeps the session alive exactly while an output is held or lasts', async () => {
  const { holds, answer, asked, pass } = makeHolds()
  const pings = async (ms: number) => {
    asked()
    await pass(ms)
    return asked().filter((call) => call === 'session.ping').length
  }
  void holds.hold('a', 'Run', ORIGIN)
  // Pings start before the answer, at a third of the default 3000 ms, so 3001 ms hold three.
  expect(await pings(3001)).toBe(3)
  // A heartbeat of 6000 ms restarts the timer at 2000 ms, which gives two pings in 4001 ms.
  await answer({ holdId: 'h1', heartbeatMs: 6000 })
  expect(await pings(4001)).toBe(2)
  void holds.hold('a', 'Fan', ORIGIN)
  // A third of 300 ms would be 100 ms, but the shortest interval is 250 ms, so 1001 ms hold four
  // pings.
  await answer({ holdId: 'h2', heartbeatMs: 300 })
  expect(await pings(1001)).toBe(4)
  // Both tags belong to key 'a', so nothing is held any more and the pings stop.
  holds.release('a')
  expect(await pings(9000)).toBe(0)
  // After an early release, an output stays on for its shortest on-time.
  void holds.hold('a', 'Run', ORIGIN)
  // The output lasts 8000 ms from this answer. Pings follow each 1000 ms, and the eighth, at 8000
  // ms, finds nothing left to keep alive and is the last.
  await answer({ holdId: 'h3', heartbeatMs: 3000, pulseMs: 8000 })
  holds.release('a')
  expect([holds.isHeld('a'), await pings(8001), await pings(9000)]).toEqual([false, 8, 0])
})

it('draws a pulse until it ends, at most two seconds too long, whatever is let go', async () => {
  const { holds, answer, asked, pass, tell } = makeHolds()
  void holds.pulse('a', 'Run', 500, {}, { source: 'alarm', confirm: { token: 't', expectedOld: null } })
  expect(asked()).toEqual(['tags.pulse Run 500 alarm'])
  // The engine's 800 ms replaces the 500 ms asked for, so the entry is dropped after 800 + 2000 =
  // 2800 ms if no end is told.
  await answer({ holdId: 'p1', ms: 800 })
  // Letting go ends holds only, so the pulse stays drawn.
  holds.release('a')
  await pass(2799)
  expect(holds.isHeld('a')).toBe(true)
  await pass(1)
  expect(holds.isHeld('a')).toBe(false)

  void holds.pulse('a', 'Run', 500, ORIGIN)
  await answer({ holdId: 'p2', ms: 500 })
  // The engine's event ends the pulse at once, without waiting for the fallback timer.
  tell({ holdId: 'p2', reason: 'pulse' })
  expect(holds.isHeld('a')).toBe(false)
})

it('gives everything up with its client', async () => {
  const { holds, answer, asked, disconnect, pass } = makeHolds()
  let changes = 0
  holds.subscribe(() => {
    changes += 1
  })
  void holds.hold('a', 'Run', ORIGIN)
  await answer({ holdId: 'h1' })
  asked()
  disconnect()
  await pass(5000)
  // The two changes are the start of the hold and the disconnect; the answer itself reports none.
  // No ping follows, since clearing the entries also stops the timer.
  expect([holds.size, asked(), changes]).toEqual([0, [], 2])
})

it('is one for all screens of a client', () => {
  const client = { call: () => Promise.reject(), on: () => () => {} } as unknown as EngineClient
  expect(heldRegistry(client)).toBe(heldRegistry(client))
})
