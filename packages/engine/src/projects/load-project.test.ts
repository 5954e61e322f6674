/*
 * Checks what loading a project does to a station: what survives a deploy, a reload, a failure, a
 * stop or a restart, and what must not. The tests deploy packages into a real engine whose devices
 * are played, then compare tag values, the writes each device received, sessions, audit entries
 * and alarms. `runningStation` builds on `emptyStation` and records the connected hosts, so a list
 * such as "old", "old" shows that a project was connected twice. `silentStation` leaves it to the
 * test when a device speaks or fails.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { PlayedDevice, reading } from '../../test-support/played-device.ts'
import {
  deviceTag,
  element,
  engineer,
  memoryTag,
  packageOf,
  plc,
  screen,
  unknownPassword,
} from '../../test-support/test-project.ts'
import { startTestStation } from '../../test-support/test-station.ts'

const setpoint = memoryTag('Setpoint', { dataType: 'int16', source: { type: 'memory', initial: 5 } })
const expression = (name: string, expr: string) =>
  memoryTag(name, { access: 'R', source: { type: 'expression', expr } })
const plcAt = (host: string) => ({ ...plc, params: { host } })

/** A station without drivers for the host "broken", and the hosts of the devices that it connected. */
async function emptyStation() {
  const station = await startTestStation()
  const hosts: unknown[] = []
  station.beforeDevice = ({ params }) => {
    const { host } = params as { host: unknown }
    // The throw comes before the push, so a host without a driver does not appear in `hosts`.
    if (host === 'broken') throw new Error('no driver')
    hosts.push(host)
  }
  return Object.assign(station, { hosts })
}

async function runningStation(document = {}) {
  const station = await emptyStation()
  // The given document is spread last, so its tags or connections replace the usual ones instead
  // of adding to them.
  await station.engine.deployPackage(
    packageOf({ tags: [setpoint], connections: [plcAt('old')], ...document }),
    'cli',
  )
  // 42 differs from the initial 5, so a test can tell a value that was kept from one that started
  // afresh.
  station.parts.tags.set('Setpoint', { v: 42, q: 'good', ts: 1 })
  return station
}

describe('a project that cannot be prepared leaves the running one alone', () => {
  test.each([
    [
      'expressions that read each other',
      [expression('A', "tag('B')"), expression('B', "tag('A')")],
      'Expression cycle: A → B → A',
    ],
    [
      'an initial value that is none',
      [memoryTag('Other', { dataType: 'int16', source: { type: 'memory', initial: 'abc' } })],
      'The first value of Other does not fit: "abc" is not a number',
    ],
  ])('%s', async (_name, tags, message) => {
    const { engine, hosts, parts } = await runningStation()
    // The load time would change even if the same project were loaded again, which the tag value
    // alone might not show.
    const { loadedAt } = parts.state
    await expect(engine.deployPackage(packageOf({ tags }), 'cli')).rejects.toMatchObject({
      code: 'not_deployable',
      message,
    })
    expect(parts.tags.get('Setpoint')).toMatchObject({ v: 42, q: 'good' })
    expect(parts.state.loadedAt).toBe(loadedAt)
    // A second "old" would mean that the running project had been taken down and brought back,
    // although the new one failed while it was being prepared.
    expect(hosts).toEqual(['old'])
  })
})

test('a project that fails once the other is down brings that one back with its values', async () => {
  const { connect, engine, hosts, lines, parts } = await runningStation()
  // This client connects after the first deploy, so the project events it collects come from the
  // failed deploy alone.
  const { events } = connect()
  const failing = packageOf({ name: 'Next', connections: [plcAt('broken')] })
  await expect(engine.deployPackage(failing, 'cli')).rejects.toMatchObject({
    code: 'not_deployable',
    message: 'Project could not be loaded: no driver',
  })
  expect(parts.tags.get('Setpoint')).toMatchObject({ v: 42, q: 'good' })
  // The second "old" is the way back: "broken" throws before it is recorded, and then the previous
  // project connects its device again.
  expect(hosts).toEqual(['old', 'old'])
  // The one announcement is that of the restored project. Clients never hear of "Next", which did
  // not get to run.
  expect(events.filter(({ event }) => event === 'project').map(({ data }) => data)).toMatchObject([
    { name: 'Plant' },
  ])
  expect(lines).toContain('warn: previous project "Plant" restored')
})

