import { onTestFinished, vi } from 'vitest'

/**
 * The time limits of scripts, until the end of the test: each look at the clock takes a tenth of a millisecond, so that
 * endless code is stopped after the same work on every machine and no other is, however busy the machine.
 */
export function countScriptTime(): void {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 0.1))
  onTestFinished(() => clock.mockRestore())
}
