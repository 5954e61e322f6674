/*
 * Feeds one engine with input that no proper client would send: parameters of any shape, broken
 * frames, and damaged packages, kits and password files. What can be answered must get an answer,
 * refusals must carry a code, and the rest must do no harm. The random choices come from fixed
 * seeds, so a failing round can be repeated. The three tests share the station and its client, and
 * each ends with `expectAlive`, which does some ordinary work to find damage that no answer has
 * shown.
 */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { seededRandom } from '@zelmora/basics/test-support'
import { SECRETS_MESSAGES } from '@zelmora/project-schema'
import { packKit, sealPasswords } from '@zelmora/project-schema/test-support'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Engine } from '../src/engine.ts'
import { startWsServer } from '../src/host/websocket-server.ts'
import { plant } from '../test-support/small-plant.ts'
import { packageOf, signer } from '../test-support/test-project.ts'
import { type TestClient, TestStation } from '../test-support/test-station.ts'
import { everyMethod } from './every-method.ts'

/** An unhandled rejection or exception fails the test run by itself. */

const station = new TestStation()
const packageBytes = packageOf(plant)
const unlockCode = '0123456789ABCDEFGHJK'
/**
 * Sealed with the same code that every damaged deploy below sends along, so a refusal comes from
 * the damage and not from a wrong code.
 */
const passwordsFile = sealPasswords({ plc: 'secret' }, { projectId: 'plant', unlockCode })
const kit = packKit({
  packageBytes,
  signer,
  sites: [{ site: 'A', config: {} }],
  secretsText: passwordsFile,
})

let engine: Engine
let client: TestClient

beforeAll(async () => {
  engine = await station.start()
  await engine.deployPackage(packageBytes, 'cli')
  client = station.connect()
})
afterAll(() => station.close())

/**
 * Called anew before each round, since the call before it may have ended the session.
 */
const signIn = () => client.signIn('eve')

/** Checks that the engine still does its work, and that none of its parts has failed in the background. */
async function expectAlive() {
  signIn()
  await client.call('tags.subscribe', { names: ['Double'] })
  // Events from earlier writes could otherwise satisfy the wait below.
  client.events.length = 0
  // Picks a value that differs from the present one, so the write is a real change: at Level 7 it
  // writes 8 and waits for a Double of 16, otherwise it writes 7 and waits for 14.
  const value = (engine.parts.tags.get('Level')!.v as number) === 7 ? 8 : 7
  await client.call('tags.write', { name: 'Level', value })
  await client.event('tags', ({ Double }) => Double?.v === 2 * value)
  expect(await client.call('audit.verify')).toMatchObject({ ok: true })
  expect(await client.call('project.info')).toMatchObject({ name: 'Small plant' })
  // In this form, the engine logs a part that has failed at a value or at a tick.
  expect(station.lines.filter((line) => /^error: [a-z: ]+ failed: /.test(line))).toEqual([])
}

/**
 * Gives JSON text, not a value: `deep(3)` is '[[[]]]'. It is pasted into the list below and also
 * sent as a frame of its own.
 */
const deep = (depth: number) => `${'['.repeat(depth)}${']'.repeat(depth)}`

/** Values that a parameter can have in JSON. */
const garbage: unknown[] = JSON.parse(`[
  null, true, 0, -1, 0.5, 1e308, -1e308, 9007199254740993, "", " ", "0x10", "-1", "1e999", "NaN",
  "\\u0000", "\\ud800", "../../etc/passwd", "'; DROP TABLE audit; --", "__proto__", "constructor", "%", "*",
  {}, [], [null], [[]], [{}], {"__proto__": {"engineer": true}}, {"toString": "x", "valueOf": 1}, {"length": 1e9},
  ${deep(2000)}, "${'x'.repeat(100_000)}"
]`)

test('parameters of any shape are answered, with a code where they are refused', async () => {
  const random = seededRandom(8)
  // The list went through `JSON.parse`, so "__proto__" is an ordinary own key in these objects. In
  // an object literal it would set the prototype and never be sent.
  const any = () => garbage[random(garbage.length)]
  const others = ['name', 'names', 'key', 'value', 'from', 'to', 'limit', 'class', 'confirm', 'source']
  for (const [method, { params = {} }] of Object.entries(everyMethod(packageBytes))) {
    for (let round = 0; round < 12; round += 1) {
      signIn()
      // Besides its own parameters, each call gets one name that other methods use. Should it be
      // there already, `Object.fromEntries` keeps the later value.
      const fields = [...Object.keys(params), others[random(others.length)]!]
      // About one field in three keeps its valid value, if it has one, so that some calls get past
      // the first check and reach the code behind it.
      const spoiled = Object.fromEntries(
        fields.map((field) => [field, random(3) === 0 ? (params[field] ?? any()) : any()]),
      )
      // Both outcomes become one word. An error without a code gives `undefined`, which fails the
      // match below.
      const answer = await client.request(method, spoiled).then(
        () => 'ok',
        (error: { code?: unknown }) => error.code,
      )
      expect(answer, `${method} ${JSON.stringify(spoiled).slice(0, 500)}`).toMatch(/^[a-z_]+$/)
    }
  }
  await expectAlive()
})

