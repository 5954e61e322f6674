import type { TagValue } from '@zelmora/plugin-api'
import type { DriverFactory } from '../src/connections/driver-process.ts'
import { PlayedDevice } from './played-device.ts'

const WRITE_TIMEOUT_MS = 5000
const RESTART_MS = 1000

/** How the device reacts to one value that is written. */
export interface Reaction {
  /** How long the device takes for the write. */
  ms: number
  takes: boolean
  answer: 'ok' | 'refused' | 'none'
}

interface FieldWrite {
  tag: string
  value: unknown
  /** The answer to the engine: "ok" or the failure. Absent while the write is under way. */
  outcome?: string
}

/** A device whose outputs stay as they are whatever becomes of the drivers that reach it. */
export class PlayedField {
  readonly outputs = new Map<string, unknown>()
  readonly writes: FieldWrite[] = []
  /** Tags that are read with bad quality. */
  readonly bad = new Set<string>()
  react: () => Reaction = () => ({ ms: 0, takes: true, answer: 'ok' })
  /** The driver of the project that runs. */
  driver: FieldDriver | undefined

  readonly driverFactory: DriverFactory = (...given) => {
    this.driver = new FieldDriver(this, ...given)
    return this.driver
  }

  /** Whether the engine still waits for the answer to a write of the tag. */
  isBusy(tag: string): boolean {
    return this.writes.some((write) => write.tag === tag && write.outcome === undefined)
  }
}

/** A driver that sends everything at once, so that a quick write overtakes a slow one. */
class FieldDriver extends PlayedDevice {
  readonly #field: PlayedField
  /** Functions that end the writes which are under way. */
  readonly #waiting = new Set<(error?: string) => void>()

  constructor(field: PlayedField, ...given: Parameters<DriverFactory>) {
    super(...given)
    this.#field = field
  }

  override start(): void {
    this.report('connected')
    this.poll()
  }

  override async stop(): Promise<void> {
    this.#exit()
    this.report('stopped')
  }

  /** Reports the values of all outputs. */
  poll(): void {
    if (this.status !== 'connected') return
    const { bad, outputs } = this.#field
    const ts = Date.now()
    this.emit(
      'values',
      this.items.map(({ id }) => {
        const v = (outputs.get(id) ?? 0) as TagValue
        return { id, v, q: bad.has(id) ? 'bad' : 'good', ts }
      }),
    )
  }

  /** The process ends by itself, and is started again. */
  crash(): void {
    if (this.status !== 'connected') return
    this.#exit()
    this.report('backoff')
    setTimeout(() => {
      if (this.status === 'backoff') this.start()
    }, RESTART_MS)
  }

  #exit(): void {
    for (const settle of this.#waiting) settle('driver exited')
  }

  override write: PlayedDevice['write'] = async ([item]) => {
    const { id, value } = item!
    const write: FieldWrite = { tag: id, value }
    this.#field.writes.push(write)
    const error = this.status === 'connected' ? await this.#send(id, value) : 'driver not running'
    write.outcome = error ?? 'ok'
    return [{ id, ok: error === undefined, error }]
  }

  #send(tag: string, value: unknown): Promise<string | undefined> {
    const { answer, ms, takes } = this.#field.react()
    return new Promise((resolve) => {
      const settle = (error?: string) => {
        clearTimeout(timeout)
        clearTimeout(arrival)
        this.#waiting.delete(settle)
        resolve(error)
      }
      this.#waiting.add(settle)
      const timeout = setTimeout(() => settle('write timeout'), WRITE_TIMEOUT_MS)
      const arrival = setTimeout(() => {
        if (takes) this.#field.outputs.set(tag, value)
        if (answer !== 'none') settle(answer === 'ok' ? undefined : 'refused')
      }, ms)
    })
  }
}
