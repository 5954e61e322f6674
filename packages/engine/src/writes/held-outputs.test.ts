import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { memoryNotes, placeProject } from '../../test-support/memory-station.ts'
import { reading } from '../../test-support/played-device.ts'
import { deviceTag, element, memoryTag, plc, screen } from '../../test-support/test-project.ts'
import { writeStation } from '../../test-support/write-station.ts'
import type { Session } from '../sessions/session.ts'
import { HeldOutputs } from './held-outputs.ts'
import { clickActionOf, type HoldRequest, startHold } from './start-hold.ts'
import { WritePath } from './write-path.ts'

const button = (id: string, ...click: object[]) => element(id, 'core.button', { events: { click } })

const document = {
  connections: [plc, { ...plc, id: 'off', enabled: false }],
  tags: [
    deviceTag('Motor'),
    deviceTag('Pump'),
    deviceTag('Speed', { dataType: 'int16', max: 100 }),
    deviceTag('Unplugged', { source: { type: 'device', connectionId: 'off', address: 'C2' } }),
    memoryTag('Heat', { dataType: 'float64', deadband: 5, source: { type: 'memory', initial: 7 } }),
  ],
  screens: [
    screen('main', [
      button(
        'jog',
        { type: 'momentary', tag: 'Motor', maxHoldMs: 2000 },
        { type: 'momentary', tag: 'Pump', pulseMs: 100 },
      ),
      button('any', { type: 'momentary', tag: '{pump}.Run', pulseMs: 300 }),
    ]),
  ],
}

let station: ReturnType<typeof writeStation>
let eva: Session
let heartbeats: NodeJS.Timeout

beforeEach(() => {
  vi.useFakeTimers()
  station = writeStation(document)
  for (const tag of ['Motor', 'Pump', 'Speed']) station.tags.applyRaw(tag, reading(0))
  eva = station.signIn('eva')
  heartbeats = setInterval(() => station.holds.checkHeartbeats(), 500)
})

afterEach(() => {
  clearInterval(heartbeats)
  vi.useRealTimers()
})

const start = (session: Session, tag: string, settings: Partial<HoldRequest> = {}) =>
  startHold(station, session, {
    tag,
    kind: 'hold',
    source: { kind: 'ui' },
    correlationId: 'cid',
    safeValue: false,
    pulseMs: 0,
    maxHoldMs: null,
    ...settings,
  })

/** Lets time pass while the client goes on sending requests. */
async function passes(ms: number, ...alive: Session[]) {
  for (let left = ms; left > 0; left -= 50) {
    for (const session of alive) session.lastSeen = performance.now()
    await vi.advanceTimersByTimeAsync(Math.min(50, left))
  }
}

const settle = () => vi.advanceTimersByTimeAsync(0)
const motor = () => station.device.written.filter(([tag]) => tag === 'Motor').map(([, value]) => value)
const reasons = () => station.held.map(({ reason }) => reason)
const alarm = () => {
  const { v, sub } = station.tags.get('$System.HeldReleaseFailed')!
  return sub ?? v
}

test('an output is on while it is held, and both writes are recorded', async () => {
  const { holdId, since } = await start(eva, 'Motor')
  expect(station.holds.list(eva.id)).toEqual([
    { holdId, tag: 'Motor', kind: 'hold', since, safeValue: false, releaseAt: undefined },
  ])
  const other = station.signIn('max')
  expect(station.holds.release(other.id, { holdId })).toBe(0)
  await passes(10_000, eva)
  expect(motor()).toEqual([true])

  expect(station.holds.release(eva.id, { holdId })).toBe(1)
  await settle()
  expect(motor()).toEqual([true, false])
  expect(station.held).toEqual([
    { holdId, tag: 'Motor', kind: 'hold', state: 'released', reason: 'release', ok: true },
  ])
  expect(station.rows).toMatchObject([
    { user: 'eva', newValue: true, meta: { cid: 'cid' } },
    {
      user: 'eva',
      station: 'panel1',
      newValue: false,
      comment: 'release of eva (release)',
      meta: { release: { reason: 'release', holdId, of: 'eva' } },
    },
  ])
})

test.each<[string, Partial<HoldRequest>, number]>([
  ['max_hold', { maxHoldMs: 2000 }, 2000],
  ['pulse', { kind: 'pulse', pulseMs: 700 }, 700],
])('%s ends an output that nobody lets go', async (reason, settings, afterMs) => {
  await start(eva, 'Motor', settings)
  expect(station.holds.list(eva.id)[0]).toMatchObject({ releaseAt: Date.now() + afterMs })
  // A correction of the time of day neither prolongs nor ends the hold.
  vi.setSystemTime(Date.now() - 3_600_000)
  await passes(afterMs - 1, eva)
  expect(motor()).toEqual([true])
  await passes(1, eva)
  expect([motor(), reasons()]).toEqual([[true, false], [reason]])
})

