import { parseAddress } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { planBlocks } from './read-plan.ts'

const range = (area: string, count: number) => Array.from({ length: count }, (_, index) => `${area}:${index}`)

test.each<[string, string[], string[]]>([
  ['short gaps are read along', ['hr:9', 'hr:0'], ['hr:0+10']],
  ['long ones are not', ['hr:0', 'hr:9', 'hr:19'], ['hr:0+10', 'hr:19+1']],
  ['no block exceeds the limit', range('hr', 130), ['hr:0+100', 'hr:100+30']],
  ['bits have a limit of their own', range('coil', 2001), ['coil:0+2000', 'coil:2000+1']],
  ['bits of one register share it', ['hr:5.1', 'hr:5.0'], ['hr:5+1']],
  ['bits are read before data', ['hr:0', 'hr:50.1', 'coil:0', 'hr:1'], ['hr:50+1', 'coil:0+1', 'hr:0+2']],
])('%s', (_name, addresses, blocks) => {
  const items = addresses.map((address) => {
    const addr = parseAddress(address)
    return { addr, count: 1, isBool: addr.area === 'coil' || addr.bit !== undefined }
  })
  const planned = planBlocks(items, 100)
  expect(planned.map(({ area, count, start }) => `${area}:${start}+${count}`)).toEqual(blocks)
  expect(planned.flatMap((block) => block.items)).toHaveLength(addresses.length)
})
