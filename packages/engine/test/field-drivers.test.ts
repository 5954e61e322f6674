import { fork } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { notAnswered } from '@zelmora/basics'
import { TestDevice } from '@zelmora/driver-modbus/test-support'
import type { DriverReport, DriverRequest } from '@zelmora/plugin-api'
import { Connection } from '@zelmora/project-schema'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { DriverProc } from '../src/connections/driver-process.ts'
import { eventually } from '../test-support/eventually.ts'
import { buildDriverHost } from '../test-support/host-scripts.ts'
import { deviceTag, engineer, packageOf, plc } from '../test-support/test-project.ts'
import { startTestStation } from '../test-support/test-station.ts'

let driverHostPath: string

beforeAll(async () => {
  driverHostPath = await buildDriverHost()
})
afterAll(() => rmSync(driverHostPath))

/**
 * Must be called from within a running test, as `onTestFinished` needs one. The close is
 * registered before the port opens, so the device also goes away when `listen` fails. No test
 * writes 1200, so a reading of 1200 can only come from this register.
 */
async function startDevice() {
  const device = new TestDevice()
  onTestFinished(() => device.close())
  device.fill('hr', 0, 1200)
  return { device, port: await device.listen() }
}

test('a station reads and writes a device, and gets over the death of the driver', async () => {
  const { device, port } = await startDevice()
  // Without a `driverFactory`, the station forks real processes from `driverHostPath`. The cast to
  // `DriverProc` and the kill further down rely on that.
  const station = await startTestStation({ driverFactory: undefined, driverHostPath })
  const { drivers, tags } = station.parts
  const connection = { ...plc, pollMs: 50, params: { host: '127.0.0.1', port } }
  const source = { type: 'device', connectionId: 'plc', address: 'hr:0' } as const
  const project = { connections: [connection], tags: [deviceTag('Speed', { dataType: 'uint16', source })] }
  await station.engine.deployPackage(
    packageOf(project, [engineer, { username: 'eva', roles: ['admin'] }]),
    'cli',
  )
  await eventually(() => expect(tags.get('Speed')).toMatchObject({ v: 1200, q: 'good' }))

  const client = station.connect('eva')
  await client.call('tags.write', { name: 'Speed', value: 900 })
  expect(device.written).toEqual(['hr:0 = 900'])
  await eventually(() => expect(tags.get('Speed')).toMatchObject({ v: 900, q: 'good' }))

  // The kill takes the process away without a stop, so the tag has to turn bad first and come back
  // by itself. Nothing here starts the driver again.
  const driver = drivers.get('plc') as DriverProc
  driver.kill()
  await eventually(() => expect(tags.get('Speed')).toMatchObject({ q: 'bad', sub: 'CommFailure' }))
  expect(driver.lastError).toBe('DriverExited: the driver process exited (SIGKILL)')
  // A write of no items is answered with an empty list even now, when the process is dead or has
  // only just come back.
  expect(await driver.write([])).toEqual([])
  await eventually(() => expect(tags.get('Speed')).toMatchObject({ v: 900, q: 'good' }))
  // One death counts as one restart, and the error is cleared once the driver works again.
  expect([driver.restarts, driver.lastError]).toEqual([1, undefined])
  expect(await client.call('station.selfTest')).toMatchObject({ driverHost: true })
  expect(await client.call('connections.test', { connection: Connection.parse(connection) })).toMatchObject({
    ok: true,
    note: undefined,
  })
})

test('what a project writes when it starts reaches its device', async () => {
  const { device, port } = await startDevice()
  device.fill('hr', 1, 0)
  const station = await startTestStation({ driverFactory: undefined, driverHostPath })
  const source = (address: string) => ({ type: 'device', connectionId: 'plc', address }) as const
  const project = {
    connections: [{ ...plc, params: { host: '127.0.0.1', port } }],
    tags: [
      deviceTag('Speed', { dataType: 'uint16', source: source('hr:0') }),
      deviceTag('Run', { dataType: 'uint16', source: source('hr:1') }),
    ],
    recipeTypes: [
      {
        id: 'mix',
        name: 'Mix',
        fields: [{ id: 'speed', tag: 'Speed', label: 'Speed' }],
        records: [{ name: 'Slow', values: { speed: 300 } }],
      },
    ],
    scripts: [
      {
        id: 'begin',
        name: 'Begin',
        trigger: { type: 'startup' as const },
        code: 'tags.write("Run", 1); recipes.load("mix", "Slow")',
      },
    ],
  }
  // The script runs as the project starts, when the driver may still be connecting, and both
  // writes have to arrive nevertheless. The script writes Run before it loads the recipe, but the
  // list is sorted, so the order on the wire is left open.
  await station.engine.deployPackage(packageOf(project, [engineer]), 'cli')
  await eventually(() => expect(device.written.toSorted()).toEqual(['hr:0 = 300', 'hr:1 = 1']))
})

