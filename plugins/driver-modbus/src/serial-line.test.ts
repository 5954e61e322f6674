import { EventEmitter } from 'node:events'
import { Connection, type ModbusRtuParams } from '@zelmora/project-schema'
import { seededRandom } from '@zelmora/project-schema/test-support'
import ModbusRTU from 'modbus-serial'
import type { SerialPort } from 'serialport'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { SerialLine } from './serial-line.ts'
import { checksum } from './serial-telegram.ts'

// Fake timers leave these alone.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}))

const LATENCY_MS = 60

/** What a device does with a request for what it lacks. */
type Kind = 'refuses' | 'ignores'

/** A port behind which every register holds its own number. While it stands still, requests wait in their order. */
class PlayedPort extends EventEmitter {
  isOpen = true
  isSwitchedOff = false
  hasEcho = false
  /** Also of registers that are asked for together. */
  readonly #kind: Kind
  #waiting: Buffer[] = []
  #isStill = false

  constructor(kind: Kind) {
    super()
    this.#kind = kind
  }

  write(request: Buffer): void {
    if (this.hasEcho) setTimeout(() => this.emit('data', request), 1)
    if (this.isSwitchedOff) return
    this.#waiting.push(request)
    if (!this.#isStill && this.#waiting.length === 1) setTimeout(() => this.#answerNext(), LATENCY_MS)
  }

  open(callback: (error: null) => void): void {
    callback(null)
  }

  standStill(ms: number): void {
    this.#isStill = true
    setTimeout(() => {
      this.#isStill = false
      this.#answerNext()
    }, ms)
  }

  #answerNext(): void {
    const request = this.#waiting[0]
    if (!request || this.#isStill) return
    this.#waiting.shift()
    const answer = this.#answerTo(request)
    if (answer) this.emit('data', answer)
    if (this.#waiting.length > 0) setTimeout(() => this.#answerNext(), LATENCY_MS)
  }

  #answerTo(request: Buffer): Buffer | undefined {
    const [unit, code] = request
    const start = request.readUInt16BE(2)
    const count = request.readUInt16BE(4)
    if (code === 6) return request
    const isThere = code === 3 && (this.#kind === 'refuses' || count === 1)
    if (!isThere && this.#kind === 'ignores') return undefined
    const answer = Buffer.alloc(isThere ? 5 + 2 * count : 5)
    answer.set(isThere ? [unit!, code, 2 * count] : [unit!, code! | 0x80, 1])
    if (isThere) for (let at = 0; at < count; at += 1) answer.writeUInt16BE(start + at, 3 + 2 * at)
    answer.writeUInt16LE(checksum(answer.subarray(0, -2)), answer.length - 2)
    return answer
  }
}

/** Reads three registers for ever, as a connection does, and notes what came for which. */
function openLine(kind: Kind) {
  const port = new PlayedPort(kind)
  const connection = { id: 'plc', name: 'PLC', driver: 'modbus-rtu', params: { path: 'x' } }
  const line = new SerialLine(
    port as unknown as SerialPort,
    Connection.parse(connection).params as ModbusRtuParams,
  )
  const client = new ModbusRTU(line)
  client.open()
  client.setID(1)
  client.setTimeout(1000)
  const read: number[][] = []
  const readAll = async () => {
    while (port.isOpen) {
      for (const start of [10, 20, 30]) {
        if (!(await line.isFree({ code: 3, start, count: 1 }, 1000))) continue
        const answer = await client.readHoldingRegisters(start, 1).catch(() => undefined)
        if (answer) read.push([start, answer.data[0]!])
      }
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
  void readAll()
  onTestFinished(() => {
    port.isOpen = false
  })
  return { port, client, read }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const wrong = (read: number[][]) => read.filter(([start, value]) => start !== value)

test.each([1, 3, 10, 25, 40, 67, 300])(
  'after %i s of standstill no old answer passes for a new one',
  async (seconds) => {
    const { port, read } = openLine('refuses')
    await vi.advanceTimersByTimeAsync(1000)
    const before = read.length
    port.standStill(1000 * seconds)
    await vi.advanceTimersByTimeAsync(1000 * seconds + 20_000)
    expect(read.length).toBeGreaterThan(2 * before)
    expect(wrong(read)).toEqual([])
  },
)

test.each<[Kind, number]>([
  ['refuses', 1],
  ['refuses', 2],
  ['ignores', 1],
  ['ignores', 2],
])(
  'a line that stands still again and again mixes up no answers (a device that %s, seed %i)',
  async (kind, seed) => {
    const random = seededRandom(seed)
    const { port, read } = openLine(kind)
    for (let round = 0; round < 60; round += 1) {
      await vi.advanceTimersByTimeAsync(random(4) === 0 ? random(500) : random(20_000))
      const stillMs = random(6000)
      port.standStill(stillMs)
      await vi.advanceTimersByTimeAsync(stillMs)
    }
    expect(read.length).toBeGreaterThan(500)
    expect(wrong(read)).toEqual([])
  },
)

test.each<[Kind, number]>([
  ['refuses', 3000],
  ['ignores', 6000],
])('a device that %s what it lacks is read within %i ms, also when it was switched off', async (kind, ms) => {
  const { port, read } = openLine(kind)
  await vi.advanceTimersByTimeAsync(ms)
  expect(read.length).toBeGreaterThan(0)
  for (const offMs of [500, 500, 30_000]) {
    port.isSwitchedOff = true
    await vi.advanceTimersByTimeAsync(offMs)
    port.isSwitchedOff = false
    const before = read.length
    await vi.advanceTimersByTimeAsync(ms)
    expect(read.length).toBeGreaterThan(before)
  }
})

test('the echo of a write is not taken for its answer', async () => {
  const { client, port, read } = openLine('refuses')
  port.hasEcho = true
  await vi.advanceTimersByTimeAsync(1000)
  expect(read.length).toBeGreaterThan(0)
  port.isOpen = false
  await vi.advanceTimersByTimeAsync(1000)
  port.isOpen = true
  const write = () =>
    client.writeRegister(10, 7).then(
      () => 'written',
      () => 'failed',
    )
  const answered = write()
  await vi.advanceTimersByTimeAsync(2000)
  expect(await answered).toBe('written')
  port.isSwitchedOff = true
  const unanswered = write()
  await vi.advanceTimersByTimeAsync(2000)
  expect(await unanswered).toBe('failed')
})
