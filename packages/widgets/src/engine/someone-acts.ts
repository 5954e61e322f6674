/** Whether somebody has touched, clicked or typed in the last seconds. Otherwise things happen by themselves. */
export function someoneActs(): boolean {
  return globalThis.navigator?.userActivation?.isActive ?? true
}

/** In ms. The engine is told at most so often that somebody uses the window. */
const TOLD_MS = 20_000

/**
 * Calls `tell` while somebody types, presses or scrolls: whoever fills in a long text sends no requests, and is still not
 * idle. Answers a function that ends this.
 */
export function whileSomeoneActs(tell: () => void): () => void {
  let toldAt = Number.NEGATIVE_INFINITY
  const act = ({ timeStamp }: Event) => {
    if (timeStamp < toldAt + TOLD_MS) return
    toldAt = timeStamp
    tell()
  }
  const end = new AbortController()
  for (const type of ['keydown', 'pointerdown', 'wheel']) {
    addEventListener(type, act, { capture: true, passive: true, signal: end.signal })
  }
  return () => end.abort()
}