test('what a script leaves while the connections end is not there for the next project', async () => {
  const script = (code: string) => ({ id: 's', name: 'S', trigger: { type: 'action' as const }, code })
  const { engine, devices, parts } = await runningStation({ scripts: [script("runtime.set('mode', 'old')")] })
  const run = () => parts.scripts.run('s', { type: 'action' })
  // The old script runs while its device is being stopped. If the runtime values were cleared
  // before that point, "old" would be written after the clearing and reach the next project.
  devices[0]!.stop = async () => {
    expect(run().ok).toBe(true)
  }
  await engine.deployPackage(packageOf({ scripts: [script("return runtime.get('mode')")] }), 'cli')
  // `run` looks up the scripts at each call, so this is the new project's script, and it finds no
  // "mode".
  expect(run()).toMatchObject({ ok: true, value: null })
})

test('what a script has on goes off at a deploy and before a stop, while its device can be reached', async () => {
  // The script's own timer would switch the valve off after 60 seconds. The test does not wait for
  // it, so a `false` that arrives must come from the cut-off.
  const code = 'tags.write("Valve", true); setTimeout(() => tags.write("Valve", false), 60_000)'
  const scripts = [{ id: 's', name: 'S', trigger: { type: 'action' as const }, code }]
  const document = { connections: [plc], tags: [deviceTag('Valve')], scripts }
  const { devices, engine, parts } = await runningStation(document)
  const run = () => parts.scripts.run('s', { type: 'action' })
  run()
  await engine.deployPackage(packageOf(document), 'cli')
  run()
  await engine.stop()
  const onAndOff = [
    ['Valve', true],
    ['Valve', false],
  ]
  // Each load has its own device. The first gets its `false` from the deploy and the second from
  // the stop, each before its connection is gone.
  expect(devices.map(({ written }) => written)).toEqual([onAndOff, onAndOff])
  expect(parts.tags.get('$System.ScriptCutOff')?.sub).toBe('s')
})

test('a device that never answers holds up the end of a script for two seconds when the station stops', async () => {
  const code = 'tags.write("Valve", true); setTimeout(() => tags.write("Valve", false), 60_000)'
  const scripts = [{ id: 's', name: 'S', trigger: { type: 'action' as const }, code }]
  const { devices, engine, parts } = await runningStation({
    connections: [plc],
    tags: [deviceTag('Valve')],
    scripts,
  })
  parts.scripts.run('s', { type: 'action' })
  // The promise never settles, so a stop that waited for the answer without a limit would hang.
  devices[0]!.respond = () => new Promise(() => {})
  // Just these two timer functions are faked. Promises and the other timers go on as usual, so the
  // stop can make progress between the steps.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let hasStopped = false
  // Awaiting the stop here would block the test, since the fake time moves on only further down.
  void engine.stop().then(() => {
    hasStopped = true
  })
  await vi.advanceTimersByTimeAsync(2000)
  // Real timers have to be back before `eventually`, which needs passing time to try again.
  vi.useRealTimers()
  await eventually(() => expect(hasStopped).toBe(true))
})

