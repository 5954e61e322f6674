/*
 * Checks the rules for the users of a package: which credentials file the schema accepts, what a
 * PIN looks like, which seed users get an account and whether an engineer could sign in. The
 * schema tests wrap one varied part in an otherwise valid file, so a refusal can only come from
 * that part. The account tests run on minimal projects parsed by the real Project schema.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import {
  engineerSignInProblem,
  NO_ENGINEER_CREDENTIAL,
  PackageCredentials,
  packageUsers,
  pinProblem,
} from './users-file.ts'

const SALT_AND_HASH = `$${'s'.repeat(22)}$${'h'.repeat(43)}`
const HASH = `$argon2id$v=19$m=19456,t=2,p=1${SALT_AND_HASH}`

/**
 * The changes are spread last, so they can replace a member or add an unknown one.
 */
const usersFile = (users: unknown, changes = {}) => ({ format: 'zmcredentials', v: 1, users, ...changes })
const isValid = (file: unknown) => PackageCredentials.safeParse(file).success

test('a users file holds Argon2id hashes within the bounds and nothing else', () => {
  // The lowest costs, the highest costs, and the shortest salt and hash text that the pattern
  // allows.
  const accepted = [
    HASH,
    `$argon2id$v=19$m=262144,t=16,p=16${SALT_AND_HASH}`,
    `$argon2id$v=19$m=19456,t=2,p=1$${'s'.repeat(11)}$${'h'.repeat(22)}`,
  ]
  for (const password of accepted) expect(isValid(usersFile({ anna: { password } })), password).toBe(true)

  // The first four miss a cost bound by one; they fit the pattern and fail on the numbers. The
  // others break the pattern: another version or variant, base64 padding, a line break at the end,
  // plain text.
  const refused = [
    `$argon2id$v=19$m=19455,t=2,p=1${SALT_AND_HASH}`,
    `$argon2id$v=19$m=262145,t=2,p=1${SALT_AND_HASH}`,
    `$argon2id$v=19$m=19456,t=1,p=1${SALT_AND_HASH}`,
    `$argon2id$v=19$m=19456,t=2,p=0${SALT_AND_HASH}`,
    `$argon2id$v=16$m=19456,t=2,p=1${SALT_AND_HASH}`,
    `$argon2i$v=19$m=19456,t=2,p=1${SALT_AND_HASH}`,
    `$argon2id$v=19$m=19456,t=2,p=1$${'s'.repeat(22)}==$${'h'.repeat(43)}`,
    `${HASH}\n`,
    'secret',
  ]
  for (const password of refused) expect(isValid(usersFile({ anna: { password } })), password).toBe(false)
})

test('a users file of another shape is not valid', () => {
  // A user needs neither password nor PIN, and a name that objects inherit, such as constructor,
  // is as good as another.
  expect(isValid(usersFile({ 'anna.k@plant-1': {}, constructor: { pin: HASH } }))).toBe(true)
  expect(isValid(usersFile({}, { v: 2 }))).toBe(false)
  expect(isValid(usersFile({}, { format: 'ZMCREDENTIALS' }))).toBe(false)
  // The objects are strict: an unknown member makes the file invalid, here and inside a user.
  expect(isValid(usersFile({}, { comment: '' }))).toBe(false)
  expect(isValid(usersFile({ anna: { password: HASH, note: '' } }))).toBe(false)
  // Too short by one, a space inside, and one more than the 64 characters allowed.
  for (const name of ['a', 'a b', 'x'.repeat(65)])
    expect(isValid(usersFile({ [name]: {} })), name).toBe(false)
})

test('a PIN is 4 to 8 digits', () => {
  for (const pin of ['1234', '12345678']) expect(pinProblem(pin)).toBeNull()
  // Besides wrong lengths, this covers digits of another script, which [0-9] does not match.
  for (const pin of ['123', '123456789', '12a4', '12 4', '1234\n', '١٢٣٤']) {
    expect(pinProblem(pin), pin).toBe('PIN must be 4 to 8 digits')
  }
})

const project = (seedUsers: unknown[], roles: unknown[] = []) =>
  Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', roles, settings: { seedUsers } })

test('only well-named users get an account, and only the first of a name', () => {
  // The name "b" is too short. The second anna has no roles, so the roles in the result show which
  // of the two was kept.
  const users = packageUsers(
    project([
      { username: 'anna', roles: ['admin'] },
      { username: 'b', roles: [] },
      { username: 'anna', roles: [] },
      { username: 'carl', roles: [] },
    ]),
  )
  expect(users.map((user) => [user.username, user.roles])).toEqual([
    ['anna', ['admin']],
    ['carl', []],
  ])
})

test('a release needs an engineer with a password', () => {
  const anna = { username: 'anna', roles: ['admin'] }
  const has = (name: string) => name === 'anna'
  // The project defines no roles, so the engineer permission of "admin" comes from outside it.
  expect(engineerSignInProblem(project([anna]), has)).toBeNull()
  expect(engineerSignInProblem(project([anna]), () => false)).toBe(NO_ENGINEER_CREDENTIAL)
  expect(engineerSignInProblem(project([]), has)).toBe(NO_ENGINEER_CREDENTIAL)

  // A role of the project with the id "admin" takes the place of the built-in one. With only the
  // view permission left, anna no longer counts as an engineer.
  const weakAdmin = { id: 'admin', name: 'Admin', permissions: ['view'], areas: ['*'] }
  expect(engineerSignInProblem(project([anna], [weakAdmin]), has)).toBe(NO_ENGINEER_CREDENTIAL)
})
