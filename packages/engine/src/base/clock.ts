import { uptime } from 'node:os'

/**
 * Two clocks: the wall clock for times that are shown or stored, and one that only ever goes forward for spans that are
 * measured (holds, silence, token age), so that a time correction neither ends nor prolongs anything. Old data is
 * deleted by neither, but by the date in `trusted-date.ts`.
 */
export interface Clock {
  /** Milliseconds since 1970. */
  now(): number
  /** Milliseconds since some fixed moment. */
  monotonic(): number
}

/** For spans within this process. Its monotonic time stands still while the machine sleeps. */
export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
}

/** All in milliseconds. */
interface MachineTimes {
  wall(): number
  /** Stands still while the machine sleeps. */
  awake(): number
  /** Goes on while the machine sleeps. Asking takes long. */
  up(): number
}

const SYSTEM_TIMES: MachineTimes = {
  wall: systemClock.now,
  awake: systemClock.monotonic,
  up: () => uptime() * 1000,
}
/** So much must the wall clock have jumped before the machine is asked whether it has slept. */
const JUMP_MS = 500
/** The machine tells its uptime in whole seconds in places. */
const SHORTEST_SLEEP_MS = 2000

/** The clocks of a station. What was given for half an hour is over after a night in which the machine slept. */
export class MachineClock implements Clock {
  readonly #times: MachineTimes
  readonly #upAtStart: number
  #wallAtStart: number
  #sleptMs = 0

  constructor(times: MachineTimes = SYSTEM_TIMES) {
    this.#times = times
    const awake = times.awake()
    this.#upAtStart = times.up() - awake
    this.#wallAtStart = times.wall() - awake
  }

  now = (): number => this.#times.wall()

  monotonic = (): number => {
    const { awake, up, wall } = this.#times
    const ran = awake()
    const wallAtStart = wall() - ran
    if (Math.abs(wallAtStart - this.#wallAtStart) > JUMP_MS) {
      this.#wallAtStart = wallAtStart
      const sleptMs = up() - ran - this.#upAtStart
      if (sleptMs - this.#sleptMs >= SHORTEST_SLEEP_MS) this.#sleptMs = sleptMs
    }
    return ran + this.#sleptMs
  }
}

/** The last moment that a date can name. */
export const LATEST_TIME = 8_640_000_000_000_000
