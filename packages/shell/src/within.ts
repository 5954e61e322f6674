/** The result, or nothing when it takes longer. */
export async function within<Result>(limitMs: number, result: Promise<Result>): Promise<Result | undefined> {
  let limit: NodeJS.Timeout | undefined
  const late = new Promise<undefined>((resolve) => {
    limit = setTimeout(resolve, limitMs, undefined)
  })
  try {
    return await Promise.race([result, late])
  } finally {
    clearTimeout(limit)
  }
}
