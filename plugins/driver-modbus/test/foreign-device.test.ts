import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { hasSerialLines, serialLine } from '../test-support/serial-line.ts'

const hasForeignDevice = existsSync('/usr/lib/python3/dist-packages/pymodbus')

function startDevice(kind: 'tcp' | 'rtu', place: string): void {
  const device = spawn('/usr/bin/python3', [join(import.meta.dirname, 'foreign_device.py'), kind, place])
  onTestFinished(() => void device.kill())
}

async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as { port: number }
  await new Promise((resolve) => server.close(resolve))
  return port
}

/** Reads and writes, as soon as the device is up. */
async function tryOut(driver: 'modbus-tcp' | 'modbus-rtu', params: object): Promise<void> {
  const items = [
    item('hr:0', 'float32'),
    item('hr:4', 'float64'),
    item('ir:7'),
    item('coil:1', 'bool'),
    item('di:1', 'bool'),
  ]
  let connection = new DrivenConnection(driver, params)
  onTestFinished(() => connection.disconnect())
  await eventually(async () => {
    await connection.disconnect()
    connection = new DrivenConnection(driver, params)
    await connection.setItems(items, 10)
    await connection.connect()
  })
  const shown = () => items.map(({ id }) => connection.shown(id))
  await eventually(() => expect(shown()).toEqual([1.5, 0, 7, true, false]))
  const written = await connection.write([
    { ...items[0]!, value: -2.25 },
    { ...items[1]!, value: Math.PI },
    { ...items[3]!, value: false },
    { ...item('hr:900'), value: 1 },
  ])
  expect(written.map(({ ok }) => ok)).toEqual([true, true, true, false])
  expect(written[3]!.error).toMatch(/^IllegalDataAddress: /)
  await eventually(() => expect(shown()).toEqual([-2.25, Math.PI, 7, false, false]))
}

test.skipIf(!hasForeignDevice)('over a network', async () => {
  const port = await freePort()
  startDevice('tcp', String(port))
  await tryOut('modbus-tcp', { host: '127.0.0.1', port })
})

test.skipIf(!hasForeignDevice || !hasSerialLines)('over a serial line', async () => {
  const path = await serialLine((folder) => {
    const port = join(folder, 'device')
    return `PTY,link=${port},raw,echo=0`
  })
  await eventually(() => expect(existsSync(join(path, '..', 'device'))).toBe(true))
  startDevice('rtu', join(path, '..', 'device'))
  await tryOut('modbus-rtu', { path, baudRate: 19_200 })
})