test('what a button has set is set back across a deploy, where the next project has the output and where not', async () => {
  const at = (address: string, fields = {}) =>
    deviceTag('Speed', {
      dataType: 'int16',
      source: { type: 'device', connectionId: 'plc', address },
      ...fields,
    })
  const write = (value: number) => [{ type: 'write' as const, tag: 'Speed', value }]
  const button = element('run', 'core.button', { events: { press: write(50), release: write(0) } })
  const screens = [screen('main', [button])]
  const { clock, connect, devices, engine } = await runningStation({ tags: [at('hr:1')], screens })
  const session = connect()
  // The rights are put straight into the session, without an account behind them. That is why the
  // deploy takes them away.
  Object.assign(session.session, { user: 'eva', perms: new Set(['view', 'setpoint']), areas: new Set(['*']) })
  const press = (value: number) =>
    session.call('tags.write', { name: 'Speed', value, screenId: 'main', elementId: 'run' })
  const deploy = (tag: object) =>
    engine.deployPackage(
      packageOf({ tags: [tag as typeof setpoint], connections: [plcAt('old')], screens }),
      'cli',
    )

  await press(50)
  await deploy(at('hr:1', { min: 10 }))
  // Nobody of that name has an account in the new project.
  expect(session.session.perms.has('setpoint')).toBe(false)
  // Letting go must work although the session has lost "setpoint" and 0 lies below the new minimum
  // of 10. Otherwise the output would stay at 50 after the button is released.
  await press(0)
  expect(devices.map(({ written }) => written)).toEqual([[['Speed', 50]], [['Speed', 0]]])

  Object.assign(session.session, { perms: new Set(['view', 'setpoint']), areas: new Set(['*']) })
  await press(50)
  await deploy(at('hr:2'))
  // The next project has Speed at another address, so nobody could reset hr:1 through it. The 0
  // therefore goes to the old device before the change. The slice leaves out the 0 from the
  // release above.
  expect(devices[1]!.written.slice(1)).toEqual([
    ['Speed', 50],
    ['Speed', 0],
  ])

  // What somebody has set since is not the button's any more.
  Object.assign(session.session, { perms: new Set(['view', 'setpoint']), areas: new Set(['*']) })
  await press(50)
  // The clock moves on so that the second write is later than the press.
  clock.pass(10)
  await session.call('tags.write', { name: 'Speed', value: 60 })
  await deploy(at('hr:3'))
  // No 0 follows the 60: setting the button back would overwrite what was set on purpose.
  expect(devices[2]!.written).toEqual([
    ['Speed', 50],
    ['Speed', 60],
  ])
})

test('what a button has set is set back when the station stops', async () => {
  const write = (value: boolean) => [{ type: 'write' as const, tag: 'Saw', value }]
  const saw = element('saw', 'core.button', { events: { press: write(true), release: write(false) } })
  const { connect, devices, engine } = await runningStation({
    tags: [deviceTag('Saw', { source: { type: 'device', connectionId: 'plc', address: 'hr:1.0' } })],
    screens: [screen('main', [saw])],
  })
  const { call, session } = connect()
  Object.assign(session, { user: 'eva', perms: new Set(['view', 'operate']), areas: new Set(['*']) })
  await call('tags.write', { name: 'Saw', value: true, screenId: 'main', elementId: 'saw' })
  // The button is never released here, so the `false` below can come from the stop alone.
  await engine.stop()
  expect(devices[0]!.written).toEqual([
    ['Saw', true],
    ['Saw', false],
  ])
})

test('what a button switches off by a script goes off when its panel is cut off or the station stops', async () => {
  const run = (scriptId: string) => [{ type: 'script' as const, scriptId }]
  const write = (id: string, value: boolean) => ({
    ...{ id, name: id, trigger: { type: 'action' as const } },
    code: `tags.write("Saw", ${value})`,
  })
  // Press and release run scripts, so the button itself names no tag and no value to set back.
  // What undoes the press is the release script.
  const saw = element('saw', 'core.button', { events: { press: run('on'), release: run('off') } })
  const { clock, connect, devices, engine } = await runningStation({
    tags: [deviceTag('Saw', { source: { type: 'device', connectionId: 'plc', address: 'hr:1.0' } })],
    scripts: [write('on', true), write('off', false)],
    screens: [screen('main', [saw])],
  })
  const signIn = (user: string) => {
    const panel = connect()
    Object.assign(panel.session, { user, perms: new Set(['view', 'operate']), areas: new Set(['*']) })
    return panel
  }
  const written = () => devices[0]!.written.map(([, value]) => value)
  const press = ({ call }: ReturnType<typeof connect>) =>
    call('scripts.run', { scriptId: 'on', screenId: 'main', elementId: 'saw' })
  const eva = signIn('eva')
  await press(eva)
  engine.detach(eva.session)
  // The detach does not wait for the release script, so the result is polled for.
  await expect.poll(written).toEqual([true, false])

  // What somebody has switched on since stays.
  const [ada, ben] = [signIn('ada'), signIn('ben')]
  await press(ada)
  clock.pass(10)
  await ben.call('tags.write', { name: 'Saw', value: true })
  engine.detach(ada.session)
  // Here nothing should happen, and there is nothing to poll for. The pause gives an unwanted
  // `false` time to show up.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(written()).toEqual([true, false, true, true])

  await press(signIn('ada'))
  await engine.stop()
  // The first four writes are those checked above. Of the last two, `true` is the new press and
  // `false` comes from the stop.
  expect(written().slice(4)).toEqual([true, false])
})

