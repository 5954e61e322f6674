import { realpathSync } from 'node:fs'
import type { DriverReport } from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import { type Answer, type ChildOwner, SupervisedChild } from '../base/supervised-child.ts'

/** A message of the driver process. It is about the seat with this number, or about all seats where it has none. */
type Addressed = DriverReport & { seat?: number }

interface Seat {
  connection: Connection
  owner: ChildOwner<DriverReport>
}

const STOP_TIMEOUT_MS = 2000

/** A driver process, and the connections that have a seat in it. */
class DriverChild {
  readonly seats = new Map<number, Seat>()
  readonly child: SupervisedChild<Addressed>

  constructor(script: string, connectionId: string) {
    this.child = new SupervisedChild<Addressed>(
      { script, env: { ZM_CONN: connectionId } },
      {
        init: () => Array.from(this.seats, ([seat, { owner }]) => ({ ...owner.init(), seat })),
        ready: (message) => this.#tell(message.seat, (owner) => owner.ready?.(message)),
        log: (level, text, message) => this.#tell(message.seat, (owner) => owner.log(level, text, message)),
        message: (message) => this.#tell(message.seat, (owner) => owner.message(message)),
        exited: (exit) => this.#tell(undefined, (owner) => owner.exited(exit)),
      },
    )
  }

  #tell(seat: number | undefined, tell: (owner: ChildOwner<DriverReport>) => void): void {
    for (const [number, { owner }] of [...this.seats]) if (seat === undefined || seat === number) tell(owner)
  }
}

/**
 * The processes for roads that several connections share, by script and road. Only one process can open a serial port,
 * and many gateways take only one or a few connections for all devices behind them.
 */
const sharedChildren = new Map<string, DriverChild>()
let seats = 0

/** The seat of one connection in a driver process. Its owner uses it like a child process of its own. */
export class DriverSeat {
  readonly #number = ++seats
  readonly #script: string
  readonly #seat: Seat
  #process: DriverChild

  constructor(connection: Connection, script: string, owner: ChildOwner<DriverReport>) {
    this.#script = script
    this.#seat = { connection, owner }
    this.#process = new DriverChild(script, connection.id)
  }

  get pid(): number | undefined {
    return this.#isTaken ? this.#process.child.pid : undefined
  }

  get #isTaken(): boolean {
    return this.#process.seats.has(this.#number)
  }

  /** Starts nothing where another connection has opened the same serial port with other settings. */
  start(): void {
    const { connection, owner } = this.#seat
    if (!this.#isTaken) this.#process = this.#sharedChild(roadsOf(connection))
    for (const { connection: other } of this.#process.seats.values()) {
      const [theirs, ours] = [other, connection].map(lineSettings)
      if (theirs === ours) continue
      const error = `BadSettings: the connection "${other.name}" uses this serial port with ${theirs}, not ${ours}`
      owner.message({ t: 'status', status: 'error', error })
      return
    }
    const { child, seats } = this.#process
    const isNew = !this.#isTaken
    seats.set(this.#number, this.#seat)
    if (seats.size === 1) child.start()
    else if (isNew) this.send(owner.init())
  }

  /** Answers whether the connection was running. The process ends with the last of its connections. */
  async stop(): Promise<boolean> {
    const { child, seats } = this.#process
    if (!seats.delete(this.#number)) return false
    if (seats.size === 0) return child.stop()
    const answer = await child.request({ t: 'stop', seat: this.#number }, STOP_TIMEOUT_MS)
    return answer.outcome !== 'not running'
  }

  /** Ends the process like a crash: it starts again, with all its connections. */
  kill(): void {
    this.#process.child.kill()
  }

  resetPause(): void {
    this.#process.child.resetPause()
  }

  /** A message is lost when no process runs. */
  send(message: object): void {
    if (this.#isTaken) this.#process.child.send({ ...message, seat: this.#number })
  }

  async request(message: object, timeoutMs: number): Promise<Answer<DriverReport>> {
    if (!this.#isTaken) return { outcome: 'not running' }
    return this.#process.child.request({ ...message, seat: this.#number }, timeoutMs)
  }

  /** The process that already serves one of these roads, or this one's own, which then serves them. */
  #sharedChild(roads: readonly string[]): DriverChild {
    const keys = roads.map((road) => `${this.#script}\n${road}`)
    const known = keys.map((key) => sharedChildren.get(key)).find((child) => child !== undefined)
    const child = known ?? this.#process
    for (const key of keys) sharedChildren.set(key, child)
    return child
  }
}

/** The names of the road to a device, where others may share it. */
function roadsOf({ driver, params }: Connection): string[] {
  if (driver === 'modbus-tcp') return [`${params.host}:${params.port}`]
  return driver === 'modbus-rtu' ? [params.path, realPath(params.path)] : []
}

/**
 * The port that a path leads to: links such as those in /dev/serial/by-id give it more names. It may not be plugged in
 * yet.
 */
function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** What all connections over one serial port must have in common. */
function lineSettings({ driver, params }: Connection): string {
  if (driver !== 'modbus-rtu') return ''
  const { baudRate, dataBits, parity, stopBits } = params
  return `${baudRate} baud, ${dataBits} data bits, parity ${parity}, ${stopBits} stop bits`
}