// Goes through the ways in which a write fails: before the start, at a device that does not
// answer, at a process that sleeps, with no time left, and at a stop. The steps build on each
// other, because `device.written` grows from one to the next.
test('a write without an answer in time has failed, and its answer changes nothing later', async () => {
  const { device, port } = await startDevice()
  const connection = Connection.parse({ ...plc, params: { host: '127.0.0.1', port } })
  const item = { id: 'Speed', address: 'hr:0', dataType: 'uint16' } as const
  const driver = new DriverProc(connection, [item], driverHostPath)
  const write = () => driver.write([{ ...item, value: 5 }])
  const failed = (error: string) => [{ id: 'Speed', ok: false, error }]
  // Nothing has left yet, so the bare text is enough. Errors made with `notAnswered` belong to
  // writes that were on their way when the wait ended, so that their outcome is open.
  expect(await write()).toEqual(failed('driver not running'))
  driver.start()
  await eventually(() => expect(driver.status).toBe('connected'))
  let answer = () => {}
  // The gate sees each request before the device answers it. Function code 6 is Modbus "write
  // single register": its answer hangs until `answer` is called, while reads pass at once, so the
  // driver stays connected and only the write runs out of time.
  device.gate = ([functionCode]) =>
    functionCode === 6 ? new Promise((resolve) => (answer = resolve)) : undefined
  expect(await write()).toEqual(failed(notAnswered('Timed out')))
  device.gate = () => undefined
  // The answer arrives after its write has been reported as failed. The next call must get its own
  // answer and not this late one.
  answer()
  await expect(driver.browse('')).rejects.toThrow('driver does not support browse')

  // A driver that slept must not carry out writes that were given up meanwhile.
  await eventually(() => expect(device.written).toEqual(['hr:0 = 5']))
  // SIGSTOP freezes the process without ending it: its channel stays open, and what is sent
  // meanwhile waits there until SIGCONT. The write of 5 is therefore read only after it was given
  // up.
  process.kill(driver.pid()!, 'SIGSTOP')
  expect(await write()).toEqual(failed(notAnswered('write timeout')))
  process.kill(driver.pid()!, 'SIGCONT')
  // With 0 ms to live, the write is given up before the device is asked, hence the bare error.
  expect(await driver.write([{ ...item, value: 6 }], 0)).toEqual(failed('write timeout'))
  expect(await driver.write([{ ...item, value: 6 }])).toMatchObject([{ ok: true }])
  // Five writes were asked for, and two are in the list: the 5 whose answer was held back, and the
  // last 6. The 5 sent during the sleep and the 6 without any time must not show up, not even
  // late.
  expect(device.written).toEqual(['hr:0 = 5', 'hr:0 = 6'])

  // A stop waits for an answer that is under way, but not for long.
  device.gate = () => new Promise((resolve) => setTimeout(resolve, 200))
  // Not awaited, so that the stop begins while the device still takes its 200 ms to answer.
  const underWay = write()
  await driver.stop()
  expect(await underWay).toMatchObject([{ ok: true }])
  driver.start()
  await eventually(() => expect(driver.status).toBe('connected'))
  device.gate = ([functionCode]) => (functionCode === 6 ? new Promise(() => {}) : undefined)
  const unanswered = write()
  // The stop has to begin before the write is awaited. The other way round, the write would end by
  // its own timeout, and the test would tell nothing about the stop.
  const stopped = driver.stop()
  expect(await unanswered).toMatchObject([{ ok: false, error: expect.stringMatching(/^sent, but not/) }])
  await stopped
  expect(driver.status).toBe('stopped')
})

