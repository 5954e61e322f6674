import type { ReleaseReason, TagValue } from '@zelmora/plugin-api'
import type { Tag } from '@zelmora/project-schema'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import { HELD_RELEASE_FAILED, namingValue } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { EntrustedOutputs, type EntrustedOutputsParts } from './entrusted-outputs.ts'
import type { HeldOutputNote, HeldOutputNotes } from './held-output-notes.ts'
import { covers, isInMemory, isSharedRegister, outputPlace } from './output-place.ts'
import type { WriteRequest, WriteResult } from './write-request.ts'

/** Where a script switches an output on and off during an outage, one alarm tells of it, and not one for each time. */
const LONGEST_CYCLE_MS = 60_000

/** A hold or a pulse, as far as switching its output off needs to know it. */
export interface Ending {
  holdId: string
  kind: 'hold' | 'pulse'
  sessionId: number
  safeValue: TagValue
  duty: Duty
  request: Pick<WriteRequest, 'tag' | 'actor' | 'source'>
}

type DutyState =
  /** Somebody holds the output, or an on value is on its way. */
  | 'held'
  /** The output may be on, and its safe value is being written. */
  | 'returning'
  /** The output may be on. Its safe value is written once its device can be reached again, or a reading shows it on. */
  | 'waiting'
  /** The device took the safe value, and a reading has yet to show it. */
  | 'unproven'
  /** The output may be on, and the present project has no tag that writes to its place. */
  | 'gone'
  /** The output does not have to be switched off. */
  | 'off'

/**
 * The duty to switch off one place of a device. It begins before the place is switched on, and lasts until a safe value
 * is there or somebody else has written a value. Who holds the output, what is tried next, the note on the disk and the
 * alarm all follow from this record.
 */
export class Duty {
  note: HeldOutputNote
  /** The present project's tag that writes to the place, if there is one. */
  writer: string | undefined
  /** Why the output last had to be switched off. */
  reason: ReleaseReason = 'restart'
  /** The holds that have not ended. */
  readonly holds = new Set<{ inherited: boolean }>()
  /** The holds whose on value is being written, also those that have ended meanwhile. */
  readonly switchingOn = new Set<Ending>()
  /** The ended holds whose safe value is being written. */
  readonly returning = new Map<Ending, Promise<void>>()
  /** Writes by others since the last hold and its on value, also those that are still under way. */
  readonly othersWrites = new Set<Promise<WriteResult>>()
  /** An on value may have reached the device, and no other value since. */
  isOn = false
  isAlarmed = false
  /** Until then the alarm also tells of an output that no longer has to be switched off, by the monotonic clock. */
  alarmEndsAt = Number.NEGATIVE_INFINITY
  /** No alarm tells of the output before, by the monotonic clock. */
  quietUntil = Number.NEGATIVE_INFINITY
  /** The safe value can be tried once more: the device was out of reach since the last attempts. */
  isDue = false
  /** When the device last took the safe value, by the monotonic clock. */
  takenAt = Number.NEGATIVE_INFINITY
  /** No reading has shown yet whether the output is off. */
  isUnproven = false
  /** How often a reading has shown the output on after its safe value. */
  foundOn = 0

  constructor(note: HeldOutputNote, writer?: string) {
    this.note = note
    this.writer = writer
  }

  get state(): DutyState {
    if (this.holds.size + this.switchingOn.size > 0) return 'held'
    if (!this.isOn && !this.isUnproven) return 'off'
    if (this.isOn && this.returning.size > 0) return 'returning'
    if (this.writer === undefined) return 'gone'
    return this.isOn ? 'waiting' : 'unproven'
  }

  /** Takes up a duty of an engine that has ended: what became of the output since is not known. */
  resume(now: number): void {
    const { removed, switchedOff = false } = this.note
    this.isOn = !switchedOff
    this.isUnproven = switchedOff
    this.isAlarmed = removed ? removed === 'unseen' : this.isOn
    this.takenAt = now
  }

  /** An on value is about to be written. Answers a function that undoes this if the value reaches no device. */
  expectOn(note: Partial<HeldOutputNote>, writer: string): () => void {
    const { isOn, isUnproven, note: noteBefore } = this
    this.isOn = true
    this.isUnproven = false
    this.quietUntil = Number.NEGATIVE_INFINITY
    this.othersWrites.clear()
    this.note = { ...noteBefore, ...note, switchedOff: undefined }
    this.writer = writer
    return () => {
      this.isOn = isOn
      this.isUnproven = isUnproven
      this.note = noteBefore
    }
  }

