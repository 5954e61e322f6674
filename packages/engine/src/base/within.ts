/** Waits for a result that never fails, but no longer than `ms`. */
export function within<Result>(ms: number, result: Promise<Result>, otherwise: Result): Promise<Result> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(otherwise), ms)
    result.then((value) => {
      clearTimeout(timer)
      resolve(value)
    })
  })
}
