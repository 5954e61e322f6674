import { EventEmitter } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { type ModbusRtuParams, within } from '@zelmora/project-schema'
import type { SerialPort } from 'serialport'
import {
  answerLength,
  findAnswer,
  isAnswerTo,
  isRead,
  readTelegram,
  type SerialRequest,
} from './serial-telegram.ts'

/** Between two telegrams a serial line is silent for the time of 3.5 characters, and never for less than this. */
const SHORTEST_SILENCE_MS = 1.75
/** For the answer to a question. One that gets none is followed by another, for which there is more time. */
const SHORTEST_WAIT_MS = 500
const LONGEST_WAIT_MS = 5000
const LONGEST_TELEGRAM = 256
/** After a long standstill the answers to all old questions come one after the other. They end with such a silence. */
const OLD_ANSWERS_END_MS = 2000
/** A request that nobody remembers. The last master of the line may have left one, perhaps a moment ago. */
const UNKNOWN: SerialRequest = { code: 0, start: 0, count: 0 }

/**
 * The port of a serial line, for the library's client. A serial telegram does not say which request it answers, and
 * some lines stand still for seconds. So after a request without an answer the line asks questions of its own, until
 * an answer comes that fits none but the newest: as answers keep the order of their requests, all others have passed.
 */
export class SerialLine extends EventEmitter {
  readonly #port: SerialPort
  readonly #params: ModbusRtuParams
  readonly #betweenTelegramsMs: number
  /** The requests that may still be answered, oldest first. */
  #open: SerialRequest[] = [UNKNOWN]
  /** The longest read that the device has answered. */
  #known: SerialRequest | undefined
  #received = Buffer.alloc(0)
  #heardAt = 0
  #clearing: Promise<void> | undefined
  #onAnswer = () => {}

  constructor(port: SerialPort, params: ModbusRtuParams) {
    super()
    this.#port = port
    this.#params = params
    const { baudRate, dataBits, parity, stopBits } = params
    const bitsPerCharacter = 1 + dataBits + (parity === 'none' ? 0 : 1) + stopBits
    this.#betweenTelegramsMs = Math.max(SHORTEST_SILENCE_MS, (3500 * bitsPerCharacter) / baudRate)
    port.on('data', (data: Buffer) => this.#receive(data))
    port.on('error', (error) => this.emit('error', error))
    port.on('close', () => this.emit('close'))
  }

  get isOpen(): boolean {
    return this.#port.isOpen
  }

  open(callback: (error: Error | null) => void): void {
    this.#port.open((error) => {
      // These events come from native code, after which Node runs no promise until something else happens. So an answer
      // would be read late. Windows has no poller.
      const poller = (this.#port.port as { poller?: EventEmitter } | undefined)?.poller
      for (const event of ['readable', 'writable', 'disconnect'])
        poller?.on(event, () => setImmediate(() => {}))
      callback(error)
    })
  }

  close(callback: (error: Error | null) => void): void {
    this.#port.close(callback)
  }

  write(telegram: Buffer): void {
    this.#received = Buffer.alloc(0)
    this.#open.push({
      code: telegram[1]!,
      start: telegram.readUInt16BE(2),
      count: telegram.readUInt16BE(4),
    })
    this.#port.write(telegram)
  }

  /**
   * Whether within this time the line gets free for a request, so that nothing but its answer can pass for it. `place`
   * is what that request is about.
   */
  async isFree(place: SerialRequest, withinMs: number): Promise<boolean> {
    if (this.#open.length > 0) {
      this.#clearing ??= this.#clear(this.#known ?? place).finally(() => {
        this.#clearing = undefined
      })
      await within(withinMs, this.#clearing)
    }
    await this.#silence()
    return this.#open.length === 0
  }

  async #clear(place: SerialRequest): Promise<void> {
    const startedAt = performance.now()
    let askedAt = startedAt
    let waitMs = Math.max(this.#params.timeoutMs, SHORTEST_WAIT_MS)
    for (const question of questionsAbout(place)) {
      if (this.#open.some((request) => isAlike(request, question))) continue
      await this.#silence()
      if (this.#open.length === 0 || !this.isOpen) return
      askedAt = performance.now()
      this.write(readTelegram(this.#params.unitId, question))
      await within(waitMs, new Promise<void>((resolve) => (this.#onAnswer = resolve)))
      if (this.#open.length === 0) return
      if (this.#open.at(-1) === UNKNOWN) {
        const silenceMs = Math.max(OLD_ANSWERS_END_MS, this.#params.timeoutMs)
        while (this.isOpen && performance.now() < this.#heardAt + silenceMs) await this.#silence(silenceMs)
        return this.#clear(place)
      }
      waitMs = Math.max(waitMs, Math.min(2 * waitMs, LONGEST_WAIT_MS))
    }
    // One that spoke and then fell silent answers few questions, but whatever was older has passed.
    const fellSilent = startedAt < this.#heardAt && this.#heardAt < askedAt
    this.#open = fellSilent ? [] : [UNKNOWN, UNKNOWN]
  }

  /** Waits only once: some lines are never without noise. */
  async #silence(ms = this.#betweenTelegramsMs): Promise<void> {
    const left = this.#heardAt + ms - performance.now()
    if (left > 0) await pause(Math.ceil(left))
  }

  #receive(data: Buffer): void {
    this.#heardAt = performance.now()
    this.#received = Buffer.concat([this.#received, data])
    const newest = this.#open.at(-1)
    const answer = newest && findAnswer(this.#received, this.#params.unitId, newest)
    if (!answer) {
      this.#received = this.#received.subarray(-LONGEST_TELEGRAM)
      return
    }
    this.#received = Buffer.alloc(0)
    if (answer[1] === newest.code && isRead(newest) && newest.count >= (this.#known?.count ?? 0))
      this.#known = newest
    const answered = this.#open.findIndex((request) => request === UNKNOWN || isAnswerTo(request, answer))
    const areOldComing = this.#open[answered] === UNKNOWN && this.#open.length > 2
    this.#open = areOldComing ? [UNKNOWN] : this.#open.slice(answered + 1)
    this.emit('data', answer)
    this.#onAnswer()
  }
}

/**
 * Reads whose answers differ. The device may refuse some, which looks the same for all of a kind: after that the first
 * one tells. To others it may say nothing.
 */
function questionsAbout({ code, start }: SerialRequest): SerialRequest[] {
  const [one, ...longer] = (code <= 2 ? [1, 9, 17, 25] : [1, 2, 3, 4]).map((count) => ({
    code,
    start,
    count,
  }))
  const others = [3, 4, 1, 2].filter((other) => other !== code)
  return longer.flatMap((question, index) => [
    one!,
    question,
    one!,
    { code: others[index]!, start, count: 1 },
  ])
}

function isAlike(one: SerialRequest, other: SerialRequest): boolean {
  return one.code === other.code && answerLength(one) === answerLength(other)
}