test('a short tap stays on for the shortest on-time, but never beyond the limit', async () => {
  await start(eva, 'Motor', { pulseMs: 500 })
  await start(eva, 'Pump', { pulseMs: 5000, maxHoldMs: 800 })
  await passes(100, eva)
  expect(['Motor', 'Pump'].map((tag) => station.holds.release(eva.id, { tag }))).toEqual([1, 1])
  await passes(399, eva)
  expect(reasons()).toEqual([])
  await passes(1, eva)
  expect(reasons()).toEqual(['release'])
  await passes(300, eva)
  expect(reasons()).toEqual(['release', 'max_hold'])
})

test('letting go before the device has answered is not forgotten', async () => {
  let answer = () => {}
  station.device.respond = (_tag, value) =>
    value === true ? new Promise((resolve) => (answer = () => resolve(undefined))) : undefined
  const started = start(eva, 'Motor', { pulseMs: 300, maxHoldMs: 60_000 })
  await passes(100, eva)
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(100, eva)
  answer()
  await started
  await passes(100, eva)
  expect([motor(), reasons()]).toEqual([[true, false], ['release']])
})

test('a client that falls silent or vanishes loses what it holds', async () => {
  const max = station.signIn('max')
  const ben = station.signIn('ben')
  await start(eva, 'Motor')
  await start(max, 'Pump', { kind: 'pulse', pulseMs: 60_000 })
  await start(ben, 'Speed', { safeValue: 0 })
  vi.setSystemTime(Date.now() - 3_600_000)
  station.disconnect(ben)
  await passes(3000, max)
  expect(station.held).toEqual([])
  expect(station.device.written.slice(3)).toEqual([['Speed', 0]])
  await passes(501, max)
  expect([motor(), reasons()]).toEqual([[true, false], ['heartbeat']])
  expect(station.lines.at(-1)).toEqual([
    'warn',
    'session 1: no heartbeat for 3000 ms; 1 held output(s) returned to their safe value',
  ])
  expect(station.holds.list(max.id)).toHaveLength(1)
})

test('an engine that was blocked hears its clients before it judges them', async () => {
  clearInterval(heartbeats)
  const max = station.signIn('max')
  await start(eva, 'Motor')
  await start(max, 'Pump')
  for (let blocks = 0; blocks < 3; blocks += 1) {
    vi.advanceTimersByTime(4000)
    void station.holds.checkHeartbeats()
    // The request that she has sent meanwhile is read after the timers that are due.
    eva.lastSeen = performance.now()
    await settle()
    expect([eva, max].map(({ id }) => station.holds.list(id).length)).toEqual([1, 0])
  }
})

test('a pulse may last longer than a timer', async () => {
  clearInterval(heartbeats)
  const month = 30 * 24 * 3_600_000
  await start(eva, 'Motor', { kind: 'pulse', pulseMs: month })
  await vi.advanceTimersByTimeAsync(month - 1)
  expect(motor()).toEqual([true])
  await vi.advanceTimersByTimeAsync(1)
  expect(motor()).toEqual([true, false])
})

test('an output that could not be switched off again is not switched on', async () => {
  await expect(start(eva, 'Speed', { safeValue: 500 })).rejects.toMatchObject({
    code: 'invalid',
    message:
      "Speed: the safe value cannot be written (Speed: 500 is above the maximum 100); fix the button's safe value",
  })
  eva.perms = new Set(['view'])
  await expect(start(eva, 'Motor')).rejects.toMatchObject({ code: 'forbidden' })
  expect(station.device.written).toEqual([])
  expect(station.rows.map(({ action, newValue }) => [action, newValue])).toEqual([
    ['tag.write_refused', true],
    ['tag.write_refused', true],
  ])
})

test('an on value that the device refuses is followed by the safe value', async () => {
  station.device.respond = (_tag, value) => (value === true ? 'write timeout' : undefined)
  await expect(start(eva, 'Motor')).rejects.toMatchObject({ code: 'write_failed', message: 'write timeout' })
  await settle()
  expect([motor(), reasons()]).toEqual([[true, false], ['hold_failed']])
})

