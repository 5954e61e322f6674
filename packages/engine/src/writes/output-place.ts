import { type Connection, DRIVER_INFO, type Tag } from '@zelmora/project-schema'

/**
 * Where the values go that are written to a tag, in words that stay the same when a project gives the tag or its
 * connection another name. A tag that nobody can write has no such place.
 */
export function outputPlace(
  { name, dataType, source }: Tag,
  connections: readonly Connection[],
): string | undefined {
  if (source.type === 'memory') return `memory ${name}`
  const connection = source.type === 'device' && connections.find(({ id }) => id === source.connectionId)
  if (!connection) return undefined
  const { address } = source
  const { placeOf, validateAddress } = DRIVER_INFO[connection.driver]
  const isValid = validateAddress(address, dataType) === null
  return `${connection.driver} ${deviceAddress(connection)} ${isValid ? placeOf(address, dataType) : address.trim()}`
}

export function isInMemory(place: string): boolean {
  return place.startsWith('memory ')
}

/** Where the device of a connection is reached. */
export function deviceAddress({ driver, params }: Connection): string {
  switch (driver) {
    case 'modbus-tcp':
      return `${params.host}:${params.port} unit ${params.unitId}`
    case 'modbus-rtu':
      return `${params.path} unit ${params.unitId}`
    case 'opcua':
      return params.endpointUrl
  }
}
