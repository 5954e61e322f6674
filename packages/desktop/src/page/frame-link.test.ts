/*
 * Tests `FrameLink` with two ends joined by arrays, so that nothing arrives until a test calls
 * `move`. This shows the texts on their way, and also a sender that gets no confirmations.
 */
import { expect, test } from 'vitest'
import { FrameLink } from './frame-link.ts'

const MIB = 2 ** 20

/** Two ends joined by a channel that the test moves on. */
function joined() {
  const delivered: string[] = []
  const toRight: string[] = []
  const toLeft: string[] = []
  let stuck = 0
  const left = new FrameLink({
    post: (text) => toRight.push(text),
    deliver: () => {},
    stuck: () => {
      stuck += 1
    },
  })
  const right = new FrameLink({
    post: (text) => toLeft.push(text),
    deliver: (frame) => delivered.push(frame),
  })
  const move = () => {
    // Confirmations let the left end post more, so this goes on until both directions are empty.
    while (toRight.length + toLeft.length > 0) {
      for (const text of toRight.splice(0)) right.receive(text)
      for (const text of toLeft.splice(0)) left.receive(text)
    }
  }
  return { left, delivered, toRight, move, stuck: () => stuck }
}

test('frames arrive whole and in order, however long they are', () => {
  const { left, delivered, toRight, move } = joined()
  // With an odd first character, each cut falls into the middle of a pair.
  const long = `x${'😀'.repeat(5 * MIB)}`
  // The last frame looks like the link's own marks and must still arrive as content.
  for (const frame of ['', 'first', long, '+.k5']) left.send(frame)
  // Ten texts are out: two short frames and eight parts, which use up the 8 MiB allowed without
  // confirmation. All frames together would make 14.
  expect(toRight.length).toBeLessThan(12)
  expect(toRight.every((text) => text.length <= MIB + 1 && !/[\ud800-\udbff]$/.test(text))).toBe(true)
  move()
  expect(delivered.map((frame) => frame.length)).toEqual([0, 5, long.length, 4])
  expect(delivered[2] === long).toBe(true)
})

test('nothing is lost behind a long frame, but an end that takes nothing any more is given up', () => {
  const { left, delivered, move, stuck } = joined()
  // More than the 64 MiB that may wait, but only the last part of a frame counts, here about 1
  // MiB.
  left.send('x'.repeat(80 * MIB))
  left.send('behind it')
  move()
  expect(delivered.at(-1)).toBe('behind it')
  expect(stuck()).toBe(0)
  const frame = 'x'.repeat(MIB)
  // Without `move`, 8 frames are posted and 64 wait, which passes the limit; the sends after that
  // report `stuck`.
  for (let count = 0; count < 80; count += 1) left.send(frame)
  expect(stuck()).toBeGreaterThan(0)
})
