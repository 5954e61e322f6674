import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test } from 'vitest'
import { opcuaCause, parseEndpoint, probeEndpoint } from './failure-cause.ts'

test.each<[object, string]>([
  [
    { message: 'refused BadUser (0x801f0000)', statusCode: { name: 'BadUserAccessDenied' } },
    'BadUserAccessDenied: the server refused this user name or password (0x801f0000)',
  ],
  [{ message: 'BadNodeIdUnknown (0x80340000)' }, 'BadNodeIdUnknown: BadNodeIdUnknown (0x80340000)'],
  [
    { message: ' serviceResult = BadTooManySessions (0x80560000)' },
    'BadTooManySessions: the server has too many sessions (0x80560000)',
  ],
  [{ message: 'down\nmore', code: 'ECONNRESET' }, 'ECONNRESET: down'],
  [
    { message: 'No server.\nErr = (connect ECONNREFUSED 127.0.0.1:1)' },
    'ECONNREFUSED: connect ECONNREFUSED 127.0.0.1:1',
  ],
  [{ message: 'got ETIMEDOUT\nmore' }, 'ETIMEDOUT: got ETIMEDOUT'],
  [{ message: 'odd\nmore' }, 'ConnectFailed: odd'],
  [
    { message: 'TCP_transport7: socket has been disconnected by third party' },
    'ConnectFailed: the server has ended the connection',
  ],
])('%j has a cause', (failure, cause) => expect(opcuaCause(failure, 'ConnectFailed')).toBe(cause))

test.each([
  ['opc.tcp://[::1]/path', { host: '::1', port: 4840 }],
  [' OPC.TCP://plc:5000', { host: 'plc', port: 5000 }],
  ['opc.tcp://plc:0', undefined],
  ['http://plc', undefined],
])('%s is an endpoint or not', (url, endpoint) => expect(parseEndpoint(url)).toEqual(endpoint))

test('a probe tells why a port does not answer', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `opc.tcp://127.0.0.1:${(server.address() as AddressInfo).port}`
  expect(await probeEndpoint(url)).toBeUndefined()
  await new Promise((resolve) => server.close(resolve))
  expect(await probeEndpoint(url)).toMatch(/^ECONNREFUSED: /)
  expect(await probeEndpoint('plc')).toBe('BadTcpEndpointUrlInvalid: "plc" is not an opc.tcp:// address')
})
