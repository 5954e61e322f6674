import {
  type DriverContext,
  type DriverItem,
  type DriverValue,
  type DriverWriteItem,
  WRITE_MUST_START_MS,
} from '@zelmora/plugin-api'
import { Connection, type DataType } from '@zelmora/project-schema'
import { onTestFinished, vi } from 'vitest'
import { ModbusConnection } from '../src/modbus-connection.ts'
import type { ModbusSettings } from '../src/modbus-link.ts'
import type { TestDevice } from './test-device.ts'

/** An item that is named like its address. */
export function item(address: string, dataType: DataType = 'uint16'): DriverItem {
  return { id: address, address, dataType }
}

export const eventually = (check: () => void): Promise<void> =>
  vi.waitFor(check, { timeout: 30_000, interval: 5 })

/** A connection with a host that notes what it is told. */
export class DrivenConnection extends ModbusConnection {
  readonly values: Map<string, DriverValue>
  /** The ids of values that were told together. */
  readonly told: string[][]
  readonly statuses: string[]
  /** The ids of outputs that an operator holds. */
  readonly heldOutputs: Set<string>

  constructor(driver: 'modbus-tcp' | 'modbus-rtu', params: object) {
    const values = new Map<string, DriverValue>()
    const told: string[][] = []
    const statuses: string[] = []
    const heldOutputs = new Set<string>()
    const ignore = () => {}
    const context: DriverContext = {
      isOutputOn: () => false,
      isForHold: ({ id, value }) => heldOutputs.has(id) && value === true,
      log: { debug: ignore, info: ignore, warn: ignore, error: ignore },
      setStatus: (status, cause) => void statuses.push(cause ? `${status} ${cause}` : status),
      onValues: (changed) => {
        for (const value of changed) values.set(value.id, value)
        told.push(changed.map(({ id }) => id))
      },
    }
    super(Connection.parse({ id: 'plc', name: 'PLC', driver, params }) as ModbusSettings, context)
    this.values = values
    this.told = told
    this.statuses = statuses
    this.heldOutputs = heldOutputs
  }

  override write(items: DriverWriteItem[], startBefore = performance.now() + WRITE_MUST_START_MS) {
    return super.write(items, startBefore)
  }

  /** An item's value, or why it has none. */
  shown(address: string) {
    const value = this.values.get(address)
    return value && (value.q === 'good' ? value.v : `${value.q} ${value.sub}`)
  }
}

/** A connection over TCP. Both it and the device end with the test. */
export async function connectTo(
  device: TestDevice,
  items: DriverItem[],
  params: object = {},
  pollMs = 5,
): Promise<DrivenConnection> {
  const port = await device.listen()
  const connection = new DrivenConnection('modbus-tcp', {
    host: '127.0.0.1',
    port,
    timeoutMs: 20_000,
    ...params,
  })
  onTestFinished(async () => {
    vi.useRealTimers()
    device.gate = () => undefined
    await connection.disconnect()
    device.close()
  })
  await connection.setItems(items, pollMs)
  await connection.connect()
  return connection
}
