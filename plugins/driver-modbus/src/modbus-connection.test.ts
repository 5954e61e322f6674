import { expect, test } from 'vitest'
import { connectTo, eventually, item } from '../test-support/driven-connection.ts'
import { TestDevice } from '../test-support/test-device.ts'

test('a device that is gone ends everything at once', async () => {
  const device = new TestDevice()
  device.fill('hr', 0, 1)
  const connection = await connectTo(device, [item('hr:0')], {}, 60_000)
  await eventually(() => expect(connection.shown('hr:0')).toBe(1))
  device.gate = ([code]) => (code === 6 ? new Promise(() => {}) : undefined)
  const unanswered = connection.write([{ ...item('hr:0'), value: 7 }])
  await eventually(() => expect(device.requests).toContain('6:0+7'))
  device.close()
  expect(await unanswered).toMatchObject([{ ok: false }])
  await eventually(() => expect(connection.shown('hr:0')).toBe('bad CommFailure'))
  expect(connection.statuses).toEqual([
    'connecting',
    'connected',
    expect.stringMatching(/^error ECONNREFUSED: /),
  ])
})
