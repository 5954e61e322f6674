import { applyVars, Project, projectVarDefaults, SCHEMA_VERSION, Tag } from '@zelmora/project-schema'
import {
  newSigner,
  type PackedUser,
  type ProjectDocument,
  packProject,
} from '@zelmora/project-schema/test-support'
import type { ProjectState } from '../src/projects/project-state.ts'

/** The parts of small projects, as their authors write them, and the packages that bring them to a station. */

type Item<Key extends keyof ProjectDocument> =
  NonNullable<ProjectDocument[Key]> extends (infer One)[] ? One : never
type TagDocument = Item<'tags'>

export const memoryTag = (name: string, fields: Partial<TagDocument> = {}): TagDocument => ({
  name,
  dataType: 'float64',
  access: 'RW',
  source: { type: 'memory' },
  ...fields,
})

/** A memory tag as the engine holds it. */
export const testTag = (name: string, fields?: Partial<TagDocument>): Tag =>
  Tag.parse(memoryTag(name, fields))

/** A tag for an output of the device "plc", each with an address of its own. */
export const deviceTag = (name: string, fields: Partial<TagDocument> = {}): TagDocument => ({
  name,
  dataType: 'bool',
  access: 'RW',
  source: { type: 'device', connectionId: 'plc', address: name },
  ...fields,
})

export const plc = {
  id: 'plc',
  name: 'PLC',
  driver: 'modbus-tcp',
  params: { host: '192.0.2.1' },
} satisfies Item<'connections'>

export const opc = {
  id: 'opc',
  name: 'OPC',
  driver: 'opcua',
  params: { endpointUrl: 'opc.tcp://192.0.2.2', auth: 'username', username: 'zm' },
} satisfies Item<'connections'>

export const element = (id: string, type: string, fields: object = {}) => ({
  id,
  type,
  x: 0,
  y: 0,
  w: 10,
  h: 10,
  ...fields,
})

export const screen = (id: string, elements: object[] = [], fields: object = {}) => ({
  id,
  name: id,
  width: 100,
  height: 100,
  elements,
  ...fields,
})

/** A project as the engine holds it. */
export const testProject = (document: object): Project =>
  Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'p', name: 'P', ...document })

/** The state of a station that runs this project. */
export function runningState(document: object): ProjectState & { project: Project } {
  const project = testProject(document)
  const running = applyVars(project, projectVarDefaults(project))
  return { project, running, site: { values: {}, issues: [] } }
}

export const signer = newSigner()

/** The hash of a password that nobody knows: tests sign users in without one. */
export const unknownPassword = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`

export const engineer: PackedUser = { username: 'eve', roles: ['admin'], password: unknownPassword }

/** A signed package, with an engineer who can sign in. */
export const packageOf = (document: Partial<ProjectDocument> = {}, users = [engineer]): Uint8Array =>
  packProject({ id: 'plant', name: 'Plant', ...document }, users, signer)
