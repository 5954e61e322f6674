/*
 * Runs callDevice against a real server on the loopback address, to see which local port each call
 * comes from and what a closed socket leaves behind. In the first test the order of calls matters:
 * each one depends on which connections of the same id are still open and how the earlier ones
 * ended.
 */
import dns from 'node:dns'
import { getEventListeners, once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callDevice } from './device-call.ts'

test('a connection calls from its own port, a second one beside it from any other', async () => {
  // The device listens only on the second address, so a call has to get past a failure at the
  // first.
  const addresses = [
    { address: '::1', family: 6 },
    { address: '127.0.0.1', family: 4 },
  ]
  const answer = (_host: string, _options: object, tell: (error: null, found: object[]) => void) =>
    process.nextTick(tell, null, addresses)
  const lookup = vi.spyOn(dns, 'lookup').mockImplementation(answer as typeof dns.lookup)
  const device = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => {
    lookup.mockRestore()
    device.close()
  })
  await once(device, 'listening')
  const { port } = device.address() as AddressInfo
  const call = async () => {
    const accepted = once(device, 'connection')
    const socket = await callDevice('plc', { host: 'plc', port }, new AbortController().signal)
    const [seen] = (await accepted) as [Socket]
    return { socket, seen, from: seen.remotePort }
  }

  const first = await call()
  const beside = await call()
  expect(beside.from).not.toBe(first.from)
  for (const { seen, socket } of [first, beside]) {
    const reset = once(seen, 'error')
    socket.destroy()
    expect(await reset).toMatchObject([{ code: 'ECONNRESET' }])
  }
  // No byte was ever read, so no port was stored for "plc", and the same one is computed again
  // from the id.
  const next = await call()
  expect(next.from).toBe(first.from)

  // A device that has ended the connection itself may refuse its port for minutes.
  next.socket.resume()
  next.seen.end()
  await once(next.socket, 'close')
  const afterwards = await call()
  // The device's end stored 0 for "plc", which lets the system choose the port.
  expect(afterwards.from).not.toBe(first.from)
  afterwards.socket.destroy()
  await once(afterwards.seen, 'error')
})

test('nothing keeps a connection that has ended', async () => {
  // Without this listener the reset from destroy would be an unhandled error.
  const device = createServer((link) => link.on('error', () => {})).listen(0, '127.0.0.1')
  onTestFinished(() => void device.close())
  await once(device, 'listening')
  const { port } = device.address() as AddressInfo
  const { signal } = new AbortController()
  const socket = await callDevice('meter', { host: '127.0.0.1', port }, signal)
  socket.destroy()
  await once(socket, 'close')
  expect(getEventListeners(signal, 'abort')).toEqual([])
})