test.each<[string, () => void]>([
  [
    'the disk has noted it',
    () => {
      const { heldOutputs } = station.stores
      const save = heldOutputs.save.bind(heldOutputs)
      heldOutputs.save = (notes) => {
        vi.advanceTimersByTime(5001)
        heldOutputs.save = save
        save(notes)
      }
    },
  ],
  [
    'the write before it is answered',
    () => {
      station.device.respond = () => new Promise((resolve) => setTimeout(() => resolve(undefined), 5001))
      void start(station.signIn('max'), 'Motor')
    },
  ],
])('nothing is switched on for a press when five seconds pass before %s', async (_case, holdUp) => {
  clearInterval(heartbeats)
  holdUp()
  const pressed = start(eva, 'Motor', { givenAt: performance.now() })
  const refused = expect(pressed).rejects.toMatchObject({ code: 'too_late' })
  await passes(6000)
  await refused
  expect(station.rows.filter(({ user }) => user === 'eva')).toMatchObject([{ action: 'tag.write_refused' }])
})

test('the deadband of a tag keeps neither its on value nor its safe value out', async () => {
  await start(eva, 'Heat', { safeValue: 0 })
  expect(station.tags.get('Heat')?.v).toBe(1)
  station.holds.release(eva.id, { tag: 'Heat' })
  await settle()
  expect(station.tags.get('Heat')?.v).toBe(0)
})

test('nothing is switched off on a connection that took nothing', async () => {
  await expect(start(eva, 'Unplugged')).rejects.toMatchObject({
    code: 'write_failed',
    message: 'connection disabled',
  })
  await passes(30_000, eva)
  expect(station.rows).toHaveLength(1)
  expect([alarm(), station.held, nextRun().lines]).toEqual([false, [], []])
})

/** The log and the notes with which the station would start again if the engine ended now. */
function nextRun() {
  const lines: string[] = []
  const log = (_level: string, line: string) => void lines.push(line)
  const parts = { ...station, log: { log, sink: log, event: () => {} } }
  parts.writes = new WritePath(parts)
  parts.holds = new HeldOutputs(parts)
  parts.holds.reapply()
  return { holds: parts.holds, lines }
}

test('an output is noted and entrusted to its driver from before it goes on until its safe value has been taken', async () => {
  const isEntrusted = () => station.device.entrusted.length > 0
  const isNoted = () => isEntrusted() && nextRun().lines.length > 0
  const notedAtWrite: unknown[] = []
  station.device.respond = (_tag, value) => {
    notedAtWrite.push([value, isNoted()])
    return value === false && notedAtWrite.length < 3 ? 'no route' : undefined
  }
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(1000, eva)
  expect(notedAtWrite).toEqual([
    [true, true],
    [false, true],
    [false, true],
  ])
  expect([isEntrusted(), nextRun().lines]).toEqual([false, []])
})

test('what a driver has switched off while the engine was held up is held no longer', async () => {
  station.device.report('connected')
  await start(eva, 'Motor')
  await start(eva, 'Speed', { safeValue: 5 })
  await start(eva, 'Pump')
  // The driver was started again, and has forgotten the outputs.
  station.device.entrusted = []
  station.holds.returnLeftOn()
  expect(station.device.entrusted.map(({ address, value }) => [address, value])).toEqual([
    ['Motor', false],
    ['Speed', 5],
    ['Pump', false],
  ])
  station.device.emit('switchedOff', ['Motor', 'Speed'])
  await settle()
  expect(station.held.map(({ tag, reason, ok }) => [tag, reason, ok])).toEqual([
    ['Motor', 'stalled', true],
    ['Speed', 'stalled', true],
  ])
  expect(station.rows.at(-1)).toMatchObject({ target: 'Speed', comment: 'release of eva (stalled)' })
  expect(station.holds.list(eva.id).map(({ tag }) => tag)).toEqual(['Pump'])
})

test('an output that had refused to go off is tried again when its driver has got through', async () => {
  station.device.report('connected')
  station.device.respond = (_tag, value) => (value === false ? 'busy' : undefined)
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(60_000)
  expect(alarm()).toBe('Motor')
  station.device.respond = () => undefined
  station.device.emit('switchedOff', ['Motor'])
  station.holds.returnLeftOn()
  await settle()
  expect(alarm()).toBe(false)
})

test('a note that a full disk has kept goes once there is room', async () => {
  const disk = { full: false }
  const lines: string[] = []
  station = writeStation(document, { heldOutputs: memoryNotes((_level, line) => lines.push(line), disk) })
  station.tags.applyRaw('Motor', reading(0))
  await start(station.signIn('eva'), 'Motor')
  disk.full = true
  const { holds } = station
  holds.release(1, { tag: 'Motor' })
  await settle()
  holds.returnLeftOn()
  expect(lines).toEqual([expect.stringMatching(/^Motor: held output still noted/)])
  expect(nextRun().lines).toHaveLength(1)
  disk.full = false
  holds.returnLeftOn()
  expect(nextRun().lines).toEqual([])
})

