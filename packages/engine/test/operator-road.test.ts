/*
 * Plays the work at one station over real WebSocket connections, from the empty station through
 * writes, alarms, recipes and reports to a second project and back. `eva` is an operator whose
 * rights end at the area 'tank', `ada` is an admin. The tests build on each other: the first one
 * deploys the project that the others need, so the order must stay, and a later test cannot run
 * alone. Before each of them `beforeEach` signs both users in and sets Level to 40. Time is that
 * of the station's clock, which moves only by `clock.pass` where a test needs it.
 */
import type { TagValue } from '@zelmora/plugin-api'
import { hashUsers, type ProjectDocument, packKit, sealPasswords } from '@zelmora/project-schema/test-support'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { argon2Hasher } from '../src/accounts/sign-in.ts'
import type { Engine } from '../src/engine.ts'
import { startWsServer, type WsServer } from '../src/host/websocket-server.ts'
import { plant } from '../test-support/small-plant.ts'
import { memoryTag, opc, packageOf, signer } from '../test-support/test-project.ts'
import { TestStation } from '../test-support/test-station.ts'
import { WebSocketClient } from '../test-support/web-socket-client.ts'

/**
 * The operator may act in 'tank' only. Office.Lamp lies in another area, so there is a tag that
 * exists and is still refused to her.
 */
const document: ProjectDocument = {
  ...plant,
  roles: [
    {
      id: 'operator',
      name: 'Operator',
      permissions: ['view', 'operate', 'setpoint', 'ack', 'shelve', 'recipe.load', 'report.run'],
      areas: ['tank'],
    },
  ],
  tags: [...plant.tags!, memoryTag('Office.Lamp', { area: 'office' })],
}

const station = new TestStation()
const { clock } = station
let users: Awaited<ReturnType<typeof hashUsers>>
let engine: Engine
let server: WsServer
let eva: WebSocketClient
let ada: WebSocketClient

const connect = () => new WebSocketClient(`ws://127.0.0.1:${server.port}/?token=${server.token}`)
const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
const signInAda = () => ada.call('auth.login', { username: 'ada', password: 'ada-secret' })
const write = (name: string, value: TagValue, more: object = {}) =>
  eva.call('tags.write', { name, value, ...more })
/**
 * Gives `undefined` for a tag without a value to read, such as one that does not exist, so refused
 * writes can be compared before and after in that case too.
 */
const live = async (name: string) => (await eva.call('tags.read', { names: [name] }))[0]?.v

beforeAll(async () => {
  // Hashed once with the real hasher, and the same accounts go into each package.
  users = await hashUsers(
    [
      { username: 'ada', roles: ['admin'], password: 'ada-secret' },
      { username: 'eva', roles: ['operator'], pin: '2468' },
    ],
    argon2Hasher.hash,
  )
  engine = await station.start()
  server = await startWsServer(engine)
  eva = connect()
  ada = connect()
  // Makes sure that the connection of `ada` stands before the first test, which waits for an event
  // on it without having asked anything there.
  await ada.call('session.ping')
})
afterAll(async () => {
  // The server hands its requests to the engine, so it goes first.
  await server.close()
  await station.close()
})

/** Every test begins with an empty tank, and with both users signed in. */
beforeEach(async () => {
  // Before the first deploy there are no accounts to sign in with.
  if (engine.isFresh()) return
  await eva.call('auth.loginWithPin', { username: 'eva', pin: '2468' })
  await signInAda()
  engine.parts.tags.set('Level', { v: 40, q: 'good', ts: clock.now() })
  // An event from an earlier test could otherwise satisfy a wait in this one.
  eva.events.length = 0
})

test('an empty station takes its first project from whoever stands before it, and no other', async () => {
  const data = base64(packageOf(document, users))
  expect(await eva.call('session.info')).toMatchObject({ user: null, fresh: true })
  expect(await eva.call('project.inspect', { data })).toMatchObject({
    deployable: true,
    accounts: { total: 2, canSignIn: 2, engineers: 1 },
  })
  // Nobody is signed in here, and the deploy is allowed only because the station is fresh. The
  // same data is refused two steps later, when there is a project.
  expect(await eva.call('project.deploy', { data })).toMatchObject({ signedOut: false })
  expect(await ada.event('session')).toMatchObject({ fresh: false, permissions: [] })
  expect(await eva.refusal('project.deploy', { data })).toBe('forbidden')
})

