/** A timer that fires so late tells that this process stood still, or was busy. */
const STOOD_STILL_MS = 50
const LONGEST_CATCH_UP_MS = 1000

/**
 * Calls `giveUp` when an answer has not come after `ms`. An answer that has come in time counts also where this process
 * stood still meanwhile: it is read first. Returns what ends the wait.
 */
export function awaitAnswer(ms: number, giveUp: () => void, now = () => performance.now()): () => void {
  const due = now() + ms
  let immediate: NodeJS.Immediate | undefined
  let timer = setTimeout(() => {
    const lateMs = now() - due
    if (lateMs > STOOD_STILL_MS) timer = setTimeout(giveUp, Math.min(lateMs, LONGEST_CATCH_UP_MS))
    else immediate = setImmediate(giveUp)
  }, ms)
  return () => {
    clearTimeout(timer)
    clearImmediate(immediate)
  }
}