test('what was left on goes off when its device is there, and is noted until then', async () => {
  await start(eva, 'Motor', { safeValue: false })
  await start(eva, 'Pump')
  const { holds, lines } = nextRun()
  expect(lines).toEqual([
    'Motor: may still be on since eva had it on; its safe value is written as soon as its connection works',
    'Pump: may still be on since eva had it on; its safe value is written as soon as its connection works',
  ])
  expect(alarm()).toBe('Motor, Pump')
  holds.returnLeftOn()
  await settle()
  expect(motor()).toEqual([true])

  // Somebody else has written a value to the pump.
  await holds.followWrite('Pump', Promise.resolve({ ok: true, correlationId: '' }))
  station.device.report('connected')
  station.device.respond = () => 'no route'
  holds.returnLeftOn()
  await settle()
  await holds.releaseEverything('unload')
  await settle()
  expect([motor(), alarm()]).toEqual([[true, false], 'Motor'])

  // The next project has the device as well.
  holds.reapply()
  station.device.respond = () => undefined
  holds.returnLeftOn()
  await settle()
  expect(motor()).toEqual([true, false, false])
  expect(station.rows.at(-1)).toMatchObject({ user: 'eva', comment: 'release of eva (restart)' })
})

const coil = (name: string, address: string, fields: object = {}) =>
  deviceTag(name, { source: { type: 'device', connectionId: 'plc', address }, ...fields })

test.each<[string, object, [tag: string, value: unknown][]]>([
  ['has another name', { tags: [coil('Drive', '00002')] }, [['Drive', false]]],
  [
    'has given its name to another',
    { tags: [coil('Motor', 'coil:9'), coil('Drive', 'coil:1')] },
    [['Drive', false]],
  ],
  ['is only read', { tags: [coil('Motor', 'coil:1', { access: 'R' })] }, [['Motor', false]]],
  [
    'is on a connection with another name',
    {
      connections: [{ ...plc, id: 'line' }],
      tags: [deviceTag('Motor', { source: { type: 'device', connectionId: 'line', address: 'coil:1' } })],
    },
    [['Motor', false]],
  ],
  ['is another coil', { tags: [coil('Motor', 'coil:9')] }, []],
  ['is on another device', { connections: [{ ...plc, params: { host: '192.0.2.9' } }] }, []],
  ['is in memory', { tags: [memoryTag('Motor')] }, []],
  ['is not there', { tags: [] }, []],
])(
  'the place that was left on goes off, and no other, when the tag %s in the next project',
  async (_case, next, expected) => {
    const tags = [coil('Motor', 'coil:1')]
    placeProject(station, { ...document, tags })
    station.tags.applyRaw('Motor', reading(0))
    await start(eva, 'Motor')
    const { holds, lines } = nextRun()

    await station.drivers.stopAll()
    placeProject(station, { ...document, tags, screens: [], ...next })
    station.drivers.startAll(station.state.running!)
    holds.reapply()
    holds.reportRemovedOutputs(true)
    const device = station.devices.at(-1)!
    device.report('connected')
    holds.returnLeftOn()
    await settle()
    expect(device.written).toEqual(expected)
    if (expected.length > 0) return expect([alarm(), nextRun().lines]).toEqual([false, []])

    expect(alarm()).toBe('Motor')
    expect(lines.at(-1)).toMatch(
      /^Motor: may still be on at modbus-tcp 192.0.2.1:502 unit 1 coil:1, .* safe value false/,
    )
    // The next project has the output again.
    placeProject(station, { ...document, tags })
    holds.reapply()
    holds.returnLeftOn()
    await settle()
    expect([device.written, alarm()]).toEqual([[['Motor', false]], false])
  },
)

test('a longer value is not written where a register was left on', async () => {
  const speed = (dataType: 'int16' | 'uint16' | 'float32') =>
    deviceTag('Speed', { dataType, source: { type: 'device', connectionId: 'plc', address: 'hr:1' } })
  placeProject(station, { ...document, tags: [speed('int16')] })
  station.tags.applyRaw('Speed', reading(0))
  await start(eva, 'Speed')
  const { holds } = nextRun()
  station.device.report('connected')
  placeProject(station, { ...document, tags: [speed('float32')] })
  holds.reapply()
  holds.returnLeftOn()
  await settle()
  expect([station.device.written, alarm()]).toEqual([[['Speed', 1]], 'Speed'])

  placeProject(station, { ...document, tags: [speed('uint16')] })
  holds.reapply()
  holds.returnLeftOn()
  await settle()
  expect([station.device.written.at(-1), alarm()]).toEqual([['Speed', 0], false])
})