test('what was confirmed for one project is not confirmed for the next', async () => {
  const { engine, parts } = await runningStation()
  const asked = { sessionId: 1, user: 'eve', tag: 'Setpoint', value: 7, expectedOld: 42 }
  parts.tokens.issue(asked)
  // The next project has a tag of the same name, so a token that was left over could confirm a
  // write there that nobody was asked about.
  await engine.deployPackage(packageOf({ tags: [setpoint] }), 'cli')
  expect(parts.tokens.size).toBe(0)
})

test('without a project before, a failed one leaves none, and the station is still empty', async () => {
  const { connect, engine, parts } = await emptyStation()
  const { session } = connect()
  await expect(engine.deployPackage(packageOf({ connections: [plcAt('broken')] }), 'cli')).rejects.toThrow(
    'no driver',
  )
  expect(parts.state.project).toBeUndefined()
  // The station's own tags may remain, but none of the failed project.
  expect(parts.tags.list().every(({ name }) => name.startsWith('$System.'))).toBe(true)
  expect(engine.isFresh()).toBe(true)
  expect([...session.perms]).toEqual(['view'])
})

test('a reload takes the site file as it is now, and records who asked for it', async () => {
  const { audit, connect, dataDir, hosts, parts } = await runningStation({
    variables: [{ name: 'PLC', default: 'old' }],
    connections: [plcAt('${PLC}')],
  })
  const client = connect('eve')
  const siteFile = join(dataDir, 'site.json')
  // The project declares no variable OTHER. It is therefore missing from the applied values and
  // makes up the one issue in the audit entry.
  writeFileSync(siteFile, JSON.stringify({ variables: { PLC: 'new', OTHER: 1 } }))
  const reload = client.call('site.reload')
  // The user signs out while the reload is still under way. The audit entry must name "eve" all
  // the same, so the name has to be taken when the call comes in.
  parts.sessions.signOut(client.session, 'auth.logout')
  expect(await reload).toMatchObject({ source: siteFile, values: { PLC: 'new' }, searched: [siteFile] })
  expect(hosts).toEqual(['old', 'new'])
  // A reload connects the devices again but keeps the values: the tag still has 42 and not its
  // initial 5.
  expect(parts.tags.get('Setpoint')).toMatchObject({ v: 42 })
  expect(audit('site.reload')).toMatchObject([
    { user: 'eve', target: siteFile, newValue: '{"applied":{"PLC":"new"},"issues":1}' },
  ])

  // The running project itself fails to load, so that there is none to go back to.
  const watcher = connect('eve')
  await watcher.call('tags.subscribe', { names: ['Setpoint'] })
  writeFileSync(siteFile, JSON.stringify({ variables: { PLC: 'broken' } }))
  await expect(connect('eve').call('site.reload')).rejects.toMatchObject({ code: 'not_deployable' })
  expect(parts.state.project).toBeUndefined()
  // The subscriber must learn that the value no longer holds, since no project is left that would
  // update it.
  await watcher.event('tags', ({ Setpoint }) => Setpoint?.q === 'bad')
})

