import { EventEmitter } from 'node:events'
import { seededRandom } from '@zelmora/basics/test-support'
import { Connection, type ModbusRtuParams } from '@zelmora/project-schema'
import type { SerialPort } from 'serialport'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { readRequest, writeOneRequest } from './modbus-request.ts'
import { RequestQueue } from './road.ts'
import { SerialBus } from './serial-bus.ts'
import { checksum } from './serial-telegram.ts'

// Fake timers leave these alone.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}))

/** What a device does with a request for what it lacks. */
type Kind = 'refuses' | 'ignores'

/** A port behind which every register holds its own number. While it stands still, requests wait in their order. */
class PlayedPort extends EventEmitter {
  isOpen = true
  isSwitchedOff = false
  latencyMs = 60
  /** What comes back of a telegram that is sent. */
  echoOf: (request: Buffer) => Buffer | undefined = () => undefined
  isLost: (request: Buffer) => boolean = () => false
  /** What was written, in the order in which it arrived. */
  readonly written: number[] = []
  /** The functions of all requests that were sent. */
  readonly sent: number[] = []
  /** Also of registers that are asked for together. */
  readonly #kind: Kind
  #waiting: Buffer[] = []
  #isStill = false

  constructor(kind: Kind) {
    super()
    this.#kind = kind
  }

