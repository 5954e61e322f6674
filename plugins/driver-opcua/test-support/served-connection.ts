/*
 * Gives a test file one running OPC UA server, and each test a fresh cable, value map and status
 * list, through hooks that register when this module is imported. Connections dial the cable's
 * port instead of the server's, and their callbacks fill `values` and `statuses`, which a test
 * then polls. The exported `let`s are live bindings that the hooks reassign, so a test must read
 * them anew and not keep them from an earlier one. `folder` lasts as long as the server, so
 * certificates and known servers carry over between tests.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Cable } from '@zelmora/basics/test-support'
import type { DriverContext, DriverItem, DriverValue } from '@zelmora/plugin-api'
import { OpcUaParams, type DataType as TagType } from '@zelmora/project-schema'
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest'
import { OpcUaConnection } from '../src/opcua-connection.ts'
import { startTestServer, type TestServer } from './test-server.ts'

/** A server for all tests of a file, and for each test a cable to it and what the connections over it report. */
export let server: TestServer
export let cable: Cable
export let port: number
export let values: Map<string, DriverValue>
export let statuses: string[]
/** Where the connections keep their files. */
export let folder: string
let connections: OpcUaConnection[]
let isOutputOn: boolean

/**
 * Importers cannot assign to a module's `let`, hence a function. `beforeEach` switches the output
 * off again.
 */
export function switchOutputOn(): void {
  isOutputOn = true
}

export const eventually = (check: () => void) => vi.waitFor(check, { timeout: 30_000, interval: 10 })
export const item = (name: string, dataType: TagType = 'float64'): DriverItem => ({
  id: name,
  address: `ns=1;s=${name}`,
  dataType,
})
/** The time before which a write has to begin. */
export const soon = () => performance.now() + 4500
/**
 * Undefined until a first value has come; a bad value shows its code, an uncertain one still its
 * value.
 */
export const shown = (name: string) => {
  const value = values.get(name)
  return value && (value.q === 'bad' ? value.sub : value.v)
}

/**
 * `params` is spread twice: once to be parsed, and once more at the end so that a test can also
 * replace the fixed settings, such as a file path.
 */
export function connectionTo(params: object = {}): OpcUaConnection {
  const ignore = () => {}
  const context: DriverContext = {
    log: { debug: ignore, info: ignore, warn: ignore, error: ignore },
    setStatus: (status, cause) => void statuses.push(cause ? `${status} ${cause}` : status),
    onValues: (changed) => {
      for (const value of changed) values.set(value.id, value)
    },
    isOutputOn: () => isOutputOn,
    isForHold: () => false,
  }
  const settings = {
    ...OpcUaParams.parse({ endpointUrl: `opc.tcp://127.0.0.1:${port}`, publishingIntervalMs: 50, ...params }),
    samplingIntervalMs: 50,
    connectionId: 'server',
    certificateFolder: join(folder, 'certificates'),
    knownServerFile: join(folder, 'known-servers', 'server.txt'),
    knownNamespacesFile: join(folder, 'known-servers', 'namespaces.txt'),
    ...params,
  }
  const connection = new OpcUaConnection(settings, context)
  connections.push(connection)
  return connection
}

/**
 * The connection is registered before it connects, so `afterEach` disconnects it even if this
 * rejects.
 */
export async function connect(names: string[], params?: object): Promise<OpcUaConnection> {
  const connection = connectionTo(params)
  await connection.setItems(names.map((name) => item(name)))
  await connection.connect()
  return connection
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'opcua-'))
  server = await startTestServer(50)
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true, force: true })
})
beforeEach(async () => {
  values = new Map()
  statuses = []
  connections = []
  isOutputOn = false
  // Emptied in place, because the server goes on pushing to this same array.
  server.signIns.length = 0
  cable = new Cable(server.port)
  port = await cable.open()
})
afterEach(async () => {
  vi.useRealTimers()
  // This comes before the link is cut: without it they could not end their sessions, of which the server takes few.
  await Promise.all(connections.map((connection) => connection.disconnect()))
  cable.cut()
})
