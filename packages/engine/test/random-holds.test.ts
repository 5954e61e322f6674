/*
 * Lets random clients hold, pulse and release outputs while the device, the connections, the
 * projects and the clock misbehave. `HoldingPlant` joins a station to a played field: `step` sends
 * one request or causes one fault without waiting for its end, and `#check` then compares the
 * station's holds and alarm with the real outputs. While time passes, the check follows every
 * timer. An output that is on without a reason gets a short grace, kept in `#unexplained`. `stop`
 * comes last: it shuts the parts down, allows no grace any more and compares the audit with the
 * writes that the field saw.
 */
import type { PackageCredentials, Project } from '@zelmora/project-schema'
import { expect, test, vi } from 'vitest'
import type { Session } from '../src/sessions/session.ts'
import { memoryStation } from '../test-support/memory-station.ts'
import { PlayedField, type Reaction } from '../test-support/played-field.ts'
import { type Dice, manySeeds, nextTimer, playSeeds, settled } from '../test-support/random-runs.ts'
import { deviceTag, element, memoryTag, plc, screen, testProject } from '../test-support/test-project.ts'

/** The safe value of each output. */
const SAFE = { Motor: 0, Pump: 0, Speed: 5, Lamp: 0 }
type Output = keyof typeof SAFE
const OUTPUTS = Object.keys(SAFE) as Output[]

/**
 * Named after its output, because `#act` sends the output's name as `elementId`.
 */
const button = (tag: Output, settings: object) =>
  element(tag, 'core.button', { events: { click: [{ type: 'momentary', tag, ...settings }] } })

const coil = (tag: string, address: string, fields: object = {}) =>
  deviceTag(tag, { source: { type: 'device', connectionId: 'plc', address }, ...fields })

/**
 * Each button has other limits: a longest hold, a pulse, a safe value that is not 0, or a pulse
 * and a longest hold together. Lamp lives in the station's memory, without a device.
 */
const document = {
  settings: {
    sessionTimeoutMin: 1,
    seedUsers: [
      { username: 'eva', roles: ['operator'] },
      { username: 'max', roles: ['operator'] },
    ],
  },
  roles: [{ id: 'operator', name: 'Operator', permissions: ['view', 'operate', 'setpoint'], areas: ['*'] }],
  connections: [plc],
  tags: [
    coil('Motor', 'coil:1'),
    coil('Pump', 'coil:2'),
    coil('Speed', 'hr:1', { dataType: 'int16' }),
    memoryTag('Lamp', { dataType: 'bool' }),
  ],
  screens: [
    screen('main', [
      button('Motor', { maxHoldMs: 2000 }),
      button('Pump', { pulseMs: 700 }),
      button('Speed', { safeValue: SAFE.Speed }),
      button('Lamp', { pulseMs: 300, maxHoldMs: 5000 }),
    ]),
  ],
}
/** A project without the pump, and without an account for Max. */
const otherDocument = {
  ...document,
  settings: { ...document.settings, seedUsers: document.settings.seedUsers.slice(0, 1) },
  tags: document.tags.filter(({ name }) => name !== 'Pump'),
}
const credentials: PackageCredentials = { format: 'zmcredentials', v: 1, users: {} }

/** After this time, a second attempt to switch off follows the first. Only when that fails, too, there is an alarm. */
const GRACE_MS = 250

/** Operators, a device and a station, with everything that can go wrong with a held output. */
class HoldingPlant {
  readonly #dice: Dice
  readonly #field = new PlayedField()
  readonly #station = memoryStation({ driverFactory: this.#field.driverFactory, scripts: false })
  /** The connected clients, and whether each gives signs of life. */
  readonly #clients = new Map<Session, boolean>()
  /**
   * Clients that have left. Every later check makes sure that none of them has a hold again, for
   * example from a request that was still under way.
   */
  readonly #gone: Session[] = []
  readonly #timers: NodeJS.Timeout[] = []
  /** Whether the device is quick and takes everything, so that there is no reason for an alarm. */
  readonly #soundDevice: boolean
  /** The output that most events concern. */
  readonly #favourite: Output
  /** By output, since when it is on although nobody holds it and no alarm names it. */
  readonly #unexplained = new Map<Output, number>()
  /**
   * One load at a time: another one asked for meanwhile is skipped.
   */
  #loading = false

  constructor(dice: Dice) {
    this.#dice = dice
    this.#soundDevice = dice.chance(20)
    this.#favourite = dice.pick(OUTPUTS)
    // The field must begin at the safe value. Without an entry Speed would count as 0, which is
    // not 5, and so as left on from the start.
    this.#field.outputs.set('Speed', SAFE.Speed)
  }

