/*
 * Runs real driver processes against two simulated devices on one serial line, to show that
 * connections share the port and its process without disturbing each other. socat joins a pseudo
 * terminal to a TCP server that answers for the devices, and a link gives that terminal a second
 * name. Each test opens its own port, starts connections on it and waits for values to be read.
 * The cleanup is registered as things are opened, so it also runs after a failure.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, rmSync, symlinkSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { serialDevice, TestDevice } from '@zelmora/driver-modbus/test-support'
import { Connection } from '@zelmora/project-schema'
import { afterAll, test as base, beforeAll, expect, onTestFinished } from 'vitest'
import { DriverProc } from '../src/connections/driver-process.ts'
import { eventually } from '../test-support/eventually.ts'
import { buildDriverHost } from '../test-support/host-scripts.ts'
import { temporaryFolder } from '../test-support/temporary-folder.ts'

/**
 * Where socat is not installed, spawnSync gives null as the status, and the tests are skipped.
 */
const test = base.skipIf(spawnSync('socat', ['-V']).status !== 0)
/**
 * Both devices are read at the same address, so the value alone tells which of them answered.
 */
const item = { id: 'Speed', address: 'hr:0', dataType: 'uint16' } as const

let driverHostPath: string

beforeAll(async () => {
  driverHostPath = await buildDriverHost()
})
afterAll(() => rmSync(driverHostPath))

/** Opens a serial port that has two names, with two devices on it. */
async function openPort() {
  const devices = [new TestDevice(), new TestDevice()]
  // Unit 1 starts with 100 and unit 2 with 101.
  for (const [index, device] of devices.entries()) device.fill('hr', 0, 100 + index)
  const [first, second] = devices.map((device) => (request: Buffer) => device.respond(request))
  const server = serialDevice({ 1: first!, 2: second! }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const folder = temporaryFolder()
  const names = [join(folder, 'port'), join(folder, 'by-id')]
  const { port } = server.address() as AddressInfo
  const line = spawn('socat', [`PTY,link=${names[0]},raw,echo=0`, `TCP:127.0.0.1:${port}`])
  onTestFinished(() => void line.kill())
  // socat creates the link a little after it starts, and a driver could not open the path before
  // that.
  await eventually(() => expect(existsSync(names[0]!)).toBe(true))
  // The second name leads to the same terminal, so the port has to be recognised behind two
  // different paths.
  symlinkSync(names[0]!, names[1]!)
  return { devices, names }
}

/** Starts a driver, and notes the values that it reads. */
function start(name: string, params: object) {
  const connection = {
    id: name,
    name,
    driver: 'modbus-rtu',
    pollMs: 50,
    params: { timeoutMs: 300, ...params },
  }
  // Parsing fills in the defaults that a stored connection would have, such as the 9600 baud that
  // a message below mentions.
  const driver = new DriverProc(Connection.parse(connection), [item], driverHostPath)
  onTestFinished(() => driver.stop())
  const read: unknown[] = []
  driver.on('values', ([value]) => read.push(value?.v))
  driver.start()
  // Each look empties the list, so values seen by an earlier look cannot satisfy a later one.
  const reads = (value: unknown) => eventually(() => expect(read.splice(0)).toContain(value))
  const write = async (value: number) => (await driver.write([{ ...item, value }]))[0]!.ok
  return { driver, reads, write }
}

test('devices on one serial port share it, and each connection stops, fails and starts by itself', async () => {
  const { devices, names } = await openPort()
  const one = start('One', { path: names[0], unitId: 1 })
  const two = start('Two', { path: names[1], unitId: 2 })
  await Promise.all([one.reads(100), two.reads(101)])
  expect(await Promise.all([one.write(7), two.write(8)])).toEqual([true, true])
  // Each device got its own value and not that of the other, though both writes shared the line.
  expect(devices.map(({ written }) => written)).toEqual([['hr:0 = 7'], ['hr:0 = 8']])

  // Trying a connection out while it runs reads the same device.
  const trial = start('Trial', { path: names[0], unitId: 1 })
  await trial.reads(7)
  await trial.driver.stop()
  // The refusal is there as soon as start returns, so nothing waits for it.
  const other = start('Other', { path: names[0], unitId: 3, baudRate: 19_200 })
  expect(other.driver.lastError).toContain(
    'BadSettings: the connection "One" uses this serial port with 9600 baud',
  )

  const pid = one.driver.pid()
  // The same process id shows that one process serves both connections, even by different names of
  // the port.
  expect(two.driver.pid()).toBe(pid)
  await one.driver.stop()
  expect([one.driver.status, two.driver.status]).toEqual(['stopped', 'connected'])
  expect(await one.write(9)).toBe(false)
  await two.reads(8)
  one.driver.start()
  await one.reads(7)
  expect(two.driver.pid()).toBe(pid)

  // Killing the process through one connection hits both. Each has to come back and read its
  // device again.
  one.driver.kill()
  await eventually(() => expect(two.driver.restarts).toBe(1))
  await Promise.all([one.reads(7), two.reads(8)])
  await Promise.all([one.driver.stop(), two.driver.stop()])
  // The process ends only when the last connection that used it has stopped.
  expect([one.driver.pid(), two.driver.pid()]).toEqual([undefined, undefined])
})

test('a dead device holds up the others on its port only now and then', async () => {
  const { devices, names } = await openPort()
  const [dead, alive] = devices
  const one = start('One', { path: names[0], unitId: 1 })
  const two = start('Two', { path: names[0], unitId: 2 })
  await Promise.all([one.reads(100), two.reads(101)])
  let isDead = true
  // A promise that never resolves keeps the device silent, so a request to it runs into the
  // timeout of 300 ms.
  dead!.gate = () => (isDead ? new Promise(() => {}) : undefined)
  const asked = dead!.requests.length
  const before = alive!.requests.length
  // If both were asked in turn, a hundred requests to the living device would mean about as many
  // to the dead one. Fewer than ten shows that the dead one is mostly passed over.
  await eventually(() => expect(alive!.requests.length - before).toBeGreaterThan(100))
  expect(dead!.requests.length - asked).toBeLessThan(10)
  // A write is sent to the dead device all the same.
  expect(await one.write(7)).toBe(false)
  expect(dead!.requests.at(-1)).toBe('6:0+7')
  isDead = false
  // The device answers again, and the write succeeds without waiting for a poll to find that out
  // first.
  expect(await one.write(8)).toBe(true)
  await one.reads(8)
})
