import type { DriverContext, DriverDiagnostics, DriverItem } from '@zelmora/plugin-api'
import { parseAddress } from '@zelmora/project-schema'
import { exceptionName, isLinkFailure, messageOf, modbusCause } from './modbus-failure.ts'
import { type ModbusLink, type ModbusSettings, NotAsked } from './modbus-link.ts'
import { type PlanItem, planBlocks, type ReadBlock } from './read-plan.ts'
import { registerCount, registerDecoder } from './register-codec.ts'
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

interface PollingParts {
  settings: ModbusSettings
  link: ModbusLink
  context: Pick<DriverContext, 'onValues'>
  diagnostics: DriverDiagnostics
  /** The link is gone or dead. */
  fail(cause: string): void
}

/** When the device stops answering, its last values stand for a round of polling and so much longer. */
const STALE_MS = 5000
/** Some links die without closing: one on which nothing has come for so long is replaced. */
const DEAD_LINK_MS = 30_000
const DEAD_LINK_POLLS = 3
const ILLEGAL_DATA_ADDRESS = 'IllegalDataAddress'
const INVALID_ADDRESS = 'InvalidAddress'
const AVERAGED_READS = 50

/** Reads the values of one device again and again, and tells them. */
export class Polling {
  readonly #parts: PollingParts
  readonly #latencies: number[] = []
  #blocks: PolledBlock[] = []
  #pollMs = 500
  #timer: NodeJS.Timeout | undefined
  #stopped = false
  #pollDurationMs = 0
  /** Polls in a row to which the device said nothing at all. */
  #silentPolls = 0

  constructor(parts: PollingParts) {
    this.#parts = parts
  }

  setItems(items: readonly DriverItem[], pollMs: number): void {
    const { context, diagnostics, settings } = this.#parts
    const { byteOrder, maxRegistersPerRead } = settings.params
    this.#pollMs = pollMs
    const polled: PolledItem[] = []
    for (const item of items) {
      try {
        polled.push(polledItem(item, byteOrder))
      } catch (failure) {
        diagnostics.errors += 1
        diagnostics.lastError = `${INVALID_ADDRESS}: ${messageOf(failure)}`
        context.onValues([{ id: item.id, v: null, q: 'bad', ts: Date.now(), sub: INVALID_ADDRESS }])
      }
    }
    this.#blocks = planBlocks(polled, maxRegistersPerRead)
  }

  start(): void {
    this.#schedule(0)
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  markAllBad(): void {
    for (const block of this.#blocks) this.#markBad(block)
  }

  #schedule(delayMs: number): void {
    if (this.#stopped) return
    this.#timer = setTimeout(async () => {
      try {
        await this.#poll()
      } catch (failure) {
        this.#parts.diagnostics.lastError = String(failure)
      }
      this.#schedule(this.#pollMs)
    }, delayMs)
  }

  async #poll(): Promise<void> {
    if (!this.#parts.link.isOpen) return this.#parts.fail('closed: the device closed the connection')
    const startedAt = performance.now()
    for (const block of [...this.#blocks]) {
      if (this.#stopped) return
      await this.#readBlock(block)
    }
    this.#pollDurationMs = performance.now() - startedAt
    if (this.#blocks.length > 0) this.#watchForDeadLink(startedAt)
  }

  async #readBlock(block: PolledBlock): Promise<void> {
    const { context, diagnostics, link } = this.#parts
    const { area, count, items, start } = block
    let answer: readonly number[]
    try {
      if (!link.isReadable) await link.untilReadable(area, start, count)
      answer = await link.queue.run(async () => {
        const askedAt = performance.now()
        const data = await link.read(area, start, count)
        this.#noteLatency(performance.now() - askedAt)
        return data
      }, READS_YIELD_MS)
    } catch (failure) {
      return this.#readFailed(block, failure)
    }
    diagnostics.reads += 1
    block.readAt = performance.now()
    const ts = Date.now()
    context.onValues(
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
    const { diagnostics, fail } = this.#parts
    const cause = modbusCause(failure)
    const exception = exceptionName(failure)
    diagnostics.errors += 1
    diagnostics.lastError = cause
    if (exception === ILLEGAL_DATA_ADDRESS && (await this.#readWithoutGaps(block))) return
    // After one lost telegram a serial line may be busy for seconds. The values stand meanwhile, until they are too
    // old.
    if (!(failure instanceof NotAsked) || block.readAt === undefined) this.#markBad(block, exception)
    if (exception) return
    if (isLinkFailure(failure)) return fail(cause)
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
    const { maxRegistersPerRead } = this.#parts.settings.params
    const parts: PolledBlock[] = planBlocks(block.items, maxRegistersPerRead, 0)
    if (parts.length === 1) return false
    this.#blocks.splice(this.#blocks.indexOf(block), 1, ...parts)
    for (const part of parts) await this.#readBlock(part)
    return true
  }

  #markBad(block: PolledBlock, sub = 'CommFailure'): void {
    const ts = Date.now()
    block.readAt = undefined
    this.#parts.context.onValues(block.items.map(({ id }) => ({ id, v: null, q: 'bad', ts, sub })))
  }

  /**
   * Ends a link on which nothing comes any more. Only over TCP: a serial line can stay open, and works again by itself.
   */
  #watchForDeadLink(pollStartedAt: number): void {
    const { fail, link, settings } = this.#parts
    const { answeredAt } = link
    this.#silentPolls = answeredAt < pollStartedAt ? this.#silentPolls + 1 : 0
    const isDead = this.#silentPolls >= DEAD_LINK_POLLS && performance.now() - answeredAt > DEAD_LINK_MS
    if (isDead && settings.driver === 'modbus-tcp') fail('ETIMEDOUT: no answer for 30 s')
  }

  #noteLatency(ms: number): void {
    const { diagnostics } = this.#parts
    this.#latencies.push(ms)
    if (this.#latencies.length > AVERAGED_READS) this.#latencies.shift()
    const sum = this.#latencies.reduce((total, latency) => total + latency, 0)
    diagnostics.lastLatencyMs = ms
    diagnostics.avgLatencyMs = Math.round((sum / this.#latencies.length) * 10) / 10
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
