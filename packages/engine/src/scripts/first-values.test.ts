import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { action, onChange, script, scriptStation } from '../../test-support/script-station.ts'
import { deviceTag, memoryTag, opc, plc } from '../../test-support/test-project.ts'
import { newCaller } from './run-writes.ts'

let station: Awaited<ReturnType<typeof scriptStation>>
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => {
  vi.useRealTimers()
  station.scripts.dispose()
})

const startup = { type: 'startup' }
const every = { type: 'interval', ms: 1000 }
const number = { dataType: 'int32' } as const

/** A station in the morning: its controllers have told no values yet. */
async function morning(trigger: object, code: string) {
  station = await scriptStation({
    connections: [plc, opc],
    tags: [
      ...['Pump', 'Ready', 'Broken', 'Lever'].map((name) => deviceTag(name)),
      ...['Level', 'Total'].map((name) => deviceTag(name, number)),
      deviceTag('Gas', { ...number, source: { type: 'device', connectionId: 'opc', address: 'ns=1;s=Gas' } }),
      memoryTag('Full', { access: 'R', source: { type: 'expression', expr: 'tag("Level") > 90' } }),
      memoryTag('Auto', { dataType: 'bool', source: { type: 'memory', initial: true } }),
      memoryTag('Target', { ...number, source: { type: 'memory', initial: 40 } }),
    ],
    scripts: [script('s', trigger, code)],
  })
  station.tags.announce('Auto')
  station.expressions.evalAll()
  station.scripts.startTimers()
  station.scripts.runStartup()
  await pass(10_000)
}

async function pass(ms: number) {
  for (let left = ms; left > 0; left -= 1000) {
    station.clock.pass(1000)
    vi.advanceTimersByTime(1000)
    station.scripts.runWaiting()
    await station.idle()
  }
}

function tell(values: Record<string, number | boolean>) {
  station.tags.together(() => {
    for (const [tag, v] of Object.entries(values)) station.tags.applyRaw(tag, { v, q: 'good', ts: 0 })
  })
}

/** What the devices were told since the last question, each thing once. */
function written() {
  const all = station.devices.flatMap((device) => device.written.splice(0))
  return [...new Set(all.map(([tag, value]) => `${tag} ${value}`))]
}

test.each<[what: string, trigger: object, code: string, early: string[], told: string[]]>([
  ['a level', every, 'if (tag("Level") < 20) tags.write("Pump", false)', [], []],
  [
    'levels by their numbers',
    every,
    'for (const l of ["l"]) if (tag("Leve" + l) < 20) tags.write("Pump", false)',
    [],
    [],
  ],
  ['what another device has yet to tell', every, 'if (!tag("Ga" + "s")) tags.write("Pump", true)', [], []],
  ['what is worked out from it', every, 'if (!tag("Full")) tags.write("Pump", false)', [], []],
  ['a total', every, 'tags.write("Total", tag("Total") + 5)', [], ['Total 300005']],
  [
    'a sum',
    every,
    'state.sum = (state.sum ?? 0) + 95 - tag("Level"); tags.write("Total", state.sum)',
    [],
    ['Total 0'],
  ],
  ['a first value that nobody has set', onChange('Auto'), 'tags.write("Pump", event.value)', [], []],
  ['such a set point at the start', startup, 'tags.write("Total", tag("Target"))', ['Total 40'], []],
  ['a mode that it sets once', startup, 'if (!tag("Ready")) tags.write("Ready", true)', [], ['Ready true']],
])('in the morning, a script that goes by %s tells its device what it should', async (...given) => {
  const [, trigger, code, early, told] = given
  await morning(trigger, code)
  expect(written()).toEqual(early)
  tell({ Level: 95, Pump: true, Ready: false, Total: 300_000 })
  await pass(1000)
  expect(written()).toEqual(told)
})

test.each([
  ['a broken sensor', 'if (tag("Broken") || tag("Level") > 90) tags.write("Pump", false)'],
  ['another device, which is switched off', 'if (!tag("Gas")) tags.write("Pump", false)'],
])('%s keeps no script from stopping a machine for long', async (_, code) => {
  await morning(every, code)
  tell({ Level: 95, Pump: true })
  await pass(2000)
  expect(written()).toEqual([])
  await pass(4000)
  expect(written()).toEqual(['Pump false'])
})

test('a sensor that its device calls broken holds up nothing', async () => {
  await morning(every, 'if (tag("Broken") || tag("Level") > 90) tags.write("Pump", false)')
  tell({ Level: 95, Pump: true })
  station.tags.applyRaw('Broken', { v: null, q: 'bad', ts: 0, sub: 'BadSensorFailure' })
  await pass(1000)
  expect(written()).toEqual(['Pump false'])
})

