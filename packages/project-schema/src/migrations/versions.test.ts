/*
 * Checks that versions compare by number, not as text, ignoring a suffix and reading missing or
 * non-numeric pieces as 0: 1.x.0 counts as 1.0.0, below 1.1.0.
 */
import { expect, test } from 'vitest'
import { compareVersions, minRuntimeProblem } from './versions.ts'

test.each([
  ['1.1.0', '1.1.0', 0],
  ['1.1.0-beta', '1.1.0', 0],
  ['1.1', '1.1.0', 0],
  ['1.10.0', '1.9.9', 1],
  ['1.x.0', '1.1.0', -1],
])('%s compared with %s', (a, b, sign) => {
  expect(Math.sign(compareVersions(a, b))).toBe(sign)
})

test('a project that needs a newer runtime says which', () => {
  expect(minRuntimeProblem('')).toBeUndefined()
  expect(minRuntimeProblem('1.1.0')).toBeUndefined()
  expect(minRuntimeProblem('1.2.0')).toBe(
    'Project needs Runtime ≥ 1.2.0 (this Runtime is 1.1.0); update the Runtime first',
  )
})
