import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Connection } from '@zelmora/project-schema'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { DriverProc } from './driver-process.ts'

/** A driver process that answers a write only when it is told the outputs that are on. */
const LATE_HOST = `
let answer
process.on('message', ({ t, reqId, items, seat }) => {
  if (t === 'init') process.send({ t: 'status', status: 'connected', seat })
  if (t === 'diag') process.send({ t: 'diag', diag: {}, seat })
  if (t === 'write') answer = { t: 'writeResult', reqId, seat, results: items.map(({ id }) => ({ id, ok: true })) }
  if (t === 'entrust') process.send(answer)
  if (t === 'stop') process.exit(0)
})`

async function connectedDriver() {
  const script = join(temporaryFolder(), 'host.mjs')
  writeFileSync(script, LATE_HOST)
  const params = { endpointUrl: 'opc.tcp://127.0.0.1' }
  const connection = Connection.parse({ id: 'server', name: 'Server', driver: 'opcua', params })
  const driver = new DriverProc(connection, [], script)
  onTestFinished(() => driver.stop())
  driver.start()
  await eventually(() => expect(driver.status).toBe('connected'))
  return driver
}

const item = { id: 'Speed', address: 'ns=1;s=Speed', dataType: 'float64', value: 5 } as const

test('an OPC UA write is waited for as long as its server may take', async () => {
  const driver = await connectedDriver()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const write = driver.write([item])
  vi.advanceTimersByTime(4500 + 15_000)
  driver.entrust([])
  expect(await write).toEqual([{ id: 'Speed', ok: true }])
})

test('a write whose driver ends before its answer may have been carried out, and says so', async () => {
  const driver = await connectedDriver()
  const write = driver.write([item])
  await driver.stop()
  const error = 'sent, but not answered (driver stopped). The device may have the value.'
  expect(await write).toEqual([{ id: 'Speed', ok: false, error }])
})
