import type { DriverPlugin, DriverRequest } from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import { hostProcess } from '@zelmora/project-schema/node'
import { DriverHost } from './driver-host.ts'

/** The process of one field connection. The engine starts it and speaks with it over the process channel. */

const DRIVERS: Record<Connection['driver'], () => Promise<DriverPlugin>> = {
  'modbus-tcp': async () => (await import('@zelmora/driver-modbus')).modbusTcp,
  'modbus-rtu': async () => (await import('@zelmora/driver-modbus')).modbusRtu,
  opcua: async () => (await import('@zelmora/driver-opcua')).opcua,
}

const stackOf = (fault: unknown) => (fault instanceof Error && fault.stack) || String(fault)

const host = new DriverHost({ drivers: new Map(Object.entries(DRIVERS)), ...hostProcess(stackOf) })
process.on('message', (request) => host.receive(request as DriverRequest))
process.on('disconnect', () => host.engineGone())
