/*
 * Plays random but seeded runs against a station in memory and looks for any moment at which
 * rights or client state are wrong. BusyStation starts one random action per step without waiting
 * for it, so that sign-ins, project loads and script writes overlap. After a step, and after each
 * timer while time passes, it works out the rights of the sessions anew from the running project
 * and the stored accounts. Now and then it also flushes the events and compares the engine's state
 * with what each Client has built up from events and replies alone.
 */
import type { EngineEvent, EngineEvents, RpcReply, SessionInfo, Vqt } from '@zelmora/plugin-api'
import { ALL_PERMISSIONS, type PackageCredentials, type Project } from '@zelmora/project-schema'
import { expect, test, vi } from 'vitest'
import { newCaller } from '../src/scripts/run-writes.ts'
import type { Session, SessionLink } from '../src/sessions/session.ts'
import { memoryStation } from '../test-support/memory-station.ts'
import { type Dice, manySeeds, nextTimer, playSeeds, settled } from '../test-support/random-runs.ts'
import { element, memoryTag, screen, testProject } from '../test-support/test-project.ts'

const TAGS = ['Level', 'Speed', 'Heat']
const USERS = ['eva', 'max', 'ben']
/**
 * With two passwords a sign-in can pick the wrong one, and a load can change the password of a
 * user who is signed in.
 */
const PASSWORDS = ['old', 'new']
/**
 * The first two screens belong to the area of the same name, while "all" has none.
 */
const SCREENS = ['north', 'south', 'all']
const TEXTS = ['first', 'second']

/** The data as a client receives it as text. */
const received = <Data>(data: Data): Data => JSON.parse(JSON.stringify(data))

/** A client that knows only what the engine has told it. */
class Client {
  readonly session: Session
  /** The password with which the client's user has signed in. */
  password: string | undefined
  /**
   * Holds the tags of which a value has arrived, so a subscribed tag that the project lacks does
   * not show up here.
   */
  tags = new Map<string, Vqt>()
  alarms: EngineEvents['alarms']['active'] = []
  /** Values that scripts set, by their address. */
  overrides = new Map<string, unknown>()
  /**
   * Undefined until the first answer to session.info, which the constructor does not wait for.
   */
  info: SessionInfo | undefined
  readonly #request: (method: string, params?: Record<string, unknown>) => Promise<unknown>

  constructor({ dispatcher, sessions }: ReturnType<typeof memoryStation>, readsText: boolean) {
    // Going through JSON cuts the frame off from the engine's own objects. Otherwise the client
    // would see a later change there without having been told, and a missing event would go
    // unnoticed.
    const link: SessionLink = { station: 'panel', send: (frame) => this.#take(received(frame)) }
    if (readsText) link.sendText = (text) => this.#take(JSON.parse(text))
    this.session = sessions.attach(link)
    // The session goes into each request, so the engine judges it by the rights that the session
    // has at that time.
    this.#request = (method, params) => dispatcher.call(this.session, method, params)
    void this.#askWhoIAm()
  }

  #take(frame: EngineEvent | RpcReply): void {
    // Replies carry no event name. Their results reach the client through the promise of #request
    // instead.
    if (!('event' in frame)) return
    const { data, event } = frame
    if (event === 'tags') this.#takeValues(data)
    else if (event === 'alarms') this.alarms = data.active
    else if (event === 'session') this.info = data
    else if (event === 'ui') this.#takeOverrides(data)
    else if (event === 'project') {
      // The values belong to the project before. #checkClients expects those of the new one to
      // arrive as events after this. Alarms and overrides stay until their own events replace
      // them.
      this.tags.clear()
      // Asks in a later turn of the event loop, not from within the engine's own send.
      setImmediate(() => this.#askWhoIAm())
    }
  }

  #takeValues(values: Record<string, Vqt>): void {
    for (const [name, value] of Object.entries(values)) this.tags.set(name, value)
  }

