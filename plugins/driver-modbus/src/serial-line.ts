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
/** For the answer to a question. */
const SHORTEST_WAIT_MS = 500
const LONGEST_TELEGRAM = 256
/** After a standstill the answers to all old requests come one after the other. They end with such a silence. */
const LONG_SILENCE_MS = 2000
/** A request that nobody remembers. The last master of the line may have left one, perhaps a moment ago. */
const UNKNOWN: SerialRequest = { code: 0, start: 0, count: 0 }
const SEVERAL = [UNKNOWN, UNKNOWN]
/** After minutes of silence nobody counts them any more. */
const MOST_OPEN = 100

/**
 * The port of a serial line, for the library's client. A serial telegram does not say which request it answers, and
 * some lines stand still for seconds. So after a request without an answer the line asks questions of its own, until
 * an answer comes that fits none but the newest: as answers keep the order of their requests, all others have passed.
 * Many devices are silent about what they lack, so that no answer tells. What such a device is asked it has to answer
 * once, with a silence after it, and then once more: old answers would come between.
 */
export class SerialLine extends EventEmitter {
  readonly #port: SerialPort
  readonly #params: ModbusRtuParams
  readonly #betweenTelegramsMs: number
  /** How long a question waits for its answer. */
  readonly #answerMs: number
  readonly #longSilenceMs: number
  /** The requests that may still be answered, oldest first. */
  #open: SerialRequest[] = [UNKNOWN]
  /** The longest read that the device has answered. */
  #known: SerialRequest | undefined
  /** The device answers nothing by which the newest request could be told from older ones. */
  #ignoresOthers = false
  #received: Buffer = Buffer.alloc(0)
  /** The newest telegram, until its echo came. */
  #sent: Buffer | undefined
  #hasEcho = false
  /** When the last byte came, and the last answer. */
  #heardAt = 0
  #answeredAt = 0
  /** How many came. */
  #answers = 0
  #clearing: Promise<void> | undefined
  #onAnswer = () => {}

  constructor(port: SerialPort, params: ModbusRtuParams) {
    super()
    this.#port = port
    this.#params = params
    const { baudRate, dataBits, parity, stopBits } = params
    const bitsPerCharacter = 1 + dataBits + (parity === 'none' ? 0 : 1) + stopBits
    this.#betweenTelegramsMs = Math.max(SHORTEST_SILENCE_MS, (3500 * bitsPerCharacter) / baudRate)
    this.#answerMs = Math.max(params.timeoutMs, SHORTEST_WAIT_MS)
    this.#longSilenceMs = Math.max(LONG_SILENCE_MS, params.timeoutMs)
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
    const request = { code: telegram[1]!, start: telegram.readUInt16BE(2), count: telegram.readUInt16BE(4) }
    this.#open = [...this.#open, request]
    this.#sent = telegram
    this.#port.write(telegram)
  }

