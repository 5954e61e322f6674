import type {
  DriverConnection,
  DriverContext,
  DriverDiagnostics,
  DriverItem,
  DriverStatus,
  DriverWriteItem,
  DriverWriteResult,
} from '@zelmora/plugin-api'
import { parseAddress } from '@zelmora/project-schema'
import { exceptionName, isLinkFailure, messageOf, modbusCause } from './modbus-failure.ts'
import { ModbusLink, type ModbusSettings, NotAsked } from './modbus-link.ts'
import { type PlanItem, planBlocks, type ReadBlock } from './read-plan.ts'
import { encodeRegisters, registerCount, registerDecoder } from './register-codec.ts'
import { READS_YIELD_MS } from './request-queue.ts'

interface PolledItem extends PlanItem {
  id: string
  /** The item's value in the answer to its block, `at` places from the start. */
  decode(answer: readonly number[], at: number): number | boolean
}

interface PolledBlock extends ReadBlock<PolledItem> {
  /** When the block's values were last read, in monotonic milliseconds; absent while they are bad. */
  readAt?: number | undefined
}

/** When the device stops answering, its last values stand for a round of polling and so much longer. */
const STALE_MS = 5000
/** Some links die without closing: one on which nothing has come for so long is replaced. */
const DEAD_LINK_MS = 30_000
const DEAD_LINK_POLLS = 3
const ILLEGAL_DATA_ADDRESS = 'IllegalDataAddress'
const INVALID_ADDRESS = 'InvalidAddress'
const AVERAGED_READS = 50

/** Polls one Modbus device and writes to it, from one start to the next. */
export class ModbusConnection implements DriverConnection {
  readonly #settings: ModbusSettings
  readonly #context: DriverContext
  readonly #link: ModbusLink
  readonly #diagnostics: DriverDiagnostics = { status: 'stopped', reads: 0, writes: 0, errors: 0 }
  readonly #latencies: number[] = []
  #blocks: PolledBlock[] = []
  #pollMs = 500
  #timer: NodeJS.Timeout | undefined
  #stopped = false
  /**
   * By register, the last write to one of its bits that waits until the register can be read. Later writes to the
   * register wait for it.
   */
  readonly #waitingBits = new Map<number, Promise<void>>()
  #pollDurationMs = 0
  /** Polls in a row to which the device said nothing at all. */
  #silentPolls = 0

  constructor(settings: ModbusSettings, context: DriverContext) {
    this.#settings = settings
    this.#context = context
    this.#link = new ModbusLink(settings, (cause) => this.#fail(cause))
  }

  async setItems(items: readonly DriverItem[], pollMs: number): Promise<void> {
    const { byteOrder, maxRegistersPerRead } = this.#settings.params
    this.#pollMs = pollMs
    const polled: PolledItem[] = []
    for (const item of items) {
      try {
        polled.push(polledItem(item, byteOrder))
      } catch (failure) {
        this.#diagnostics.errors += 1
        this.#diagnostics.lastError = `${INVALID_ADDRESS}: ${messageOf(failure)}`
        this.#context.onValues([{ id: item.id, v: null, q: 'bad', ts: Date.now(), sub: INVALID_ADDRESS }])
      }
    }
    this.#blocks = planBlocks(polled, maxRegistersPerRead)
  }