test('an output that a deploy has left out stays known, and its alarm until somebody has acknowledged it', async () => {
  const { alarms } = station.stores
  const next = () => {
    const { holds } = nextRun()
    holds.reportRemovedOutputs(false)
    return alarm()
  }
  await start(eva, 'Motor')
  const { holds } = nextRun()
  placeProject(station, { ...document, tags: [] })
  holds.reapply()
  holds.reportRemovedOutputs(false)
  alarms.ack(['$System.HeldReleaseFailed:HELD'], 'eva')
  expect(next()).toBe('Motor')
  holds.reportRemovedOutputs(true)
  expect([alarm(), next()]).toEqual(['Motor', 'Motor'])
  alarms.configure([], [])
  placeProject(station, { ...document, tags: [] })
  alarms.onValue('$System.HeldReleaseFailed', station.tags.get('$System.HeldReleaseFailed')!)
  alarms.ack(['$System.HeldReleaseFailed:HELD'], 'eva')
  expect([alarm(), next()]).toEqual(['Motor', false])

  // A rollback brings the output back.
  placeProject(station, document)
  station.device.report('connected')
  const { holds: afterRollback } = nextRun()
  expect(alarm()).toBe('Motor')
  afterRollback.returnLeftOn()
  await settle()
  expect([motor(), alarm()]).toEqual([[true, false], false])
})

test('what refused to go off while the project changed is tried on in the next one', async () => {
  let refusals = 3
  station.device.respond = (_tag, value) => (value === false && refusals-- > 0 ? 'busy' : undefined)
  station.device.report('connected')
  await start(eva, 'Motor')
  await station.holds.releaseEverything('unload')
  station.holds.reapply()
  station.holds.returnLeftOn()
  await passes(1000)
  expect([motor(), alarm()]).toEqual([[true, false, false, false, false], false])
})

test('a safe value that does not get through is tried eight times and raises the alarm', async () => {
  const ticks = setInterval(() => station.holds.returnLeftOn(), 500)
  onTestFinished(() => clearInterval(ticks))
  station.device.report('connected')
  const tried: number[] = []
  station.device.respond = (_tag, value) => {
    if (value === true) return undefined
    tried.push(performance.now())
    return 'no route'
  }
  await start(eva, 'Motor')
  const from = performance.now()
  station.holds.release(eva.id, { tag: 'Motor' })
  await settle()
  expect([alarm(), station.held[0]?.ok]).toEqual([false, false])
  await passes(250)
  expect(alarm()).toBe('Motor')
  await passes(30_000)
  expect(tried.map((at) => at - from)).toEqual([0, 250, 750, 1750, 3750, 7750, 12_750, 17_750])
  expect(station.held).toHaveLength(1)
  expect(station.lines.at(-1)).toEqual([
    'error',
    'Motor: the safe value false could not be written (release of eva, release; 8 attempt(s)): no route. ' +
      'Check the device: the output may still be on.',
  ])
  station.device.respond = () => undefined
  await writeForGood('Motor', false)
  expect(alarm()).toBe(false)
})

test.each([
  ['between two attempts', 8000],
  ['after the last attempt', 30_000],
])('an output goes off when its device comes back %s', async (_when, awayMs) => {
  await start(eva, 'Motor')
  station.device.report('error')
  station.device.respond = () => 'no route'
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(awayMs)
  station.holds.returnLeftOn()
  const [{ length }, told] = [motor(), station.held.length]
  station.device.respond = () => undefined
  station.device.report('connected')
  station.holds.returnLeftOn()
  await settle()
  expect([motor().slice(length), alarm()]).toEqual([[false], false])
  expect(station.rows.at(-1)).toMatchObject({ comment: 'release of eva (release)' })
  station.holds.returnLeftOn()
  await settle()
  expect([motor().length, station.held.length]).toEqual([length + 1, told])
})

test('a device that was away during the last attempts is asked once more', async () => {
  const ticks = setInterval(() => station.holds.returnLeftOn(), 500)
  onTestFinished(() => clearInterval(ticks))
  station.device.report('connected')
  await start(eva, 'Motor')
  station.device.respond = () => 'no route'
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(10_000)
  station.device.report('error')
  await passes(10_000)
  station.device.report('connected')
  await passes(10_000)
  expect(alarm()).toBe('Motor')
  station.device.respond = () => undefined
  await passes(10_000)
  expect(alarm()).toBe(false)
})

/** Writes a value that is to stay, and not by holding an output. */
const writeForGood = (tag: string, value: unknown) =>
  station.writes.writeTag({
    tag,
    value,
    actor: { user: 'system' },
    source: { kind: 'script' },
    correlationId: '',
  })

/** Lets the device take one write after the other, each in 300 ms. */
function answerSlowly(answer: (value: unknown) => string | undefined = () => undefined): void {
  let last: Promise<unknown> = Promise.resolve()
  station.device.respond = (_tag, value) => {
    const answered = last.then(() => new Promise((resolve) => setTimeout(resolve, 300)))
    last = answered
    return answered.then(() => answer(value))
  }
}

