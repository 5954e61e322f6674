/*
 * Checks that outputs which a panel holds on go off when the hold ends, and that an operator
 * learns of it when this is in doubt. Before each test a new station gets the project, and all
 * tests but the last begin with `holdBoth`. Then a test ends the hold, makes the played device
 * refuse or ignore the switch-off, or starts an engine on the same data directory or on a copy. A
 * later deploy or start brings new devices, so `device` stays the one that took the first write.
 */
import { cpSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { Engine } from '../src/engine.ts'
import { eventually } from '../test-support/eventually.ts'
import type { PlayedDevice } from '../test-support/played-device.ts'
import { plant } from '../test-support/small-plant.ts'
import { engineer, packageOf } from '../test-support/test-project.ts'
import { startTestStation, type TestClient, TestStation } from '../test-support/test-station.ts'

const packageBytes = packageOf(plant, [engineer, { username: 'eva', roles: ['admin'] }])
const packageWithoutValve = packageOf({ ...plant, tags: plant.tags!.filter(({ name }) => name !== 'Valve') })

let station: TestStation
let engine: Engine
let device: PlayedDevice
let panel: TestClient

beforeEach(async () => {
  station = await startTestStation()
  engine = station.engine
  await engine.deployPackage(packageBytes, 'cli')
  // Read after the deploy, because it is the deploy that creates the device.
  device = station.devices.at(-1)!
  panel = station.connect('eva')
})

/** The alarm on outputs that may still be on, as an operator sees it. */
const heldAlarm = ({ parts }: Engine) =>
  parts.stores.alarms.active().find(({ tag }) => tag === '$System.HeldReleaseFailed')

/**
 * Covers both ways to keep an output on: Mixer by a hold, Valve by a pulse of a minute. Only Valve
 * reaches the device; Mixer is seen in the tags alone.
 */
async function holdBoth() {
  await panel.call('tags.hold', { name: 'Mixer' })
  await panel.call('tags.pulse', { name: 'Valve', ms: 60_000 })
  expect(device.written).toEqual([['Valve', true]])
  expect(engine.parts.tags.get('Mixer')).toMatchObject({ v: true })
}

// Each row gives the case, the reason that the audit trail must name, and the step that ends the
// hold. The half hour is passed by one millisecond, at 1,800,001 ms.
test.each<[string, string, () => unknown]>([
  ['the client goes silent', 'heartbeat', () => station.clock.pass(3001)],
  ['the client is gone', 'detach', () => engine.detach(panel.session)],
  ['the user signs out', 'logout', () => panel.call('auth.logout')],
  ['another user signs in', 'user_change', () => panel.signIn('eve')],
  ['nobody has touched the panel for half an hour', 'timeout', () => station.clock.pass(30 * 60_000 + 1)],
  ['the project changes', 'unload', () => engine.deployPackage(packageBytes, 'cli')],
  ['the engine stops', 'stop', () => engine.stop()],
])('a held output goes off when %s', async (_case, reason, end) => {
  await holdBoth()
  await end()
  // After a stop, the audit trail is read through the next engine, which starts on the same data
  // directory.
  const { audit } = (reason === 'stop' ? await station.start() : engine).parts.stores
  await eventually(() => {
    // Takes the two latest writes and sorts them, because the order in which the outputs are
    // released is left open.
    const releases = audit.query({ action: 'tag.write', limit: 2 })
    expect(releases.map(({ target, newValue, comment }) => [target, newValue, comment]).sort()).toEqual([
      ['Mixer', 'false', `release of eva (${reason})`],
      ['Valve', 'false', `release of eva (${reason})`],
    ])
  })
  // Exactly one switch-off, and it goes to the device of the old project even where a new one is
  // deployed.
  expect(device.written).toEqual([
    ['Valve', true],
    ['Valve', false],
  ])
  expect(engine.parts.tags.get('Mixer')).toMatchObject({ v: false })
})

test('an output that the device does not switch off raises an alarm until it does', async () => {
  await holdBoth()
  // A text from `respond` is the error that the write ends with, while `undefined` lets it
  // succeed.
  device.respond = () => 'write timeout'
  await panel.call('tags.releaseAll')
  await eventually(() => expect(heldAlarm(engine)).toMatchObject({ active: true, value: true }))
  expect(engine.parts.tags.get('$System.HeldReleaseFailed')).toMatchObject({ sub: 'Valve' })
  device.respond = () => undefined
  // Nobody asks for the release again: the engine itself must have repeated the write.
  await eventually(() => expect(heldAlarm(engine)).toMatchObject({ active: false }))
  expect(device.written.at(-1)).toEqual(['Valve', false])
})

test('the alarm is there in the next project too, also when that does not know the output', async () => {
  await holdBoth()
  device.respond = () => 'write timeout'
  // Valve is not known to this project, and its device never confirmed the switch-off, so the
  // doubt must outlive the change.
  await engine.deployPackage(packageWithoutValve, 'cli')
  expect(heldAlarm(engine)).toMatchObject({ active: true })
})

test('a device that never answers does not keep the engine from stopping, and the next start tells of it', async () => {
  await holdBoth()
  // The write never settles. If `stop` waited for it without a limit, this test would hang here.
  device.respond = () => new Promise(() => {})
  await engine.stop()
  expect(station.lines).toContainEqual(expect.stringMatching(/^error: Valve: the safe value false could not/))
  // The new engine knows of the output only from what the old one left on the disk.
  expect(heldAlarm(await station.start())).toMatchObject({ acked: false })
})

test.each([
  ['next one', undefined],
  ['next one, whose first deploy does not outrun them', packageWithoutValve],
])('an engine that dies leaves its outputs to the %s', async (_case, deployed) => {
  await holdBoth()
  // The first station is not stopped before its data is copied: a stop would release the outputs,
  // and the copy would no longer look like the disk after a sudden death.
  const left = new TestStation()
  onTestFinished(() => left.close())
  // The next engine starts with the disk as it is at this moment.
  cpSync(station.dataDir, left.dataDir, { recursive: true })
  const next = await left.start()
  expect(heldAlarm(next)).toMatchObject({ active: true })
  // Comes right after the start, possibly before Valve is switched off, and brings a project
  // without Valve. The switch-off must go out all the same, to the first device of the new engine.
  if (deployed) await next.deployPackage(deployed, 'cli')
  await eventually(() => expect(left.devices[0]?.written).toEqual([['Valve', false]]))
  await eventually(() => expect(heldAlarm(next)).toMatchObject({ active: false }))
})

test.each(['before', 'after'])(
  'an output that its device kept on through a deploy without it goes off, with an engine start %s the rollback',
  async (when) => {
    const restart = async () => {
      await engine.stop()
      engine = await station.start()
    }
    await holdBoth()
    device.respond = () => 'write timeout'
    // Remembers the deployment that knows Valve, as the one to roll back to.
    const [before] = await engine.parts.deployments.deployments()
    await engine.deployPackage(packageWithoutValve, 'cli')
    if (when === 'before') await restart()
    expect(heldAlarm(engine)).toMatchObject({ active: true })
    await engine.parts.deployments.rollback(before!.file, 'cli')
    if (when === 'after') await restart()
    await eventually(() => expect(heldAlarm(engine)).toMatchObject({ active: false }))
    // Leaves out the first device, which goes on refusing. `respond` was set on that one alone, so
    // later devices accept the switch-off.
    expect(station.devices.slice(1).flatMap(({ written }) => written)).toContainEqual(['Valve', false])
  },
)

test('an output that was on before a fresh start is told of, and goes off with the next project', async () => {
  await holdBoth()
  const left = new TestStation()
  onTestFinished(() => left.close())
  cpSync(station.dataDir, left.dataDir, {
    recursive: true,
    // Leaves out `runtime.db` and all files whose names begin with it, so the note about Valve has
    // to be kept elsewhere.
    filter: (path) => !basename(path).startsWith('runtime.db'),
  })
  // With this file the engine starts without a project, as the next check shows. It can raise the
  // alarm but switch Valve off only once a project brings the device back.
  writeFileSync(join(left.dataDir, 'fresh-start'), '')
  const next = await left.start()
  expect(next.parts.state.project).toBeUndefined()
  expect(heldAlarm(next)).toMatchObject({ active: true })
  await next.deployPackage(packageBytes, 'cli')
  await eventually(() => expect(left.devices[0]?.written).toEqual([['Valve', false]]))
  await eventually(() => expect(heldAlarm(next)).toMatchObject({ active: false }))
})

test('damaged notes raise the alarm, until a start after somebody has acknowledged it', async () => {
  await engine.stop()
  // Spoils both copies, so that neither can make up for the other and the engine cannot tell which
  // outputs were on.
  for (const copy of [1, 2]) writeFileSync(join(station.dataDir, `held-outputs-${copy}.txt`), 'x')
  engine = await station.start()
  expect(heldAlarm(engine)).toMatchObject({ active: true })
  expect(engine.parts.tags.get('$System.HeldReleaseFailed')).toMatchObject({ sub: 'unknown outputs' })
  // Acknowledged before the stop; it is the start after this that finds nothing to report any
  // more.
  engine.parts.stores.alarms.ack([heldAlarm(engine)!.key], 'eva')
  await engine.stop()
  expect(heldAlarm(await station.start())).toBeUndefined()
})
