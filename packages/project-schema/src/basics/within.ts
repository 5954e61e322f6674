/** Waits for the work's result, but only for `ms`. After that answers the result of `late`, while the work goes on. */
export function within<Result, Late = undefined>(
  ms: number,
  work: Promise<Result>,
  late?: () => Late,
): Promise<Result | Late> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      try {
        resolve(late?.() as Late)
      } catch (error) {
        reject(error)
      }
    }, ms)
    work.finally(() => clearTimeout(timer)).then(resolve, reject)
  })
}
