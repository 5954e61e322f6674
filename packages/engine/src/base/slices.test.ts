/*
 * Checks that works given to `inSlices` share one slice in each turn of the event loop, and that
 * their steps never nest.
 */
import { expect, test } from 'vitest'
import { inSlices, type Steps } from './slices.ts'

/** Longer than a slice may take. */
const STEP_MS = 25

test('however many long works there are, the event loop waits for one slice in each turn', async () => {
  let turn = 0
  const count = () => {
    turn += 1
    counting = setImmediate(count)
  }
  let counting = setImmediate(count)
  const turns: number[] = []
  function* work(): Steps<void> {
    for (let step = 0; step < 2; step += 1) {
      turns.push(turn)
      const start = performance.now()
      while (performance.now() - start < STEP_MS);
      yield
    }
  }
  await Promise.all([inSlices(work()), inSlices(work()), inSlices(work())])
  clearImmediate(counting)
  // Three works of two steps, each step of 25 ms using up the slice of 20, need six turns.
  expect(new Set(turns).size).toBe(6)
})

test('work that another work begins takes no step within a step of that one', async () => {
  const order: string[] = []
  function* inner(): Steps<void> {
    order.push('inner')
    yield
  }
  function* outer(): Steps<Promise<void>> {
    const begun = inSlices(inner())
    order.push('outer')
    yield
    // The promise of `outer` takes on this one, so awaiting it waits for `inner` too.
    return begun
  }
  await inSlices(outer())
  expect(order).toEqual(['outer', 'inner'])
})