test('broken frames end no connection and do not keep others from their answers', async () => {
  const server = await startWsServer(engine)
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/?token=${server.token}`)
  const replies = new Map<unknown, { result?: unknown; error?: { code: string } }>()
  // Listens before the connection is open, so no reply is missed. Replies are kept under the JSON
  // text of their id, because an id such as [3] is a new array after each parse and could not be
  // looked up by itself. The reply to 'last' ends the wait, so all others must have come before
  // it.
  const allAnswered = new Promise<void>((resolve) => {
    socket.on('message', (data) => {
      const { event, id, ...reply } = JSON.parse(String(data))
      if (!event) replies.set(JSON.stringify(id), reply)
      if (id === 'last') resolve()
    })
  })
  await once(socket, 'open')
  // None of these may get a reply. The count of replies further down would notice one, as it would
  // add a key.
  const unanswerable = ['', '{', 'null', '7', '"text"', deep(50_000), '{"id":1}', '{"id":1,"method":["a"]}']
  for (const frame of unanswerable) socket.send(frame)
  socket.send(Buffer.from([0, 255, 254, 128, 10]))
  const methods = ['', 'constructor', '__proto__', 'toString', 'tags', 'x'.repeat(200_000)]
  // The id is the name cut to 20 characters, so the name of 200,000 letters comes back under a
  // short id.
  for (const method of methods) socket.send(JSON.stringify({ id: method.slice(0, 20), method }))
  for (const [index, params] of garbage.entries()) {
    socket.send(JSON.stringify({ id: [index], method: 'engine.info', params, background: params }))
  }
  socket.send(JSON.stringify({ id: 'last', method: 'session.info' }))
  await allAnswered

  for (const method of methods) {
    expect(replies.get(JSON.stringify(method.slice(0, 20)))).toMatchObject({
      error: { code: 'unknown_method' },
    })
  }
  for (const index of garbage.keys()) expect(replies.get(`[${index}]`)).toHaveProperty('result.version')
  // One reply for each method name, one for each garbage value, and the one to 'last'.
  expect(replies.size).toBe(methods.length + garbage.length + 1)

  // A connection that is no WebSocket at all, and a client that breaks the protocol after it was let in.
  const stranger = connect(server.port, '127.0.0.1').on('error', () => {})
  stranger.end('\0\r\n\r\nGET')
  // The stream has to be read to its end, or 'close' would not come while received data is left in
  // it.
  await once(stranger.resume(), 'close')
  // Writing to the inner socket of `ws` goes around its framing. The first byte, 0xff, carries
  // opcode 15, which WebSocket reserves, so the server has to end this connection, and only this
  // one.
  const raw = (socket as unknown as { _socket: Socket })._socket
  raw.write(Buffer.from([0xff, 0xff, 0xff, 0xff]))
  await once(socket, 'close')
  await server.close()
  await expectAlive()
})

test('a damaged file is refused with a code and changes nothing', async () => {
  const random = seededRandom(21)
  const answers = ['ok', 'error', 'not_deployable', ...Object.keys(SECRETS_MESSAGES)]
  // Works on a copy. One time in four it cuts the file off, possibly down to nothing; otherwise it
  // overwrites one to eight bytes that lie 7 apart and wrap around at the end. With 10 bytes, `at`
  // 5 and two to change, these are the bytes 9 and 2.
  const damaged = (bytes: Uint8Array): Buffer => {
    const copy = Buffer.from(bytes)
    const at = random(copy.length)
    if (random(4) === 0) return copy.subarray(0, at)
    for (let left = 1 + random(8); left > 0; left -= 1) copy[(at + left * 7) % copy.length] = random(256)
    return copy
  }
  const deploys = {
    package: () => ({ data: damaged(packageBytes).toString('base64') }),
    kit: () => ({ data: damaged(kit).toString('base64') }),
    // Here the kit is whole and only the password file sent beside it is damaged.
    passwords: () => ({
      data: Buffer.from(kit).toString('base64'),
      secrets: damaged(Buffer.from(passwordsFile)).toString(),
    }),
  }
  for (const [kind, spoil] of Object.entries(deploys)) {
    for (let round = 0; round < 40; round += 1) {
      const params = { ...spoil(), station: 'A', unlockCode }
      // Keeps the object itself: a refused deploy must leave this very project in place, not one
      // that was loaded again, while an accepted one may bring a new object with equal content.
      const before = engine.parts.state.project
      signIn()
      const answer = await client.call('project.deploy', params).then(
        () => 'ok',
        ({ code }) => code,
      )
      // A few bytes of an archive have no meaning: a change of these leaves it whole.
      if (answer === 'ok') expect(engine.parts.state.project).toEqual(before)
      else expect(engine.parts.state.project).toBe(before)
      expect(answers, `${kind}, round ${round}`).toContain(answer)
    }
  }
  await expectAlive()
})
