import { seededRandom } from '@zelmora/basics/test-support'
import type { UiPatch, UiValue } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { UI_LIMITS, UiOverrides } from './ui-overrides.ts'

const by = { by: 'script', actor: 'system' }
const one = (key: string, value: UiValue) => new Map([[key, value]])

/** A client, with the overrides that follow from the patches it was sent. */
class PlayedClient {
  held = new Map<string, UiValue>()
  rev = 0

  apply({ rev, full, clear, set }: UiPatch): void {
    expect(rev).toBe(this.rev + 1)
    this.rev = rev
    if (full) this.held.clear()
    for (const scope of clear) {
      const prefix = scope.join('/')
      for (const key of this.held.keys()) {
        if (key === prefix || key.startsWith(`${prefix}/`)) this.held.delete(key)
      }
    }
    for (const [screen, element, key, value] of set) this.held.set(`${screen}/${element}/${key}`, value)
  }
}

test('patches bring every client to what a snapshot shows it', () => {
  for (let seed = 1; seed <= 40; seed++) {
    const random = seededRandom(seed)
    const overrides = new UiOverrides(() => 0)
    const clients = [new PlayedClient(), new PlayedClient()]
    const visible = [() => true, (screen: string) => screen !== 's1']
    for (let step = 0; step < 60; step++) {
      for (let change = random(6); change > 0; change--) {
        const layer = (['global', 0, 1] as const)[random(3)]!
        const address = [`s${random(2)}`, `e${random(2)}`, `k${random(2)}`] as const
        const action = random(12)
        if (action < 7) overrides.set(layer, address[0], address[1], one(address[2], random(3)), by)
        else if (action < 11) overrides.reset(layer, ...address.slice(0, random(3) + 1))
        else overrides.reset(layer)
      }
      const changes = overrides.takeGlobal()
      for (const [id, client] of clients.entries()) {
        const patch = overrides.patchFor(id, changes, visible[id]!)
        if (patch) client.apply(patch)
        const shown = overrides
          .snapshot(id, visible[id]!)
          .set.map(([screen, element, key, value]) => [`${screen}/${element}/${key}`, value] as const)
        expect(new Map([...client.held].sort()), `seed ${seed}, step ${step}`).toEqual(new Map(shown.sort()))
      }
    }
  }
})

test('the same value again is no change, and keeps its origin', () => {
  const overrides = new UiOverrides(() => 7)
  const flush = () => overrides.patchFor(1, overrides.takeGlobal(), () => true)
  flush()
  expect(overrides.set('global', 's', 'e', one('x', 0), by)).toBe(1)
  expect(overrides.set('global', 's', 'e', one('x', 0), { by: 'other', actor: 'eva' })).toBe(0)
  expect(flush()).toEqual({ rev: 2, set: [['s', 'e', 'x', 0]], clear: [] })
  expect(overrides.set('global', 's', 'e', one('x', 0), by)).toBe(0)
  expect(flush()).toBeUndefined()
  expect(overrides.list(() => 'eva')).toEqual({
    global: [{ screenId: 's', elementId: 'e', key: 'x', v: 0, ...by, ts: 7 }],
    sessions: [],
  })
})

test('the engine holds a limited number of keys, and sends many as a snapshot', () => {
  const overrides = new UiOverrides(() => 0)
  const many = (count: number) => new Map(Array.from({ length: count }, (_, index) => [`k${index}`, 1]))
  overrides.patchFor(1, overrides.takeGlobal(), () => true)
  overrides.set('global', 's', 'e', many(UI_LIMITS.keys - 1), by)
  expect(overrides.patchFor(1, overrides.takeGlobal(), () => true)).toMatchObject({ rev: 2, full: true })
  const tooMany = () => overrides.set(1, 's', 'e', many(2), by)
  expect(tooMany).toThrow('ui_limit: at most 20000 override keys per engine')
  expect(overrides.get(1, 's', 'e', 'k0')!.v).toBe(1)
  overrides.set(1, 's', 'e', many(1), by)
  expect(overrides.set('global', 's', 'e', one('k0', 2), by)).toBe(1)
  overrides.detach(1)
  expect(tooMany).toThrow('ui_limit')
  overrides.clearAll()
  expect(tooMany()).toBe(2)
})
