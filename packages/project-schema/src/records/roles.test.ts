/*
 * Checks how permissions of several roles are merged and how a role id becomes a name, with the
 * built-in administrator in play.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { Role, roleName, rolePermissions } from './roles.ts'

test('roles add up, and the later of two roles with one id counts', () => {
  const roles = z.array(Role).parse([
    { id: 'a', name: 'A', permissions: ['engineer'], areas: [] },
    { id: 'b', name: 'B', permissions: ['ack', 'view'], areas: [] },
    { id: 'a', name: 'A', permissions: ['view'], areas: [] },
  ])
  // The later "a" replaces the first, so "engineer" is gone; "nobody" adds nothing, and the second
  // "view", from "b", is dropped.
  expect(rolePermissions({ roles }, ['a', 'nobody', 'b'])).toEqual(['view', 'ack'])
})

test('the built-in administrator has a name too, unless the project gives it another', () => {
  const own = Role.parse({ id: 'admin', name: 'Chief', permissions: [] })
  expect(roleName({ roles: [] }, 'admin')).toBe('Administrator')
  expect(roleName({ roles: [own] }, 'admin')).toBe('Chief')
  expect(roleName({ roles: [own] }, 'gone')).toBe('gone')
})
