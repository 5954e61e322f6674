import { machineTime } from '@zelmora/basics/node'
import type { DriverItem, DriverValue } from '@zelmora/plugin-api'
import { type ByteOrder, type ModbusArea, parseAddress } from '@zelmora/project-schema'
import { type Place, type PlanItem, planBlocks, type ReadBlock, splitBlock } from './read-plan.ts'
import { registerCount, registerDecoder } from './register-codec.ts'

export interface PolledItem extends PlanItem {
  id: string
  /** The item's value in an answer, `at` places from the start. */
  decode(answer: readonly number[], at: number): number | boolean
}

/** The values that one request reads, and how the device has answered it so far. */
export class PolledBlock implements ReadBlock<PolledItem> {
  readonly area: ModbusArea
  readonly start: number
  readonly count: number
  readonly items: PolledItem[]
  /**
   * When the block's values were last read, in monotonic milliseconds; absent while they are bad. New ones count from now:
   * where many devices share a serial line, their first turns come late.
   */
  readAt: number | undefined = performance.now()
  /** Whether the device has ever answered the request. */
  wasAnswered = false
  /** A request for it waits, or is under way. */
  isAsked = false
  /** How often in a row the device was silent about it while it answered other requests. */
  silences = 0
  /** How often one of its items was looked for. */
  probes = 0

  constructor({ area, count, items, start }: ReadBlock<PolledItem>) {
    this.area = area
    this.start = start
    this.count = count
    this.items = items
  }

  static plan(items: readonly PolledItem[], maxRegisters: number): PolledBlock[] {
    return planBlocks(items, maxRegisters).map((block) => new PolledBlock(block))
  }

  /**
   * How often in a row the device has ignored it. One silence about what it has answered before does not count: a telegram
   * was lost, or the device was away.
   */
  get ignored(): number {
    return this.wasAnswered ? Math.max(0, this.silences - 1) : this.silences
  }

  /** Notes an answer, and finds the values in it. */
  take(answer: readonly number[]): DriverValue[] {
    this.readAt = performance.now()
    this.wasAnswered = true
    this.silences = 0
    return valuesOf(this.items, answer, this.start)
  }

  bad(sub = 'CommFailure'): DriverValue[] {
    const ts = Date.now()
    this.readAt = undefined
    return this.items.map(({ id }) => ({ id, v: null, q: 'bad', ts, sub }))
  }

  /** The values in an answer to a request for other places, which may have some of the block's items. */
  valuesIn(answer: readonly number[], place: Place): DriverValue[] {
    const { count, start } = place
    const read = this.#itemsAt(place).filter(
      ({ addr, count: length }) => addr.offset >= start && addr.offset + length <= start + count,
    )
    return valuesOf(read, answer, start)
  }

  /** The ids of all items that lie at these places, if only in part. */
  idsAt(place: Place): string[] {
    return this.#itemsAt(place).map(({ id }) => id)
  }

  #itemsAt({ area, count, start }: Place): PolledItem[] {
    const end = start + count
    if (area !== this.area || end <= this.start || start >= this.start + this.count) return []
    return this.items.filter((item) => item.addr.offset < end && item.addr.offset + item.count > start)
  }

  /** A block with one of the items, another one each time. */
  probe(): PolledBlock {
    const item = this.items[scattered(this.probes, this.items.length)]!
    this.probes += 1
    return new PolledBlock({ area: this.area, start: item.addr.offset, count: item.count, items: [item] })
  }

  split(maxRegisters: number): PolledBlock[] {
    return splitBlock(this, maxRegisters).map((block) => new PolledBlock(block))
  }
}

/** A whole number below `count` for each attempt, far from those of the attempts before. */
function scattered(attempt: number, count: number): number {
  // Multiples of the golden ratio never come close to each other.
  return Math.floor(((attempt * 0.618034) % 1) * count)
}

function valuesOf(items: readonly PolledItem[], answer: readonly number[], start: number): DriverValue[] {
  const ts = Date.now()
  const readAt = Math.round(machineTime())
  return items.map(({ addr, decode, id }) => {
    const v = decode(answer, addr.offset - start)
    // Some meters send such a number for "no measurement".
    if (typeof v === 'number' && !Number.isFinite(v)) return { id, v: null, q: 'bad', ts, sub: 'NotANumber' }
    return { id, v, q: 'good', ts, readAt }
  })
}

/** Fails for an address or a type that Modbus cannot serve. */
export function polledItem({ address, dataType, id }: DriverItem, order: ByteOrder): PolledItem {
  const addr = parseAddress(address)
  const { area, bit } = addr
  const isBool = dataType === 'bool'
  if (area === 'coil' || area === 'di')
    return { id, addr, isBool, count: 1, decode: (bits, at) => bits[at] === 1 }
  const count = registerCount(dataType)
  if (bit !== undefined)
    return { id, addr, isBool, count, decode: (words, at) => ((words[at]! >> bit) & 1) === 1 }
  return { id, addr, isBool, count, decode: registerDecoder(isBool ? 'uint16' : dataType, order) }
}