test.each<[string, number]>([
  ['a retry wakes up', 200],
  ['its device has come back', 30_250],
])('what somebody writes stays, also when %s before the device has answered him', async (_case, waitMs) => {
  const ticks = setInterval(() => station.holds.returnLeftOn(), 500)
  onTestFinished(() => clearInterval(ticks))
  station.device.report('connected')
  await start(eva, 'Motor')
  station.device.report('error')
  station.device.respond = () => 'no route'
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(waitMs)
  const { length } = motor()

  station.device.report('connected')
  answerSlowly()
  const written = writeForGood('Motor', true)
  await passes(30_000)
  expect(await written).toMatchObject({ ok: true })
  expect([motor().slice(length), alarm()]).toEqual([[true], false])
})

test('a write that fails at a slow device leaves the output to the retries', async () => {
  await start(eva, 'Motor')
  station.device.respond = () => 'no route'
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(200)
  answerSlowly((value) => (value === true ? 'write timeout' : undefined))
  const written = writeForGood('Motor', true)
  await passes(1000)
  expect(await written).toMatchObject({ ok: false })
  expect([motor(), alarm()]).toEqual([[true, false, true, false], false])
})

test.each([
  [1, true],
  [3, true],
  [3, false],
])(
  'after %i quick taps, which a slow device has yet to answer, what somebody writes stays: %s',
  async (taps, value) => {
    answerSlowly()
    for (let tap = 0; tap < taps; tap += 1) {
      start(eva, 'Motor').catch(() => {})
      await passes(50)
      station.holds.releaseHolds(eva, 'client')
    }
    const written = writeForGood('Motor', value)
    await passes(5000)
    expect(await written).toMatchObject({ ok: true })
    expect([motor(), alarm()]).toEqual([[true, value], false])
    // None of the operators was told of a failure.
    expect(station.held.map(({ ok }) => ok)).toEqual(Array(taps).fill(true))
  },
)

test('an output that somebody switches off does not go on for a press that still waits for its device', async () => {
  answerSlowly()
  const tapped = start(eva, 'Motor')
  station.holds.releaseHolds(eva, 'client')
  const refused = expect(start(eva, 'Motor')).rejects.toMatchObject({ code: 'busy' })
  await passes(50)
  void writeForGood('Motor', false)
  await passes(3000, eva)
  await Promise.all([tapped, refused])
  expect(motor()).toEqual([true, false, false])
})

test('where a write may have overtaken the on value of a tap, the output goes off', async () => {
  const delays = [1000, 10, 10]
  station.device.respond = () =>
    new Promise((resolve) => setTimeout(() => resolve(undefined), delays.shift()))
  const tapped = start(eva, 'Motor')
  await passes(50)
  station.holds.releaseHolds(eva, 'client')
  const written = writeForGood('Motor', false)
  await passes(2000)
  await Promise.all([tapped, written])
  expect(motor()).toEqual([true, false, false])
})

test('what is written while an operator holds the output ends with his hold', async () => {
  await start(eva, 'Motor')
  let refusals = 1
  answerSlowly((value) => (value === false && refusals-- > 0 ? 'no route' : undefined))
  const written = writeForGood('Motor', true)
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(2000)
  expect(await written).toMatchObject({ ok: true })
  expect(motor()).toEqual([true, true, false, false])
})

test('a second hold takes over the first, and returns the output when it is refused itself', async () => {
  await start(eva, 'Motor')
  await start(eva, 'Motor')
  expect(motor()).toEqual([true, true])

  // The third hold passes its first check, and waits behind a slow write while the value goes bad.
  let answer = () => {}
  station.device.respond = () => new Promise((resolve) => (answer = () => resolve(undefined)))
  const slow = start(eva, 'Motor')
  const refused = start(eva, 'Motor')
  const failure = expect(refused).rejects.toMatchObject({ code: 'bad_quality' })
  await settle()
  station.tags.markBad(['Motor'], 'CommFailure')
  station.device.respond = () => undefined
  answer()
  await slow
  await failure
  await settle()
  expect([motor(), reasons()]).toEqual([[true, true, true, false], ['hold_failed']])
  expect(station.holds.list(eva.id)).toEqual([])
})