  async connect(): Promise<void> {
    this.#report('connecting')
    await this.#link.open()
    // The connection was closed while the link opened. Its serial port may be open for other connections, too.
    if (this.#stopped) return this.#link.close()
    this.#diagnostics.connectedSince = Date.now()
    this.#report('connected')
    this.#schedule(0)
  }

  async disconnect(): Promise<void> {
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#link.queue.close('the connection was closed')
    await this.#link.close()
    this.#diagnostics.status = 'stopped'
  }

  diagnostics(): DriverDiagnostics {
    return { ...this.#diagnostics }
  }

  /** All writes enter the queue at once, so that they take effect in the order in which they were asked for. */
  write(items: readonly DriverWriteItem[], startBefore: number): Promise<DriverWriteResult[]> {
    return Promise.all(items.map((item) => this.#write(item, startBefore)))
  }

  async #write(item: DriverWriteItem, startBefore: number): Promise<DriverWriteResult> {
    const { id } = item
    try {
      const send = this.#prepareWrite(item, startBefore)
      const earlier = this.#waitBefore(item, startBefore)
      if (earlier) await earlier
      await this.#link.queue.run(send)
      this.#diagnostics.writes += 1
      return { id, ok: true }
    } catch (failure) {
      this.#diagnostics.errors += 1
      return { id, ok: false, error: exceptionName(failure) ? modbusCause(failure) : messageOf(failure) }
    }
  }

  /** What a write has to wait for before it enters the queue, or `undefined`. */
  #waitBefore({ address }: DriverWriteItem, startBefore: number): Promise<void> | undefined {
    const { area, bit, offset } = parseAddress(address)
    const earlier = area === 'hr' ? this.#waitingBits.get(offset) : undefined
    if (bit === undefined || (!earlier && this.#link.isReadable)) return earlier
    const wait = (earlier ?? Promise.resolve())
      .then(() => this.#link.untilReadable(area, offset, 1, startBefore))
      .finally(() => {
        if (this.#waitingBits.get(offset) === wait) this.#waitingBits.delete(offset)
      })
    this.#waitingBits.set(offset, wait)
    return wait
  }

  /** Makes the request for a write. Fails for every write that can be refused without asking the device. */
  #prepareWrite({ address, dataType, value }: DriverWriteItem, startBefore: number): () => Promise<void> {
    const { area, bit, offset } = parseAddress(address)
    const link = this.#link
    if (value === null || value === undefined) throw new Error('Refusing to write an empty (null) value')
    if (area === 'coil') return () => link.writeCoil(offset, Boolean(value), startBefore)
    if (area !== 'hr') throw new Error(`Area ${area} is read-only`)
    if (bit !== undefined) {
      return async () => {
        const [word = 0] = await link.read('hr', offset, 1, startBefore)
        const mask = 1 << bit
        await link.writeRegisters(offset, [value ? word | mask : word & ~mask], startBefore)
      }
    }
    const type = dataType === 'bool' ? 'uint16' : dataType
    const words = encodeRegisters(Number(value), type, this.#settings.params.byteOrder)
    return () => link.writeRegisters(offset, words, startBefore)
  }

  #schedule(delayMs: number): void {
    if (this.#stopped) return
    this.#timer = setTimeout(async () => {
      try {
        await this.#poll()
      } catch (failure) {
        this.#diagnostics.lastError = String(failure)
      }
      this.#schedule(this.#pollMs)
    }, delayMs)
  }

  async #poll(): Promise<void> {
    if (!this.#link.isOpen) return this.#fail('closed: the device closed the connection')
    const startedAt = performance.now()
    for (const block of [...this.#blocks]) {
      if (this.#stopped) return
      await this.#readBlock(block)
    }
    this.#pollDurationMs = performance.now() - startedAt
    if (this.#blocks.length > 0) this.#watchForDeadLink(startedAt)
  }

  async #readBlock(block: PolledBlock): Promise<void> {
    const { area, count, items, start } = block
    let answer: readonly number[]
    try {
      if (!this.#link.isReadable) await this.#link.untilReadable(area, start, count)
      answer = await this.#link.queue.run(async () => {
        const askedAt = performance.now()
        const data = await this.#link.read(area, start, count)
        this.#noteLatency(performance.now() - askedAt)
        return data
      }, READS_YIELD_MS)
    } catch (failure) {
      return this.#readFailed(block, failure)
    }
    this.#diagnostics.reads += 1
    block.readAt = performance.now()
    const ts = Date.now()
    this.#context.onValues(
      items.map(({ addr, decode, id }) => {
        const v = decode(answer, addr.offset - start)
        // Some meters send such a number for "no measurement".
        if (typeof v === 'number' && !Number.isFinite(v))
          return { id, v: null, q: 'bad', ts, sub: 'NotANumber' }
        return { id, v, q: 'good', ts }
      }),
    )
  }

  async #readFailed(block: PolledBlock, failure: unknown): Promise<void> {
    if (this.#stopped) return
    const cause = modbusCause(failure)
    const exception = exceptionName(failure)
    this.#diagnostics.errors += 1
    this.#diagnostics.lastError = cause
    if (exception === ILLEGAL_DATA_ADDRESS && (await this.#readWithoutGaps(block))) return
    // After one lost telegram a serial line may be busy for seconds. The values stand meanwhile, until they are too
    // old.
    if (!(failure instanceof NotAsked) || block.readAt === undefined) this.#markBad(block, exception)
    if (exception) return
    if (isLinkFailure(failure)) return this.#fail(cause)
    const oldest = performance.now() - this.#pollDurationMs - this.#pollMs - STALE_MS
    for (const other of this.#blocks) {
      if (other.readAt !== undefined && other.readAt < oldest) this.#markBad(other)
    }
  }

  /**
   * Reads a refused block in smaller ones: a device refuses all of a block that has a register which it lacks, also
   * when no tag needs that register.
   */
  async #readWithoutGaps(block: PolledBlock): Promise<boolean> {
    const parts: PolledBlock[] = planBlocks(block.items, this.#settings.params.maxRegistersPerRead, 0)
    if (parts.length === 1) return false
    this.#blocks.splice(this.#blocks.indexOf(block), 1, ...parts)
    for (const part of parts) await this.#readBlock(part)
    return true
  }

  #markBad(block: PolledBlock, sub = 'CommFailure'): void {
    const ts = Date.now()
    block.readAt = undefined
    this.#context.onValues(block.items.map(({ id }) => ({ id, v: null, q: 'bad', ts, sub })))
  }

  /**
   * Ends a link on which nothing comes any more. Only over TCP: a serial line can stay open, and works again by itself.
   */
  #watchForDeadLink(pollStartedAt: number): void {
    const { answeredAt } = this.#link
    this.#silentPolls = answeredAt < pollStartedAt ? this.#silentPolls + 1 : 0
    const isDead = this.#silentPolls >= DEAD_LINK_POLLS && performance.now() - answeredAt > DEAD_LINK_MS
    if (isDead && this.#settings.driver === 'modbus-tcp') this.#fail('ETIMEDOUT: no answer for 30 s')
  }

  /** Ends this connection, which the host then replaces by a new one. */
  #fail(cause: string): void {
    if (this.#stopped) return
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#link.queue.close(cause)
    for (const block of this.#blocks) this.#markBad(block)
    this.#diagnostics.lastError = cause
    this.#report('error', cause)
  }

  #report(status: DriverStatus, cause?: string): void {
    this.#diagnostics.status = status
    this.#context.setStatus(status, cause)
  }

  #noteLatency(ms: number): void {
    this.#latencies.push(ms)
    if (this.#latencies.length > AVERAGED_READS) this.#latencies.shift()
    const sum = this.#latencies.reduce((total, latency) => total + latency, 0)
    this.#diagnostics.lastLatencyMs = ms
    this.#diagnostics.avgLatencyMs = Math.round((sum / this.#latencies.length) * 10) / 10
  }
}

function polledItem(
  { address, dataType, id }: DriverItem,
  order: ModbusSettings['params']['byteOrder'],
): PolledItem {
  const addr = parseAddress(address)
  const { area, bit } = addr
  if (area === 'coil' || area === 'di') return { id, addr, count: 1, decode: (bits, at) => bits[at] === 1 }
  const count = registerCount(dataType)
  if (bit !== undefined) return { id, addr, count, decode: (words, at) => ((words[at]! >> bit) & 1) === 1 }
  return { id, addr, count, decode: registerDecoder(dataType === 'bool' ? 'uint16' : dataType, order) }
}
