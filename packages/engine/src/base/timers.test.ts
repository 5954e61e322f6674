import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestClock } from '../../test-support/test-clock.ts'
import { after, repeat } from './timers.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a timer may last longer than those of Node', () => {
  const work = vi.fn()
  after(5_000_000_000, work)
  const end = after(4_000_000_000, () => expect.unreachable())
  vi.advanceTimersByTime(3_000_000_000)
  end()
  vi.advanceTimersByTime(1_999_999_999)
  expect(work).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(work).toHaveBeenCalledOnce()
})

test('delays of a repeated work do not add up, and at most one missed time is made up for', () => {
  const clock = new TestClock()
  const asked: number[] = []
  let fire = () => {}
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms: number) => {
    asked.push(ms)
    fire = run
    return { unref() {} }
  }) as never)
  let runs = 0
  repeat(clock, 100, () => {
    runs += 1
  })
  for (const late of [1, 1, 30, 150, 0, 1000]) {
    clock.pass(asked.at(-1)! + late)
    fire()
  }
  expect(runs).toBe(6)
  expect(asked).toEqual([100, 99, 99, 70, 0, 50, 0])
})
