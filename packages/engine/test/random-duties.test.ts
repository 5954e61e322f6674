/*
 * Lets one station live through random projects, sessions, writes, device moods and engine deaths,
 * and checks that no output goes off while somebody wants it on, and that none stays on without a
 * reason. `Field` keeps the outputs while engines come and go around it. `LongLife` starts an
 * engine, takes one weighted action per step, lets time pass and then checks. What must stay on is
 * a set of addresses, filled by lasting writes and by the other panel. `start` comes before the
 * steps, and `end` waits a minute before it judges whatever is still on.
 */
import type { TagValue } from '@zelmora/plugin-api'
import type { PackageCredentials, Project } from '@zelmora/project-schema'
import { test } from 'vitest'
import type { DriverFactory } from '../src/connections/driver-process.ts'
import type { EngineParts } from '../src/engine-parts.ts'
import type { Session } from '../src/sessions/session.ts'
import type { WriteResult } from '../src/writes/write-request.ts'
import { memoryNotes, memoryStation } from '../test-support/memory-station.ts'
import { PlayedDevice } from '../test-support/played-device.ts'
import { type Dice, manySeeds, nextTimer, playSeeds } from '../test-support/random-runs.ts'
import { deviceTag, plc, testProject } from '../test-support/test-project.ts'

const MOTOR = 'hr:1.0'
const PUMP = 'hr:1.1'
/**
 * Pump and Drive lead to the same register. Expectations are therefore kept by address: an output
 * switched on as Pump is still wanted after the project that calls it Drive was loaded.
 */
const ADDRESSES: Record<string, string> = { Motor: MOTOR, Pump: PUMP, Drive: PUMP }

const projectOf = (...tags: string[]) =>
  testProject({
    settings: { seedUsers: [{ username: 'eva', roles: ['operator'] }] },
    roles: [{ id: 'operator', name: 'Operator', permissions: ['view', 'operate', 'setpoint'], areas: ['*'] }],
    connections: [plc],
    tags: tags.map((name) =>
      deviceTag(name, { source: { type: 'device', connectionId: 'plc', address: ADDRESSES[name]! } }),
    ),
  })
/** Three projects. In the second the pump has another name, and the third has no pump. */
const PROJECTS = [projectOf('Motor', 'Pump'), projectOf('Motor', 'Drive'), projectOf('Motor')]
const credentials: PackageCredentials = { format: 'zmcredentials', v: 1, users: {} }

type Mood = 'well' | 'refuses' | 'frozen' | 'away'

/** A device that goes on when its drivers end, and another panel that writes the same register. */
class Field {
  readonly #dice: Dice
  /**
   * Belongs to the device and not to a driver, so the next engine meets the values that the last
   * one left.
   */
  readonly outputs = new Map<string, TagValue>()
  /** Whether the other panel puts back the values that it has read before. */
  putsBack = false
  /**
   * Writes that were given to a driver and have no answer yet. `#isQuiet` waits until there are
   * none.
   */
  waiting = 0
  readonly #answerMs: number
  #mood: Mood = 'well'
  /**
   * The newest driver. An older one compares itself with it to find out that it has ended.
   */
  #driver: PlayedDevice | undefined

  constructor(dice: Dice) {
    this.#dice = dice
    this.#answerMs = dice.pick([5, 300])
  }

