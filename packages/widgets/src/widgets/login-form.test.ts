import { expect, test } from 'vitest'
import { loginError, policyLabel } from './login-form.tsx'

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

test('the screen after a sign-in is told by its name, else by its id', () => {
  const project = {
    screens: [
      { id: 'a', name: 'Overview' },
      { id: 'b', name: 'Pumps' },
    ],
  }
  const label = (afterLogin: string) =>
    policyLabel({ ...project, settings: { login: { afterLogin } } } as never)
  expect(['a', 'b', 'c', ' '].map(label)).toEqual(['Overview', 'Pumps', 'c', ''])
})
