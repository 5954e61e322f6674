import { afterEach, expect, test } from 'vitest'
import { action, onChange, script, scriptStation } from '../../test-support/script-station.ts'
import { deviceTag, memoryTag, opc, plc } from '../../test-support/test-project.ts'
import { newCaller } from './run-writes.ts'

let station: Awaited<ReturnType<typeof scriptStation>>
afterEach(() => station.scripts.dispose())

const startup = { type: 'startup' }
const every = { type: 'interval', ms: 1000 }
const number = { dataType: 'int32' } as const

/** A station in the morning: its controller answers, but has told no values yet. */
async function morning(trigger: object, code: string) {
  station = await scriptStation({
    connections: [plc, opc],
    tags: [
      ...['Pump', 'Valve', 'Ready'].map((name) => deviceTag(name)),
      ...['Level', 'Total', 'Flow'].map((name) => deviceTag(name, number)),
      deviceTag('Gas', { ...number, source: { type: 'device', connectionId: 'opc', address: 'ns=1;s=Gas' } }),
      memoryTag('Full', { access: 'R', source: { type: 'expression', expr: 'tag("Level") > 90' } }),
      memoryTag('Auto', { dataType: 'bool', source: { type: 'memory', initial: true } }),
      memoryTag('Target', { ...number, source: { type: 'memory', initial: 40 } }),
    ],
    scripts: [script('s', trigger, code)],
  })
  for (const device of station.devices) device.report('connected')
  // An error is no value.
  station.tags.applyRaw('Flow', { v: null, q: 'bad', ts: 0, sub: 'Timeout' })
  station.expressions.evalAll()
}
const written = () => station.devices.flatMap((device) => device.written.splice(0))

test.each<[what: string, trigger: object, code: string, told: unknown[]]>([
  ['a level that is not known', every, 'if (tag("Level") < 20) tags.write("Pump", false)', []],
  ['a total that is not known', every, 'tags.write("Total", tag("Total") + 5)', []],
  ['an error', every, 'if (!tag("Flow")) tags.write("Pump", false)', []],
  ['what is worked out from it', every, 'if (!tag("Full")) tags.write("Valve", true)', []],
  [
    'what it has read before a pause',
    every,
    'const level = tag("Level"); db.query("plant", "x").then(() => tags.write("Valve", level < 20))',
    [],
  ],
  [
    'what it keeps from run to run',
    every,
    `const count = tag("Level")
    if (state.last === undefined) state.last = count
    if (count !== state.last) tags.write("Total", tag("Total") + count - state.last)
    state.last = count`,
    [],
  ],
  ['the first value of a memory tag', onChange('Auto'), 'tags.write("Pump", event.value)', []],
  ['such a set point', every, 'tags.write("Total", tag("Target"))', []],
  ['such a set point at the start', startup, 'tags.write("Total", tag("Target"))', [['Total', 40]]],
  [
    'the quality of a value',
    every,
    'if (tags.quality("Level") !== "good" || tag("Level") > 90) tags.write("Valve", false)',
    [['Valve', false]],
  ],
  [
    'a pump that it has started itself',
    startup,
    'tags.write("Pump", true); if (!tag("Ready")) tags.write("Pump", false)',
    [
      ['Pump', true],
      ['Pump', false],
    ],
  ],
  ['another device, which is there', every, 'if (!tag("Gas")) tags.write("Valve", true)', [['Valve', true]]],
])('in the morning, a script that decides by %s tells its device what it should', async (...given) => {
  const [, trigger, code, told] = given
  await morning(trigger, code)
  if (trigger === every) station.scripts.run('s', { type: 'interval' })
  else if (trigger === startup) station.scripts.runStartup()
  else station.tags.announce('Auto')
  await station.idle()
  expect(written()).toEqual(told)
})

test('what somebody presses stops a machine also before it is known, but sets no total to 0', async () => {
  await morning(action, 'if (!tag("Ready")) tags.write("Pump", false); tags.write("Total", tag("Total") * 1)')
  const { id: sessionId } = station.signIn('eva')
  const caller = newCaller({ user: 'eva', sessionId, station: 'panel' })
  const result = station.scripts.run('s', { type: 'action' }, { caller })
  await station.idle()
  expect(written()).toEqual([['Pump', false]])
  expect(result.error).toContain('Total is not written, since no value of Ready is known yet')
})

test('what a change has started is done once the value is there that it lacks', async () => {
  await morning(onChange('Ready'), 'tags.write("Pump", event.value && tag("Level") < tag("Target"))')
  station.tags.applyRaw('Ready', { v: true, q: 'good', ts: 0 })
  await station.idle()
  station.tags.applyRaw('Pump', { v: false, q: 'good', ts: 0 })
  await station.idle()
  expect(written()).toEqual([])
  station.tags.applyRaw('Level', { v: 10, q: 'good', ts: 0 })
  await station.idle()
  expect(written()).toEqual([['Pump', true]])
})

test('what is kept from run to run is nothing from before the first value', async () => {
  const code = `const count = tag("Level")
    if (count !== (state.last ??= count)) tags.write("Total", tag("Total") + count - state.last)
    state.last = count`
  await morning(every, code)
  const run = () => station.scripts.run('s', { type: 'interval' })
  run()
  station.tags.applyRaw('Level', { v: 80_000, q: 'good', ts: 0 })
  station.tags.applyRaw('Total', { v: 300_000, q: 'good', ts: 0 })
  for (const level of [80_000, 80_003]) {
    station.tags.applyRaw('Level', { v: level, q: 'good', ts: 0 })
    run()
  }
  await station.idle()
  expect(written()).toEqual([['Total', 300_003]])
})

test('once the values are there, and the memory tag was set, everything is written', async () => {
  await morning(onChange('Auto', 'Level'), 'tags.write("Pump", tag("Auto") && tag("Level") < 20)')
  station.tags.announce('Auto')
  await station.idle()
  expect(written()).toEqual([])
  station.tags.applyRaw('Level', { v: 10, q: 'good', ts: 0 })
  station.tags.applyRaw('Pump', { v: false, q: 'good', ts: 0 })
  await station.idle()
  expect(written()).toEqual([['Pump', true]])
  station.tags.set('Auto', { v: false, q: 'good', ts: 0 })
  await station.idle()
  expect(written()).toEqual([['Pump', false]])
})

test('a calculated tag has no value and raises no alarm before a device has told one of those that it reads', async () => {
  station = await scriptStation({
    connections: [plc],
    tags: [
      ...['High', 'Low'].map((name) => deviceTag(name, number)),
      memoryTag('Least', { ...number, source: { type: 'memory', initial: 5 } }),
      memoryTag('Close', {
        access: 'R',
        dataType: 'bool',
        source: { type: 'expression', expr: 'tag("High") - tag("Low") < tag("Least")' },
      }),
    ],
  })
  station.expressions.evalAll()
  for (const tag of ['High', 'Low']) station.tags.applyRaw(tag, { v: null, q: 'bad', ts: 0, sub: 'Timeout' })
  station.clock.pass(60_000)
  station.expressions.evalChanging()
  expect(station.tags.get('Close')!.v).toBeNull()
  for (const [tag, v] of [
    ['High', 12],
    ['Low', 10],
  ] as const)
    station.tags.applyRaw(tag, { v, q: 'good', ts: 0 })
  expect(station.tags.get('Close')!.v).toBe(true)
})