test('whoever has signed in on the client by the end of a deploy stays', async () => {
  const panel = station.connect('ada')
  // Not awaited, so that `eva` signs in on the same client while the deploy is still running. The
  // deploy may end the session of `ada`, who began it, but not the one that has taken its place.
  const deploying = panel.call('project.deploy', { data: base64(packageOf(document, users)) })
  panel.signIn('eva')
  await deploying
  expect(await panel.call('session.info')).toMatchObject({ user: 'eva' })
})

test('who has signed in reads the project as far as the own rights go', async () => {
  const stranger = connect()
  expect(await stranger.refusal('project.get')).toBe('forbidden')
  // A wrong PIN and the PIN of somebody else are refused with the same code.
  expect(await stranger.refusal('auth.loginWithPin', { username: 'eva', pin: '1357' })).toBe(
    'bad_credentials',
  )
  expect(await stranger.refusal('auth.login', { username: 'ada', password: '2468' })).toBe('bad_credentials')
  expect(await eva.call('session.info')).toMatchObject({ user: 'eva', areas: ['tank'] })

  // Both read the same project. The admin sees the address of the device, the operator gets
  // connections with empty `params` and no script code, and neither gets the password hashes.
  const [seen, whole] = [await eva.call('project.get'), await ada.call('project.get')]
  expect(seen).toMatchObject({
    name: 'Small plant',
    screens: [{ id: 'main' }],
    connections: [{ params: {} }],
  })
  expect(JSON.stringify(whole)).toContain('192.0.2.1')
  expect(JSON.stringify(seen)).not.toMatch(/192\.0\.2\.1|tags\.write/)
  expect(JSON.stringify([seen, whole])).not.toContain('argon2')
})

test('a write reaches the device and everyone who watches the tag', async () => {
  await ada.call('tags.subscribe', { names: ['Level', 'Double', 'Valve'] })
  // The text '62.5' has to become a number: the tag reads 62.5, and Double is computed from it as
  // 125.
  await write('Level', '62.5')
  await write('Valve', true)
  await ada.event('tags', ({ Level }) => Level?.v === 62.5)
  await ada.event('tags', ({ Double }) => Double?.v === 125)
  await ada.event('tags', ({ Valve }) => Valve?.v === true)
  // Level is written too but has no device behind it, so Valve stands alone in the list.
  expect(station.devices.at(-1)!.written).toEqual([['Valve', true]])
})

test.each([
  ['Nothing', 1, 'not_found'],
  ['Double', 1, 'read_only'],
  ['$System.HeldReleaseFailed', false, 'read_only'],
  ['Level', 100.5, 'limit'],
  ['Level', 'high', 'invalid'],
  ['Level', null, 'invalid'],
  ['Office.Lamp', 1, 'forbidden'],
  ['Speed', 900, 'confirm_required'],
])('%s is not written with %j: %s', async (name, value, code) => {
  const before = await live(name)
  expect(await eva.refusal('tags.write', { name, value })).toBe(code)
  expect(await live(name)).toEqual(before)
  // The latest row must be the refusal itself, with the same code that the client got.
  const [row] = engine.parts.stores.audit.query({ limit: 1 })
  expect(row).toMatchObject({ user: 'eva', action: 'tag.write_refused', target: name, meta: { code } })
})

