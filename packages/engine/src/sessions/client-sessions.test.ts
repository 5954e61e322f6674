/*
 * Tests sign-in, rights, time-outs and request handling with real accounts, audit log, dispatcher
 * and client events on an in-memory database. The holds, tokens, writes and overrides are stubs
 * that note their calls in `done`, which lets a test check what was released and in which order.
 * Before each test everything is built anew without a project, and `loadProject` adds roles and
 * two users where they are needed. Requests go through `ask`, which removes its reply from
 * `events`, so what remains there was sent unasked. Time is moved by hand through the test clock.
 */
import type { RpcReply, RpcRequest, SessionInfo } from '@zelmora/plugin-api'
import type { Project } from '@zelmora/project-schema'
import { beforeEach, describe, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { Auth } from '../accounts/accounts.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { RpcError } from '../base/errors.ts'
import { Dispatcher } from '../rpc/dispatch.ts'
import { MethodTable } from '../rpc/method-table.ts'
import { sessionMethods } from '../rpc/methods/session.ts'
import { ClientEvents } from './client-events.ts'
import { ClientSessions } from './client-sessions.ts'
import type { Session } from './session.ts'

const MINUTE = 60_000
const settings = { sessionTimeoutMin: 5, anonymousRole: 'guest' }
const project = { settings } as Project

let clock: TestClock
/** What other parts were asked to do, and what the clients were sent. */
let done: string[]
let events: unknown[]
let audit: AuditLog
let accounts: Auth
/**
 * The wider `state` lets a test put a project in or take it out while the sessions are running.
 */
let parts: ConstructorParameters<typeof ClientSessions>[0] & { state: { project?: Project | undefined } }
let sessions: ClientSessions
let dispatcher: Dispatcher
let methods: MethodTable

beforeEach(() => {
  clock = new TestClock()
  done = []
  events = []
  const db = openMemoryDb()
  audit = new AuditLog(db)
  // The stored "hash" is the secret itself, since these tests are not about hashes.
  const hasher = { hash: async () => '', verify: async (hash: string, secret: string) => hash === secret }
  accounts = new Auth(db, audit, { hasher })
  accounts.setRoles([])

  // Accepts a session or its number because tokens are dropped by number and the rest by session.
  // A missing reason is filtered out, which gives "release 1 logout" but "drop layer 1".
  const note = (what: string) => (session: Session | number, reason?: string) =>
    void done.push(
      [what, typeof session === 'number' ? session : session.id, reason].filter(Boolean).join(' '),
    )
  const stores = { audit, accounts, alarms: { areaOf: (key: string) => (key === 'known' ? 'Line 2' : null) } }
  parts = {
    options: {},
    clock,
    log: { log: (level, message) => done.push(`${level} ${message}`) },
    state: {},
    stores,
    events: undefined as unknown as ClientEvents,
    tokens: { dropSession: note('drop tokens') },
    holds: { releaseHolds: note('release') },
    writes: { endOutputsOf: note('end outputs') },
    overrides: { markFull: () => {}, dropSessionLayer: note('drop layer'), detach: note('forget overrides') },
  }
  // The sessions and the events need each other, so `events` is filled in only afterwards. This
  // works because ClientSessions keeps the `parts` object itself and reads its fields at each
  // call, which also lets tests replace `options` or `state.project` later.
  sessions = new ClientSessions(parts)
  parts.events = new ClientEvents({
    clock,
    state: {},
    sessions,
    tags: { get: () => undefined },
    stores: { alarms: { active: () => [], unknown: () => [] } },
    overrides: { takeGlobal: () => ({}), patchFor: () => undefined },
  })
  methods = new MethodTable()
  methods.add(sessionMethods({ clock, sessions, stores }))
  dispatcher = new Dispatcher({ clock, methods, sessions })
})

/**
 * Numbering starts at 1 for each test, hence the 1 in the expected notes.
 */
const attach = () => sessions.attach({ station: 'panel', send: (frame) => events.push(frame) })

/**
 * Sends one request and insists on exactly one frame in return, so an unasked event during the
 * request fails the test. `more` is spread last and adds fields such as `work`, `heard` or
 * `background`. A refusal is returned as its code, not thrown.
 */
async function ask(session: Session, method: string, params?: unknown, more: Partial<RpcRequest> = {}) {
  const before = events.length
  await dispatcher.handle(session, { id: 7, method, params, ...more } as RpcRequest)
  const [reply, ...others] = events.splice(before) as RpcReply[]
  expect(others).toEqual([])
  expect(reply).toMatchObject({ id: 7 })
  return 'error' in reply! ? reply.error.code : reply!.result
}

test('a piece of work begins with its first step, and ends with its user', async () => {
  const begun: number[] = []
  methods.add({ step: { run: (_session, _params, { begunAt }) => begun.push(begunAt) } })
  const session = attach()
  sessions.signIn(session, { username: 'eva', displayName: 'Eva' })
  const start = clock.monotonic()
  await ask(session, 'step', {}, { work: 1 })
  clock.pass(1000)
  await ask(session, 'step', {}, { work: 2 })
  await ask(session, 'step', {}, { work: 1 })
  sessions.signIn(session, { username: 'max', displayName: 'Max' })
  // Work 1 began under "eva", so it is refused for "max" and its step does not run. That leaves
  // four entries in `begun`, the last from a request without `work`, which begins at the current
  // time.
  expect(await ask(session, 'step', {}, { work: 1 })).toBe('session_ended')
  await ask(session, 'step')
  expect(begun).toEqual([start, start + 1000, start, start + 1000])
})

/** Loads a project with the users "eve" (an engineer) and "bob" (an operator of line 1), as a deploy does. */
function loadProject() {
  accounts.setRoles([
    { id: 'guest', name: 'Guest', permissions: ['view'], areas: [] },
    { id: 'operator', name: 'Operator', permissions: ['view', 'operate'], areas: ['Line 1'] },
  ])
  // Each password is the name with an exclamation mark, which `signIn` relies on.
  const users = { eve: { password: 'eve!' }, bob: { password: 'bob!' } }
  accounts.syncAccounts(
    [
      { username: 'eve', displayName: 'Eve', roles: ['admin'] },
      { username: 'bob', roles: ['operator'] },
    ],
    { format: 'zmcredentials', v: 1, users },
    'test',
  )
  parts.state.project = project
  // Sessions attached earlier keep their old rights until this runs, and it reads `state.project`,
  // so the project has to be set first.
  sessions.refreshAll()
}

const signIn = (session: Session, username: string) =>
  ask(session, 'auth.login', { username, password: `${username}!` })
/**
 * Reads the newest audit row. It must exist, since an empty trail would make the first access
 * throw.
 */
const lastRow = () => {
  const [row] = audit.query({ limit: 1 })
  return [row!.action, row!.user, row!.station, row!.comment]
}

describe('rights', () => {
  const rights = ({ roles, permissions, areas, fresh }: SessionInfo) => [roles, permissions, areas, fresh]

  test('follow the project, the user and the role for nobody', async () => {
    const session = attach()
    const now = () => rights(sessions.sessionInfo(session))
    // Without a project nobody needs a role to view every area, and with no accounts the station
    // counts as fresh.
    expect(now()).toEqual([[], ['view'], ['*'], true])
    loadProject()
    expect(now()).toEqual([['guest'], ['view'], [], false])
    await signIn(session, 'bob')
    expect(now()).toEqual([['operator'], ['view', 'operate'], ['Line 1'], false])

    // The accounts stay when their project cannot be loaded any more, but its roles do not.
    parts.state.project = undefined
    // Bob's account still names "operator", but no such role is defined now, so it yields nothing.
    // He does not fall back to the open view, which is only for sessions without a user.
    accounts.setRoles([])
    sessions.refreshAll()
    expect(now()).toEqual([['operator'], [], [], false])
  })

  test('an anonymous role of "none" gives nothing', () => {
    loadProject()
    // No refresh is needed here, because the session is attached afterwards and works out its
    // rights then.
    parts.state.project = { settings: { ...settings, anonymousRole: 'none' } } as Project
    expect(rights(sessions.sessionInfo(attach()))).toEqual([[], [], [], false])
  })

  test('a client is served although the station could not open its files', () => {
    // Any access to `stores` throws. Attaching without a project or user returns before it needs
    // the accounts, and `isFresh` catches the error and answers false.
    Object.defineProperty(parts, 'stores', {
      get() {
        throw new Error('engine not started')
      },
    })
    expect(rights(sessions.sessionInfo(attach()))).toEqual([[], ['view'], ['*'], false])
  })

  test('a preview has them all and is never fresh', () => {
    parts.options = { previewMode: true }
    const session = attach()
    expect(session.perms.size).toBe(11)
    expect(sessions.sessionInfo(session)).toMatchObject({ roles: ['preview'], areas: ['*'], fresh: false })
    expect(sessions.sessionUser(session)).toBe('studio-preview')
  })

  test('an alarm of another area cannot be touched', async () => {
    loadProject()
    const session = attach()
    await signIn(session, 'bob')
    expect(() => sessions.assertAlarmArea(session, 'known')).toThrow(
      'Area "Line 2" is not assigned to your role',
    )
    expect(() => sessions.assertAlarmArea(session, 'constructor')).toThrow('Unknown alarm')
  })

  test('of a script end with the sign-in that it runs for', async () => {
    loadProject()
    const session = attach()
    await signIn(session, 'bob')
    // Holds the name and session number as a running script would keep them. Eve's rights must not
    // pass to it merely because she uses the same session.
    const caller = { user: 'bob', sessionId: session.id }
    expect(sessions.callerRights(caller)).toMatchObject({ perms: new Set(['view', 'operate']) })
    await signIn(session, 'eve')
    expect(sessions.callerRights(caller)).toEqual({ error: 'bob is no longer signed in on this session' })
    sessions.detach(session)
    expect(sessions.callerRights(caller)).toEqual({ error: 'the session of bob has ended' })
  })
})

describe('signing in and out', () => {
  beforeEach(loadProject)

  test('ends what the user before held, and nothing of the same user', async () => {
    const session = attach()
    // Signing out with nobody signed in is answered normally and notes nothing, as the list two
    // lines on shows.
    expect(await ask(session, 'auth.logout')).toMatchObject({ user: null })
    await signIn(session, 'bob')
    expect(done).toEqual(['release 1 user_change', 'drop layer 1'])
    await signIn(session, 'bob')
    expect(await ask(session, 'auth.login', { username: 'eve', password: 'wrong' })).toBe('bad_credentials')
    expect(sessions.sessionInfo(session).user).toBe('bob')
    done = []
    expect(await ask(session, 'auth.logout')).toMatchObject({ user: null, permissions: ['view'] })
    // Tokens go first, then held outputs, then the override layer. The audit row still names bob
    // because the user is read before being cleared.
    expect(done).toEqual(['drop tokens 1', 'release 1 logout', 'drop layer 1'])
    expect(lastRow()).toEqual(['auth.logout', 'bob', 'panel', undefined])
  })

  test('succeeds at signing out when the audit trail cannot be written', async () => {
    const session = attach()
    await signIn(session, 'eve')
    audit.log = () => {
      throw new Error('disk full')
    }
    expect(await ask(session, 'auth.logout')).toMatchObject({ user: null, permissions: ['view'] })
    // The last entry is "drop layer 1", which follows the failed audit write, so the message is
    // the one before it.
    expect(done.at(-2)).toBe(
      'error auth.logout of eve by eve could not be written to the audit trail: disk full',
    )
  })

  test('a changed account is signed out on every client, which is told', async () => {
    const [first, other, second] = [attach(), attach(), attach()]
    for (const session of [first, second]) await signIn(session, 'bob')
    await signIn(other, 'eve')
    sessions.endUserSessions('bob', 'account removed')
    // Only bob's two clients are told; eve's session in between stays as it was.
    expect(events).toMatchObject([
      { event: 'session', data: { user: null } },
      { event: 'session', data: { user: null } },
    ])
    expect(lastRow()).toEqual(['auth.session_ended', 'bob', 'panel', 'account removed'])
    expect([first.user, other.user, second.user]).toEqual([null, 'eve', null])
  })

  test('a client that tries many names at once keeps no other waiting, and stops when it goes', async () => {
    const [guesser, other] = [attach(), attach()]
    const login = (session: Session, username: string) =>
      dispatcher.handle(session, {
        id: username,
        method: 'auth.login',
        params: { username, password: `${username}!` },
      })
    // All twenty start without waiting for one another, so most are still pending when eve's login
    // is answered.
    const guesses = Array.from({ length: 20 }, (_, number) => login(guesser, `nobody${number}`))
    await login(other, 'eve')
    sessions.detach(guesser)
    await Promise.all(guesses)
    expect(other.user).toBe('eve')
    // Guesses left over after the detach must not be tried, so fewer than five of the twenty may
    // be recorded as failed.
    const tried = audit.query({ limit: 100 }).filter(({ action }) => action === 'auth.login_failed')
    expect(tried.length).toBeLessThan(5)
  })

  // Each row gives a title, the requests in order with null for a sign-out, the expected answers,
  // and the user left at the end. A sign-out overtakes every sign-in still pending before it: for
  // bob, eve, null both logins are answered `session_ended`.
  test.each([
    ['a sign-out after a sign-in', ['bob', null], ['session_ended', null], null],
    [
      'a sign-out after several sign-ins',
      ['bob', 'eve', null],
      ['session_ended', 'session_ended', null],
      null,
    ],
    ['a sign-in after a sign-out', ['bob', null, 'eve'], ['session_ended', null, 'eve'], 'eve'],
    ['a sign-in after another', ['eve', 'bob'], ['eve', 'bob'], 'bob'],
  ])('%s holds, also when nobody waited for the answers', async (_title, users, answers, user) => {
    // The original has to be bound before it is replaced, since the slower version calls it.
    const login = accounts.login.bind(accounts)
    accounts.login = async (...given) => {
      // Ten turns of the event loop per login against one between requests means that later
      // requests arrive while earlier passwords are still being checked.
      for (let turn = 0; turn < 10; turn += 1) await new Promise(setImmediate)
      return login(...given)
    }
    const session = attach()
    const requests: Promise<void>[] = []
    for (const [id, username] of users.entries()) {
      const method = username ? 'auth.login' : 'auth.logout'
      const params = { username, password: `${username}!` }
      requests.push(dispatcher.handle(session, { id, method, params }))
      await new Promise(setImmediate)
    }
    await Promise.all(requests)
    expect(session.user).toBe(user)
    // Replies may arrive in another order than the requests, so they are found by id, which is the
    // index of the request.
    const replies = new Map((events as RpcReply[]).map((reply) => [reply.id, reply]))
    const answer = (reply: RpcReply) =>
      'error' in reply ? reply.error.code : (reply.result as SessionInfo).user
    expect(users.map((_, id) => answer(replies.get(id)!))).toEqual(answers)
    expect(lastRow().slice(0, 2)).toEqual(user ? ['auth.login', user] : ['auth.logout', 'bob'])
  })

  test('a client that goes is no sign-out, and one that went is not signed in', async () => {
    const session = attach()
    const late = signIn(session, 'bob')
    sessions.detach(session)
    sessions.detach(session)
    // The password is accepted only after the client has gone, and `signIn` then leaves the
    // session alone.
    await late
    // The second detach adds nothing, and there is neither a logout reason nor a dropped layer, as
    // nobody was signed in.
    expect(done).toEqual(['release 1 detach', 'end outputs 1', 'drop tokens 1', 'forget overrides 1'])
    expect(session.user).toBeNull()
  })
})

describe('inactivity', () => {
  beforeEach(loadProject)
  // Nothing checks the sessions by itself here, so moving the clock is followed by an explicit
  // check.
  const pass = (ms: number) => {
    clock.pass(ms)
    sessions.checkSessions()
  }

  // Each row gives a title, a method, extra request fields and the user expected after the
  // time-out. Only a request that the user made and was allowed to make prolongs the sign-in.
  test.each([
    ['a ping', 'session.ping', {}, null],
    ['a request of a timer', 'users.roles', { background: true }, null],
    ['a refused request', 'users.list', {}, null],
    ['an unknown request', 'constructor', {}, null],
    ['a request of the user', 'users.roles', {}, 'bob'],
  ])('%s', async (_title, method, more, userAfter) => {
    const session = attach()
    await signIn(session, 'bob')
    const { expiresAt } = sessions.sessionInfo(session)
    expect(expiresAt).toBe(clock.now() + 5 * MINUTE)
    // Exactly five minutes is not yet too long, because the check asks for more than the time-out.
    // The single millisecond further down then decides whether the request in between had counted.
    pass(5 * MINUTE)
    await ask(session, method, undefined, more)
    expect(session.lastSeen).toBe(clock.monotonic())
    expect(sessions.sessionInfo(session).expiresAt === expiresAt).toBe(userAfter === null)
    pass(1)
    expect(session.user).toBe(userAfter)
    if (userAfter === null) expect(lastRow()[0]).toBe('auth.timeout')
  })

  test('what a window confirms by itself keeps no output on', async () => {
    const session = attach()
    const { lastSeen } = session
    pass(1000)
    await ask(session, 'session.taken', { at: 3 }, { background: true })
    // A second has passed, yet `lastSeen` is unchanged, while the confirmed time is stored.
    expect(session).toMatchObject({ lastSeen, takenAt: 3 })
  })

  test('a sign-in lasts its whole time, whoever asked for it', async () => {
    const session = attach()
    // Uses the clock directly so that no check runs. If the sign-in did not restart the idle time,
    // the 60 minutes before it would end bob's session at the next check.
    clock.pass(60 * MINUTE)
    sessions.signIn(session, { username: 'bob', displayName: 'Bob' })
    pass(5 * MINUTE)
    expect(session.user).toBe('bob')
  })

  test('a clock that is set neither ends a sign-in nor prolongs it', async () => {
    const session = attach()
    await signIn(session, 'bob')
    // Corrects the wall clock only. Idle time is measured on the monotonic clock, so an hour
    // forward ends nothing and two hours back grant nothing.
    clock.correct(60 * MINUTE)
    pass(0)
    expect(session.user).toBe('bob')
    clock.correct(-120 * MINUTE)
    pass(5 * MINUTE + 1)
    expect(session.user).toBeNull()
  })
})

describe('a request', () => {
  test('a command that was too long on its way is refused, whatever the wall clocks say', async () => {
    const run = () => 'done'
    methods.add({ 'tags.write': { run }, 'tags.release': { run }, 'project.deploy': { run } })
    const session = attach()
    // Taken from the monotonic clock, so the wall clock correction that follows has no effect. A
    // write 5000 ms old still runs and one of 5001 ms is refused, whereas a release of the same
    // age is accepted.
    const heard = clock.monotonic()
    clock.correct(60 * MINUTE)
    clock.pass(5000)
    expect(await ask(session, 'tags.write', {}, { heard })).toBe('done')
    clock.pass(1)
    expect(await ask(session, 'tags.write', {}, { heard })).toBe('too_late')
    expect(await ask(session, 'tags.release', {}, { heard })).toBe('done')
    // A large project takes its time on a slow line.
    expect(await ask(session, 'project.deploy', {}, { heard })).toBe('done')
    // Without `heard` there is no age to judge, so the write runs.
    expect(await ask(session, 'tags.write')).toBe('done')
  })

  // Each row gives what the method does and the expected answer. A missing result becomes null,
  // and only the code of an RpcError is passed on: ENOENT turns into the plain "error".
  test.each([
    ['nothing', () => undefined, null],
    ['its parameters', (_session: Session, params: unknown) => params, {}],
    ['a refusal', () => Promise.reject(new RpcError('busy', 'Later')), 'busy'],
    ['a system failure', () => Promise.reject(Object.assign(new Error('no'), { code: 'ENOENT' })), 'error'],
    ['a text thrown', () => Promise.reject('no'), 'error'],
  ])('is answered: %s', async (_title, run, answer) => {
    methods.add({ try: { run } })
    // None of these is an object of parameters, and the method receives an empty object instead.
    for (const params of [undefined, null, 'text', ['list']]) {
      expect(await ask(attach(), 'try', params)).toEqual(answer)
    }
  })

  test('of this process gets its result, or a failure with the code', async () => {
    const session = attach()
    await expect(dispatcher.call(session, 'session.ping')).resolves.toBe(clock.now())
    await expect(dispatcher.call(session, 'users.list')).rejects.toMatchObject({
      code: 'forbidden',
      message: 'Permission "user.admin" required',
    })
    // The result goes straight to the caller, so no frame is sent to the client.
    expect(events).toEqual([])
  })

  test('with an id that cannot be sent back does no harm', async () => {
    const session = sessions.attach({ station: 'panel', send: (frame) => void JSON.stringify(frame) })
    // An array nested this deep makes `JSON.stringify` throw when the link sends the reply that
    // carries the id, and `handle` must still resolve.
    const id = JSON.parse('['.repeat(100_000) + ']'.repeat(100_000))
    await expect(dispatcher.handle(session, { id, method: 'session.ping' })).resolves.toBeUndefined()
  })
})