  /**
   * Whether within this time the line gets free for a request, so that nothing but its answer can pass for it. `place`
   * is what that request is about.
   */
  async isFree(place: SerialRequest, withinMs: number): Promise<boolean> {
    if (this.#clearing || this.#open.length > 0) {
      this.#clearing ??= this.#clear(this.#open === SEVERAL ? place : (this.#known ?? place)).finally(() => {
        this.#clearing = undefined
      })
      await within(withinMs, this.#clearing)
    }
    await this.#silence()
    return !this.#clearing && this.#open.length === 0
  }

  /** Leaves requests open when the device says nothing. */
  async #clear(place: SerialRequest): Promise<void> {
    const before = this.#answers
    let expected = 0
    const questions = this.#ignoresOthers || this.#open === SEVERAL ? [] : questionsAbout(place)
    for (const question of questions) {
      // Each can tell only once, so a device that is not there gets none.
      const isThere = await this.#ask(place, this.#open.length > 3 ? this.#longSilenceMs : this.#answerMs)
      if (this.#open.length > MOST_OPEN) this.#open = SEVERAL
      if (!isThere || this.#open.length === 0) return
      if (this.#open === SEVERAL) return this.#clear(place)
      expected += 1
      if (this.#open.some((request) => isAlike(request, question))) continue
      if (await this.#ask(question, this.#answerMs)) expected += 1
      if (this.#open.length === 0 || !this.isOpen) return
    }
    // Whether it said nothing to those questions, and nothing old came either.
    const wasSilent = expected > 0 && this.#answers === before + expected
    const answers = await this.#answersTo(place, this.#longSilenceMs)
    if (this.#open.length === 0 || !this.isOpen) return
    const isCalm = answers > 0 && (await this.#answersTo(place, this.#answerMs)) === 1
    if (wasSilent && answers === 1 && isCalm) this.#ignoresOthers = true
    if (!isCalm) this.#open = SEVERAL
    else this.#open = this.#ignoresOthers ? [] : [UNKNOWN]
    if (answers > 0) await this.#clear(place)
  }

  /** How many answers come until there is such a silence: after a standstill also those to all old requests. */
  async #answersTo(question: SerialRequest, silenceMs: number): Promise<number> {
    const before = this.#answers
    if (!(await this.#ask(question, this.#longSilenceMs))) return 0
    const left = () => this.#answeredAt + silenceMs - performance.now()
    while (this.isOpen && left() > 0) await pause(Math.ceil(left()))
    return this.#answers - before
  }

  /** Whether an answer came that fits. */
  async #ask(question: SerialRequest, withinMs: number): Promise<boolean> {
    await this.#silence()
    if (this.#open.length === 0 || !this.isOpen) return false
    this.write(readTelegram(this.#params.unitId, question))
    const answer = new Promise<boolean>((resolve) => (this.#onAnswer = () => resolve(true)))
    return within(withinMs, answer, () => false)
  }

  /** Waits only once: some lines are never without noise. */
  async #silence(): Promise<void> {
    const left = this.#heardAt + this.#betweenTelegramsMs - performance.now()
    if (left > 0) await pause(Math.ceil(left))
  }

  #receive(data: Buffer): void {
    this.#heardAt = performance.now()
    this.#received = this.#withoutEcho(Buffer.concat([this.#received, data]))
    let found = findAnswer(this.#received, this.#params.unitId)
    while (found) {
      this.#received = this.#received.subarray(found.end)
      this.#take(found.answer)
      found = findAnswer(this.#received, this.#params.unitId)
    }
    this.#received = this.#received.subarray(-LONGEST_TELEGRAM)
  }

  /** Two-wire adapters give back what they are sent. Of a write that looks like the answer. */
  #withoutEcho(received: Buffer): Buffer {
    const newest = this.#open.at(-1)
    const at = this.#sent && newest && (this.#hasEcho || isRead(newest)) ? received.indexOf(this.#sent) : -1
    if (at < 0) return received
    const end = at + this.#sent!.length
    this.#sent = undefined
    return received.subarray(end)
  }

  #take(answer: Buffer): void {
    this.#answeredAt = this.#heardAt
    this.#answers += 1
    const newest = this.#open.at(-1)
    if (!newest || !isAnswerTo(newest, answer)) {
      // Nobody waits for it, so the one before it belonged to an older request.
      if (!newest) this.#open = SEVERAL
      this.#ignoresOthers = false
      return
    }
    if (isRead(newest)) this.#hasEcho = this.#sent === undefined
    if (answer[1] === newest.code && isRead(newest) && newest.count > (this.#known?.count ?? 0)) {
      this.#known = newest
      this.#ignoresOthers = false
    }
    const answered = this.#open.findIndex((request) => request === UNKNOWN || isAnswerTo(request, answer))
    const areOldComing = this.#open[answered] === UNKNOWN && this.#open.length > 2
    this.#open = areOldComing ? SEVERAL : this.#open.slice(answered + 1)
    this.emit('data', answer)
    this.#onAnswer()
  }
}

/**
 * Reads whose answers differ. The device may refuse some, which looks the same for all of a kind: after that the first
 * one tells.
 */
function questionsAbout(place: SerialRequest): SerialRequest[] {
  const one = { ...place, count: 1 }
  const other = isAlike(place, one) ? { ...place, count: place.code <= 2 ? 9 : 2 } : one
  return [other, { ...one, code: place.code === 3 ? 4 : 3 }]
}

function isAlike(one: SerialRequest, other: SerialRequest): boolean {
  return one.code === other.code && answerLength(one) === answerLength(other)
}
