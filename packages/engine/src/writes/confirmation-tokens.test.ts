import { beforeEach, expect, test } from 'vitest'
import { TestClock } from '../../test-support/test-clock.ts'
import { ConfirmTokens } from './confirmation-tokens.ts'

let clock: TestClock
let tokens: ConfirmTokens

beforeEach(() => {
  clock = new TestClock(1_000_000)
  tokens = new ConfirmTokens({ clock })
})

const asked = { sessionId: 1, user: 'eva', tag: 'T', value: 50, expectedOld: 20 }
const write = { ...asked, current: 20, deadband: 0.5 }

test.each([
  [{}, undefined],
  [{ current: 20.5 }, undefined],
  [{ current: 20.6 }, 'T changed from 20 to 20.6 since you confirmed; check the value and confirm again'],
  [{ current: null }, 'T changed from 20 to null since you confirmed; check the value and confirm again'],
  [{ sessionId: 2 }, 'T: the confirmation belongs to another session'],
  [{ user: 'max' }, 'T: the confirmation belongs to another session'],
  [{ tag: 'U' }, 'U: the confirmation was given for T'],
  [{ value: 51 }, 'T: the confirmation was given for the value 50, not 51'],
  [{ value: '50' }, 'T: the confirmation was given for the value 50, not "50"'],
  [{ expectedOld: null }, 'T: the confirmation was given with the old value 20, not null'],
  [
    { expectedOld: { toString: 1 } },
    'T: the confirmation was given with the old value 20, not {"toString":1}',
  ],
])('a write with %j', (changed, error) => {
  const { token } = tokens.issue(asked)
  expect(tokens.refusalOf(token, { ...write, ...changed })?.error).toBe(error)
})

test('a confirmation ends after 30 s, whatever happens to the time of day', () => {
  const { token, expiresAt } = tokens.issue(asked)
  expect(expiresAt).toBe(1_030_000)
  clock.correct(-3_600_000)
  clock.pass(29_999)
  expect(tokens.refusalOf(token, write)).toBeUndefined()
  clock.pass(1)
  expect(tokens.refusalOf(token, write)?.code).toBe('confirm_expired')
  tokens.sweep()
  expect(tokens.refusalOf(token, write)).toEqual({
    code: 'confirm_invalid',
    error: 'T: the confirmation is unknown or was already used; confirm again',
  })
})

test('a session keeps its 32 newest confirmations until it ends', () => {
  const other = tokens.issue({ ...asked, sessionId: 2 })
  const [first, second] = Array.from({ length: 33 }, () => tokens.issue(asked))
  const isOpen = (token: string) => tokens.refusalOf(token, write)?.error.includes('unknown') !== true
  expect([first!, second!, other].map(({ token }) => isOpen(token))).toEqual([false, true, true])
  tokens.dropSession(1)
  expect([tokens.size, isOpen(other.token)]).toEqual([1, true])
})
