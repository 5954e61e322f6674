import { expect, test, vi } from 'vitest'
import { RunOutputs } from '../src/scripts/run-outputs.ts'
import { newCaller, writeForRun } from '../src/scripts/run-writes.ts'
import { reading } from '../test-support/played-device.ts'
import { type Dice, manySeeds, nextTimer, playSeeds, settled } from '../test-support/random-runs.ts'
import { deviceTag, plc } from '../test-support/test-project.ts'
import { writeStation } from '../test-support/write-station.ts'

const TAGS = ['Speed', 'Level'] as const
const document = { connections: [plc], tags: TAGS.map((tag) => deviceTag(tag, { dataType: 'int32' })) }

interface Asked {
  tag: string
  by: 'person' | 'script'
  /** When the press or the run began, and when this very write was asked for. */
  begunAt: number
  askedAt: number
}

/** People whose lists of actions take their time, and scripts that write more than their device can take. */
class BusyPlant {
  readonly #dice: Dice
  readonly #station = writeStation(document)
  readonly #actor = this.#station.sessions.sessionActor(this.#station.signIn('eva'))
  /** By the value, which each write has for its own. */
  readonly asked = new Map<number, Asked>()
  readonly refused = new Set<number>()

  constructor(dice: Dice) {
    this.#dice = dice
    const { device, tags } = this.#station
    for (const tag of TAGS) tags.applyRaw(tag, reading(0))
    const longest = dice.pick([20, 300, 3000])
    device.respond = () => new Promise((resolve) => setTimeout(() => resolve(undefined), dice.below(longest)))
  }

  /** The values in the order in which they were sent to the device. */
  get sent(): number[] {
    return this.#station.device.written.map(([, value]) => value as number)
  }

  press(): void {
    const { below } = this.#dice
    const begunAt = performance.now()
    for (let step = below(4); step >= 0; step -= 1) {
      setTimeout(() => this.#write('person', begunAt), step * below(1000))
    }
  }

  runScript(): void {
    const begunAt = performance.now()
    const scriptId = this.#dice.pick(['fill', 'guard'])
    for (let count = this.#dice.below(20); count >= 0; count -= 1) this.#write('script', begunAt, scriptId)
  }

  #write(by: Asked['by'], begunAt: number, scriptId?: string): void {
    const tag = this.#dice.pick(TAGS)
    const value = this.asked.size + 1
    const askedAt = performance.now()
    this.asked.set(value, { tag, by, begunAt, askedAt })
    const request = { tag, value, begunAt, correlationId: String(value) }
    const write =
      by === 'person'
        ? { ...request, actor: this.#actor, source: { kind: 'ui' } as const }
        : { ...request, askedAt, actor: { user: 'system' }, source: { kind: 'script', scriptId } as const }
    this.#station.writes.writeTag(write).catch(() => this.refused.add(value))
  }
}

test('nothing replaces what somebody has set since it was begun, and what is newest arrives', async () => {
  await playSeeds(manySeeds, async (dice) => {
    const plant = new BusyPlant(dice)
    for (let event = 0; event < 12; event += 1) {
      if (dice.chance(60)) plant.press()
      else plant.runScript()
      for (let timer = dice.below(8); timer > 0; timer -= 1) await nextTimer()
    }
    const { asked, refused } = plant
    while (plant.sent.length + refused.size < asked.size) await nextTimer()

    for (const tag of TAGS) {
      const sent = plant.sent
        .map((value) => ({ value, ...asked.get(value)! }))
        .filter((one) => one.tag === tag)
      for (const [index, later] of sent.entries()) {
        for (const earlier of sent.slice(0, index)) {
          const what = `${later.value} after ${earlier.value}`
          if (earlier.by === 'person') expect(later.begunAt, what).toBeGreaterThanOrEqual(earlier.begunAt)
          else if (later.by === 'script') expect(later.askedAt, what).toBeGreaterThanOrEqual(earlier.askedAt)
        }
      }
      const people = [...asked].filter(([, one]) => one.tag === tag && one.by === 'person')
      const newest = Math.max(...people.map(([, { begunAt }]) => begunAt))
      for (const [value, { begunAt }] of people) if (begunAt === newest) expect(plant.sent).toContain(value)
    }
  })
})

/** What an operator's sequence is about to write, in the order of all sequences. */
type Statement = [work: number, tag: string, value: number]

/** A place belongs to the newest work that has set it. From older work it only takes a 0. */
function belongingToNewest(statements: readonly Statement[]): Statement[] {
  const owners = new Map<string, number>()
  return statements.filter(([work, tag, value]) => {
    const owner = owners.get(tag) ?? work
    if (work < owner && value !== 0) return false
    owners.set(tag, Math.max(work, owner))
    return true
  })
}

test('whatever sequences operators start beside each other, each place belongs to the newest', async () => {
  await playSeeds(manySeeds, async (dice) => {
    // Each look at the clock finds a later time, as with real ones: one that stands still hides what comes first.
    let looks = 0
    const clock = { now: Date.now, monotonic: () => performance.now() + ++looks * 1e-6 }
    const station = writeStation(document, { clock })
    for (const tag of TAGS) station.tags.applyRaw(tag, reading(0))
    const statements: Statement[] = []
    const unused = { cutOffScripts: { add() {} } as never, failures: { report() {} } as never }
    const press = (work: number) => {
      const session = station.signIn(dice.pick(['ann', 'ben']))
      const caller = newCaller({ user: session.user!, sessionId: session.id, station: 'panel' })
      const run = { begunAt: clock.monotonic(), caller, outputs: new RunOutputs('action') }
      const goOn = (steps: number) => {
        // More at once would wait for their turn, and so change the order.
        for (let count = dice.below(3); count > 0; count -= 1) {
          const tag = dice.pick(TAGS)
          const value = dice.chance(33) ? 0 : statements.length + 1
          statements.push([work, tag, value])
          writeForRun(station, run, { tag, value, scriptId: 'sequence' }, unused)
        }
        if (steps > 0) setTimeout(() => goOn(steps - 1), 10 + dice.below(300))
      }
      goOn(dice.below(5))
    }
    for (let work = 0; work < 8; work += 1) {
      press(work)
      await settled()
      for (let timer = dice.below(4); timer > 0; timer -= 1) await nextTimer()
    }
    while (vi.getTimerCount() > 0) await nextTimer()
    await settled()
    for (const name of TAGS) {
      const meant = belongingToNewest(statements).filter(([, tag]) => tag === name)
      const told = station.device.written.filter(([tag]) => tag === name)
      expect(told.map(([, value]) => value)).toEqual(meant.map(([, , value]) => value))
    }
  })
})
