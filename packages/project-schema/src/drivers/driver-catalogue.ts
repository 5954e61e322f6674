import type { Connection } from '../records/connections.ts'
import type { DataType } from '../records/vocabulary.ts'
import { addressError, modbusPlace } from './modbus-address.ts'

/** How a driver describes itself. */
export interface DriverManifest {
  id: string
  version: string
  apiVersion: string
  displayName: string
  capabilities: { browse: boolean; subscribe: boolean; write: boolean }
  /** A hint shown where an address is entered. */
  addressHelp: string
}

interface DriverInfo {
  manifest: DriverManifest
  /** Why an address cannot serve a tag of this type, or `null`. */
  validateAddress(address: string, dataType: DataType): string | null
  /** The place in the device to which a value is written. All addresses that mean the same place give the same text. */
  placeOf(address: string, dataType: DataType): string
  /**
   * Whether the driver reads values again and again. Such a value is out of date when it gets old. Values of other
   * drivers come only when they change.
   */
  isPolled: boolean
}

const MODBUS_TCP: DriverManifest = {
  id: 'modbus-tcp',
  version: '1.0.0',
  apiVersion: '1',
  displayName: 'Modbus TCP',
  capabilities: { browse: false, subscribe: false, write: true },
  addressHelp: 'hr:100, ir:5, coil:3, di:7, hr:100.3 (bit) or 40001-style. 32-bit types use 2 registers.',
}

const MODBUS_RTU: DriverManifest = { ...MODBUS_TCP, id: 'modbus-rtu', displayName: 'Modbus RTU (serial)' }

const OPCUA: DriverManifest = {
  id: 'opcua',
  version: '1.0.0',
  apiVersion: '1',
  displayName: 'OPC UA client',
  capabilities: { browse: true, subscribe: true, write: true },
  addressHelp: 'NodeId, e.g. ns=1;s=Pump1.Speed or ns=2;i=1001',
}

const MODBUS = { validateAddress: addressError, placeOf: modbusPlace, isPolled: true }

/** Every driver of this runtime, by id. */
export const DRIVER_INFO = {
  'modbus-tcp': { manifest: MODBUS_TCP, ...MODBUS },
  'modbus-rtu': { manifest: MODBUS_RTU, ...MODBUS },
  opcua: {
    manifest: OPCUA,
    validateAddress: validateNodeId,
    placeOf: (address) => address.trim(),
    isPolled: false,
  },
} as const satisfies Record<Connection['driver'], DriverInfo>

/** Why a text is no OPC UA NodeId, or `null`. */
export function validateNodeId(address: string): string | null {
  const isNodeId = /^(?:ns=\d+;)?(?:i=\d+$|[sgb]=.)/s.test(address.trim())
  return isNodeId ? null : `"${address}" is not a NodeId (e.g. ns=1;s=Name)`
}