test('a confirmation serves one write, of the value that was confirmed, for half a minute', async () => {
  // Asks for a confirmation and gives back complete parameters for `tags.write`: the token, and
  // the old value that the user saw when confirming.
  const confirmed = async (value: number) => {
    const request = await eva.call('confirm.request', { name: 'Speed', value })
    if (request.mode === 'none') throw new Error('no confirmation was asked for')
    return { name: 'Speed', value, confirm: { token: request.token, expectedOld: request.expectedOld } }
  }
  // The later `value` replaces the confirmed 900, so the token no longer fits what is written.
  expect(await eva.refusal('tags.write', { ...(await confirmed(900)), value: 901 })).toBe('confirm_invalid')
  expect(await ada.refusal('tags.write', await confirmed(900))).toBe('confirm_invalid')
  const late = await confirmed(900)
  // Exactly 30 s is already too late.
  clock.pass(30_000)
  expect(await eva.refusal('tags.write', late)).toMatch(/^confirm_(?:expired|invalid)$/)

  // Both are asked for while Speed still has its old value. The first write sets 900 and uses up
  // its token. The second token is still unused, but the old value it was given for is gone, hence
  // the different code.
  const [first, second] = [await confirmed(900), await confirmed(800)]
  expect(await eva.call('tags.write', first)).toBe(true)
  expect(await eva.refusal('tags.write', first)).toBe('confirm_invalid')
  expect(await eva.refusal('tags.write', second)).toBe('confirm_changed')
  expect(await live('Speed')).toBe(900)
})

test('an alarm sounds until it is acknowledged, and shelving keeps it quiet', async () => {
  const key = 'Level:HI'
  await write('Level', 90)
  await eva.event('alarms', ({ active }) => active.some((alarm) => alarm.key === key && !alarm.acked))
  expect(await eva.event('alarmEvent')).toMatchObject({ key, event: 'ACTIVE', message: 'Level 90' })
  expect(await live('Horn')).toBe(true)
  // An unknown key is passed over: the answer lists only what was really acknowledged.
  expect(await eva.call('alarms.ack', { keys: [key, 'None:HI'], comment: 'on it' })).toEqual([key])
  expect(await live('Horn')).toBe(false)
  // Back at 40, the alarm has both been acknowledged and returned to normal, and so it leaves the
  // active list.
  await write('Level', 40)
  expect(await eva.call('alarms.active')).toEqual([])

  // The minutes may come as text, as long as it is a number: 'x' is refused, '5' is taken.
  expect(await eva.refusal('alarms.shelve', { key, minutes: 'x', reason: 'Test' })).toBe('invalid')
  await eva.call('alarms.shelve', { key, minutes: '5', reason: 'Cleaning' })
  // The shelved alarm becomes active without the horn. It was not acknowledged, so the horn starts
  // when it is unshelved.
  await write('Level', 95)
  expect(await live('Horn')).toBe(false)
  await eva.call('alarms.unshelve', { key })
  expect(await live('Horn')).toBe(true)
  await eva.call('alarms.ack', { all: true })
  await write('Level', 40)

  const history = await eva.call('alarms.history', { tag: 'Level' })
  // The history comes with the latest event first. Turned around, it follows the steps above: 90,
  // acknowledged, 40, shelved, 95, unshelved, acknowledged, 40.
  const events = history.map(({ event }) => event).reverse()
  expect(events).toEqual(['ACTIVE', 'ACK', 'RTN', 'SHELVE', 'ACTIVE', 'UNSHELVE', 'ACK', 'RTN'])
})

test('a trend shows what was written, at its time', async () => {
  // One millisecond later than the Level of 40 from `beforeEach`, so that value stays out of the
  // query. The first write comes 1000 ms after that value and therefore at `from` + 999.
  const from = clock.now() + 1
  for (const level of [10, 30, 20]) {
    clock.pass(1000)
    await write('Level', level)
  }
  const [series] = await eva.call('hist.query', { tags: ['Level'], from, to: clock.now() })
  expect(series).toMatchObject({ ts: [999, 1999, 2999].map((ms) => from + ms), v: [10, 30, 20] })
})

test('a recipe is loaded, read back and recorded as one deed', async () => {
  const recipe = { typeId: 'mix', name: 'Paint' }
  expect(await eva.call('recipes.load', { ...recipe, readbackDelayMs: 0 })).toMatchObject({
    ok: true,
    verified: true,
  })
  expect([await live('Level'), await live('Speed')]).toEqual([55, 900])
  expect(await eva.call('recipes.compare', recipe)).toMatchObject({ ok: true })
  const rows = engine.parts.stores.audit.query({ limit: 3 })
  // Latest first, so the recipe is recorded after the two writes that it made. One `cid` in all
  // three rows ties them together.
  expect(rows.map(({ action }) => action)).toEqual(['recipe.load', 'tag.write', 'tag.write'])
  expect(new Set(rows.map(({ meta }) => meta?.cid)).size).toBe(1)
})

