/*
 * Runs a real child process under a `SupervisedChild` and checks how it answers, restarts, falls
 * silent and stops. Timers are faked and the clock is set by hand, so pauses and timeouts pass at
 * once, while messages and exits take real time and are awaited by way of `heard`. The owner's
 * callbacks add what they hear to `told` and emit an event. `heard` misses what was emitted
 * earlier, so it has to be called before the event loop can deliver the event.
 */
import { EventEmitter, once } from 'node:events'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestClock } from '../../test-support/test-clock.ts'
import { type ChildExit, type ChildMessage, SupervisedChild } from './supervised-child.ts'

/** What the child does after its next start. */
let orders: { exit?: number; hang?: boolean; deaf?: boolean }
let told: string[]
let events: EventEmitter
let clock: TestClock
let child: SupervisedChild<ChildMessage>

const heard = (event: string) => once(events, event)
const hear = (event: string) => {
  told.push(event)
  events.emit(event)
}
const exitText = (exit: ChildExit) => (exit.reason === 'hung' ? 'hung' : `exited ${exit.how}`)

/** Lets timers fire one after the other, without waiting. */
function pass(ms: number): void {
  // The clock goes ahead of the timers in each small step, so a timer that fires finds its time
  // reached.
  for (let left = ms; left > 0; left -= 500) {
    clock.pass(Math.min(500, left))
    vi.advanceTimersByTime(Math.min(500, left))
  }
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  orders = {}
  told = []
  events = new EventEmitter()
  clock = new TestClock()
  const script = join(import.meta.dirname, '../../test-support/child-script.mjs')
  child = new SupervisedChild(
    { script, env: { SERVES: 'the test' }, clock },
    {
      init: () => ({ t: 'init', ...orders }),
      ready: () => hear('ready'),
      log: (level, message) => hear(`${level}: ${message}`),
      message: ({ t }) => hear(t),
      exited: (exit) => {
        // The text tells how the child ended, the event only that it did.
        told.push(exitText(exit))
        events.emit('exited')
      },
    },
  )
})

afterEach(async () => {
  const stopped = child.stop()
  pass(2000)
  await stopped
  vi.useRealTimers()
})

test('answers reach their requests, and a second start changes nothing', async () => {
  expect(await child.request({ t: 'echo' }, 5000)).toEqual({ outcome: 'not running' })
  child.start()
  const { pid } = child
  child.start()
  expect(child.pid).toBe(pid)
  const answers = await Promise.all(['a', 'b'].map((text) => child.request({ t: 'echo', text }, 5000)))
  expect(answers).toMatchObject([{ message: { text: 'a' } }, { message: { text: 'b' } }])
  expect(told).toEqual(['ready', 'info: for the test'])
  const unanswered = child.request({ t: 'nothing' }, 5000)
  pass(5000)
  expect(await unanswered).toEqual({ outcome: 'timeout' })
  expect(child.pending).toBe(0)
})

test('an answer that has come while the engine was held up counts', async () => {
  child.start()
  await heard('ready')
  const answered = child.request({ t: 'echo' }, 5000)
  // No turn of the event loop lies between the request and its timer, so the answer is still
  // unread when the timer fires.
  clock.pass(8000)
  vi.advanceTimersByTime(5000)
  expect(await answered).toMatchObject({ outcome: 'answer' })
})

test('a child that ends starts again after growing pauses', async () => {
  orders = { exit: 70 }
  let exited = heard('exited')
  child.start()
  const lost = child.request({ t: 'nothing' }, 5000)
  await exited
  expect(await lost).toEqual({ outcome: 'exited' })
  for (const pause of [1000, 2000, 4000]) {
    pass(pause - 1)
    expect(child.pid).toBeUndefined()
    exited = heard('exited')
    pass(1)
    expect(child.pid).toBeDefined()
    await exited
  }
  expect([child.restarts, told.at(-1)]).toEqual([3, 'exited 70'])
  child.resetPause()
  const ready = heard('ready')
  orders = {}
  // The fourth exit took its pause of 8000 ms before `resetPause` was called, so this restart
  // still waits that long.
  pass(8000)
  await ready
  exited = heard('exited')
  child.kill()
  await exited
  expect(told.at(-1)).toBe('exited SIGKILL')
  await child.stop()
  pass(60_000)
  expect([child.pid, child.restarts]).toEqual([undefined, 4])
})

test('silence ends a child, but not while nobody could listen', async () => {
  orders = { hang: true }
  child.start()
  await heard('info: for the test')
  const { pid } = child
  // The machine has slept, so that one heartbeat is late.
  clock.pass(60_000)
  vi.advanceTimersByTime(2000)
  pass(10_000)
  expect([child.pid, told.includes('hung')]).toEqual([pid, false])
  const exited = heard('exited')
  pass(2000)
  await exited
  // This child dies by SIGKILL too, but `#hung` is set before the kill and decides what the owner
  // is told.
  expect(told.at(-1)).toBe('hung')
})

test('a stop hears the last words, and kills a child that ignores it', async () => {
  child.start()
  await heard('ready')
  expect(await child.stop()).toBe(true)
  // An exit during a stop is not told to the owner, so the child's own message stays the last.
  expect(told.at(-1)).toBe('last words')
  expect(await child.stop()).toBe(false)

  orders = { deaf: true }
  child.start()
  await heard('ready')
  const { pid } = child
  const unanswered = child.request({ t: 'nothing' }, 5000)
  const stopped = child.stop()
  // The old child is still there, so this only sets `#wanted`, which `#end` looks at once that
  // child is forgotten.
  child.start()
  expect(child.pid).toBe(pid)
  pass(2000)
  await stopped
  expect(await unanswered).toEqual({ outcome: 'stopped' })
  // The start that came during the stop holds: a new child runs, and only one.
  expect(child.pid).not.toBe(pid)
  await heard('ready')
  // The killed child is forgotten before its exit arrives, and `#ended` ignores a child that is no
  // longer the present one.
  expect(told).not.toContain('exited SIGKILL')
})
