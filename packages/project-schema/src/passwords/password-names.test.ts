/*
 * Checks which texts may name a password, which values may be stored as one, and under which name
 * a connection looks for its password. The length cases sit on both sides of a limit, so moving it
 * by one character fails a test.
 */
import { expect, test } from 'vitest'
import { Connection } from '../records/connections.ts'
import { connectionSecretRef, isSecretRef, secretValueProblem } from './password-names.ts'

test('a password name is short, of few characters, and never one that every object inherits', () => {
  for (const name of ['connection:Pump_1', 'a', 'x'.repeat(128)]) expect(isSecretRef(name), name).toBe(true)
  // `constructor` and `__proto__` fit the pattern and fail only on the reserved list; 5 fails the
  // type check.
  for (const name of ['', 'x'.repeat(129), 'a b', 'a/b', 'a\n', 'constructor', '__proto__', 5]) {
    expect(isSecretRef(name), String(name)).toBe(false)
  }
})

test('a password value is refused with the first reason that applies', () => {
  expect(secretValueProblem('x'.repeat(1024))).toBeNull()
  expect(secretValueProblem('x'.repeat(1025))).toBe('A password has at most 1024 characters')
  expect(secretValueProblem('')).toBe('Enter a password')
  expect(secretValueProblem(1234)).toBe('Enter a password')
  expect(secretValueProblem('a\0b')).toBe('A password cannot contain a NUL character')
})

test('only an OPC UA connection that signs in with a user name has a password', () => {
  const secretRef = (auth: string, secretRef?: string) =>
    connectionSecretRef(
      Connection.parse({
        id: 'plc',
        name: 'PLC',
        driver: 'opcua',
        params: { endpointUrl: 'opc.tcp://plc', auth, secretRef },
      }),
    )
  expect(secretRef('username')).toBe('connection:plc')
  // An empty name counts as missing, because the fallback uses `||` and not `??`.
  expect(secretRef('username', '')).toBe('connection:plc')
  expect(secretRef('username', 'line-1')).toBe('line-1')
  expect(secretRef('anonymous', 'line-1')).toBeNull()
})
