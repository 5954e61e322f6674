/*
 * Runs the tag methods against a station from the test support, whose device answers as
 * `station.device.respond` says. Before each test a new station is built and a user signed in, and
 * `station`, `session` and `call` are left for the test to use. Time moves only when a test
 * advances it, so due times can be compared exactly. The tests look at answers and errors, and
 * also at what reached the device and which rows were recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reading } from '../../../test-support/played-device.ts'
import { deviceTag, element, memoryTag, plc, screen } from '../../../test-support/test-project.ts'
import { writeStation } from '../../../test-support/write-station.ts'
import type { Session } from '../../sessions/session.ts'
import type { Method } from '../method-table.ts'
import { tagMethods } from './tags.ts'

let station: ReturnType<typeof writeStation>
let session: Session
let call: (method: string, params?: Record<string, unknown>) => unknown

beforeEach(() => {
  vi.useFakeTimers()
  // The hold test sends none of these settings and expects them back, which shows that they are
  // taken from the button.
  const jog = { type: 'momentary', tag: 'Pump.Run', safeValue: false, pulseMs: 100, maxHoldMs: 5000 }
  station = writeStation({
    connections: [plc],
    tags: [
      deviceTag('Pump.Run', { confirmWrite: true, units: 'on/off' }),
      deviceTag('Pump.Jog'),
      deviceTag('Cool'),
      deviceTag('North.Cool', { area: 'north' }),
      deviceTag('Heater', { dataType: 'int16' }),
      memoryTag('Rate', { dataType: 'int16' }),
    ],
    screens: [
      screen('main', [
        element('heater', 'core.button', {
          events: {
            screenOpen: [{ type: 'write', tag: 'Heater', value: 50 }],
            screenClose: [
              { type: 'write', tag: 'Heater', value: 20 },
              { type: 'write', tag: 'Cool', value: true },
              { type: 'write', tag: 'North.Cool', value: true },
            ],
          },
        }),
        element('other', 'core.button', { events: { click: [{ type: 'write', tag: 'Heater', value: 20 }] } }),
        element('jog', 'core.button', {
          confirmOverride: 'none',
          events: { click: [jog, { type: 'pulse', tag: 'Pump.Jog', ms: 250 }] },
        }),
      ]),
    ],
  })
  // The old value `false` in the confirmation test comes from here. Cool and North.Cool are given
  // no reading.
  station.tags.applyRaw('Pump.Run', reading(false))
  station.tags.applyRaw('Pump.Jog', reading(false))
  station.tags.applyRaw('Heater', reading(0))
  // Apart from their names, Cool and North.Cool differ only in the area 'north', against the
  // 'south' given here. That decides which of the two closing writes is accepted further down.
  session = station.signIn('eva', undefined, ['south'])
  const methods: Record<string, Method> = tagMethods(station)
  // Goes straight to `run`, so the `permission` named beside a method is not checked in these
  // tests.
  call = (method, params = {}) =>
    methods[method]!.run(session, params, { givenAt: performance.now(), begunAt: performance.now() })
})

afterEach(() => {
  vi.useRealTimers()
})

test('lists and reads tags, also names that no tag has', () => {
  const list = call('tags.list') as { name: string }[]
  expect(list.map(({ name }) => name)).toEqual([
    'Pump.Run',
    'Pump.Jog',
    'Cool',
    'North.Cool',
    'Heater',
    'Rate',
    '$System.DatabaseDamaged',
    '$System.DatabaseError',
    '$System.HeldReleaseFailed',
    '$System.HistorianError',
    '$System.OlderRelease',
    '$System.RecipeInterrupted',
    '$System.ScriptCutOff',
  ])
  expect(list[0]).toMatchObject({ confirmMode: 'afterEntry', source: 'device', value: { v: false } })
  // Index 6 is the first tag after the six of the project.
  expect(list[6]).toMatchObject({ access: 'R', source: 'memory', historized: false })

  // `__proto__` would be found in a plain object used as a lookup table. Here `tags.read` must
  // answer the bare name, and `tags.subscribe` must leave it out.
  const names = ['__proto__', 'Rate']
  const rate = { v: 0, q: 'good', ts: Date.now() }
  expect(call('tags.read', { names })).toEqual([{ name: '__proto__' }, { name: 'Rate', ...rate }])
  expect(call('tags.subscribe', { names })).toEqual({ Rate: rate })
  // `run` is not async for this method, so the error is thrown at once and needs a wrapping
  // function instead of `rejects`.
  expect(() => call('tags.read')).toThrow('"names" must be a list')
})

test('a confirmed write takes the token that the operator was asked with', async () => {
  const write = { name: 'Pump.Run', value: 'true' }
  await expect(call('tags.write', write)).rejects.toMatchObject({ code: 'confirm_required' })
  const asked = call('confirm.request', write)
  expect(asked).toMatchObject({
    mode: 'afterEntry',
    value: true,
    old: false,
    expectedOld: false,
    units: 'on/off',
  })
  // Both go back with the write: the token alone does not say which old value the operator saw.
  const { token, expectedOld } = asked as Record<string, unknown>
  const comment = 'c'.repeat(600)
  expect(await call('tags.write', { ...write, comment, cid: 'mine', confirm: { token, expectedOld } })).toBe(
    true,
  )
  expect(station.rows.at(-1)).toMatchObject({
    comment: `${'c'.repeat(500)}…`,
    meta: { cid: 'mine', confirmed: true, source: { kind: 'ui' } },
  })
  // Rate is an int16, so 2.5 is answered as 3, the value that would be written. It needs no
  // confirmation, hence the mode 'none'.
  expect(call('confirm.request', { name: 'Rate', value: 2.5 })).toMatchObject({ mode: 'none', value: 3 })
  expect(() => call('confirm.request', { name: 'Rate', value: 'x' })).toThrow('Rate: "x" is not a number')
  // A text as the device's answer stands for a failed write, and it reaches the client as the
  // message of `write_failed`.
  station.device.respond = () => 'write timeout'
  await expect(call('tags.write', { name: 'Pump.Jog', value: 1 })).rejects.toMatchObject({
    code: 'write_failed',
    message: 'write timeout',
  })
})

test('holds and pulses follow the button that they come from', async () => {
  const where = { screenId: 'main', elementId: 'jog' }
  // Pump.Run has `confirmWrite`, yet no token is sent: the button sets `confirmOverride` to
  // 'none'.
  const held = (await call('tags.hold', { name: 'Pump.Run', ...where })) as { holdId: string }
  expect(held).toMatchObject({
    tag: 'Pump.Run',
    value: true,
    safeValue: false,
    pulseMs: 100,
    maxHoldMs: 5000,
    heartbeatMs: 3000,
  })
  const since = Date.now()
  // The button's 250 ms win over the 9 that the client sends. Without a button, the next two calls
  // fall back to the client's number: 9 is raised to 50, and 'x' becomes the default of 500.
  expect(await call('tags.pulse', { name: 'Pump.Jog', ms: 9, ...where })).toMatchObject({
    ms: 250,
    resetAt: since + 250,
  })
  expect(await call('tags.pulse', { name: 'Pump.Jog', ms: 9 })).toMatchObject({ ms: 50 })
  expect(await call('tags.pulse', { name: 'Pump.Jog', ms: 'x' })).toMatchObject({ ms: 500 })
  // Three pulses of one tag leave a single entry, that of the last one, due 500 ms after the
  // unmoved clock.
  expect(call('tags.holds')).toMatchObject([{ kind: 'hold' }, { kind: 'pulse', releaseAt: since + 500 }])

  expect(call('tags.release', { name: 'Pump.Jog' })).toEqual({ released: 0 })
  expect(call('tags.release', { holdId: held.holdId, reason: 'screen' })).toEqual({ released: 1 })
  // Passes the hold's `pulseMs` of 100 but stays short of the pulse's 500, so the pulse is still
  // there for `releaseAll`.
  await vi.advanceTimersByTimeAsync(100)
  // 'stop' is not a reason that a window may give, so the release is recorded as 'client'.
  expect(call('tags.releaseAll', { reason: 'stop' })).toEqual({ released: 1 })
  await vi.advanceTimersByTimeAsync(0)
  expect(station.held.map(({ reason }) => reason)).toEqual(['screen', 'client'])
})

test('what an element has set is set back in the name of whoever began it, and nothing else is', async () => {
  const by = (elementId: string, value: unknown, name = 'Heater') => ({
    name,
    value,
    screenId: 'main',
    elementId,
  })
  // Changes the session in place: user and rights are gone, but it is still the session that wrote
  // 50.
  const leave = () => Object.assign(session, { user: null, perms: new Set() })
  await call('tags.write', by('heater', 50))
  leave()
  // Each row misses the accepted write in some way: another element, the opening value, a value
  // not configured, a tag the element does not write, a foreign area, or no element at all.
  for (const [write, code] of [
    [by('other', 20), 'forbidden'],
    [by('heater', 50), 'forbidden'],
    [by('heater', 21), 'forbidden'],
    [by('heater', 20, 'Rate'), 'forbidden'],
    [by('heater', true, 'North.Cool'), 'forbidden'],
    [{ name: 'Heater', value: 20 }, 'forbidden'],
  ] as const) {
    await expect(call('tags.write', write), JSON.stringify(write)).rejects.toMatchObject({ code })
  }
  // Cool may be ended although only Heater was written, since both stand in the same `screenClose`
  // list. Each ending write works once; its repetition is refused.
  for (const end of [by('heater', 20), by('heater', true, 'Cool')]) {
    expect(await call('tags.write', end)).toBe(true)
    await expect(call('tags.write', end)).rejects.toMatchObject({ code: 'forbidden' })
  }
  expect(station.device.written).toEqual([
    ['Heater', 50],
    ['Heater', 20],
    ['Cool', true],
  ])
  // An array has to match in length, too, so the refused writes have left no rows. The user is
  // still eva, although the session had none by then.
  expect(station.rows).toMatchObject([
    { newValue: 50 },
    { user: 'eva', action: 'tag.write', newValue: 20 },
    { user: 'eva', action: 'tag.write', newValue: true },
  ])

  // Quick taps: the second press comes while the device still answers the first release.
  Object.assign(session, { user: 'eva', perms: new Set(['view', 'operate', 'setpoint']) })
  station.device.respond = () => new Promise((resolve) => setTimeout(() => resolve(undefined), 500))
  const taps = [50, 20, 50].map((value) => call('tags.write', by('heater', value)))
  // One answer time must be enough for all three taps; otherwise `Promise.all` would wait on a
  // clock that no longer moves.
  await vi.advanceTimersByTimeAsync(500)
  await Promise.all(taps)
  station.device.respond = () => undefined
  leave()
  // The last tap was 50, so the release of the earlier 20 must not have used up the right to end
  // it.
  expect(await call('tags.write', by('heater', 20))).toBe(true)

  // Also where somebody else has signed in by then, or where a deploy has lowered the limits.
  Object.assign(session, { user: 'eva', perms: new Set(['view', 'operate', 'setpoint']) })
  await call('tags.write', by('heater', 50))
  Object.assign(session, { user: 'max' })
  // 20 now lies below the minimum. The ending write passes all the same, under the name of eva,
  // who began it. Its repetition counts as an ordinary write of the new user and fails with
  // 'limit', not 'forbidden'.
  Object.assign(station.tags.definition('Heater')!, { min: 30 })
  expect(await call('tags.write', by('heater', 20))).toBe(true)
  expect(station.rows.at(-1)).toMatchObject({ user: 'eva', newValue: 20 })
  await expect(call('tags.write', by('heater', 20))).rejects.toMatchObject({ code: 'limit' })
})
