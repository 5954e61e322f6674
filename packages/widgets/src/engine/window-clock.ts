/** Ends a timer. It has no effect once the timer has run. */
export type Cancel = () => void

/** The timers of the window. Tests hand in one that they move. */
export interface WindowClock {
  /** Time in milliseconds that is never set back. */
  now(): number
  after(ms: number, run: () => void): Cancel
  /** Runs before the next drawing. In a window that draws nothing, runs within a quarter of a second. */
  nextFrame(run: () => void): Cancel
}

const HIDDEN_FRAME_MS = 250

export const windowClock: WindowClock = {
  now: () => performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
  nextFrame(run) {
    const cancel = () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
    const first = () => {
      cancel()
      run()
    }
    const frame = requestAnimationFrame(first)
    const timer = setTimeout(first, HIDDEN_FRAME_MS)
    return cancel
  },
}
