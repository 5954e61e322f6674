import * as z from 'zod'
import type { Project } from '../records/project.ts'
import { rolePermissions } from '../records/roles.ts'
import type { SeedUser } from '../records/station-settings.ts'

/** Where a package holds the password and PIN hashes of its users. */
export const CREDENTIALS_PATH = 'security/credentials.json'

export const USERNAME_RE = /^[A-Za-z0-9_.@-]{2,64}$/

const PIN_POLICY = { minDigits: 4, maxDigits: 8 }

interface Argon2Costs {
  /** KiB */
  memoryCost: number
  timeCost: number
  parallelism: number
}

/** What a station hashes with, and the weakest hash that it takes from a package. */
export const ARGON2_PARAMS: Argon2Costs = { memoryCost: 19_456, timeCost: 2, parallelism: 1 }

/** The most costly hash that a station takes: every sign-in has to compute it again. */
const ARGON2_MAX: Argon2Costs = { memoryCost: 262_144, timeCost: 16, parallelism: 16 }

const ARGON2ID_HASH =
  /^\$argon2id\$v=19\$m=(\d{1,7}),t=(\d{1,3}),p=(\d{1,3})\$[A-Za-z0-9+/]{11,64}\$[A-Za-z0-9+/]{22,128}$/

/** The costs written in an Argon2id hash text, or null when the text is none. */
function argon2idParams(text: string): Argon2Costs | null {
  const match = ARGON2ID_HASH.exec(text)
  if (!match) return null
  return { memoryCost: Number(match[1]), timeCost: Number(match[2]), parallelism: Number(match[3]) }
}

function hasAcceptedCosts(text: string): boolean {
  const costs = argon2idParams(text)
  if (!costs) return false
  const names = ['memoryCost', 'timeCost', 'parallelism'] as const
  return names.every((name) => costs[name] >= ARGON2_PARAMS[name] && costs[name] <= ARGON2_MAX[name])
}

const Argon2idPhc = z.string().refine(hasAcceptedCosts, 'Not an argon2id hash with the Zelmora parameters')

/** Without a password or PIN the account exists, but nobody can sign in to it that way. */
const UserCredential = z.strictObject({
  password: Argon2idPhc.optional(),
  pin: Argon2idPhc.optional(),
})

export const PackageCredentials = z.strictObject({
  format: z.literal('zmcredentials'),
  v: z.literal(1),
  users: z.record(z.string().regex(USERNAME_RE), UserCredential),
})
export type PackageCredentials = z.infer<typeof PackageCredentials>

export function pinProblem(pin: string): string | null {
  const { minDigits, maxDigits } = PIN_POLICY
  const isPin = /^[0-9]+$/.test(pin) && pin.length >= minDigits && pin.length <= maxDigits
  return isPin ? null : `PIN must be ${minDigits} to ${maxDigits} digits`
}

/** The users who get a station account: well named, and the first of each name. */
export function packageUsers(project: Pick<Project, 'settings'>): SeedUser[] {
  const users = new Map<string, SeedUser>()
  for (const user of project.settings.seedUsers ?? []) {
    if (USERNAME_RE.test(user.username) && !users.has(user.username)) users.set(user.username, user)
  }
  return [...users.values()]
}

export const NO_ENGINEER_CREDENTIAL =
  'No engineer can sign in with this release. In Zelmora Studio, Users, give a password to a user with the ' +
  'Engineer or Administrator role, then deploy again.'

/** Why a station should refuse a release: once it runs, nobody could sign in to deploy the next one. */
export function engineerSignInProblem(
  project: Pick<Project, 'roles' | 'settings'>,
  hasPassword: (userName: string) => boolean,
): string | null {
  const engineerCanSignIn = packageUsers(project).some(
    (user) => rolePermissions(project, user.roles).includes('engineer') && hasPassword(user.username),
  )
  return engineerCanSignIn ? null : NO_ENGINEER_CREDENTIAL
}