  #takeOverrides({ clear, full, set }: EngineEvents['ui']): void {
    // The order is full, clear, set: a value that comes in the same event as the clearing of its
    // scope has to survive it.
    if (full) this.overrides.clear()
    for (const scope of clear) {
      // The slash at the end keeps a scope from matching a longer name: "north/" does not fit a
      // screen called "northwest".
      const prefix = `${scope.join('/')}/`
      for (const key of this.overrides.keys()) {
        // The added slash lets a scope of all three parts match its own key. The scope north,
        // first, text gives "north/first/text/", which the bare key "north/first/text" would not
        // start with.
        if (`${key}/`.startsWith(prefix)) this.overrides.delete(key)
      }
    }
    for (const [screenId, elementId, key, value] of set) {
      this.overrides.set(`${screenId}/${elementId}/${key}`, value)
    }
  }

  async #askWhoIAm(): Promise<void> {
    this.info = received(await this.#request('session.info')) as SessionInfo
  }

  async signIn(username: string, password: string): Promise<void> {
    const info = await this.#request('auth.login', { username, password }).catch(() => undefined)
    // A refused sign-in changes nothing here, so the session is still measured by the user and
    // password it had before.
    if (!info) return
    this.info = received(info) as SessionInfo
    this.password = password
  }

  async signOut(): Promise<void> {
    // The password stays as it was, since #checkRights looks at it only while the session has a
    // user.
    this.info = received(await this.#request('auth.logout')) as SessionInfo
  }

  async watch(names: string[]): Promise<void> {
    // A refused subscription counts as one without values, so the map stays as it is.
    const values = await this.#request('tags.subscribe', { names }).catch(() => ({}))
    this.#takeValues(received(values) as Record<string, Vqt>)
  }

  async ignore(names: string[]): Promise<void> {
    const done = await this.#request('tags.unsubscribe', { names }).catch(() => false)
    // After a refusal the values stay, because the session is still subscribed.
    if (done) for (const name of names) this.tags.delete(name)
  }
}

