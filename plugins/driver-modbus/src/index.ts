import type { DriverPlugin } from '@zelmora/plugin-api'
import { DRIVER_INFO } from '@zelmora/project-schema'
import { ModbusConnection } from './modbus-connection.ts'
import type { ModbusSettings } from './modbus-link.ts'

const createConnection: DriverPlugin['createConnection'] = (connection, context) =>
  new ModbusConnection(connection as ModbusSettings, context)

export const modbusTcp: DriverPlugin = { ...DRIVER_INFO['modbus-tcp'], createConnection }
export const modbusRtu: DriverPlugin = { ...DRIVER_INFO['modbus-rtu'], createConnection }
