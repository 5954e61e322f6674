import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { EngineLink } from './engine-link.ts'
import {
  DEVICES,
  FIRST_OVERTAKEN_VALUE,
  FIRST_VAIN_VALUE,
  OPERATORS,
  OUTPUTS,
  outputName,
  SETPOINTS,
  setpointName,
  tagName,
} from './plant.ts'
import { logLine } from './retained-values.ts'
import type { Witness } from './witness.ts'

type Random = (limit: number) => number

export interface OperatorSettings {
  address: string
  random: Random
  witness: Witness
  /** The numbers of the tags that this operator watches. */
  watched: readonly number[]
  index: number
  /** The average pause between two actions. */
  pauseMs: number
}

/** A client of the station that works on without end, and comes back whenever it loses the engine. */
export class Operator {
  readonly #settings: OperatorSettings
  #link: EngineLink | undefined
  #state: 'working' | 'resting' | 'gone' = 'working'
  #isActing = false
  #lists = 0
  readonly #finished: Promise<void>

  constructor(settings: OperatorSettings) {
    this.#settings = settings
    this.#finished = this.#work()
  }

  /** Waits until the present action has ended, and begins no other one. */
  async rest(): Promise<void> {
    this.#state = 'resting'
    while (this.#isActing) await pause(20)
  }

  goOn(): void {
    this.#state = 'working'
  }

  leave(): Promise<void> {
    this.#state = 'gone'
    this.#link?.close()
    return this.#finished
  }

  async #work(): Promise<void> {
    const { pauseMs, random } = this.#settings
    while (this.#state !== 'gone') {
      await pause(random(2 * pauseMs))
      if (this.#state !== 'working') continue
      this.#isActing = true
      // An action that was refused or lost was not acknowledged, so that nothing has to be found of it later.
      await this.#act().catch(() => {})
      this.#isActing = false
    }
    this.#link?.close()
  }

  async #act(): Promise<void> {
    const { random } = this.#settings
    const link = await this.#connected()
    const device = DEVICES[random(DEVICES.length)]!
    const output = outputName(device, random(OUTPUTS))
    const setpoint = setpointName(device, random(SETPOINTS))
    switch (random(6)) {
      case 0:
        return this.#write(link, setpoint, random(FIRST_OVERTAKEN_VALUE))
      case 1:
        return this.#nextBatch(link)
      case 2:
        return this.#pulse(link, output)
      case 3:
        return this.#hold(link, output)
      case 4:
        return this.#read(link)
      case 5:
        return this.#overtake(link, setpoint)
    }
  }

  async #connected(): Promise<EngineLink> {
    if (this.#link?.isOpen) return this.#link
    const { address, watched, witness } = this.#settings
    const link = await EngineLink.open(address)
    this.#link = link
    link.onTags = (values) => witness.saw(values)
    witness.saw(await link.call('tags.subscribe', { names: watched.map(tagName) }))
    return link
  }

  async #write(link: EngineLink, name: string, value: number): Promise<void> {
    const cid = randomUUID()
    await link.call('tags.write', { name, value, cid })
    this.#settings.witness.writes.set(cid, name)
  }

  /** Sets a value while a list of actions runs, whose next step would replace it. */
  async #overtake(link: EngineLink, name: string): Promise<void> {
    const { index, random, witness } = this.#settings
    this.#lists += 1
    const list = { work: this.#lists }
    await link.call('tags.write', { name: 'Batch', value: 0 }, list)
    await this.#write(link, name, random(FIRST_OVERTAKEN_VALUE))
    const value =
      FIRST_OVERTAKEN_VALUE + ((index + OPERATORS * this.#lists) % (FIRST_VAIN_VALUE - FIRST_OVERTAKEN_VALUE))
    witness.vain.add(logLine(name, value))
    await link.call('tags.write', { name, value }, list)
  }

  async #nextBatch(link: EngineLink): Promise<void> {
    const { random, witness } = this.#settings
    const batch = 1 + random(2 ** 31)
    await this.#write(link, 'Batch', batch)
    witness.batches.add(batch)
  }

  async #pulse(link: EngineLink, name: string): Promise<void> {
    const cid = randomUUID()
    await link.call('tags.pulse', { name, ms: 50 + this.#settings.random(1000), cid })
    this.#settings.witness.writes.set(cid, name)
  }

  /** Holds an output, and then lets go, pulls the cable, or falls silent. */
  async #hold(link: EngineLink, name: string): Promise<void> {
    const { random, witness } = this.#settings
    const cid = randomUUID()
    const { holdId } = await link.call('tags.hold', { name, cid })
    witness.writes.set(cid, name)
    for (let count = random(4); count > 0; count -= 1) {
      await pause(500)
      await link.call('session.ping')
    }
    const end = random(4)
    if (end === 0) link.close()
    else if (end === 1) await pause(4000)
    else await link.call('tags.release', { holdId })
  }

  /** Reads a trend and the alarm list. */
  async #read(link: EngineLink): Promise<void> {
    const { random, watched } = this.#settings
    const tags = Array.from({ length: 4 }, () => tagName(watched[random(watched.length)]!))
    const to = Date.now()
    await link.call('hist.query', { tags, from: to - 600_000, to })
    await link.call('alarms.active')
  }
}
