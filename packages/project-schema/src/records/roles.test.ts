import { expect, test } from 'vitest'
import * as z from 'zod'
import { Role, rolePermissions } from './roles.ts'

test('roles add up, and the later of two roles with one id counts', () => {
  const roles = z.array(Role).parse([
    { id: 'a', name: 'A', permissions: ['engineer'], areas: [] },
    { id: 'b', name: 'B', permissions: ['ack', 'view'], areas: [] },
    { id: 'a', name: 'A', permissions: ['view'], areas: [] },
  ])
  expect(rolePermissions({ roles }, ['a', 'nobody', 'b'])).toEqual(['view', 'ack'])
})
