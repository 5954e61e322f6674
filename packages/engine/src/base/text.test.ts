import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { clip } from './text.ts'

test('a shortened text does not keep the long one in memory', () => {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const used = () => {
    collectGarbage()
    return process.memoryUsage().heapUsed
  }
  const before = used()
  const kept = Array.from({ length: 20 }, (_, index) =>
    clip(Buffer.alloc(5_000_000, `${index} `).toString('latin1')),
  )
  expect(used() - before).toBeLessThan(20_000_000)
  expect(kept[7]).toBe(`${'7 '.repeat(100)}…`)
})
