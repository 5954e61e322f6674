import { within } from '@zelmora/basics'
import type { Connection, ModbusArea } from '@zelmora/project-schema'
import type { DeviceLine, OnClosed } from './device-line.ts'
import { exceptionName, hasRefused } from './modbus-failure.ts'
import {
  checkAnswer,
  isOfDevice,
  isRead,
  READ_CODES,
  readRequest,
  readValues,
  type WriteRequest,
  writeOneRequest,
  writeSeveralRequest,
} from './modbus-request.ts'
import type { Place } from './read-plan.ts'
import { RequestQueue, TOO_LATE } from './road.ts'
import { SerialBus } from './serial-bus.ts'
import { SharedSocket } from './shared-socket.ts'
import { CLOSE_TIMEOUT_MS } from './times.ts'

export type ModbusSettings = Extract<Connection, { driver: 'modbus-tcp' | 'modbus-rtu' }>

const ILLEGAL_FUNCTION = 'IllegalFunction'

/** A read was not sent: an old answer could have passed for the answer to it. */
export class NotAsked extends Error {
  override readonly message = 'ETIMEDOUT: the device does not answer'
}

/** The road to one device. Only one request may be under way at a time: whoever asks takes a turn in the queue. */
export class ModbusLink {
  queue = new RequestQueue()
  readonly #settings: ModbusSettings
  readonly #onClosed: OnClosed
  readonly #onReadAside: (place: Place, answer: readonly number[]) => void
  readonly #beforeWrite: (place: Place) => void
  #line: DeviceLine | undefined
  #answeredAt = 0
  /** When the last value left for the device, until the device answers. */
  #openSince: number | undefined
  /** The last read that the device has answered, if only by a refusal: it may have fallen silent about others. */
  #question: Place | undefined
  /** Some devices have only the functions that write several registers or coils. */
  readonly #writesOnlySeveral = new Set<ModbusArea>()

  /**
   * `onClosed` is called when the link closes by itself, `onReadAside` with all that is read for the sake of a write, and
   * `beforeWrite` just before a write is sent.
   */
  constructor(
    settings: ModbusSettings,
    onClosed: OnClosed,
    onReadAside: (place: Place, answer: readonly number[]) => void = () => {},
    beforeWrite: (place: Place) => void = () => {},
  ) {
    this.#settings = settings
    this.#onClosed = onClosed
    this.#onReadAside = onReadAside
    this.#beforeWrite = beforeWrite
  }

  /** Whether a value has left since then to which the device has said nothing: it may have taken it. */
  hasUnanswered(since: number): boolean {
    return this.#openSince !== undefined && this.#openSince >= since
  }

  async open(): Promise<void> {
    const { driver, params } = this.#settings
    this.#line =
      driver === 'modbus-tcp'
        ? await SharedSocket.join(params, this.#onClosed)
        : await SerialBus.join(params, this.#onClosed)
    this.queue = new RequestQueue(this.#line.unit)
  }

  /** Whether the device has said nothing to two requests in a row. */
  get isSilent(): boolean {
    return this.#line !== undefined && this.#line.unit.missed > 1
  }

  async close(): Promise<void> {
    if (this.#line) await within(CLOSE_TIMEOUT_MS, this.#line.leave(this.#onClosed))
  }

  /** Whether a read can be asked now. After a lost telegram a serial line has to be cleared of old answers first. */
  get isReadable(): boolean {
    return this.#line?.isReadable ?? true
  }

  /** Waits until a read can be asked. Fails when the device says nothing. */
  async untilReadable(area: ModbusArea, start: number, count: number, startBefore?: number): Promise<void> {
    const patienceMs =
      startBefore === undefined ? this.#settings.params.timeoutMs : startBefore - performance.now()
    await this.#line?.clear({ code: READ_CODES[area], start, count }, patienceMs)
    if (!this.isReadable) throw new NotAsked()
  }

  /** Reads registers, or bits as 0 and 1. `startBefore` is given where that is for the sake of a write. */
  async read({ area, count, start }: Place, startBefore?: number): Promise<number[]> {
    const askedAt = performance.now()
    try {
      const answer = await this.#request(readRequest(READ_CODES[area], start, count), startBefore)
      const values = readValues(area, count, answer)
      if (startBefore !== undefined) this.#onReadAside({ area, start, count }, values)
      return values
    } finally {
      if (this.#answeredAt > askedAt) this.#question = { area, start, count }
    }
  }

  /** Fails without sending anything after `startBefore`, as `writeRegisters` does. */
  writeCoil(offset: number, on: boolean, startBefore: number): Promise<void> {
    return this.#write({ area: 'coil', start: offset, values: [on ? 1 : 0] }, startBefore)
  }

  writeRegisters(offset: number, words: readonly number[], startBefore: number): Promise<void> {
    return this.#write({ area: 'hr', start: offset, values: words }, startBefore)
  }

  async #write(request: WriteRequest, startBefore: number): Promise<void> {
    const { area, start, values } = request
    if (performance.now() > startBefore) throw new Error(TOO_LATE)
    const place = { area, start, count: values.length }
    const mustAsk = await this.#line!.prepareWrite({ ...place, code: READ_CODES[area] })
    if (mustAsk) await this.#expectAnswer(this.#question ?? place, startBefore)
    this.#beforeWrite(place)
    if (values.length === 1 && !this.#writesOnlySeveral.has(area)) {
      try {
        await this.#request(writeOneRequest(request), startBefore)
        return
      } catch (failure) {
        if (exceptionName(failure) !== ILLEGAL_FUNCTION) throw failure
      }
    }
    await this.#request(writeSeveralRequest(request), startBefore)
    if (values.length === 1) this.#writesOnlySeveral.add(area)
  }

  /** Fails when the device doesn't answer. Any answer of its own counts, a refusal too. */
  async #expectAnswer(place: Place, startBefore: number): Promise<void> {
    await this.read(place, startBefore).catch((failure) => {
      if (!hasRefused(failure)) throw failure
    })
  }

  async #request(body: Buffer, startBefore?: number): Promise<Buffer> {
    const line = this.#line!
    await line.ready()
    this.queue.throwIfClosed()
    if (startBefore !== undefined && performance.now() > startBefore) throw new Error(TOO_LATE)
    if (isRead(body[0]!) && !line.isReadable) throw new NotAsked()
    if (!isRead(body[0]!)) this.#openSince = performance.now()
    const answer = await line.ask(body)
    if (isOfDevice(answer)) {
      this.#answeredAt = performance.now()
      this.#openSince = undefined
    }
    checkAnswer(body, answer)
    return answer
  }
}