  /** Somebody else writes to the place. An on value that still waits for its turn is older, and is never sent. */
  giveWay(write: Promise<WriteResult>): void {
    this.switchingOn.clear()
    if (this.holds.size === 0) this.othersWrites.add(write)
  }

  /** A script wants the output on again, and its device has not taken that either. */
  leaveOn(now: number): void {
    const { isAlarmed } = this
    this.settle()
    this.isAlarmed = isAlarmed
    this.alarmEndsAt = now + LONGEST_CYCLE_MS
  }

  /** The place has its safe value, or a value that somebody else has written: nothing is left to do. */
  settle(): void {
    this.isOn = false
    this.isAlarmed = false
    this.isDue = false
    this.isUnproven = false
    this.foundOn = 0
  }
}

export interface OutputDutiesParts extends EntrustedOutputsParts {
  clock: Clock
  log: Pick<SystemLog, 'log' | 'sink' | 'event'>
  stores: { heldOutputs: Pick<HeldOutputNotes, 'notes' | 'save'>; alarms: Pick<AlarmEngine, 'on'> }
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'definition' | 'get' | 'isReadSince' | 'list' | 'set'>
}

/** Every duty of the station, from one project and one run of the engine to the next. */
export class OutputDuties {
  readonly #parts: OutputDutiesParts
  readonly #all = new Set<Duty>()
  readonly #entrusted: EntrustedOutputs

  constructor(parts: OutputDutiesParts) {
    this.#parts = parts
    this.#entrusted = new EntrustedOutputs(parts)
    for (const note of parts.stores.heldOutputs.notes) {
      const duty = new Duty(note)
      duty.resume(parts.clock.monotonic())
      this.#all.add(duty)
      if (!duty.isOn || note.removed) continue
      parts.log.log(
        'warn',
        `${note.tag}: may still be on since ${note.user} had it on; ` +
          'its safe value is written as soon as its connection works',
      )
    }
    parts.stores.alarms.on('event', ({ event, tag }) => {
      if (event === 'ACK' && tag === HELD_RELEASE_FAILED) this.#acknowledge()
    })
  }

  [Symbol.iterator](): Iterator<Duty> {
    return this.#all.values()
  }

