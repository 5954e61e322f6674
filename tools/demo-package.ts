import { randomInt } from 'node:crypto'
import { hash } from '@node-rs/argon2'
import { ARGON2_PARAMS } from '@zelmora/project-schema'
import { demoProject } from '@zelmora/project-schema/demo'
import { hashUsers, newSigner, packProject } from '@zelmora/project-schema/test-support'
import type { PlantPorts } from './demo/plant-ports.ts'

/** Leaves out characters that are easily taken for others. */
const PASSWORD_CHARACTERS = 'abcdefghjkmnpqrstuvwxyz23456789'

/** The demo as a signed package with one account for each role that signs in. Only hashes enter the package. */
export async function demoPackage(ports: PlantPorts) {
  const project = demoProject(ports)
  const accounts = project.roles
    .filter(({ id }) => id !== project.settings.anonymousRole)
    .map(({ id, name }) => ({ username: id, displayName: name, roles: [id], password: newPassword() }))
  const users = await hashUsers(accounts, (password) => hash(password, ARGON2_PARAMS))
  return { accounts, bytes: packProject(project, users, newSigner()) }
}

function newPassword(): string {
  const group = () =>
    Array.from({ length: 4 }, () => PASSWORD_CHARACTERS[randomInt(PASSWORD_CHARACTERS.length)]).join('')
  return [group(), group(), group()].join('-')
}
