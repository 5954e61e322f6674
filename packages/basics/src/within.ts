/** Waits for the work's result, but only for `ms`. After that answers the result of `late`, while the work goes on. */
export function within<Result, Late = undefined>(
  ms: number,
  work: Promise<Result>,
  late?: () => Late,
): Promise<Result | Late> {
  return new Promise((resolve, reject) => {
    const giveUp = () => {
      try {
        resolve(late?.() as Late)
      } catch (error) {
        reject(error)
      }
    }
    // Node warns of a time that has run out already.
    const timer = setTimeout(giveUp, Math.max(0, ms))
    work.finally(() => clearTimeout(timer)).then(resolve, reject)
  })
}
