import type { ModbusAddress, ModbusArea } from '@zelmora/project-schema'

export interface PlanItem {
  addr: ModbusAddress
  /** Registers, or bits of a coil or discrete input area. */
  count: number
}

/** What one request reads. */
export interface ReadBlock<Item extends PlanItem> {
  area: ModbusArea
  start: number
  count: number
  items: Item[]
}

const LONGEST_GAP = 8
const MOST_BITS = 2000

/**
 * Groups items into few requests. A short gap between two items is read along, since another request would take longer.
 */
export function planBlocks<Item extends PlanItem>(
  items: readonly Item[],
  maxRegisters: number,
  maxGap = LONGEST_GAP,
): ReadBlock<Item>[] {
  const areas = new Set(items.map(({ addr }) => addr.area))
  return [...areas].flatMap((area) => {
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
}