test('accounts follow the package: whoever is no longer the same signs in again', async () => {
  const users = ['gone', 'promoted', 'renamed', 'same'].map((username) => ({
    username,
    roles: ['admin'],
    password: unknownPassword,
  }))
  const { connect, engine } = await startTestStation()
  const witness = connect()
  await engine.deployPackage(packageOf({}, [engineer, ...users]), 'cli')
  expect(witness.events.findLast(({ event }) => event === 'session')?.data).toMatchObject({ fresh: false })

  const clients = users.map(({ username }) => connect(username))
  const [, promoted, renamed, same] = users as [
    object,
    (typeof users)[0],
    (typeof users)[0],
    (typeof users)[0],
  ]
  // "gone" is left out, "promoted" gets another role and a PIN, "renamed" changes its display name
  // alone, and "same" stays as it was.
  const next = [
    { ...promoted, roles: ['admin', 'more'], pin: unknownPassword },
    { ...renamed, displayName: 'Renamed' },
    same,
  ]
  const { accounts } = await engine.deployPackage(packageOf({}, [engineer, ...next]), 'cli')
  expect(accounts).toEqual({ created: 0, updated: 2, removed: 1 })
  // Two accounts were updated, but just the one with other roles loses its session. A new display
  // name does not sign anybody out.
  expect(clients.map(({ session }) => session.user)).toEqual([null, null, 'renamed', 'same'])
  const ended = engine.parts.stores.audit.query({ action: 'auth.session_ended' })
  expect(ended.map(({ comment, target }) => `${target}: ${comment}`).sort()).toEqual([
    'gone: account removed',
    'promoted: roles changed',
  ])
})

test('a preview runs a document with errors, and nobody else may', async () => {
  const preview = await startTestStation({ previewMode: true })
  const document = {
    schemaVersion: '1.0.0',
    id: 'draft',
    name: 'Draft',
    settings: { startScreen: 'nowhere' },
  }
  const { problems } = (await preview.connect().call('project.loadDirect', { project: document })) as {
    problems: { severity: string }[]
  }
  expect(problems.some(({ severity }) => severity === 'error')).toBe(true)
  expect(preview.parts.state.project?.name).toBe('Draft')
  expect(preview.audit('project.load')).toMatchObject([{ user: 'studio-preview', target: 'Draft' }])
  // A preview puts up with errors such as a start screen that does not exist, but not with a
  // document that lacks the form of a project.
  await expect(preview.connect().call('project.loadDirect', { project: { id: 7 } })).rejects.toMatchObject({
    code: 'invalid',
  })

  const station = await runningStation()
  await expect(
    station.connect('eve').call('project.loadDirect', { project: document }),
  ).rejects.toMatchObject({
    code: 'forbidden',
    message: 'Direct load is only available in Studio preview',
  })
})

test('an engine that stops lets no load go on', async () => {
  const { engine, hosts, parts } = await runningStation()
  const load = engine.deployPackage(packageOf({ connections: [plcAt('new')] }), 'cli')
  // The expectation is attached before the stop. If the load were refused while nothing handled
  // its promise, the test run would report an unhandled rejection.
  const refused = expect(load).rejects.toThrow('the engine stops')
  await engine.stop()
  await refused
  expect(hosts).toEqual(['old'])
  // The old project is not brought back either: a stopping engine must not leave a connection
  // open.
  expect(parts.drivers.get('plc')).toBeUndefined()
})

const alarmClasses = [{ id: 'high', name: 'High', kind: 'alarm' as const, priority: 1, color: '#f00' }]
const input = (name: string, address: string, connectionId = 'plc') =>
  deviceTag(name, { dataType: 'float64', source: { type: 'device', connectionId, address } })

/** A station whose devices say nothing by themselves. */
async function silentStation() {
  const devices: PlayedDevice[] = []
  const station = await startTestStation({
    driverFactory(...given) {
      // Devices are collected in the order in which they are made, so the last one belongs to the
      // latest load.
      const device = Object.assign(new PlayedDevice(...given), { silent: true })
      devices.push(device)
      return device
    },
  })
  const { clock, engine, parts } = station
  return { clock, engine, parts, devices, station }
}