// The two connections differ in `unitId` alone, 1 and 2; host and port are the same, and so they
// share one process and one link.
test('drivers for one place share a process and a connection, and each starts and stops by itself', async () => {
  const { device, port } = await startDevice()
  const item = { id: 'Speed', address: 'hr:0', dataType: 'uint16' } as const
  const drivers = [1, 2].map((unitId) => {
    const connection = Connection.parse({ ...plc, params: { host: '127.0.0.1', port, unitId } })
    const driver = new DriverProc(connection, [item], driverHostPath)
    onTestFinished(() => driver.stop())
    driver.start()
    return driver
  })
  const [one, two] = drivers
  await eventually(() => expect(drivers.map(({ status }) => status)).toEqual(['connected', 'connected']))
  expect([one!.pid() === two!.pid(), device.links]).toEqual([true, 1])
  // Stopping one must leave the shared process running for the other. When the first starts again
  // it joins that process: same pid, still one link, and no restart counted for the second.
  await one!.stop()
  expect(await two!.write([{ ...item, value: 5 }])).toMatchObject([{ ok: true }])
  one!.start()
  await eventually(() => expect(one!.status).toBe('connected'))
  expect([one!.pid() === two!.pid(), device.links, two!.restarts]).toEqual([true, 1, 0])
})

test('a write to a slow device has not failed while the device may still carry it out', async () => {
  const { device, port } = await startDevice()
  const connection = Connection.parse({ ...plc, params: { host: '127.0.0.1', port, timeoutMs: 4000 } })
  const driver = new DriverProc(connection, [], driverHostPath)
  onTestFinished(() => driver.stop())
  driver.start()
  await eventually(() => expect(driver.status).toBe('connected'))
  // It is asked something first.
  device.gate = () => pause(2700)
  const write = driver.write([{ id: 'Speed', address: 'hr:0', dataType: 'uint16', value: 5 }])
  expect(await write).toEqual([{ id: 'Speed', ok: true }])
})

// Forks the host without `DriverProc`, so that the test itself decides when the engine's side
// talks, falls silent or disconnects.
test('a driver switches off what is on when the engine is silent or gone, but not for having slept itself', async () => {
  const { device, port } = await startDevice()
  const driver = fork(driverHostPath, { serialization: 'advanced' })
  // SIGKILL also ends a process that SIGSTOP has frozen, so a failure half-way leaves none behind.
  onTestFinished(() => void driver.kill('SIGKILL'))
  const conn = Connection.parse({ ...plc, params: { host: '127.0.0.1', port } })
  const output = { id: 'Speed', address: 'hr:0', dataType: 'uint16', value: 0 } as const
  const tell = (request: DriverRequest) => driver.send({ ...request, seat: 1 })
  // Names the outputs that are on, each with the value that switches it off, here 0. Repeated, the
  // same message serves as the sign of life.
  const entrust = () => tell({ t: 'entrust', outputs: [output] })
  const reports: DriverReport[] = []
  driver.on('message', (report) => reports.push(report as DriverReport))
  tell({ t: 'init', conn, items: [output] })
  await eventually(() => expect(reports).toContainEqual(expect.objectContaining({ status: 'connected' })))

  entrust()
  // Messages of one channel arrive in order, so the answer to this one shows that the driver has
  // read the `entrust` before it.
  tell({ t: 'diag' })
  await eventually(() => expect(reports).toContainEqual(expect.objectContaining({ t: 'diag' })))
  const signsOfLife = setInterval(entrust, 500)
  onTestFinished(() => clearInterval(signsOfLife))
  // For six seconds the signs of life go on, but the driver cannot read them. On waking it finds a
  // long gap by the clock, and must not take its own sleep for the silence of the engine.
  driver.kill('SIGSTOP')
  await pause(6000)
  driver.kill('SIGCONT')
  // More than three further requests show that the driver is at work again. Only then does the
  // empty list of writes mean anything.
  const before = device.requests.length
  await eventually(() => expect(device.requests.length).toBeGreaterThan(before + 3))
  expect(device.written).toEqual([])

  clearInterval(signsOfLife)
  await eventually(() => expect(device.written).toEqual(['hr:0 = 0']))
  await eventually(() => expect(reports).toContainEqual({ t: 'switchedOff', ids: ['Speed'], seat: 1 }))

  // Entrusts the output anew after it was switched off, then closes the channel. The driver writes
  // the 0 a second time before it exits with code 0 and no signal.
  entrust()
  driver.disconnect()
  expect(await once(driver, 'exit')).toEqual([0, null])
  expect(device.written).toEqual(['hr:0 = 0', 'hr:0 = 0'])
})