  async start(): Promise<void> {
    const { holds, sessions } = this.#station
    await this.#load(testProject(document))
    const every = (ms: number, action: () => void) => this.#timers.push(setInterval(action, ms))
    every(400, () => this.#field.driver?.poll())
    every(500, () => {
      sessions.checkSessions()
      holds.checkHeartbeats()
    })
    // A client that is not alive sends no ping. Unless it is picked for a request, its `lastSeen`
    // grows old and its holds have to end.
    every(1000, () => {
      for (const [session, alive] of this.#clients) if (alive) this.#call(session, 'session.ping')
    })
    for (let count = 0; count < 3; count++) this.#connect()
  }

  /** Sends a client's request, which may be refused at any time. */
  #call(session: Session, method: string, params?: Record<string, unknown>): void {
    this.#station.dispatcher.call(session, method, params).catch(() => {})
  }

  #connect(): void {
    const session = this.#station.sessions.attach({ station: 'panel', send: () => {} })
    this.#clients.set(session, true)
    this.#signIn(session)
  }

  #signIn(session: Session): void {
    const username = this.#dice.pick(['eva', 'max'])
    // Only a change of user has to end the holds. When the same user signs in again, nothing is
    // expected of them.
    const isOther = session.user !== username
    this.#station.sessions.signIn(session, { username, displayName: username })
    if (isOther) this.#expectNoHolds(session)
  }

  #expectNoHolds({ id }: Session): void {
    expect(this.#station.holds.list(id), `holds of session ${id}`).toEqual([])
  }

  async #load(project: Project, fails = false): Promise<void> {
    if (this.#loading) return
    this.#loading = true
    // A failing load gets as far as its commit, where the error stands for a full disk. The
    // station has to keep its duties then, too.
    const commit = () => {
      if (fails) throw new Error('disk full')
    }
    const options = { actor: 'cli', source: 'test', credentials, disk: { commit } }
    await this.#station.loader.loadProject(project, options).catch(() => {})
    this.#loading = false
  }

  async step(): Promise<void> {
    const { below, chance, pick } = this.#dice
    // Most events go to one output, so that holds, releases and faults meet there instead of
    // spreading over four.
    this.#act(pick([...this.#clients.keys()]), chance(60) ? this.#favourite : pick(OUTPUTS))
    await settled()
    this.#check()
    if (chance(50)) await this.#passes(below(pick([20, 600, 600, 6000])))
  }

  #act(session: Session, tag: Output): void {
    const { below, chance, pick } = this.#dice
    const { drivers, sessions, state } = this.#station
    const { bad, driver } = this.#field
    const action = below(100)
    if (action < 35) this.#call(session, 'tags.hold', { name: tag, screenId: 'main', elementId: tag })
    // The safe value of a pulse is always off.
    else if (action < 42) {
      // Speed rests at 5 and not at off, so its pulses go to Motor.
      this.#call(session, 'tags.pulse', { name: tag === 'Speed' ? 'Motor' : tag, ms: below(2000) })
    } else if (action < 52) this.#call(session, 'tags.release', { name: tag })
    else if (action < 54) this.#call(session, 'tags.releaseAll')
    else if (action < 57) this.#call(session, 'tags.write', { name: tag, value: SAFE[tag] })
    else if (action < 61) this.#signIn(session)
    else if (action < 64) {
      this.#call(session, 'auth.logout')
      // The logout was not awaited: the holds must be gone as soon as the call returns.
      this.#expectNoHolds(session)
    } else if (action < 68) this.#clients.set(session, !this.#clients.get(session))
    else if (action < 71) {
      sessions.detach(session)
      this.#clients.delete(session)
      this.#gone.push(session)
      // A new client takes the place of the one that left, so there are three at any time and
      // `pick` has one to choose.
      this.#connect()
    } else if (action < 78) this.#changeDevice()
    else if (action < 88) {
      // `delete` tells whether the tag was in the set, so the same action puts it in and takes it
      // out. The poll lets the station see this at once, not up to 400 ms later.
      if (!bad.delete(tag)) bad.add(tag)
      driver?.poll()
    } else if (action < 90) {
      if (!this.#soundDevice) driver?.crash()
    } else if (action < 91) {
      if (!this.#soundDevice) void drivers.restart('plc').catch(() => {})
    } else if (action < 97) {
      // When the running project fails to load again, the station is left without one.
      const same = chance(10) && state.project
      // Not awaited, so clients go on asking while the project loads.
      void this.#load(same || testProject(pick([document, otherDocument])), chance(30))
    } else vi.setSystemTime(Date.now() + pick([-1, 1]) * 3_600_000)
  }

  #changeDevice(): void {
    const { below, pick } = this.#dice
    const good: Omit<Reaction, 'ms'> = { takes: true, answer: 'ok' }
    const failures: Omit<Reaction, 'ms'>[] = [
      { takes: false, answer: 'refused' },
      { takes: false, answer: 'none' },
      { takes: true, answer: 'none' },
    ]
    // A sound device answers within 50 ms, well inside the grace. The others may take up to 3 s.
    const slowest = this.#soundDevice ? 50 : pick([10, 300, 3000])
    // Two of the four choices only succeed, one mixes success with the three failures, and one
    // only fails. The reaction is drawn anew for each call of `react`.
    const reactions = this.#soundDevice ? [good] : pick([[good], [good], [good, ...failures], failures])
    this.#field.react = () => ({ ms: below(slowest), ...pick(reactions) })
  }

  async #passes(ms: number): Promise<void> {
    let over = false
    setTimeout(() => {
      over = true
    }, ms)
    // Checks after every timer, so that a wrong state which a later timer would mend is seen as
    // well.
    while (!over) {
      await nextTimer()
      this.#check()
    }
  }

  #check(graceMs = GRACE_MS): void {
    const { holds } = this.#station
    // Not taken from `Date`, which some events move by an hour.
    const now = performance.now()
    for (const session of this.#gone) this.#expectNoHolds(session)
    for (const session of this.#clients.keys()) {
      // The station looks for silent clients twice a second.
      if (now - session.lastSeen > holds.heartbeatMs + 500) this.#expectNoHolds(session)
    }
    // One client's hold is enough: an output that two have held may stay on after the first lets
    // go.
    const held = new Set([...this.#clients.keys()].flatMap(({ id }) => holds.list(id).map(({ tag }) => tag)))
    const alarm = this.#alarm()
    if (this.#soundDevice) expect(alarm).toEqual([])

    for (const tag of OUTPUTS) {
      const explained = held.has(tag) || alarm.includes(tag)
      // Any reason ends the count, and the next unexplained time starts from zero.
      if (explained || this.#isSafe(tag) || this.#field.isBusy(tag)) {
        this.#unexplained.delete(tag)
        continue
      }
      const since = this.#unexplained.get(tag) ?? now
      this.#unexplained.set(tag, since)
      // An output first seen at 1000 ms may be on until 1250 ms. With a grace of -1 it fails at
      // first sight, since 0 is already more.
      if (now - since > graceMs) throw new Error(`${tag} is on, and nobody holds it or is told`)
    }
  }

  #isSafe(tag: Output): boolean {
    // Lamp has no device, so the station's own value counts. For the others it is what the field
    // really has, not what the station believes. A missing value and `false` both count as 0.
    const value = tag === 'Lamp' ? this.#station.tags.get(tag)?.v : this.#field.outputs.get(tag)
    return Number(value ?? 0) === SAFE[tag]
  }

  /** The outputs that the alarm on held outputs names. */
  #alarm(): string[] {
    const { sub, v } = this.#station.tags.get('$System.HeldReleaseFailed')!
    // The alarm is on exactly when it names something.
    expect(v).toBe(sub !== undefined)
    return sub?.split(', ') ?? []
  }

  /** Stops the parts in the order in which the engine stops them. */
  async stop(): Promise<void> {
    const { drivers, holds, loader, stores } = this.#station
    const { pick } = this.#dice
    // From here on no poll, ping or heartbeat check helps: the stop has to manage without them.
    for (const timer of this.#timers) clearInterval(timer)
    loader.stop()
    let stopped = false
    void holds
      .releaseEverything('stop')
      .then(() => drivers.stopAll())
      .then(() => {
        stopped = true
      })
    await settled()
    // Holds asked for during the stop must not leave an output on either.
    while (!stopped) {
      // The clients have not been told of the stop yet.
      this.#call(pick([...this.#clients.keys()]), 'tags.hold', { name: pick(OUTPUTS) })
      await nextTimer()
    }
    await settled()
    this.#check(-1)
    // Reads the audit from the database, so it has to come before the close.
    this.#checkAudit()
    stores.db.close()
  }

  /** Each write that a driver was given has one row, which says what the driver answered. */
  #checkAudit(): void {
    const rows = this.#station.stores.audit
      .query({ action: 'tag.write', limit: 100_000 })
      .filter(({ action, comment, target }) => {
        // Leaves out the rows of writes that no driver was given: refused ones, those to a
        // disabled connection, and those to Lamp.
        return action !== 'tag.write_refused' && comment !== 'connection disabled' && target !== 'Lamp'
      })
      .map(({ action, comment, newValue, target }) => {
        return `${target} ${newValue} ${action === 'tag.write' ? 'ok' : comment}`
      })
    const writes = this.#field.writes.map(({ outcome, tag, value }) => `${tag} ${value} ${outcome}`)
    // Both sides are lines such as `Speed 5 ok`. They are sorted because only their number and
    // content must agree, not their order.
    expect(rows.sort()).toEqual(writes.sort())
  }
}

async function play(dice: Dice): Promise<void> {
  const plant = new HoldingPlant(dice)
  await plant.start()
  for (let count = 0; count < 60; count++) await plant.step()
  await plant.stop()
}

test('an output that nobody holds goes off, or the alarm names it, whatever happens', () =>
  playSeeds(manySeeds, play))

// Plays one fixed seed under the name of its fault, whichever seeds `manySeeds` has.
test.each([['a project without the output fails to load after the output stayed on', 55]])(
  'the same when %s',
  (_fault, seed) => playSeeds([seed], play),
)
