/*
 * Runs throttled on fake timers: calls every 50 ms for 1000 ms at a 250 ms delay give runs at 250,
 * 500, 750 and 1000, and cancel drops a waiting one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { throttled } from './overrides-card.tsx'

afterEach(() => {
  vi.useRealTimers()
})

test('what changes all the time is followed at a steady pace', () => {
  vi.useFakeTimers()
  const run = vi.fn()
  const load = throttled(run, 250)
  for (let time = 0; time < 1000; time += 50) {
    load.call()
    vi.advanceTimersByTime(50)
  }
  expect(run).toHaveBeenCalledTimes(4)
  load.call()
  load.cancel()
  vi.runAllTimers()
  expect(run).toHaveBeenCalledTimes(4)
})
