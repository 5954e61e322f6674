import { setImmediate } from 'node:timers/promises'
import { machineTime } from '@zelmora/basics/node'
import { expect, test } from 'vitest'
import { ConnectionSlots } from './connection-slots.ts'

test.each([1, 2])('of 4 wanted connections, the %i that the server allows are used', async (room) => {
  let allowed = room
  let counted = 0
  const slots = new ConnectionSlots<object>(4, {
    async connect() {
      counted += 1
      await setImmediate()
      if (counted <= allowed) return {}
      // Like PostgreSQL, it still counts the connections that it refuses.
      setImmediate().then(() => {
        counted -= 1
      })
      throw new Error('Too many connections')
    },
    end: async () => {},
    destroy() {},
    survives: () => true,
  })
  const calls = (count: number) =>
    Promise.all(
      Array.from({ length: count }, () =>
        slots.use({ endsAt: machineTime() + 60_000 }, () => setImmediate()),
      ),
    )
  await calls(2)
  await calls(20)
  expect(slots.size).toBe(room)
  allowed = 20
  await calls(20)
  expect(slots.size).toBeLessThanOrEqual(4)
  await slots.close()
})
