import { onTestFinished, vi } from 'vitest'

/**
 * Replaces the clock for the time limits of scripts until the end of the test: each look at it takes a tenth of a
 * millisecond of work. So endless code is stopped after the same work on every machine, and no other code is, however
 * busy the machine.
 */
export function countScriptTime() {
  let now = 0
  let waited = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 0.1))
  const processor = vi
    .spyOn(process, 'threadCpuUsage')
    .mockImplementation(() => ({ user: (performance.now() - waited) * 1000, system: 0 }))
  onTestFinished(() => {
    clock.mockRestore()
    processor.mockRestore()
  })
  return {
    /** Lets time pass in which the engine does nothing. */
    wait(ms: number): void {
      now += ms
      waited += ms
    },
  }
}