test('a retry that gives way to a new hold leaves the output to it, also when that is refused', async () => {
  const max = station.signIn('max')
  const ben = station.signIn('ben')
  station.device.respond = (_tag, value) => (value === true ? undefined : 'no route')
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await settle()

  // When the retry wakes up, one on value is on its way. The hold that waits behind it will be refused.
  let answer = () => {}
  station.device.respond = () => new Promise((resolve) => (answer = () => resolve(undefined)))
  const first = start(max, 'Motor')
  const refused = expect(start(ben, 'Motor')).rejects.toMatchObject({ code: 'bad_quality' })
  await passes(300, max, ben)
  expect(station.lines.at(-1)).toEqual(['warn', 'Motor: safe-value retry stopped: the tag is held again'])
  station.tags.markBad(['Motor'], 'CommFailure')
  station.device.respond = () => undefined
  answer()
  await first
  await refused
  await settle()
  expect(station.held.at(-1)).toMatchObject({ reason: 'hold_failed', ok: true })
  expect(motor().at(-1)).toBe(false)
})

test('a refused hold of an output that was off writes nothing', async () => {
  const started = start(eva, 'Motor')
  // The first check has passed, and the check right before the write is still to come.
  station.tags.markBad(['Motor'], 'CommFailure')
  await expect(started).rejects.toMatchObject({ code: 'bad_quality' })
  await settle()
  expect([motor(), station.held]).toEqual([[], []])
})

test('a full disk keeps no output on', async () => {
  station.audit.full = true
  const { holdId } = await start(eva, 'Motor')
  let failures = 2
  station.device.respond = () => (failures-- > 0 ? 'no route' : undefined)
  station.holds.release(eva.id, { holdId })
  await passes(1000)
  expect(motor()).toEqual([true, false, false, false])
  expect(alarm()).toBe(false)
})

test('while the project changes everything goes off once and nothing can be held', async () => {
  station.device.respond = (tag, value) => (value === false && tag === 'Motor' ? 'no route' : undefined)
  await start(eva, 'Motor')
  await start(eva, 'Pump')
  station.holds.release(eva.id, { tag: 'Motor' })
  await settle()
  expect(alarm()).toBe(false)

  const released = station.holds.releaseEverything('unload')
  const busy = { code: 'busy' }
  await expect(start(eva, 'Motor')).rejects.toMatchObject(busy)
  expect(await released).toBe(1)
  await expect(start(eva, 'Pump', { kind: 'pulse' })).rejects.toMatchObject(busy)
  expect(station.device.written).toEqual([
    ['Motor', true],
    ['Pump', true],
    ['Motor', false],
    ['Pump', false],
  ])
  // The wait for the second attempt was cut short, so that the motor may be running.
  expect(alarm()).toBe('Motor')
  expect(station.rows.filter(({ action }) => action === 'tag.write_refused')).toHaveLength(2)

  station.tags.configure(station.tags.list().filter(({ name }) => name !== 'Motor'))
  station.tags.applyRaw('Pump', reading(0))
  station.holds.reapply()
  expect(alarm()).toBe('Motor')
  station.holds.reportRemovedOutputs(true)
  expect(alarm()).toBe('Motor')
  await start(eva, 'Pump')
})

test('an on value that waits behind a slow write is not written once the project is taken down', async () => {
  let answer = () => {}
  station.device.respond = () => new Promise((resolve) => (answer = () => resolve(undefined)))
  const max = station.signIn('max')
  const first = start(eva, 'Motor')
  const second = expect(start(max, 'Motor')).rejects.toMatchObject({ code: 'busy' })
  await settle()
  const released = station.holds.releaseEverything('unload')
  station.device.respond = () => undefined
  answer()
  await first
  await second
  await released
  expect(motor()).toEqual([true, false, false])
})

test('a dead device holds up the stop of the engine for two seconds', async () => {
  await start(eva, 'Motor')
  await start(eva, 'Pump')
  station.device.respond = (tag) => (tag === 'Motor' ? new Promise(() => {}) : undefined)
  const from = performance.now()
  const stopped = station.holds.releaseEverything('stop').then(() => performance.now() - from)
  await passes(3000)
  expect(await stopped).toBe(2000)
  expect(reasons()).toEqual(['stop'])
  expect(station.lines).toMatchObject([['error', expect.stringContaining('Motor: the safe value false')]])
})

test('a button gives its settings only to its own tags', () => {
  const settings = (elementId: string, tag: string) =>
    clickActionOf(station.writes, { kind: 'ui', screenId: 'main', elementId }, tag, 'momentary')
  expect(settings('jog', 'Pump')).toMatchObject({ pulseMs: 100 })
  expect(settings('jog', 'Speed')).toBeUndefined()
  expect(settings('any', 'Motor')).toMatchObject({ pulseMs: 300 })
})

