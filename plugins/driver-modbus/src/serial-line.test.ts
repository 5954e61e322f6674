import { EventEmitter } from 'node:events'
import { Connection, type ModbusRtuParams } from '@zelmora/project-schema'
import ModbusRTU from 'modbus-serial'
import type { SerialPort } from 'serialport'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SerialLine } from './serial-line.ts'
import { checksum } from './serial-telegram.ts'

// Fake timers leave these alone.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}))

const LATENCY_MS = 60

/** A port behind which every register holds its own number. While it stands still, requests wait in their order. */
class PlayedPort extends EventEmitter {
  isOpen = true
  #waiting: Buffer[] = []
  #isStill = false

  write(request: Buffer): void {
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
    const [unit, code] = request
    const start = request.readUInt16BE(2)
    const count = request.readUInt16BE(4)
    const answer = Buffer.alloc(code === 3 ? 5 + 2 * count : 5)
    answer.set(code === 3 ? [unit!, code, 2 * count] : [unit!, code! | 0x80, 1])
    if (code === 3) for (let at = 0; at < count; at += 1) answer.writeUInt16BE(start + at, 3 + 2 * at)
    answer.writeUInt16LE(checksum(answer.subarray(0, -2)), answer.length - 2)
    this.emit('data', answer)
    if (this.#waiting.length > 0) setTimeout(() => this.#answerNext(), LATENCY_MS)
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([1, 3, 10, 25, 40, 67, 300])(
  'after %i s of standstill no old answer passes for a new one',
  async (seconds) => {
    const port = new PlayedPort()
    const { params } = Connection.parse({
      id: 'plc',
      name: 'PLC',
      driver: 'modbus-rtu',
      params: { path: 'x' },
    })
    const line = new SerialLine(port as unknown as SerialPort, params as ModbusRtuParams)
    const client = new ModbusRTU(line)
    client.open()
    client.setID(1)
    client.setTimeout(1000)
    const read: number[][] = []
    const readAll = async () => {
      for (;;) {
        for (const start of [10, 20, 30]) {
          if (!(await line.isFree({ code: 3, start, count: 1 }, 1000))) continue
          const answer = await client.readHoldingRegisters(start, 1).catch(() => undefined)
          if (answer) read.push([start, answer.data[0]!])
        }
      }
    }
    void readAll()
    await vi.advanceTimersByTimeAsync(1000)
    const before = read.length
    port.standStill(1000 * seconds)
    await vi.advanceTimersByTimeAsync(1000 * seconds + 20_000)
    expect(read.length).toBeGreaterThan(2 * before)
    expect(read.filter(([start, value]) => start !== value)).toEqual([])
  },
)
