import type { Clock } from './clock.ts'

/** Node fires a timer with a longer delay at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Does the work once after so many ms, also after more than Node's own timers take. Answers what ends the timer. */
export function after(ms: number, work: () => void): () => void {
  let timer: NodeJS.Timeout
  const wait = (left: number) => {
    const step = Math.min(left, LONGEST_TIMER_MS)
    timer = setTimeout(() => (left > step ? wait(left - step) : work()), step).unref()
  }
  wait(ms)
  return () => clearTimeout(timer)
}

/**
 * Does the work every so many ms, reckoned from the planned times, so that no delay adds up. One time that was missed is
 * made up for at once; of more, as after a machine's sleep, the others are passed over. Answers what ends it.
 */
export function repeat(clock: Pick<Clock, 'monotonic'>, periodMs: number, work: () => void): () => void {
  let planned = clock.monotonic()
  let end: () => void
  const plan = () => {
    planned += periodMs * Math.max(1, Math.floor((clock.monotonic() - planned) / periodMs))
    end = after(Math.max(0, planned - clock.monotonic()), () => {
      plan()
      work()
    })
  }
  plan()
  return () => end()
}