/** Polls the motor and looks at what was left on, as a running station does. */
function poll(read: (written: unknown) => unknown, address = 'hr:5.3') {
  placeProject(station, { ...document, tags: [coil('Motor', address)] })
  station.tags.applyRaw('Motor', reading(0))
  const ticks = setInterval(() => {
    station.tags.applyRaw('Motor', reading(Number(read(motor().at(-1) ?? false))))
    station.holds.returnLeftOn()
  }, 500)
  onTestFinished(() => clearInterval(ticks))
  station.device.report('connected')
}

test('an output that another writer of its register has put back is switched off again', async () => {
  let putsBack = 1
  poll((written) => written || putsBack > 0)
  station.tags.applyRaw('Motor', reading(0))
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await settle()
  // The engine may end before any reading has come.
  expect(nextRun().lines).toHaveLength(1)
  // This reading is older than the release.
  station.tags.applyRaw('Motor', reading(1))
  station.holds.returnLeftOn()
  await passes(400)
  expect(motor()).toEqual([true, false])
  await passes(100)
  expect([motor(), alarm()]).toEqual([[true, false, false], false])

  await passes(500)
  expect(alarm()).toBe('Motor')
  await passes(60_000)
  expect(motor()).toHaveLength(9)
  expect(nextRun().lines).toHaveLength(1)
  putsBack = 0
  await passes(500)
  expect([alarm(), nextRun().lines]).toEqual([false, []])
})

test.each<[string, (written: unknown) => unknown]>([
  ['is read inverted', (written) => !written],
  ['always reads on', () => true],
  ['never reads on', () => false],
])('an output that %s is switched off once', async (_case, read) => {
  poll(read)
  await passes(500)
  for (let tap = 0; tap < 3; tap += 1) {
    await start(eva, 'Motor')
    await passes(100 + 600 * tap, eva)
    station.holds.release(eva.id, { tag: 'Motor' })
    await passes(100 + 5000 * tap, eva)
  }
  expect([motor(), alarm()]).toEqual([[true, false, true, false, true, false], false])
})

test('an output that somebody else switches on right after the release stays on, unless it shares a register', async () => {
  poll((written) => written || motor().length === 2, 'coil:3')
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await passes(5000)
  expect([motor(), alarm(), nextRun().lines]).toEqual([[true, false], false, []])
})

test('an output that is read on long after its release is told of, and left to whoever wants it on', async () => {
  poll(() => false)
  await start(eva, 'Motor')
  station.holds.release(eva.id, { tag: 'Motor' })
  await settle()
  const { isReadSince } = station.tags
  station.tags.isReadSince = () => false
  await passes(6000)
  expect([alarm(), nextRun().lines]).toEqual([false, []])
  await passes(60_000)
  expect(alarm()).toBe('Motor')

  station.tags.isReadSince = isReadSince
  station.tags.applyRaw('Motor', reading(1))
  station.holds.returnLeftOn()
  expect([motor(), alarm()]).toEqual([[true, false], 'Motor'])
  await passes(1000)
  expect([motor(), alarm()]).toEqual([[true, false], false])
})

test('an output that was not read again before a project without it is told of', async () => {
  poll(() => false)
  await start(eva, 'Motor')
  station.tags.isReadSince = () => false
  const unloaded = station.holds.releaseEverything('unload')
  await passes(1000)
  await unloaded
  placeProject(station, { ...document, tags: [] })
  station.holds.reapply()
  expect(alarm()).toBe(false)
  station.holds.reportRemovedOutputs(true)
  expect([motor(), alarm()]).toEqual([[true, false], 'Motor'])

  station.stores.alarms.onValue('$System.HeldReleaseFailed', station.tags.get('$System.HeldReleaseFailed')!)
  station.stores.alarms.ack(['$System.HeldReleaseFailed:HELD'], 'eva')
  const { holds } = nextRun()
  holds.reportRemovedOutputs(false)
  await passes(61_000)
  holds.returnLeftOn()
  expect(alarm()).toBe(false)
})

test.each(['Motor', 'Same', 'Register'])(
  'what somebody writes to %s after the release stays',
  async (tag) => {
    const hr = (name: string, address: string, fields: object = {}) =>
      deviceTag(name, { source: { type: 'device', connectionId: 'plc', address }, ...fields })
    const tags = [
      hr('Motor', 'hr:5.3'),
      hr('Same', '40006.3'),
      hr('Register', 'hr:5', { dataType: 'uint16' }),
    ]
    poll(() => true)
    placeProject(station, { ...document, tags })
    station.tags.applyRaw('Motor', reading(0))
    await start(eva, 'Motor')
    station.holds.release(eva.id, { tag: 'Motor' })
    await settle()
    await writeForGood(tag, tag === 'Register' ? 8 : true)
    const { length } = station.device.written
    await passes(5000)
    expect([station.device.written.length, alarm()]).toEqual([length, false])
  },
)
