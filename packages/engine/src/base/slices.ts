import { setImmediate as nextTurn } from 'node:timers/promises'

/** Long work that pauses after each small step, with everything it uses in a state that others may find it in. */
export type Steps<Result> = Generator<undefined, Result>

/** How long the event loop may wait for one slice, in ms. Steps should take less. */
const SLICE_MS = 20

export function atOnce<Result>(work: Steps<Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}

/** Gives the event loop a turn every now and then, so that long work holds nothing up. */
export async function inSlices<Result>(work: Steps<Result>): Promise<Result> {
  let start = performance.now()
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
    if (performance.now() - start < SLICE_MS) continue
    await nextTurn()
    start = performance.now()
  }
}
