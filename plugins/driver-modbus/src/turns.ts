import { GrowingPause } from '@zelmora/basics'

/** For so long, a read lets writes pass that were asked for after it. */
const READS_YIELD_MS = 2000
/**
 * Who has held the road lets the others pass for so many times as long. A device that answers, however slowly, does so
 * hardly longer than reads let writes pass: otherwise its writes would get no turn while others are polled.
 */
const YIELD_FACTOR = 5
/** A device is away when several requests in a row had no answer, and have waited for so long together. */
const AWAY_AFTER_MS = 1000
/** So often, at least, a silent device is polled, and found again when it is back. */
const LONGEST_REST_MS = 5000
/**
 * Where others wait for the road, a device is given no more than this, or so many times as long as it needed lately: its
 * time-out may be far longer.
 */
const PATIENCE_MS = 2000
const PATIENCE_FACTOR = 5
/** Writes may take a device far longer than reads, but nobody waits longer for their answers. */
const LONGEST_WRITE_MS = 4500

export interface Job {
  user: RoadUser
  /** The job passes all that are due later. */
  due: number
  start(): Promise<void>
}

/**
 * Decides who may use a road next: a serial line, or the connection to a gateway. Only one request can be under way
 * there, and a device that doesn't answer holds up the others. So who has held the road for long lets the others pass.
 */
export class Turns {
  readonly users = new Set<RoadUser>()
  /**
   * After each request without an answer, the next may hold the road for a quarter of the time, down to this. A late
   * answer counts all the same.
   */
  readonly shortestHoldMs: number
  /** In the order in which they are due. */
  #waiting: Job[] = []
  #isBusy = false
  /**
   * Devices that are away leave the road free until then, all of them together, so that whoever comes meanwhile need not
   * wait.
   */
  #freeUntil = 0
  #timer: NodeJS.Timeout | undefined

  constructor(shortestHoldMs = 0) {
    this.shortestHoldMs = shortestHoldMs
  }

  add(job: Job): void {
    const at = this.#waiting.findIndex(({ due }) => due > job.due)
    this.#waiting.splice(at < 0 ? this.#waiting.length : at, 0, job)
    if (!this.#isBusy) this.#next()
  }

  /** Takes back jobs that wait. The one that runs keeps its turn until it ends, since its request is under way. */
  remove(jobs: ReadonlySet<Job>): void {
    this.#waiting = this.#waiting.filter((job) => !jobs.has(job))
  }

  /** Whether somebody else has to wait for the road: a write, or a read that has let writes pass for long. */
  isAwaited(user: RoadUser): boolean {
    const now = performance.now()
    return this.#waiting.some((job) => job.user !== user && job.due <= now)
  }

  #next(): void {
    clearTimeout(this.#timer)
    const startedAt = performance.now()
    const job = this.#first(startedAt)
    this.#isBusy = job !== undefined
    if (!job) {
      const wait = Math.ceil(this.#freeUntil - startedAt)
      if (this.#waiting.length > 0) this.#timer = setTimeout(() => this.#next(), wait)
      return
    }
    this.#waiting.splice(this.#waiting.indexOf(job), 1)
    job.start().then(() => {
      const endedAt = performance.now()
      const heldMs = endedAt - startedAt
      job.user.hasHeld(heldMs)
      if (job.user.isAway) this.#freeUntil = endedAt + YIELD_FACTOR * heldMs
      this.#next()
    })
  }

  #first(now: number): Job | undefined {
    let first: Job | undefined
    for (const job of this.#waiting) {
      if (this.#freeUntil > now && job.user.isAway) continue
      if (!first || turnOf(job) < turnOf(first)) first = job
    }
    return first
  }
}

const turnOf = ({ due, user }: Job) => due + user.yieldsMs

/** A device on a road, as the others there feel it. */
export class RoadUser {
  readonly turns: Turns
  /** For so long, its jobs let pass what is asked for after them. */
  yieldsMs = 0
  /** When the first of the requests was given up that were not answered since the last answer. */
  silentSince = 0
  /** How many these are, and how long they have waited together. */
  #missed = 0
  #waitedMs = 0
  #askedAt = 0
  /** How long the device needed lately for its slowest answer, also for one that came too late. */
  #neededMs = PATIENCE_MS / PATIENCE_FACTOR
  readonly #rest = new GrowingPause(1000, LONGEST_REST_MS)
  #restsUntil = 0

  constructor(turns = new Turns()) {
    this.turns = turns
    turns.users.add(this)
  }

  leave(): void {
    this.turns.users.delete(this)
  }

  asked(): void {
    this.#askedAt = performance.now()
  }

  /** The device has said something, also if nobody waits for that any more. */
  heard(): void {
    this.#neededMs = Math.max(performance.now() - this.#askedAt, 0.9 * this.#neededMs)
    if (this.#missed === 0) return
    // After an outage of the whole road, all devices are polled again at once.
    const users = Array.from(this.turns.users)
    if (users.every((user) => user.#missed > 0)) for (const user of users) user.#endRest()
    this.#endRest()
    this.yieldsMs = 0
    this.#missed = 0
    this.#waitedMs = 0
  }

  missed(waitedMs: number): void {
    if (this.#missed === 0) this.silentSince = performance.now()
    this.#missed += 1
    this.#waitedMs += waitedMs
    if (this.#missed > 1) this.#restsUntil = performance.now() + this.#rest.take()
  }

  hasHeld(ms: number): void {
    const yieldsMs = YIELD_FACTOR * ms
    // A write that was too old has asked nothing, and says nothing of the device.
    if (this.#missed > 1) this.yieldsMs = Math.max(this.yieldsMs, yieldsMs)
    else this.yieldsMs = Math.min(yieldsMs, READS_YIELD_MS + ms)
  }

  /** Whether polls leave the device alone for now. Writes are always tried. */
  get isResting(): boolean {
    return this.#missed > 0 && performance.now() < this.#restsUntil && this.#isInTheWay
  }

  get isAway(): boolean {
    return this.#missed > 1 && this.#waitedMs >= AWAY_AFTER_MS && this.#isInTheWay
  }

  /**
   * When a read is due that is asked for now. A write is due at once. Reads of silent devices give way to writes also
   * where all are silent: a write may find the way back to them.
   */
  get readDue(): number {
    return performance.now() + READS_YIELD_MS + (this.#missed > 0 ? this.yieldsMs : 0)
  }

  /** After so long, a question gives way to others, since the device has hardly ever needed longer. */
  get givesWayMs(): number {
    return Math.max(this.turns.shortestHoldMs, PATIENCE_FACTOR * this.#neededMs)
  }

  /** How long a request may hold the road, if the device is given `timeoutMs`. */
  holdsMs(timeoutMs: number, isWrite: boolean): number {
    if (this.turns.users.size === 1) return timeoutMs
    if (isWrite) return Math.min(timeoutMs, LONGEST_WRITE_MS)
    const patienceMs = Math.min(timeoutMs, Math.max(PATIENCE_MS, this.givesWayMs))
    return Math.min(patienceMs, Math.max(this.turns.shortestHoldMs, patienceMs / 4 ** this.#missed))
  }

  /** A silent device is in nobody's way when it is alone, or when all others are silent, too. */
  get #isInTheWay(): boolean {
    return Array.from(this.turns.users).some((user) => user !== this && user.#missed === 0)
  }

  #endRest(): void {
    this.#restsUntil = 0
    this.#rest.reset()
  }
}
