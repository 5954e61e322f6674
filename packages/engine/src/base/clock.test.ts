/*
 * Sets the three times of a `MachineClock` by hand and checks that its measured time grows with
 * running and sleeping, but not with a wall clock set back.
 */
import { expect, test } from 'vitest'
import { MachineClock } from './clock.ts'

test('measured time goes on while the machine sleeps, and no correction of the clock changes it', () => {
  const times = { wall: 1e12, awake: 500, up: 90_000 }
  const clock = new MachineClock({ wall: () => times.wall, awake: () => times.awake, up: () => times.up })
  const pass = (ms: number, clocks: (keyof typeof times)[]) => {
    for (const name of clocks) times[name] += ms
    return clock.monotonic()
  }
  expect(pass(1000, ['wall', 'awake', 'up'])).toBe(1500)
  expect(pass(3_600_000, ['wall', 'up'])).toBe(3_601_500)
  // Uptime still tells of 3,600,000 ms asleep, so nothing is added.
  expect(pass(-7_200_000, ['wall'])).toBe(3_601_500)
  expect(pass(5, ['wall', 'awake', 'up'])).toBe(3_601_505)
  // A second sleep, before the clock was put right.
  expect(pass(60_000, ['wall', 'up'])).toBe(3_661_505)
})