test('a button runs its script for the operator, and every panel shows what it did', async () => {
  // The script's answer is 'eva', so it knows on whose behalf it runs.
  expect(await eva.call('scripts.run', { scriptId: 'start' })).toMatchObject({ ok: true, value: 'eva' })
  expect(await live('Mixer')).toBe(true)
  // Only `eva` pressed the button, but `ada` has to get the change of the label as well.
  for (const client of [eva, ada]) {
    await client.event('ui', ({ set }) => set.some((entry) => entry.join() === 'main,start,label,Runs'))
  }
})

test('a report tells of the hour, and the audit trail holds', async () => {
  const report = await eva.call('reports.run', { reportId: 'shift' })
  expect(report).toMatchObject({
    data: { id: 'shift', sections: [{ rows: [expect.arrayContaining(['Level', 40])] }, {}, {}] },
  })
  expect(report).toMatchObject({
    csv: expect.stringContaining('Level'),
    html: expect.stringContaining('Shift'),
  })
  expect(await ada.call('audit.query', { action: 'report.run' })).toMatchObject([{ user: 'eva' }])
  expect(await ada.call('audit.verify')).toMatchObject({ ok: true })
})

test('a kit brings site values and sealed passwords, and the release before it comes back', async () => {
  // The passwords are sealed for the key of this very station, so it can open them itself and the
  // deploy needs no unlock code.
  const identity = await ada.call('station.identity')
  const secured = { ...opc, params: { ...opc.params, secretRef: 'opc' } }
  // The single quotes keep ${LINE} as plain text in the package. The value comes from the chosen
  // site: with site B, the running project is called 'Small plant B'.
  const packageBytes = packageOf(
    {
      ...document,
      name: 'Small plant ${LINE}',
      connections: [...plant.connections!, secured],
      variables: [{ name: 'LINE', required: true }],
    },
    users,
  )
  const seal = { publicKey: identity.publicKey!, fingerprint: identity.fingerprint! }
  const kit = packKit({
    packageBytes,
    signer,
    sites: ['A', 'B'].map((site) => ({ site, config: { variables: { LINE: site } } })),
    secretsText: sealPasswords({ opc: 'opc-secret' }, { projectId: 'plant', stations: [seal] }),
  })
  const data = base64(kit)
  expect(await ada.refusal('project.deploy', { data, station: 'C' })).toBe('invalid')
  expect(await ada.call('project.inspect', { data })).toMatchObject({
    kit: { stations: [{ site: 'A' }, { site: 'B' }], secrets: { ok: true, unlock: 'station' } },
  })

  const deployed = await ada.call('project.deploy', { data, station: 'B' })
  expect(deployed).toMatchObject({ signedOut: true, secrets: { refs: ['opc'], unlock: 'station' } })
  expect(engine.parts.state).toMatchObject({ running: { name: 'Small plant B' } })
  // The password reaches the driver beside the connection, in `extra`, found by the `secretRef`
  // 'opc' under which it was sealed.
  expect(station.devices.at(-1)).toMatchObject({
    connection: { id: 'opc' },
    extra: { password: 'opc-secret' },
  })
  // The deploy has signed `ada` out, as `signedOut` told, so she has to sign in again before she
  // can go on.
  expect(await ada.refusal('project.deployments')).toBe('forbidden')

  await signInAda()
  expect(JSON.stringify(await ada.call('secrets.status'))).not.toContain('opc-secret')
  // The latest deployment comes first, and the one before it is what the rollback brings back.
  const [current, before] = await ada.call('project.deployments')
  expect([current, before]).toMatchObject([
    { file: deployed.file, current: true },
    { name: 'Small plant', lastKnownGood: true },
  ])
  await ada.call('project.rollback', { file: before!.file })
  expect(await eva.call('project.info')).toMatchObject({ name: 'Small plant' })
})
