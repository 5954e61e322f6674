import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { action, onChange, script, scriptStation } from '../../test-support/script-station.ts'
import { deviceTag, memoryTag, plc } from '../../test-support/test-project.ts'
import { ProjectScripts } from './project-scripts.ts'
import { newCaller } from './run-writes.ts'

let station: Awaited<ReturnType<typeof scriptStation>>
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
  station.scripts.dispose()
})

const sleep = 'const sleep = (ms) => new Promise((done) => setTimeout(done, ms));'
const codes = {
  timer: 'tags.write("Valve", true); setTimeout(() => tags.write("Valve", false), 4000)',
  awaiting: `${sleep} (async () => { tags.write("Valve", true); await sleep(4000); tags.write("Valve", false) })()`,
  steps: `tags.write("Valve", true)
    setTimeout(() => { tags.write("Speed", 20); setTimeout(() => tags.write("Valve", false), 3000) }, 1000)`,
  blinking: 'const turn = (on) => { tags.write("Valve", on); setTimeout(() => turn(!on), 4000) }; turn(true)',
  lifeSign: 'let n = 1; const turn = () => { tags.write("Speed", n++); setTimeout(turn, 1000) }; turn()',
  slowing: 'tags.write("Speed", 50); setTimeout(() => tags.write("Speed", 20), 4000)',
  filling: `tags.write("Valve", true)
    const look = () => { if (tag("Speed") > 90) tags.write("Valve", false); else setTimeout(look, 500) }
    look()`,
  cooling: `tags.write("Valve", true)
    setTimeout(() => { if (!tag("Speed")) tags.write("Valve", false) }, 4000)`,
  asking: 'tags.write("Valve", true); db.query("plant", "x").then(() => tags.write("Valve", false))',
  done: 'tags.write("Valve", true); tags.write("Valve", false); setTimeout(() => {}, 4000)',
}
type Name = keyof typeof codes

async function begin(name: Name, trigger: { type: 'action' | 'startup' } = action) {
  station = await scriptStation({
    connections: [plc],
    tags: [deviceTag('Valve'), deviceTag('Speed', { dataType: 'float64' })],
    scripts: [script(name, trigger, codes[name])],
  })
  station.databases.scriptCall = () => new Promise(() => {})
  station.scripts.startTimers()
  const session = station.signIn('ann')
  const caller = newCaller({ user: 'ann', sessionId: session.id, station: 'panel' })
  station.scripts.run(name, trigger, { caller })
  await station.idle()
  return { leave: () => station.sessions.detach(session) }
}
const pass = async (ms: number) => {
  station.clock.pass(ms)
  vi.advanceTimersByTime(ms)
  await station.idle()
}
const written = () => station.device.written
const cutOff = () => station.tags.get('$System.ScriptCutOff')?.sub
const valve = (value: boolean) => ['Valve', value]

test.each<Name>(['timer', 'awaiting', 'steps'])(
  'what a script has switched on goes off in time although a deploy comes between: %s',
  async (name) => {
    const { leave } = await begin(name)
    leave()
    await station.load()
    station.scripts.startTimers()
    await pass(3000)
    expect(written()).toEqual([valve(true)])
    await pass(1500)
    expect(written()).toEqual([valve(true), valve(false)])
    expect(cutOff()).toBeUndefined()
  },
)

test('it goes off at once where the next project does not have it, and before a stop', async () => {
  await begin('timer')
  const { running } = station.state
  await station.load({ ...running!, tags: [] })
  expect(written()).toEqual([valve(true), valve(false)])
  await begin('timer')
  await station.scripts.takeDown()
  expect(written()).toEqual([valve(true), valve(false)])
  expect(cutOff()).toBeUndefined()
})

test('a script that waits for the plant goes on waiting after a deploy', async () => {
  station = await scriptStation({
    connections: [plc],
    tags: [deviceTag('Valve'), memoryTag('Level'), memoryTag('Fill')],
    scripts: [
      script(
        'fill',
        onChange('Fill'),
        `tags.write("Valve", true)
        const look = () => { if (tag("Level") > 90) tags.write("Valve", false); else setTimeout(look, 500) }
        look()`,
      ),
    ],
  })
  station.tags.set('Fill', { v: 1, q: 'good', ts: 0 })
  await pass(1000)
  await station.load()
  station.tags.announce('Fill')
  await pass(1000)
  expect(written()).toEqual([valve(true), valve(true)])
  station.tags.set('Level', { v: 95, q: 'good', ts: 0 })
  await pass(500)
  expect(written().at(-1)).toEqual(valve(false))
})

test('what somebody has set since stays, and what fails raises the alarm', async () => {
  await begin('timer')
  await station.load()
  station.scripts.startTimers()
  await pass(1000)
  const actor = station.sessions.sessionActor(station.signIn('eva'))
  await station.writes.writeTag({
    tag: 'Valve',
    value: true,
    actor,
    source: { kind: 'ui' },
    correlationId: '',
  })
  await pass(5000)
  expect(written()).toEqual([valve(true), valve(true)])
  expect(cutOff()).toBeUndefined()

  await begin('timer')
  station.device.respond = () => 'no answer'
  await station.scripts.takeDown()
  expect(cutOff()).toBe('timer')
})

test.each<[Name, string | undefined, trigger?: { type: 'startup' }]>([
  ['slowing', 'slowing'],
  ['filling', 'filling'],
  ['cooling', 'cooling'],
  ['asking', 'asking'],
  ['blinking', undefined],
  ['lifeSign', undefined],
  ['done', undefined],
  // It begins anew with the next project.
  ['filling', undefined, { type: 'startup' }],
])('a deploy cuts off a script that is %s: the alarm names %s', async (name, named, trigger) => {
  await begin(name, trigger)
  await station.load()
  expect(cutOff()).toBe(named)
})

test.each<[Name, afterMs: number, string | undefined, trigger?: { type: 'startup' }]>([
  ['timer', 1000, 'timer'],
  ['timer', 10_000, undefined],
  ['blinking', 60_000, undefined],
  ['lifeSign', 60_000, undefined],
  ['filling', 1000, undefined, { type: 'startup' }],
])(
  'after a power cut, the alarm tells of a script that is %s after %d ms: %s',
  async (name, ms, named, trigger) => {
    await begin(name, trigger)
    for (let second = 0; second < ms / 1000; second += 1) {
      await pass(1000)
      station.scripts.writeWaiting()
    }
    const next = new ProjectScripts(station)
    next.configure(station.state.running)
    expect(cutOff()).toBe(named)
    station.stores.alarms.onValue('$System.ScriptCutOff', station.tags.get('$System.ScriptCutOff')!)
    station.stores.alarms.ack(['$System.ScriptCutOff:SCRIPT'], 'eva')
    expect(cutOff()).toBeUndefined()
    next.writeWaiting()
    new ProjectScripts(station).configure(station.state.running)
    expect(cutOff()).toBeUndefined()
  },
)
