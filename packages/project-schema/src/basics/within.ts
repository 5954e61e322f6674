/** Waits for work, which goes on, but only for `ms`; then for what `late` makes of it. */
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
