/*
 * Checks the text and the locked flag that loginError makes of a failed sign-in, and the screen
 * name that policyLabel gives.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { loginError, policyLabel } from './login-form.tsx'

// A TZ left stubbed would shift the clock times of later tests.
afterEach(() => vi.unstubAllEnvs())

test.each([
  [{ message: 'Invalid username or password' }, 'Invalid username or password', false],
  [{ code: 'locked', message: 'Account locked until 12:00' }, 'Account locked. Locked until 12:00', true],
  [
    { message: 'Too many attempts: account locked for 5 minutes' },
    'Too many attempts: account locked for 5 minutes',
    true,
  ],
  ['No answer', 'No answer', false],
])('%o reads "%s"', (failure, text, locked) => {
  expect(loginError(failure)).toEqual({ text, locked })
})

// The date is added where the local day differs: at 00:15 UTC it is still the evening before in
// New York, while Rome has 01:15 on the day the lock ends.
test.each([
  ['Europe/Rome', '10:15', '11:16:20'],
  ['America/New_York', '10:15', '05:16:20'],
  ['Europe/Rome', '00:15', '11:16:20'],
  ['America/New_York', '00:15', '2026-12-26 05:16:20'],
])('the end of a lock is told as the clock in %s shows it at %s UTC', (zone, now, time) => {
  vi.stubEnv('TZ', zone)
  const failure = { code: 'locked', message: 'Account locked until 2026-12-26T10:16:20.829Z' }
  const { text } = loginError(failure, Date.parse(`2026-12-26T${now}Z`))
  expect(text).toBe(`Account locked. Locked until ${time}`)
})

test('the screen after a sign-in is told by its name, else by its id', () => {
  const project = {
    screens: [
      { id: 'a', name: 'Overview' },
      { id: 'b', name: 'Pumps' },
    ],
  }
  const label = (afterLogin: string) =>
    policyLabel({ ...project, settings: { login: { afterLogin } } } as never)
  // An id without a screen is shown as it is, and a blank one gives an empty text.
  expect(['a', 'b', 'c', ' '].map(label)).toEqual(['Overview', 'Pumps', 'c', ''])
})
