/*
 * Drives the asking loop by hand: each question parks its promise in `waiting`, and the test
 * answers or fails it when it chooses. That makes overlap, failure and ending visible without an
 * engine or an interval.
 */
import { expect, test } from 'vitest'
import { startAsking } from './page-context.ts'

/** Questions that the test answers one by one. */
function asking() {
  const waiting: { last: number | undefined; answer(value: number): void; fail(): void }[] = []
  const taken: number[] = []
  const poll = startAsking<number>(
    (last) =>
      new Promise((answer, reject) => waiting.push({ last, answer, fail: () => reject(new Error()) })),
    (answer) => taken.push(answer),
  )
  // The timer fires after the pending promise callbacks, so the loop has dealt with the answer by
  // then.
  const settle = () => new Promise((done) => setTimeout(done))
  return { poll, waiting, taken, settle }
}

test('no question follows while an answer is due, and each knows the answer before', async () => {
  const { poll, waiting, taken, settle } = asking()
  poll.tick()
  poll.tick()
  expect(waiting).toHaveLength(1)
  waiting[0]!.answer(1)
  await settle()
  poll.tick()
  // A failure leaves the previous answer in place, so the third question is again handed 1.
  waiting[1]!.fail()
  await settle()
  poll.tick()
  expect([taken, waiting.map(({ last }) => last)]).toEqual([[1], [undefined, 1, 1]])
})

test('a change asks again after the answer that may be older, and an ended question takes none', async () => {
  const { poll, waiting, taken, settle } = asking()
  poll.tick()
  // The first question is still due, so this only marks that another must follow it.
  poll.refresh()
  waiting[0]!.answer(1)
  await settle()
  expect(waiting).toHaveLength(2)
  poll.end()
  waiting[1]!.answer(2)
  await settle()
  expect(taken).toEqual([1])
})
