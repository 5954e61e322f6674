import type { DriverPlugin } from '@zelmora/plugin-api'
import { DRIVER_INFO } from '@zelmora/project-schema'
import type { OpcUaSettings } from './opcua-client.ts'
import { OpcUaConnection } from './opcua-connection.ts'

export const opcua: DriverPlugin = {
  ...DRIVER_INFO.opcua,
  createConnection: ({ id, params }, context) =>
    new OpcUaConnection({ ...(params as OpcUaSettings), connectionId: id }, context),
}
