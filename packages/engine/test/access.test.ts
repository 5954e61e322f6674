import { ALL_PERMISSIONS, type Permission } from '@zelmora/project-schema'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Engine } from '../src/engine.ts'
import { MethodTable } from '../src/rpc/method-table.ts'
import { plant } from '../test-support/small-plant.ts'
import { packageOf, unknownPassword } from '../test-support/test-project.ts'
import { type TestClient, TestStation } from '../test-support/test-station.ts'
import { everyMethod } from './every-method.ts'

const station = new TestStation()
const packageBytes = packageOf(
  { ...plant, roles: ALL_PERMISSIONS.map((id) => ({ id, name: id, permissions: [id] })) },
  ALL_PERMISSIONS.map((id) => ({ username: id, roles: [id], password: unknownPassword })),
)
const methods = everyMethod(packageBytes)
const registered: string[] = []
let engine: Engine

beforeAll(async () => {
  const add = vi.spyOn(MethodTable.prototype, 'add')
  engine = await station.start()
  for (const [area] of add.mock.calls) registered.push(...Object.keys(area))
  add.mockRestore()
  await engine.deployPackage(packageBytes, 'cli')
  // With these there is an alarm to acknowledge and to shelve, an override to reset, and an output to release.
  engine.parts.tags.set('Level', { v: 90, q: 'good', ts: station.clock.now() })
  engine.parts.scripts.run('start', { type: 'action' })
})
afterAll(() => station.close())

/** A client whose user holds this permission and no other. */
const clientWith = (permission: Permission): TestClient => station.connect(permission)

/** Everything that a request could change. */
async function stationNow() {
  const { alarms, accounts, audit, recipes } = engine.parts.stores
  const { deployments, holds, keys, overrides, sessions, state, tags } = engine.parts
  return structuredClone({
    audit: audit.lastHash,
    tags: tags.list().map(({ name }) => [name, tags.get(name)]),
    alarms: alarms.active(),
    accounts: accounts.listUsers(),
    recipes: await recipes.keeperOf('mix').list('mix'),
    loadedAt: state.loadedAt,
    deployments: await deployments.deployments(),
    overrides: overrides.list(),
    passwords: keys.secrets.refs(),
    sessions: Array.from(sessions.all(), ({ id, user, subs }) => [id, user, subs, holds.list(id)]),
  })
}

test('every method is in the table of who may call it', () => {
  expect(registered.sort()).toEqual(Object.keys(methods).sort())
})

test('whoever lacks the permission is refused, and nothing has changed', async () => {
  const clients = ALL_PERMISSIONS.map((permission) => [permission, clientWith(permission)] as const)
  const before = await stationNow()
  for (const [method, { needs, params }] of Object.entries(methods)) {
    if (!needs) continue
    for (const [permission, client] of clients) {
      if (permission === needs) continue
      await expect(client.request(method, params), `${method} with ${permission}`).rejects.toMatchObject({
        code: 'forbidden',
        message: `Permission "${needs}" required`,
      })
    }
    expect(await stationNow(), method).toEqual(before)
  }
})

test('whoever holds the permission gets another answer', async () => {
  for (const [method, { needs, params }] of Object.entries(methods)) {
    for (const permission of needs ? [needs] : ALL_PERMISSIONS) {
      const client = clientWith(permission)
      // Some requests are refused for another reason: a write needs the rights to its tag as well.
      const refusal = await client.request(method, params).then(
        () => '',
        (error: Error) => error.message,
      )
      expect(refusal, `${method} with ${permission}`).not.toMatch(/^Permission "[^"]+" required$/)
      engine.detach(client.session)
    }
  }
})