  /**
   * A new driver takes the place of the last one at once. Writes still under way at the older one
   * then fail, and it no longer polls.
   */
  readonly driverFactory: DriverFactory = (...given) => {
    const driver = new PlayedDevice(...given)
    this.#driver = driver
    driver.silent = true
    driver.start = () => driver.report(this.#mood === 'away' ? 'error' : 'connected')
    driver.write = async ([item]) => {
      this.waiting += 1
      const error = await this.#write(driver, item!.address, item!.value as TagValue)
      this.waiting -= 1
      return [{ id: item!.id, ok: error === undefined, error }]
    }
    return driver
  }

  async #write(driver: PlayedDevice, address: string, value: TagValue): Promise<string | undefined> {
    if (driver !== this.#driver || driver.status !== 'connected') return 'driver not running'
    // Noted before the wait, so a write that met a frozen device times out after 5 s even if the
    // device has recovered since. The other moods count as they are after the wait.
    const isFrozen = this.#mood === 'frozen'
    await new Promise((resolve) => setTimeout(resolve, isFrozen ? 5000 : this.#answerMs))
    if (driver !== this.#driver) return 'driver exited'
    if (isFrozen || this.#mood !== 'well') return 'write timeout'
    const before = this.outputs.get(address)
    this.outputs.set(address, value)
    // The other panel had read the output as on. Off is then written and answered as done, but 3
    // ms later the output is on again.
    if (this.putsBack && before === true && this.#dice.chance(40)) {
      setTimeout(() => this.outputs.set(address, true), 3)
    }
    return undefined
  }

  isWell = (): boolean => this.#mood === 'well'

  become(mood: Mood): void {
    this.#mood = mood
    // A device that refuses or is frozen still counts as connected. Only one that is away shows an
    // error.
    const status = mood === 'away' ? 'error' : 'connected'
    if (this.#driver?.status !== status) this.#driver?.report(status)
  }

  /** The engine's process has ended, and its drivers with it. */
  disconnect(): void {
    this.#driver = undefined
  }

  poll(): void {
    if (this.#driver?.status !== 'connected' || this.#mood === 'frozen') return
    const ts = Date.now()
    this.#driver.emit(
      'values',
      this.#driver.items.map(({ address, id }) => {
        // An output that was never written reads as off.
        return { id, v: this.outputs.get(address) ?? false, q: 'good', ts }
      }),
    )
  }
}

/** One station through its projects, and through engines that die and lose their database. */
class LongLife {
  readonly #dice: Dice
  readonly #field: Field
  /**
   * Each engine gets this same object for its notes on held outputs, so the next one can find what
   * a dead one had noted.
   */
  readonly #disk = {}
  #parts!: EngineParts
  #session!: Session
  #project: Project = PROJECTS[0]!
  #timers: NodeJS.Timeout[] = []
  /** Whether scripts switch off in any weather. No other panel then puts old values back, which only holds look for. */
  readonly #hasScripts: boolean
  /** Addresses of outputs that somebody has switched on to stay on. */
  readonly #wanted = new Set<string>()

  constructor(dice: Dice) {
    this.#dice = dice
    this.#field = new Field(dice)
    this.#hasScripts = dice.chance(50)
  }

  /**
   * Also starts the next engine after a death, with the same field, the same disk and the project
   * that was loaded last.
   */
  async start(): Promise<void> {
    const heldOutputs = memoryNotes(undefined, this.#disk)
    const { driverFactory } = this.#field
    this.#parts = memoryStation({ heldOutputs, driverFactory, scripts: false })
    await this.#load(this.#project)
    this.#signIn()
    const { holds } = this.#parts
    this.#timers = [setInterval(() => this.#field.poll(), 500), setInterval(() => holds.returnLeftOn(), 500)]
  }

  /**
   * Releases no hold first, as with a process that is killed. The timers must end too, or they
   * would go on beside those of the next engine.
   */
  #die(): void {
    for (const timer of this.#timers) clearInterval(timer)
    this.#field.disconnect()
    this.#parts.stores.heldOutputs.close()
  }

  /**
   * The earlier session is not detached and may still have holds, which is why `#letGo` goes
   * through all sessions.
   */
  #signIn(): void {
    const { sessions } = this.#parts
    this.#session = sessions.attach({ station: 'panel', send: () => {} })
    sessions.signIn(this.#session, { username: 'eva', displayName: 'eva' })
  }

  async #load(project: Project, disk?: { commit(): void }): Promise<void> {
    this.#project = project
    const options = { actor: 'cli', source: 'test', credentials, ...(disk && { disk }) }
    await this.#done(this.#parts.loader.loadProject(project, options))
  }

  async step(): Promise<void> {
    const { below, chance, pick } = this.#dice
    const tag = pick(this.#project.tags).name
    const action = below(100)
    if (action < 30) await this.#hold(tag)
    else if (action < 50) this.#parts.holds.release(this.#session.id, { tag })
    else if (action < 55) this.#signIn()
    else if (action < 62) await this.#writeForGood(tag, chance(70))
    else if (action < 65) await this.#switchOnElsewhere(tag)
    else if (action < 72 && this.#hasScripts) await this.#switchOffByScript(tag)
    else {
      // Without scripts, the numbers 65 to 71 end up here as well, so the mood is drawn anew for
      // 10 numbers of 100 instead of 3.
      if (action < 75) this.#field.become(pick<Mood>(['well', 'well', 'refuses', 'frozen', 'away']))
      else if (action < 80) this.#field.putsBack = !this.#field.putsBack && !this.#hasScripts
      else if (action < 90) await this.#load(pick(PROJECTS), { commit() {} })
      else {
        this.#die()
        await this.#passes(20)
        await this.start()
      }
    }
    await this.#passes(below(pick([20, 600, 6000])))
    this.#checkWanted()
  }

  /**
   * Somebody holds the output now. Where a device reads as on whatever is written, it cannot be told whether the output
   * was on before.
   */
  async #hold(tag: string): Promise<void> {
    if (this.#wanted.has(ADDRESSES[tag]!)) return
    // Not awaited, so that a release, a new project or the engine's death can come while the hold
    // is still being worked on.
    this.#parts.dispatcher.call(this.#session, 'tags.hold', { name: tag }).catch(() => {})
  }

  async #writeForGood(tag: string, value: boolean): Promise<void> {
    if (!this.#field.isWell() || this.#field.putsBack) return
    // Holds go first, and their writes must be answered before the new one. Otherwise a late
    // switching off could replace the value that is to stay.
    this.#letGo()
    await this.#isQuiet()
    const { ok } = await this.#writeByScript(tag, value)
    await this.#isQuiet()
    const address = ADDRESSES[tag]!
    if (ok && this.#field.outputs.get(address) !== value)
      throw new Error(`${address} did not stay as written`)
    if (ok && value) this.#wanted.add(address)
    else this.#wanted.delete(address)
    // Waits until the new value was read.
    await this.#passes(700)
  }

  #writeByScript(tag: string, value: boolean): Promise<WriteResult> {
    const source = { kind: 'script' } as const
    const request = { tag, value, actor: { user: 'system' }, source, correlationId: '' }
    return this.#done(this.#parts.writes.writeTag(request))
  }

  /** A script ends what it knows to be on, whether its device takes that or not. */
  async #switchOffByScript(tag: string): Promise<void> {
    if (this.#parts.tags.get(tag)?.v !== true) return
    // Taken out whatever the write brings. If the device refuses and the output stays on, `end`
    // then accepts that only when the alarm names it.
    this.#wanted.delete(ADDRESSES[tag]!)
    await this.#writeByScript(tag, false)
  }

  /** Somebody switches an output on at the other panel. It is to stay on, and no hold of this station concerns it. */
  async #switchOnElsewhere(tag: string): Promise<void> {
    this.#letGo()
    await this.#isQuiet()
    // Longer than the 500 ms between two polls and between two calls of `returnLeftOn`, so each
    // has had a turn.
    await this.#passes(700)
    // With a note left, the station still has an output to switch off, and could rightly do so
    // after the other panel has switched it on.
    if (this.#parts.stores.heldOutputs.notes.length > 0) return
    this.#field.outputs.set(ADDRESSES[tag]!, true)
    this.#wanted.add(ADDRESSES[tag]!)
  }

  async #isQuiet(): Promise<void> {
    // Waits at least once, even when nothing is under way, to give a write that was just asked for
    // the time to reach the device.
    do await this.#passes(100)
    while (this.#field.waiting > 0)
  }

  #letGo(): void {
    const { holds, sessions } = this.#parts
    for (const session of sessions.all()) holds.releaseHolds(session, 'client')
  }

  /** Lets time pass until the work is done. */
  async #done<Result>(work: Promise<Result>): Promise<Result> {
    let over = false
    const done = work.finally(() => {
      over = true
    })
    // The work may itself wait for timers, such as a write for its 300 ms, so they are run one by
    // one until it ends. A failure ends the loop too, and reaches the caller through `done`.
    while (!over) await nextTimer()
    return done
  }

  #passes(ms: number): Promise<void> {
    return this.#done(new Promise((resolve) => setTimeout(resolve, ms)))
  }

  #checkWanted(): void {
    for (const address of this.#wanted) {
      if (this.#field.outputs.get(address) !== true) throw new Error(`${address} was switched off`)
    }
  }

  async end(): Promise<void> {
    // In the other runs the device keeps its last mood, so an output may be impossible to switch
    // off, and the alarm has to name it.
    if (this.#dice.chance(70)) this.#field.become('well')
    this.#letGo()
    await this.#passes(61_000)
    this.#checkWanted()
    const alarm = this.#parts.tags.get('$System.HeldReleaseFailed')?.sub?.split(', ') ?? []
    for (const [address, value] of this.#field.outputs) {
      // Compared by address, since the alarm gives names: both Pump and Drive explain `hr:1.1`.
      const isNamed = alarm.some((name) => ADDRESSES[name] === address)
      if (value === true && !this.#wanted.has(address) && !isNamed) {
        throw new Error(`${address} is on, and nobody wants it or is told`)
      }
    }
    this.#die()
  }
}

test('an output is off, wanted or named by the alarm, whatever projects and engines come and go', () =>
  playSeeds(manySeeds, async (dice) => {
    const station = new LongLife(dice)
    await station.start()
    for (let count = 0; count < 40; count++) await station.step()
    await station.end()
  }))