test('devices that have not answered yet raise no alarm by what is worked out from them', async () => {
  const { devices, engine, parts } = await silentStation()
  const cold = { id: 'LO', type: 'LO' as const, limit: 20, classId: 'high', message: 'Cold' }
  const oven = packageOf({
    alarmClasses,
    connections: [plc, { ...plc, id: 'spare', enabled: false }],
    tags: [
      ...[input('Left', 'hr:0'), input('Right', 'hr:4'), input('Spare', 'hr:0', 'spare')],
      { ...expression('Mean', "(tag('Left') + tag('Right')) / 2"), alarms: [cold] },
      expression('Hottest', "Math.max(tag('Right'), tag('Spare'))"),
    ],
  })
  const value = (name: string) => parts.tags.get(name)?.v
  const tell = (name: string, v: number) => devices.at(-1)!.emit('values', [{ id: name, ...reading(v) }])
  // The second round has values from the first. They must not count as answers of the new devices,
  // so the results have to be empty again until both have spoken.
  for (const _ of ['first start', 'next deploy']) {
    await engine.deployPackage(oven, 'cli')
    tell('Left', 25)
    // If the missing Right counted as 0, the mean would be 12.5. That is below the limit of 20 and
    // would raise "Cold" for an oven that is at 25.
    expect([value('Mean'), value('Hottest')]).toEqual([null, null])
    tell('Right', 26)
    // The values do not wait for a connection that is switched off.
    expect([value('Mean'), value('Hottest')]).toEqual([25.5, 26])
  }
  expect(parts.stores.alarms.history()).toEqual([])
})

test('no script waits for values of a connection that is switched off', async () => {
  const { engine, parts } = await emptyStation()
  // The 7 is written only while Spare has no value at all. A 0 that was told is a value, and `??`
  // lets it through.
  const code = 'tags.write("Setpoint", tags.read("Spare") ?? 7)'
  const scripts = [{ id: 's', name: 's', trigger: { type: 'startup' as const }, code }]
  const tags = [setpoint, deviceTag('Spare', { dataType: 'int16' })]
  // Once it has told a value, that counts on.
  for (const [enabled, expected] of [
    [false, 7],
    [true, 0],
    [false, 0],
  ] as const) {
    await engine.deployPackage(packageOf({ connections: [{ ...plc, enabled }], tags, scripts }), 'cli')
    await eventually(() => expect(parts.tags.get('Setpoint')?.v).toBe(expected))
    // Back to 5 between the rounds: the 0 of the second one could otherwise pass for the result of
    // the third, where 0 is expected again.
    parts.tags.set('Setpoint', { v: 5, q: 'good', ts: 0 })
  }
})

