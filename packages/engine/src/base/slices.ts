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

/** Each takes one step, and answers whether it was the last. */
const works: (() => boolean)[] = []
/** What is left for all long works together in the present turn of the event loop, in ms. */
let timeLeft = SLICE_MS
let awaitsNextTurn = false
/** A step is under way, in which nobody else may take one. */
let isWorking = false

/**
 * Does long work in slices, the first of them at once where there is time. However many such works there are, the event
 * loop waits for one slice in each turn.
 */
export function inSlices<Result>(work: Steps<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    works.push(() => {
      try {
        const step = work.next()
        if (step.done) resolve(step.value)
        return step.done === true
      } catch (error) {
        reject(error)
        return true
      }
    })
    if (!isWorking) workOn()
  })
}

function workOn(): void {
  isWorking = true
  const end = performance.now() + timeLeft
  while (timeLeft > 0) {
    const work = works.shift()
    if (!work) break
    let isDone: boolean
    do {
      isDone = work()
      timeLeft = end - performance.now()
    } while (!isDone && timeLeft > 0)
    if (!isDone) works.push(work)
  }
  isWorking = false
  if (!awaitsNextTurn) void workInNextTurn()
}

async function workInNextTurn(): Promise<void> {
  awaitsNextTurn = true
  await nextTurn()
  awaitsNextTurn = false
  timeLeft = SLICE_MS
  if (works.length > 0) workOn()
}
