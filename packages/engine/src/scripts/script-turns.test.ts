import { afterEach, expect, test, vi } from 'vitest'
import { ScriptTurns } from './script-turns.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

test('long work that falls due together leaves turns to others, short work does not wait', async () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const turns = new ScriptTurns(() => {})
  const order: string[] = []
  const work = (name: string, ms: number) => () => {
    order.push(name)
    now += ms
  }
  turns.add(work('short', 1))
  turns.add(work('long', 200))
  turns.add(() => turns.add(work('added', 1)))
  for (let turn = 0; turn < 3; turn++) {
    await new Promise((resolve) => setImmediate(resolve))
    order.push('others')
  }
  expect(order).toEqual(['short', 'long', 'others', 'others', 'added', 'others'])
})

test('work that fails is reported and keeps no other from its turn', async () => {
  const failures: unknown[] = []
  const turns = new ScriptTurns((error) => failures.push(error))
  const done = new Promise<void>((resolve) => {
    turns.add(() => {
      throw 'first'
    })
    turns.add(resolve)
  })
  await done
  expect(failures).toEqual(['first'])
})