/** Clients of a station whose users, roles and screens change all the time. */
class BusyStation {
  readonly #dice: Dice
  readonly #station = memoryStation({
    scripts: false,
    hasher: {
      hash: async () => '',
      // Compares the stored text as it is, but takes 100 ms for it. Meanwhile a load, a sign-out
      // or a second sign-in can get in between, which is where rights could go wrong.
      verify: (stored, password) =>
        new Promise((resolve) => setTimeout(() => resolve(stored === password), 100)),
    },
  })
  readonly #clients: Client[] = []

  constructor(dice: Dice) {
    this.#dice = dice
  }

  async start(): Promise<void> {
    this.#connect()
    // The first client connects before any project is there. In about one run of five no project
    // is loaded here, so the later clients meet an empty station too.
    if (this.#dice.chance(80)) await this.#load()
    this.#connect()
    this.#connect()
  }

  #connect(): void {
    this.#clients.push(new Client(this.#station, this.#dice.chance(50)))
  }

  async #load(): Promise<void> {
    const { chance, pick, some } = this.#dice
    // Each load draws its users anew, so a signed-in user can lose the account, the password or
    // the roles.
    const users = some(USERS, 80)
    const credentials: PackageCredentials = {
      format: 'zmcredentials',
      v: 1,
      users: Object.fromEntries(users.map((name) => [name, { password: pick(PASSWORDS) }])),
    }
    // About three loads in ten fail when they commit. The sessions are then compared with whatever
    // project and accounts are in force after the failure.
    const fails = chance(30)
    const commit = () => {
      if (fails) throw new Error('disk full')
    }
    const options = { actor: 'cli', source: 'test', credentials, disk: { commit } }
    // The failure is intended, and the checks that follow judge what it leaves behind.
    await this.#station.loader.loadProject(this.#project(users), options).catch(() => {})
  }

  #project(users: string[]): Project {
    const { chance, pick, some } = this.#dice
    // A role can be missing though users or the anonymous setting name it, and one in ten or so
    // comes without "view", so that some sessions may see nothing.
    const roles = some(['operator', 'guest', 'expert'], 80).map((id) => ({
      id,
      name: id,
      permissions: [...(chance(90) ? ['view'] : []), ...some(['operate', 'ack', 'engineer'], 40)],
      areas: pick([['*'], ['north'], ['south'], ['north', 'south'], []]),
    }))
    return testProject({
      settings: {
        sessionTimeoutMin: 1,
        anonymousRole: pick(['guest', 'none']),
        seedUsers: users.map((username) => ({
          username,
          roles: some(['operator', 'guest', 'expert', 'admin'], 35),
        })),
      },
      roles,
      alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
      tags: some(TAGS, 80).map((name) =>
        memoryTag(name, {
          alarms: [{ id: 'HI', type: 'HI', limit: 5, classId: 'process', message: 'High' }],
        }),
      ),
      screens: some(SCREENS, 80).map((id) =>
        screen(
          id,
          TEXTS.map((text) => element(text, 'core.text')),
          id === 'all' ? {} : { area: id },
        ),
      ),
    })
  }

  async step(): Promise<void> {
    const { below, chance, pick } = this.#dice
    // Nothing waits for the action to finish. The next step may begin while a sign-in is still
    // comparing passwords.
    this.#act(pick(this.#clients), pick(TAGS))
    await settled()
    this.#checkRights()
    // Up to 199 ms is about twice what a password check takes, so some sign-ins finish here and
    // others are left half way.
    if (chance(40)) await this.#passes(below(200))
    if (chance(30)) await this.#checkClients()
  }

  #act(client: Client, tag: string): void {
    const { below, pick } = this.#dice
    const { sessions, stores, tags } = this.#station
    // The width of each range is the share of its action: 20 in 100 sign in, 9 load a project, 27
    // run a script and the last 3 let the sessions time out.
    const action = below(100)
    if (action < 20) void client.signIn(pick(USERS), pick(PASSWORDS))
    else if (action < 24) void client.signOut()
    else if (action < 28) {
      sessions.detach(client.session)
      // The client is replaced at once, so there are always three to pick from. The new one starts
      // without any knowledge.
      this.#clients.splice(this.#clients.indexOf(client), 1)
      this.#connect()
    } else if (action < 37) void this.#load()
    else if (action < 50) tags.set(tag, { v: below(10), q: 'good', ts: Date.now() })
    else if (action < 53) tags.markBad([tag], 'CommFailure')
    else if (action < 63) void client.watch([tag, pick(TAGS)])
    else if (action < 66) void client.ignore([tag])
    else if (action < 70) stores.alarms.ack([`${tag}:HI`], 'eva')
    else if (action < 97) this.#runScript(client)
    else {
      // Just longer than the one minute that #project sets as the session timeout.
      vi.advanceTimersByTime(61_000)
      sessions.checkSessions()
    }
  }

  /** Changes the screens for everyone, or for one client. */
  #runScript({ session }: Client): void {
    const { below, pick } = this.#dice
    const { overrides, sessions } = this.#station
    // The caller is made from the user that the session has now, as a script started by this
    // client would have it.
    const caller = newCaller({ user: sessions.sessionUser(session), sessionId: session.id, station: 'panel' })
    const scope = pick(['session', 'global'] as const)
    const address = { scope, screenId: pick(SCREENS), elementId: pick(TEXTS) }
    const text = { ...address, op: 'text', value: String(below(5)) } as const
    // Three of the six choices set a text, so that the resets usually find something to remove.
    const request = pick([
      text,
      text,
      text,
      { ...address, op: 'reset' } as const,
      { scope, op: 'resetAll', screenId: address.screenId } as const,
      { scope, op: 'resetAll' } as const,
    ])
    try {
      overrides.scriptUi(request, 'script', 'live', { caller })
    } catch {
      // The project has no such screen, or the user may not see it.
    }
  }

  async #passes(ms: number): Promise<void> {
    let over = false
    setTimeout(() => {
      over = true
    }, ms)
    // Checks after each timer and not just at the end, because a wrong right may last only from
    // one timer to the next.
    while (!over) {
      await nextTimer()
      this.#checkRights()
    }
  }

  /** Works out the rights of each session from the running project and the stored accounts, and compares them. */
  #checkRights(): void {
    const { state, stores } = this.#station
    // Read straight from the table. The hasher above compares plain text, so a stored hash can be
    // held against the password that the client signed in with.
    const hashOf = stores.db.prepare<[string], string>('SELECT hash FROM users WHERE username = ?').pluck()
    const admin = { id: 'admin', permissions: [...ALL_PERMISSIONS], areas: ['*'] }
    for (const { password, session } of this.#clients) {
      const { areas, id, perms, user } = session
      const at = `session ${id} of ${user}`
      // Fails also when the account is gone, since no row gives undefined. A session must not
      // outlive its user or its password.
      if (user !== null) expect(hashOf.get(user), `password of ${at}`).toBe(password)
      const { project } = state
      // Without a project there are no roles to work from, so only the anonymous sessions are
      // checked: they may view and nothing else.
      if (!project) {
        if (user === null) expect([...perms], at).toEqual(['view'])
        continue
      }
      const roleIds = user === null ? [project.settings.anonymousRole] : stores.accounts.getUser(user)!.roles
      // The project does not list the admin role, so it is added by hand. Role names that match
      // nothing add no rights.
      const held = [...project.roles, admin].filter((role) => roleIds.includes(role.id))
      // Sets make this a union: a user with view and ack from one role and view from another has
      // view and ack.
      expect(perms, `rights of ${at}`).toEqual(new Set(held.flatMap(({ permissions }) => permissions)))
      expect(areas, `areas of ${at}`).toEqual(new Set(held.flatMap((role) => role.areas)))
    }
  }

  /** Compares the state that each client has put together from the events with that of the engine. */
  async #checkClients(): Promise<void> {
    const { events, overrides, sessions, state, stores, tags } = this.#station
    // Whatever waits to be sent has to go out first, or it would look like a difference between
    // client and engine.
    events.flushClients()
    await settled()
    if (!state.project) {
      for (const { session, tags: shown } of this.#clients) {
        // With no project loaded, a client may keep the names it watches, but must not show a
        // value as good for a tag that no longer exists.
        const good = [...session.subs].filter((name) => !tags.get(name) && shown.get(name)?.q === 'good')
        expect(good, `lost tags that client ${session.id} shows as good`).toEqual([])
      }
      return
    }
    const alarms = withoutValues(received(stores.alarms.active()))
    for (const client of this.#clients) {
      const { session } = client
      // Subscribed names without a tag are left out, as a client gets no value for them.
      const watched = [...session.subs].flatMap((name) => {
        const value = tags.get(name)
        return value ? [[name, value] as const] : []
      })
      const sees = overrides.uiVisible(session)
      const { global, sessions: own } = overrides.list()
      // The session's own rows come after the global ones. The Map made from them keeps the last
      // value of a key, so the client's own text wins over the one for everyone.
      const rows = [global, ...own.filter(({ sessionId }) => sessionId === session.id).map((one) => one.rows)]
      const shown = rows
        .flat()
        .filter(({ screenId }) => sees(screenId))
        .map(({ elementId, key, screenId, v }) => [`${screenId}/${elementId}/${key}`, v] as const)
      const at = `of client ${session.id}`
      // Whoever may see nothing is told later.
      if (session.perms.has('view')) expect(client.tags, `tags ${at}`).toEqual(new Map(watched))
      expect(withoutValues(client.alarms), `alarms ${at}`).toEqual(alarms)
      expect(client.overrides, `overrides ${at}`).toEqual(new Map(shown))
      // The expiry is taken out of what is expected. toMatchObject then accepts that the client's
      // info still has one.
      const { expiresAt: _, ...info } = received(sessions.sessionInfo(session))
      expect(client.info, `session ${at}`).toMatchObject(info)
    }
  }

  stop(): void {
    this.#station.stores.db.close()
  }
}

/** Leaves the values out: the list is sent when an alarm changes, and not with each value of its tag. */
const withoutValues = (alarms: EngineEvents['alarms']['active']) =>
  alarms.map(({ value: _, ...alarm }) => alarm)

async function play(dice: Dice): Promise<void> {
  const station = new BusyStation(dice)
  await station.start()
  // Sixty steps on one station let the effects of earlier loads, sign-ins and overrides pile up.
  for (let count = 0; count < 60; count++) await station.step()
  station.stop()
}

test('every session has the rights that its user has at that moment, and every client what the engine holds', () =>
  playSeeds(manySeeds, play))
