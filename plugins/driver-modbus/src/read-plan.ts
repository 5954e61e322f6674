import type { ModbusAddress, ModbusArea } from '@zelmora/project-schema'

export interface PlanItem {
  addr: ModbusAddress
  /** Registers, or bits of a coil or discrete input area. */
  count: number
  isBool: boolean
}

/** The registers or bits that a request is about. */
export interface Place {
  area: ModbusArea
  start: number
  count: number
}

/** What one request reads. */
export interface ReadBlock<Item extends PlanItem> extends Place {
  items: Item[]
}

const LONGEST_GAP = 8
const MOST_BITS = 2000

/**
 * Groups items into few requests. A short gap between two items is read along, since another request would take longer.
 *
 * Blocks with bits come first: a controller writes its data and then says "done", so that data which are read after a
 * "done" belong to it.
 */
export function planBlocks<Item extends PlanItem>(
  items: readonly Item[],
  maxRegisters: number,
  maxGap = LONGEST_GAP,
): ReadBlock<Item>[] {
  const areas = new Set(items.map(({ addr }) => addr.area))
  const blocks = [...areas].flatMap((area) => {
    const group = items.filter(({ addr }) => addr.area === area)
    const most = area === 'coil' || area === 'di' ? MOST_BITS : maxRegisters
    const blocks: ReadBlock<Item>[] = []
    for (const item of group.toSorted((a, b) => a.addr.offset - b.addr.offset)) {
      const { offset } = item.addr
      const end = offset + item.count
      const block = blocks.at(-1)
      if (block && offset <= block.start + block.count + maxGap && end - block.start <= most) {
        block.count = Math.max(block.count, end - block.start)
        block.items.push(item)
      } else {
        blocks.push({ area, start: offset, count: item.count, items: [item] })
      }
    }
    return blocks
  })
  const hasBits = (block: ReadBlock<Item>) => block.items.some(({ isBool }) => isBool)
  return [...blocks.filter(hasBits), ...blocks.filter((block) => !hasBits(block))]
}

/** Smaller blocks in place of one with a register that the device lacks: those between its gaps, or else its halves. */
export function splitBlock<Item extends PlanItem>(
  { items }: ReadBlock<Item>,
  maxRegisters: number,
): ReadBlock<Item>[] {
  const withoutGaps = planBlocks(items, maxRegisters, 0)
  if (withoutGaps.length > 1) return withoutGaps
  const offsets = [...new Set(items.map(({ addr }) => addr.offset))]
  const middle = offsets[offsets.length >> 1]!
  const halves = [
    items.filter(({ addr }) => addr.offset < middle),
    items.filter(({ addr }) => addr.offset >= middle),
  ]
  return halves.flatMap((half) => planBlocks(half, maxRegisters, 0))
}
