/*
 * Measures how long a released output stays on after the network comes back. A Modbus device
 * stands behind a `DistantPlace`, whose cable can be pulled without either end being closed. Four
 * runs cross two kinds of address with a release during or after the outage, and each has a
 * device, a network and a station of its own.
 */
import { rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { canMakeNetworks, DistantPlace } from '@zelmora/basics/test-support'
import { TestDevice } from '@zelmora/driver-modbus/test-support'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { eventually } from '../test-support/eventually.ts'
import { buildDriverHost } from '../test-support/host-scripts.ts'
import { deviceTag, engineer, packageOf, plc } from '../test-support/test-project.ts'
import { startTestStation } from '../test-support/test-station.ts'

let driverHostPath: string

beforeAll(async () => {
  driverHostPath = await buildDriverHost()
})
afterAll(() => rmSync(driverHostPath))

const OUTAGE_MS = 17_000

/**
 * The writes that switch each address on and off. Bit 3 has the value 1 << 3 = 8, and since the
 * register starts at 0, it is written as 8 and then as 0.
 */
const OUTPUTS = {
  'coil:0': ['coil:0 = 1', 'coil:0 = 0'],
  // One bit of a register, which is read before each write.
  'hr:0.3': ['hr:0 = 8', 'hr:0 = 0'],
}

/** Holds an output while the network is away. Answers how long after that the output is still on. */
async function msUntilOff(
  address: keyof typeof OUTPUTS,
  released: 'during the outage' | 'after it',
): Promise<number> {
  const [on, off] = OUTPUTS[address]
  const device = new TestDevice()
  onTestFinished(() => device.close())
  device.fill('coil', 0, 0)
  device.fill('hr', 0, 0)
  const place = await DistantPlace.of(await device.listen())
  onTestFinished(() => place.close())
  const station = await startTestStation({ driverFactory: undefined, driverHostPath })
  // Five devices share the connection to their gateway, and are silent together.
  const ids = ['plc', 'plc2', 'plc3', 'plc4', 'plc5']
  const connections = ids.map((id, index) => {
    return { ...plc, id, name: id, params: { host: place.host, port: place.port, unitId: index + 1 } }
  })
  const tags = ids.map((connectionId) =>
    deviceTag(`Jog_${connectionId}`, { source: { type: 'device', connectionId, address } }),
  )
  const project = { connections, tags }
  await station.engine.deployPackage(
    packageOf(project, [engineer, { username: 'eva', roles: ['admin'] }]),
    'cli',
  )
  // A first reading shows that the driver is connected, so the hold starts on a working link.
  await eventually(() => expect(station.parts.tags.get('Jog_plc')).toMatchObject({ v: false }))
  const panel = station.connect('eva')
  await panel.call('tags.hold', { name: 'Jog_plc' })
  await eventually(() => expect(device.written).toEqual([on]))

  place.pullCable()
  // Not awaited, as the release cannot reach the device while the cable is out.
  if (released === 'during the outage') void panel.call('tags.releaseAll')
  await pause(OUTAGE_MS)
  place.plugCableIn()
  // The time counts from here, so the outage itself is not part of it, but the polling of
  // `eventually` is.
  const backAt = performance.now()
  if (released === 'after it') void panel.call('tags.releaseAll')
  await eventually(() => expect(device.written.at(-1)).toBe(off))
  return performance.now() - backAt
}

test.skipIf(!canMakeNetworks)(
  'an output that is released goes off soon after an outage of the network',
  async () => {
    // The runs go side by side, so the outage of 17 s is waited for once and not four times.
    const times = await Promise.all([
      msUntilOff('coil:0', 'during the outage'),
      msUntilOff('coil:0', 'after it'),
      msUntilOff('hr:0.3', 'during the outage'),
      msUntilOff('hr:0.3', 'after it'),
    ])
    // The system itself repeats what was lost in ever longer pauses, here of a dozen seconds.
    expect(times.filter((ms) => ms > 6000)).toEqual([])
  },
)
