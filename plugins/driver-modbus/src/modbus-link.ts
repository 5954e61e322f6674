import { type EventEmitter, once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import {
  type Connection,
  type ModbusArea,
  type ModbusRtuParams,
  type ModbusTcpParams,
  within,
} from '@zelmora/project-schema'
import ModbusRTU from 'modbus-serial'
import { exceptionName } from './modbus-failure.ts'

export type ModbusSettings = Extract<Connection, { driver: 'modbus-tcp' | 'modbus-rtu' }>

const CLOSE_TIMEOUT_MS = 500
/** Between two telegrams a serial line is silent for the time of 3.5 characters, and never for less than this. */
const SHORTEST_SILENCE_MS = 1.75

/** What lies inside the library's client of a serial line. Windows has no poller. */
interface SerialClient {
  _port: { _buffer: Buffer; _client: { port: { poller?: EventEmitter } } }
}

/** The road to one device. Only one request may be under way at a time. */
export class ModbusLink {
  readonly #client = new ModbusRTU()
  readonly #settings: ModbusSettings
  readonly #onClosed: (cause: string) => void
  #socket: Socket | undefined
  /** How long the line stays silent after an answer, and after a request without one. */
  readonly #silenceMs: { answered: number; unanswered: number }
  /** No request goes out before this moment, in monotonic milliseconds. */
  #silentUntil = 0
  #answeredAt = 0

  /** `onClosed` hears of a link that closes by itself. */
  constructor(settings: ModbusSettings, onClosed: (cause: string) => void) {
    this.#settings = settings
    this.#onClosed = onClosed
    // A serial telegram does not say which request it answers: a late one must find nobody waiting.
    this.#silenceMs =
      settings.driver === 'modbus-rtu'
        ? { answered: betweenTelegramsMs(settings.params), unanswered: settings.params.timeoutMs }
        : { answered: 0, unanswered: 0 }
  }

  get isOpen(): boolean {
    return this.#client.isOpen
  }

  /** When the device last said anything, a refusal included, in monotonic milliseconds. */
  get answeredAt(): number {
    return this.#answeredAt
  }

  async open(): Promise<void> {
    const { driver, params } = this.#settings
    if (driver === 'modbus-tcp') await this.#openSocket(params)
    else await this.#openSerialPort(params)
    this.#client.setID(params.unitId)
    this.#client.setTimeout(params.timeoutMs)
    this.#answeredAt = performance.now()
  }

  async close(): Promise<void> {
    const socket = this.#socket
    if (socket) {
      if (socket.destroyed) return
      // A silent device would keep its side open, and with it one of its few places.
      const timer = setTimeout(() => socket.destroy(), CLOSE_TIMEOUT_MS)
      const closed = new Promise((resolve) => socket.once('close', resolve))
      if (socket.connecting) socket.destroy(new Error('the link was closed'))
      else socket.end()
      await closed
      clearTimeout(timer)
    } else if (this.#client.isOpen) {
      const closed = new Promise<void>((resolve) => this.#client.close(() => resolve()))
      await within(CLOSE_TIMEOUT_MS, closed)
    }
  }

  /** Registers, or bits as 0 and 1. */
  read(area: ModbusArea, start: number, count: number): Promise<number[]> {
    return this.#request(async () => {
      const { buffer, data } = await this.#ask(area, start, count)
      const expected = area === 'hr' || area === 'ir' ? 2 * count : Math.ceil(count / 8)
      if (buffer.length === expected) return data.map(Number)
      throw new Error(`The device answered with ${buffer.length} bytes of data, not ${expected}`)
    })
  }

  #ask(area: ModbusArea, start: number, count: number) {
    switch (area) {
      case 'hr':
        return this.#client.readHoldingRegisters(start, count)
      case 'ir':
        return this.#client.readInputRegisters(start, count)
      case 'coil':
        return this.#client.readCoils(start, count)
      case 'di':
        return this.#client.readDiscreteInputs(start, count)
    }
  }

  /** Fails without sending anything when the device is not free before `startBefore`; so does the next one. */
  writeCoil(offset: number, on: boolean, startBefore: number): Promise<void> {
    return this.#request(async () => {
      const { address, state } = await this.#client.writeCoil(offset, on)
      expectEcho([address, state], [offset, on])
    }, startBefore)
  }

  writeRegisters(offset: number, words: readonly number[], startBefore: number): Promise<void> {
    return this.#request(async () => {
      if (words.length === 1) {
        const { address, value } = await this.#client.writeRegister(offset, words[0]!)
        expectEcho([address, value], [offset, words[0]!])
      } else {
        const { address, length } = await this.#client.writeRegisters(offset, [...words])
        expectEcho([address, length], [offset, words.length])
      }
    }, startBefore)
  }

  async #request<Result>(send: () => Promise<Result>, startBefore = Infinity): Promise<Result> {
    const wait = this.#silentUntil - performance.now()
    if (wait > 0) await pause(Math.ceil(wait))
    if (performance.now() > startBefore) throw new Error('write timeout')
    try {
      this.#forgetLeftBytes()
      const result = await send()
      this.#answered()
      return result
    } catch (failure) {
      if (exceptionName(failure)) this.#answered()
      else this.#silentUntil = performance.now() + this.#silenceMs.unanswered
      throw failure
    }
  }

  /** What is left of a broken telegram would be searched for the beginning of the next answer. */
  #forgetLeftBytes(): void {
    if (this.#settings.driver !== 'modbus-rtu') return
    const { _port: port } = this.#client as unknown as SerialClient
    port._buffer = Buffer.alloc(0)
  }

  #answered(): void {
    this.#answeredAt = performance.now()
    this.#silentUntil = this.#answeredAt + this.#silenceMs.answered
  }

  async #openSocket({ host, port, timeoutMs }: ModbusTcpParams): Promise<void> {
    const socket = connect({ host, port, noDelay: true })
    this.#socket = socket
    let cause = 'closed: the device closed the connection'
    const timer = setTimeout(() => {
      socket.destroy(new Error(`ETIMEDOUT: no answer from ${host}:${port} within ${timeoutMs} ms`))
    }, timeoutMs)
    try {
      await once(socket, 'connect')
    } finally {
      clearTimeout(timer)
    }
    socket.on('error', ({ code, message }: NodeJS.ErrnoException) => {
      cause = `${code}: ${message}`
    })
    socket.on('close', () => this.#onClosed(cause))
    await this.#client.linkTCP(socket, { port })
  }

  async #openSerialPort({ path, baudRate, dataBits, parity, stopBits }: ModbusRtuParams): Promise<void> {
    let cause = 'closed: the serial port was closed'
    this.#client.on('error', (error) => {
      cause = `SerialPortError: ${(error as Error).message}`
    })
    this.#client.on('close', () => this.#onClosed(cause))
    await this.#client.connectRTUBuffered(path, { baudRate, dataBits, parity, stopBits })
    const { _port: port } = this.#client as unknown as SerialClient
    // These events come from native code, after which Node runs no promise until something else happens. So an answer
    // would be read late, even as that to the next request.
    for (const event of ['readable', 'writable', 'disconnect']) {
      port._client.port.poller?.on(event, () => setImmediate(() => {}))
    }
  }
}

function betweenTelegramsMs({ baudRate, dataBits, parity, stopBits }: ModbusRtuParams): number {
  const bitsPerCharacter = 1 + dataBits + (parity === 'none' ? 0 : 1) + stopBits
  return Math.max(SHORTEST_SILENCE_MS, (3500 * bitsPerCharacter) / baudRate)
}

function expectEcho(answer: readonly unknown[], request: readonly unknown[]): void {
  if (answer.every((part, index) => part === request[index])) return
  throw new Error(`The device confirmed another write: ${answer.join(' = ')}, not ${request.join(' = ')}`)
}
