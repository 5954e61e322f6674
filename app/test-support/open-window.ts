import { hash } from '@node-rs/argon2'
import { ARGON2_PARAMS } from '@zelmora/project-schema'
import { hashUsers, type PackedUser, type ProjectDocument } from '@zelmora/project-schema/test-support'
import { type LivePage, type LivePageOptions, openLivePage } from '@zelmora/widgets/test-support'
import type { Page } from 'playwright-core'

/** The password of each user is the user's name. */
const PEOPLE = [
  { username: 'olga', roles: ['operator'] },
  { username: 'eve', roles: ['admin'] },
]

/** Roles for projects that define none. */
export const ROLES = [
  { id: 'viewer', name: 'Viewer', permissions: ['view'] },
  { id: 'operator', name: 'Operator', permissions: ['view', 'operate', 'setpoint', 'ack'] },
] satisfies ProjectDocument['roles']

export function packedPeople(): Promise<PackedUser[]> {
  const people = PEOPLE.map((person) => ({ ...person, password: person.username }))
  return hashUsers(people, (password) => hash(password, ARGON2_PARAMS))
}

/** Fills in the sign-in form that is shown. */
export async function enter(page: Page, name: string): Promise<void> {
  await page.getByLabel('Username').fill(name)
  await page.getByLabel('Password').fill(name)
  await page.keyboard.press('Enter')
}

export interface OperatorWindow extends LivePage {
  /** All users of the station, to be put into another package. */
  users: PackedUser[]
  /** Fills in the sign-in form that is shown. */
  enter(name: string): Promise<void>
}

/**
 * The operator's window on a real engine and a played host (`window.played`), with nobody signed in. The station has the
 * operator "olga" and the engineer "eve"; without a project it is fresh.
 */
export async function openWindow(
  project: ProjectDocument | null,
  options: Omit<LivePageOptions, 'users' | 'user'> = {},
): Promise<OperatorWindow> {
  const users = await packedPeople()
  const entry = new URL('../test/pages/operator-window.tsx', import.meta.url)
  const live = await openLivePage(entry, project && { roles: ROLES, ...project }, {
    ...options,
    users,
    user: null,
  })
  return { ...live, users, enter: (name) => enter(live.page, name) }
}