  write(request: Buffer): void {
    this.sent.push(request[1]!)
    const echo = this.echoOf(request)
    if (echo) setTimeout(() => this.emit('data', echo), 1)
    if (this.isSwitchedOff || this.isLost(request)) return
    this.#waiting.push(request)
    if (!this.#isStill && this.#waiting.length === 1) setTimeout(() => this.#answerNext(), this.latencyMs)
  }

  get isBusy(): boolean {
    return this.#waiting.length > 0
  }

  open(callback: (error: null) => void): void {
    callback(null)
  }

  standStill(ms = Infinity): void {
    this.#isStill = true
    if (ms < Infinity) setTimeout(() => this.goOn(), ms)
  }

  goOn(): void {
    this.#isStill = false
    this.#answerNext()
  }

  #answerNext(): void {
    const request = this.#waiting[0]
    if (!request || this.#isStill) return
    this.#waiting.shift()
    const answer = this.#answerTo(request)
    if (answer) this.emit('data', answer)
    if (this.#waiting.length > 0) setTimeout(() => this.#answerNext(), this.latencyMs)
  }

  #answerTo(request: Buffer): Buffer | undefined {
    const [unit, code] = request
    const start = request.readUInt16BE(2)
    const count = request.readUInt16BE(4)
    if (code === 6) {
      this.written.push(count)
      return request
    }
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
function openLine(kind: Kind, settings: object = {}) {
  const port = new PlayedPort(kind)
  const connection = { id: 'plc', name: 'PLC', driver: 'modbus-rtu', params: { path: 'x', ...settings } }
  const params = Connection.parse(connection).params as ModbusRtuParams
  const line = new SerialBus(port as unknown as SerialPort, params).lineTo(params, () => {})
  const queue = new RequestQueue(line.unit)
  const ask = async (body: Buffer) => {
    await line.ready()
    return line.ask(body)
  }
  const read: number[][] = []
  const readAll = async () => {
    while (port.isOpen) {
      for (const start of [10, 20, 30]) {
        await line.clear({ code: 3, start, count: 1 }, 1000)
        if (!line.isReadable) continue
        const answer = await queue.run(() => ask(readRequest(3, start, 1))).catch(() => undefined)
        if (answer) read.push([start, answer.readUInt16BE(2)])
      }
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
  void readAll()
  onTestFinished(() => {
    port.isOpen = false
  })
  /** Answers whether the device is said to have taken it. */
  const write = (value: number) =>
    queue.run(async () => {
      await line.prepareWrite({ code: 3, start: 10, count: 1 })
      return ask(writeOneRequest({ area: 'hr', start: 10, values: [value] })).then(
        () => true,
        () => false,
      )
    })
  return { port, read, write }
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

test.each([1, 2, 3])('after %i lost telegrams a write goes out next', async (lost) => {
  const { port, read, write } = openLine('ignores')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(read.length).toBeGreaterThan(0)
  let left = lost
  port.isLost = ([, code]) => code !== 6 && left-- > 0
  while (left > 0) await vi.advanceTimersByTimeAsync(10)
  const before = port.sent.length
  const written = write(7)
  while (port.written.length === 0) await vi.advanceTimersByTimeAsync(1)
  expect(port.sent.slice(before)).toEqual([6])
  await vi.advanceTimersByTimeAsync(100)
  expect(await written).toBe(true)
})

test.each<Kind>(['refuses', 'ignores'])(
  'a device that needs a pause after each answer is read and written (a device that %s)',
  async (kind) => {
    const { port, read, write } = openLine(kind)
    let answeredAt = 0
    port.on('data', () => {
      answeredAt = performance.now()
    })
    port.isLost = () => performance.now() - answeredAt < 10
    await vi.advanceTimersByTimeAsync(30_000)
    read.length = 0
    await vi.advanceTimersByTimeAsync(10_000)
    expect(read.length).toBeGreaterThan(60)
    const written = write(7)
    await vi.advanceTimersByTimeAsync(1000)
    expect(await written).toBe(true)
  },
)

test.each([1, 2, 3])(
  'on a line that gives some telegrams twice no answer passes for another one (seed %i)',
  async (seed) => {
    const random = seededRandom(seed)
    const { port, read } = openLine('refuses')
    const emit = port.emit.bind(port)
    port.emit = (event, ...details) => {
      if (event === 'data' && random(20) === 0) setTimeout(() => emit(event, ...details), random(200))
      return emit(event, ...details)
    }
    await vi.advanceTimersByTimeAsync(600_000)
    expect(read.length).toBeGreaterThan(500)
    expect(wrong(read)).toEqual([])
  },
)

test('at a low speed, the time of the telegrams is not taken for that of the device', async () => {
  // Here even the shortest telegrams are under way for 125 ms.
  const { port, read, write } = openLine('refuses', { baudRate: 1200 })
  port.latencyMs = 1100
  await vi.advanceTimersByTimeAsync(30_000)
  expect(read.length).toBeGreaterThan(5)
  const written = write(7)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await written).toBe(true)
})

test.each<Kind>(['refuses', 'ignores'])(
  'a write is told as done also when the first telegram after the start was lost (a device that %s)',
  async (kind) => {
    const { port, write } = openLine(kind)
    let left = 1
    port.isLost = () => left-- > 0
    await vi.advanceTimersByTimeAsync(500)
    const written = write(7)
    await vi.advanceTimersByTimeAsync(3000)
    expect([await written, port.written]).toEqual([true, [7]])
  },
)

test('a late answer to "off" is not taken for one to the "off" after the next "on"', async () => {
  const { port, write } = openLine('refuses')
  await vi.advanceTimersByTimeAsync(1000)
  port.standStill()
  for (const value of [0, 1]) {
    const written = write(value)
    await vi.advanceTimersByTimeAsync(3000)
    expect(await written).toBe(false)
  }
  port.isLost = () => true
  const before = port.sent.length
  const written = write(0)
  while (port.sent.length === before) await vi.advanceTimersByTimeAsync(10)
  port.goOn()
  await vi.advanceTimersByTimeAsync(3000)
  expect(port.written).toEqual([0, 1])
  expect(await written).toBe(false)
  port.isLost = () => false
  const again = write(0)
  await vi.advanceTimersByTimeAsync(3000)
  expect(await again).toBe(true)
})

const ECHOES: Record<string, (random: (below: number) => number) => PlayedPort['echoOf']> = {
  'without an echo': () => () => undefined,
  'with an echo': () => (request) => request,
  'with an echo that is damaged now and then': (random) => (request) => {
    const kind = random(10)
    if (kind === 0) return undefined
    const echo = Buffer.from(request)
    if (kind === 1) echo[random(echo.length)]! ^= 1 << random(8)
    return kind === 2 ? echo.subarray(random(echo.length)) : echo
  },
}

test.each(Object.keys(ECHOES).flatMap((kind) => [1, 2, 3].map((seed) => [kind, seed] as const)))(
  'on a line %s a write that is told as done has been done (seed %i)',
  async (kind, seed) => {
    const random = seededRandom(seed)
    const { port, read, write } = openLine('refuses')
    port.echoOf = ECHOES[kind]!(random)
    await vi.advanceTimersByTimeAsync(1000)
    port.isLost = () => random(4) === 0
    let successes = 0
    for (let step = 0; step < 300; step += 1) {
      // Some answers come so late that the next writes are under way.
      if (random(10) === 0) port.standStill(random(4000))
      const value = random(2)
      const told = write(value)
      let isDone: boolean | undefined
      void told.then((done) => (isDone = done))
      while (isDone === undefined) await vi.advanceTimersByTimeAsync(10)
      if (!isDone) continue
      successes += 1
      // What was sent before it may only arrive now.
      while (port.isBusy) await vi.advanceTimersByTimeAsync(10)
      expect([step, port.written.at(-1)]).toEqual([step, value])
      if (random(3) === 0) await vi.advanceTimersByTimeAsync(random(3000))
    }
    expect(successes).toBeGreaterThan(100)
    expect(wrong(read)).toEqual([])
  },
)

test('an adapter with another echo is found out', async () => {
  const { port, write } = openLine('refuses')
  const tryOut = async () => {
    const written = write(7)
    await vi.advanceTimersByTimeAsync(3000)
    return written
  }
  await vi.advanceTimersByTimeAsync(1000)
  expect(await tryOut()).toBe(true)
  port.isSwitchedOff = true
  await vi.advanceTimersByTimeAsync(6000)
  port.echoOf = (request) => request
  expect(await tryOut()).toBe(false)
  port.isSwitchedOff = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(await tryOut()).toBe(true)
  port.echoOf = () => undefined
  await vi.advanceTimersByTimeAsync(5000)
  expect(await tryOut()).toBe(true)
})
