import * as z from 'zod'
import { id, Permission } from './vocabulary.ts'

export const Role = z.object({
  id,
  name: z.string(),
  permissions: z.array(Permission),
  /** Plant areas; "*" stands for every area. */
  areas: z.array(z.string()).default(['*']),
})
export type Role = z.infer<typeof Role>

/** Part of every project, unless the project defines a role "admin" of its own. */
export const BUILTIN_ADMIN_ROLE: Role = {
  id: 'admin',
  name: 'Administrator',
  permissions: [
    'view',
    'operate',
    'ack',
    'shelve',
    'setpoint',
    'recipe.load',
    'recipe.edit',
    'report.run',
    'audit.view',
    'engineer',
    'user.admin',
  ],
  areas: ['*'],
}

export function projectRoles(project: { roles: Role[] }): Role[] {
  const hasAdmin = project.roles.some((role) => role.id === BUILTIN_ADMIN_ROLE.id)
  return hasAdmin ? project.roles : [...project.roles, BUILTIN_ADMIN_ROLE]
}

/** The name of a role. One that the project does not define is named by its id. */
export function roleName(project: { roles: Role[] }, roleId: string): string {
  return projectRoles(project).find((role) => role.id === roleId)?.name ?? roleId
}

/** Every permission that the roles grant together, in the order in which they are first met. */
export function rolePermissions(project: { roles: Role[] }, roleIds: readonly string[]): Permission[] {
  const roles = new Map(projectRoles(project).map((role) => [role.id, role]))
  return [...new Set(roleIds.flatMap((id) => roles.get(id)?.permissions ?? []))]
}

/**
 * Whether a user with these areas may act on an item of this area. An item without an area is open to everyone who has
 * the permission that the action needs.
 */
export function coversArea(areas: ReadonlySet<string>, area: string | undefined): boolean {
  return !area || areas.has('*') || areas.has(area)
}