  /**
   * The duty for the place of a tag that is about to be switched on. Each place has one duty, however often it is held.
   */
  findOrCreate(hold: Omit<Ending, 'duty'>, on: TagValue): Duty {
    const { tag } = hold.request
    const definition = this.#parts.tags.definition(tag)
    const place = this.#placeOfName(tag)
    const known = [...this.#all].find(({ note }) => note.place === place)
    const duty = known ?? new Duty({ ...noteOf(hold), place }, tag)
    this.#all.add(duty)
    if (duty.state !== 'off' || !definition || !isSharedRegister(duty.note.place)) return duty
    // Readings prove nothing where they do not tell the on value from the safe value.
    const difference = Math.abs(Number(on) - Number(hold.safeValue))
    if (!(difference > 0 && difference >= definition.deadband)) return duty
    // Where a reading shows something else than the safe value while the output is off, readings do not follow what is
    // written.
    const reading = this.readingAfter(duty)
    const follows = reading === undefined ? !known : reading === Number(hold.safeValue)
    if (follows) duty.note = { ...duty.note, onReading: Number(on) }
    return duty
  }

  /**
   * What the device has shown since it took the safe value, or `undefined`. As a number, since some tags read 0 and 1
   * where others read bits.
   */
  readingAfter({ takenAt, writer = '' }: Duty): number | undefined {
    const { tags } = this.#parts
    if (!tags.isReadSince(writer, takenAt)) return undefined
    const reading = tags.get(writer)
    return reading?.q === 'good' ? Number(reading.v) : undefined
  }

  /**
   * Has to follow every change of a duty: notes the duties on the disk, tells the drivers of them and sets the alarm.
   */
  publish(): void {
    const { clock, stores, tags } = this.#parts
    const duties = [...this.#all]
    for (const duty of duties) {
      if (duty.state === 'off' && clock.monotonic() >= duty.alarmEndsAt) duty.isAlarmed = false
    }
    stores.heldOutputs.save(duties.filter(({ state }) => state !== 'off').map(({ note }) => note))
    this.#entrusted.entrust(duties)
    const alarmed = duties.filter(({ isAlarmed }) => isAlarmed).map(({ note }) => note.tag)
    tags.set(HELD_RELEASE_FAILED, namingValue([...new Set(alarmed)], clock.now()))
  }

  /**
   * Somebody writes the tag. Once the device has taken the value, it stays: no place that it covers has to be switched
   * off any more.
   */
  async followWrite(tag: string, write: Promise<WriteResult>): Promise<WriteResult> {
    const decidedOn = this.#openAt(tag)
    for (const duty of decidedOn) duty.giveWay(write)
    let isTaken = false
    let isWantedOn: boolean | undefined
    try {
      const result = await write
      isTaken = result.ok
      isWantedOn = result.isWantedOn
      return result
    } finally {
      for (const duty of decidedOn) {
        if (isWantedOn && duty.note.source.kind === 'script' && duty.state !== 'held') {
          duty.leaveOn(this.#parts.clock.monotonic())
        }
        if (!isTaken) duty.othersWrites.delete(write)
        else if (duty.othersWrites.has(write)) duty.settle()
        else if (duty.state === 'held') duty.isAlarmed = false
      }
      if (decidedOn.length > 0) this.publish()
    }
  }

  #openAt(tag: string): Duty[] {
    const open = [...this.#all].filter(({ isAlarmed, state }) => state !== 'off' || isAlarmed)
    const place = open.length > 0 && this.#placeOfName(tag)
    return place ? open.filter(({ note }) => covers(place, note.place)) : []
  }

  /**
   * Finds each duty's tag in a new project, where the tag may have another name. All get a new attempt, since the
   * drivers are new.
   */
  findWriters(): void {
    const { tags } = this.#parts
    for (const duty of this.#all) {
      if (duty.state === 'off' && duty.returning.size === 0) this.#all.delete(duty)
    }
    // Without duties this is skipped: to look at every tag takes a while, in which nothing else runs.
    const tagged = this.#all.size > 0 ? tags.list() : []
    const writers = new Map(tagged.map((tag) => [this.#placeOf(tag), tag.name]))
    for (const duty of this.#all) {
      const { place, removed, tag } = duty.note
      const namesake = tags.definition(tag)
      const placeOfNamesake = namesake && this.#placeOf(namesake)
      // Several tags may share a place: the one with the noted name comes first.
      duty.writer = placeOfNamesake === place ? tag : writers.get(place)
      duty.isDue = true
      if (duty.writer === undefined || removed === undefined) continue
      duty.note = { ...duty.note, removed: undefined }
      duty.isAlarmed = true
    }
    this.publish()
  }

  /**
   * Tells of outputs that may be on and that no tag of the project can switch off, only somebody at the device. Their
   * notes stay, since a rollback may bring their tags back. After a deploy `forGood`, the alarm ends with the next
   * start after somebody has acknowledged it.
   */
  reportGone(forGood: boolean): void {
    const { log } = this.#parts
    for (const duty of this.#all) {
      if (duty.state !== 'gone') continue
      const { note } = duty
      // A memory tag's value is gone with the tag.
      if (isInMemory(note.place)) {
        duty.settle()
        continue
      }
      duty.isAlarmed ||= note.removed === undefined
      if (forGood) duty.note = { ...note, removed: note.removed ?? 'unseen' }
      if (!duty.isAlarmed) continue
      const end = duty.note.removed ? 'a start after it was acknowledged' : 'a project has the output again'
      const line = (place: string) =>
        `${note.tag}: may still be on at ${place}, which is no output of this project any more: ` +
        `nobody writes its safe value ${JSON.stringify(note.safeValue)}. ` +
        `Check the device; the alarm stays until ${end}.`
      log.sink('error', line(note.place))
      log.event('engine', 'error', line(note.place), line('its device'))
    }
    this.publish()
  }

  #acknowledge(): void {
    for (const duty of this.#all) {
      if (duty.state === 'gone' && duty.note.removed) duty.note = { ...duty.note, removed: 'acknowledged' }
    }
    this.publish()
  }

  /** Whether a value of one tag also sets all of another. */
  covers(written: string, tag: string): boolean {
    return written === tag || covers(this.#placeOfName(written), this.#placeOfName(tag))
  }

  /** Empty for a tag that does not exist. */
  #placeOfName(tag: string): string {
    const definition = this.#parts.tags.definition(tag)
    return (definition && this.#placeOf(definition)) ?? ''
  }

  #placeOf(tag: Tag): string | undefined {
    return outputPlace(tag, this.#parts.state.running?.connections ?? [])
  }
}

export function noteOf({ holdId, request, safeValue }: Omit<Ending, 'duty'>) {
  const { actor, source, tag } = request
  return { tag, holdId, safeValue, user: actor.user, station: actor.station, source }
}