test('what a device reports while it still tells its values is worked off once, with all of them', async () => {
  await morning(
    onChange('Ready'),
    'tags.write("Target", tag("Target") + 1); tags.write("Total", tag("Level"))',
  )
  tell({ Ready: true })
  await pass(1000)
  tell({ Level: 95 })
  await pass(10_000)
  expect(written()).toEqual(['Total 95'])
  expect(station.tags.get('Target')!.v).toBe(41)
})

test.each([
  ['calculated', 'Full'],
  ['set in memory', 'Target'],
])('what is %s from one controller starts a pump once the other one is there, too', async (_, trigger) => {
  await morning(onChange(trigger), 'tags.write("Pump", !tag("Gas"))')
  tell({ Level: 95, Pump: false })
  station.tags.set('Target', { v: 95, q: 'good', ts: 0 })
  await pass(1000)
  tell({ Gas: 0 })
  await pass(1000)
  expect(written()).toEqual(['Pump true'])
})

test.each([
  ['starts each once all of its values are there', true, ['Pump true']],
  ['starts none whose demand is over by then', false, ['Pump false']],
])('a script for many machines %s', async (_, lever, told) => {
  const code = 'const part = event.tag.slice(0, 4); tags.write("Pump", event.value && tag(part + "l") < 20)'
  await morning(onChange('Lever'), code)
  tell({ Lever: true, Pump: false })
  await pass(1000)
  expect(written()).toEqual([])
  tell({ Lever: lever, Level: 10 })
  await pass(1000)
  expect(written()).toEqual(told)
})

test('a button that was let go meanwhile still stops the machine', async () => {
  await morning(onChange('Ready'), 'if (tag("Ready") || tag("Broken")) tags.write("Pump", false)')
  for (const Ready of [false, true, false]) {
    tell({ Ready })
    await pass(100)
  }
  expect(written()).toEqual(['Pump false'])
})

test('a button stops a machine at once also where its script reads a value that is missing, and no start comes after it', async () => {
  const read = 'const hot = tag("Broken") || tag("Gas");'
  await morning(
    onChange('Ready', 'Auto'),
    `${read} if (event.value) tags.write("Pump", event.tag === "Auto")`,
  )
  tell({ Ready: false, Pump: true })
  station.tags.set('Auto', { v: false, q: 'good', ts: 0 })
  await pass(100)
  written()
  station.tags.set('Auto', { v: true, q: 'good', ts: 0 })
  await pass(100)
  tell({ Ready: true })
  await pass(100)
  expect(written()).toEqual(['Pump false'])
  await pass(10_000)
  expect(written()).toEqual([])
})

test('what somebody sets while the machine is off does not start it hours later', async () => {
  await morning(onChange('Auto'), 'tags.write("Target", 50); if (!tag("Ready")) tags.write("Pump", true)')
  station.tags.set('Target', { v: 0, q: 'good', ts: 0 })
  station.tags.set('Auto', { v: false, q: 'good', ts: 0 })
  await pass(1000)
  expect(station.tags.get('Target')!.v).toBe(50)
  tell({ Ready: false })
  await pass(10_000)
  expect(written()).toEqual([])
})

test('what somebody presses stops a machine also before it is known, but sets no total to 0', async () => {
  await morning(action, 'if (!tag("Ready")) tags.write("Pump", false); tags.write("Total", tag("Total") * 1)')
  const { id: sessionId } = station.signIn('eva')
  const caller = newCaller({ user: 'eva', sessionId, station: 'panel' })
  const result = station.scripts.run('s', { type: 'action' }, { caller })
  await station.idle()
  expect(written()).toEqual(['Pump false'])
  expect(result.error).toContain('Total is not written, since no value of Ready is known yet')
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
      memoryTag('Lost', {
        access: 'R',
        dataType: 'bool',
        source: { type: 'expression', expr: 'tags.quality("High") !== "good" || tag("High") < 5' },
      }),
    ],
  })
  station.expressions.evalAll()
  for (const tag of ['High', 'Low']) station.tags.applyRaw(tag, { v: null, q: 'bad', ts: 0, sub: 'Timeout' })
  station.clock.pass(60_000)
  station.expressions.evalChanging()
  expect(station.tags.get('Close')!.v).toBeNull()
  // This one asks for that, and may go by it.
  expect(station.tags.get('Lost')).toMatchObject({ v: true, q: 'good' })
  tell({ High: 12, Low: 10 })
  expect(['Close', 'Lost'].map((tag) => station.tags.get(tag)!.v)).toEqual([true, false])
  station.tags.markBad(['High'], 'CommFailure')
  expect(['Close', 'Lost'].map((tag) => station.tags.get(tag)!.q)).toEqual(['bad', 'good'])
})
