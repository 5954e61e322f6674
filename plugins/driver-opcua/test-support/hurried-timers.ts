/** Stands in for `node:timers/promises`: fake timers cannot hurry the real one. */
export function setTimeout(ms: number, _value: unknown, options?: { signal?: AbortSignal }): Promise<void> {
  return new Promise((resolve, reject) => {
    globalThis.setTimeout(resolve, ms)
    options?.signal?.addEventListener('abort', reject)
  })
}