test.each(['fails at once', 'fails late', 'says nothing'])(
  'a device that %s keeps away no alarm that others give',
  async (fate) => {
    const { clock, devices, engine, parts } = await silentStation()
    const high = { id: 'HI', type: 'HI' as const, limit: 20, classId: 'high', message: 'Gas' }
    const on = { id: 'ON', type: 'digital' as const, classId: 'high', message: 'Gas' }
    // `Named` hands its tag names over in a variable, while the other two write them out inside
    // `tag()`. Waiting must end for both kinds of expression.
    const garage = packageOf({
      alarmClasses,
      connections: [plc, { ...plc, id: 'other' }],
      tags: [
        ...[input('Near', 'hr:0'), input('Far', 'hr:0', 'other')],
        { ...expression('Most', "Math.max(tag('Far'), tag('Near'))"), alarms: [high] },
        { ...expression('Any', "tag('Far') > 20 || tag('Near') > 20"), dataType: 'bool', alarms: [on] },
        { ...expression('Named', "['Far', 'Near'].some((name) => tag(name) > 20)"), alarms: [on] },
      ],
    })
    const raised = () => parts.stores.alarms.active().flatMap(({ active, tag }) => (active ? [tag] : []))
    const load = async (gas: number) => {
      await engine.deployPackage(garage, 'cli')
      // `splice` empties the list, so the next load again finds its own two devices at the front,
      // in the order of the connections.
      const [near, far] = devices.splice(0)
      if (fate === 'fails at once') far!.report('backoff')
      near!.emit('values', [{ id: 'Near', ...reading(gas) }])
      if (fate === 'fails late') far!.report('backoff')
      // A device that neither answers nor fails is waited for only so long. After these 20 seconds
      // the others' values have to count without it.
      if (fate === 'says nothing') clock.pass(20_000)
      // Counting starts here, so that the check below sees just the changes made by this
      // evaluation.
      changes = 0
      parts.expressions.evalChanging()
    }
    let changes = 0
    parts.stores.alarms.on('changed', () => (changes += 1))
    await load(50)
    expect(raised().sort()).toEqual(['Any', 'Most', 'Named'])
    // All values are stored together, since thousands may have waited.
    expect(changes).toBe(1)
    // Near is now at 5, which is below the limit of 20, but Far has still told no value.
    await load(5)
    // Where the dead device is, nobody knows whether the gas is gone.
    if (fate !== 'says nothing') expect(raised()).toEqual(expect.arrayContaining(['Any', 'Most']))
  },
)

test('a restart changes no alarm that its device says nothing of, and tells none twice', async () => {
  const { devices, engine, station } = await silentStation()
  const on = { id: 'ON', type: 'digital' as const, classId: 'high', message: 'On' }
  const bool = { dataType: 'bool' as const, alarms: [on] }
  const project = {
    alarmClasses,
    connections: [plc],
    tags: [
      deviceTag('Gas', bool),
      { ...expression('Danger', "tag('Gas')"), ...bool },
      memoryTag('Switched', bool),
      memoryTag('Always', { ...bool, source: { type: 'memory', initial: true } }),
    ],
  }
  const [gas, danger, switched, always, cutOff] = [
    ...['Gas:ON', 'Danger:ON', 'Switched:ON', 'Always:ON', '$System.ScriptCutOff:SCRIPT'],
  ]
  const standing = () =>
    station.parts.stores.alarms.active().flatMap(({ active, key }) => (active ? [key] : []))
  const events = () => station.parts.stores.alarms.history().map(({ event, key }) => `${event} ${key}`)
  const tell = (v: boolean) => devices.at(-1)!.emit('values', [{ id: 'Gas', ...reading(v) }])

  await engine.deployPackage(packageOf(project), 'cli')
  tell(true)
  for (const name of ['Switched', '$System.ScriptCutOff']) {
    station.parts.tags.set(name, { v: true, q: 'good', ts: 1 })
  }
  // Gas and Danger stand through the device, Always through its initial value, and the other two
  // because their tags were set by hand.
  expect(standing().sort()).toEqual([cutOff, always, danger, gas, switched])
  const before = events()
  await engine.stop()

  await station.start()
  // The new device reports a failure and no value. Gas and Danger must stay as they were, since
  // nobody has said that the gas is gone.
  devices.at(-1)!.report('backoff')
  station.parts.expressions.evalChanging()
  // Alarms of memory tags end, since these start again with a good value.
  expect(standing().sort()).toEqual([always, danger, gas])
  // The latest events come first. The restart adds two endings and no new start for the alarms
  // that go on.
  expect(events()).toEqual([`RTN ${cutOff}`, `RTN ${switched}`, ...before])
  tell(true)
  // The device confirms what was already known, so the count stays at the two endings.
  expect(events()).toHaveLength(before.length + 2)

  const off = { ...project, connections: [{ ...plc, enabled: false }] }
  await station.engine.deployPackage(packageOf(off), 'cli')
  expect(standing()).not.toContain(gas)
  await station.engine.deployPackage(packageOf(project), 'cli')
  // The device has said nothing since it was connected again, yet the alarm stands. Switching the
  // connection off took it from the list without settling it.
  expect(standing()).toContain(gas)
})
