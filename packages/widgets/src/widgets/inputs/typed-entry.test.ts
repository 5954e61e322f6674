/*
 * Drives a `TypedEntry` against a simulated tag whose writes stay pending until the test settles
 * them, so that typing, new values and results meet in a chosen order. Written values collect in a
 * list that is compared with the text still shown. The number comparison is checked without a
 * field.
 */
import { expect, test } from 'vitest'
import { settled, WindowTestClock } from '../../../test-support/window-test-clock.ts'
import { isSameNumber, TypedEntry } from './typed-entry.ts'

/** A field whose writes end only when the test ends them. */
function openField(shown: string) {
  const clock = new WindowTestClock()
  const entry = new TypedEntry(() => {}, clock)
  const written: string[] = []
  const ends: ((isWritten: boolean) => void)[] = []
  const follow = (shown: string, canWrite = true) =>
    entry.follow({
      shown,
      canWrite,
      user: 'ann',
      valueOf: (text) => text,
      isSame: (a, b) => a === b,
      write(value) {
        written.push(String(value))
        return new Promise((resolve) => ends.push(resolve))
      },
    })
  follow(shown)
  return {
    clock,
    entry,
    written,
    follow,
    enter(text: string) {
      entry.type(text)
      entry.commit()
    },
    async end(isWritten = true) {
      ends.shift()!(isWritten)
      await settled()
    },
  }
}

test('what is typed during a write is neither changed by its outcome nor written half typed', async () => {
  const { entry, written, enter, end } = openField('5')
  enter('10')
  entry.type('2')
  // The refusal of '10' finds the state back at 'typed', so the write returns before the step that
  // would drop the draft.
  await end(false)
  expect(entry.text).toBe('2')
  entry.type('20')
  entry.commit()
  expect(written).toEqual(['10', '20'])
})

test('what is committed during a write is written after it, though the tag still shows the same', async () => {
  const { entry, written, follow, enter, end } = openField('20')
  enter('10')
  enter('20')
  expect(written).toEqual(['10'])
  // Accepting '10' starts the wait for a new value, during which the shown '20' counts as
  // outdated, so the second text is not skipped as already known.
  await end()
  expect(written).toEqual(['10', '20'])
  await end()
  follow('10')
  expect(entry.text).toBe('10')
})

test('a written text stands until the tag has a new value, and not for ever', async () => {
  const { entry, written, follow, clock, enter, end } = openField('50')
  enter('80')
  await end()
  // Committing a text that is already written returns at once, so the list keeps a single '80'.
  entry.commit()
  expect([entry.text, written]).toEqual(['80', ['80']])
  await clock.pass(10_000)
  expect(entry.text).toBe('50')

  enter('80')
  await end()
  follow('60')
  expect(entry.text).toBe('60')
  enter('80')
  // The tag goes from '60' to '70' before the write ends, so its acceptance starts no wait and
  // '80' is dropped.
  follow('70')
  await end()
  expect(entry.text).toBe('70')
  expect(written).toEqual(['80', '80', '80'])
})

test('a new value leaves alone what is being typed, and lost rights drop it', () => {
  const { entry, follow } = openField('1')
  entry.type('5.')
  follow('5')
  expect(entry.text).toBe('5.')
  follow('5', false)
  expect(entry.text).toBe('5')
})

test('numbers are compared as such', () => {
  // 'x' is no number, so it does not even equal itself.
  expect([isSameNumber('12.0', '12'), isSameNumber('', ' '), isSameNumber('x', 'x')]).toEqual([
    true,
    true,
    false,
  ])
})
