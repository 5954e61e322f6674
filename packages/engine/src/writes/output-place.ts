import { addressError, type Connection, type DataType, parseAddress, type Tag } from '@zelmora/project-schema'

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
  const { driver } = connection
  // The same register can be written in several ways.
  const isModbus = driver !== 'opcua' && addressError(source.address, dataType) === null
  return `${deviceOf(connection)} ${isModbus ? modbusPlace(source.address, dataType) : source.address.trim()}`
}

export function isInMemory(place: string): boolean {
  return place.startsWith('memory ')
}

function deviceOf({ driver, params }: Connection): string {
  switch (driver) {
    case 'modbus-tcp':
      return `${driver} ${params.host}:${params.port} unit ${params.unitId}`
    case 'modbus-rtu':
      return `${driver} ${params.path} unit ${params.unitId}`
    case 'opcua':
      return `${driver} ${params.endpointUrl}`
  }
}

function modbusPlace(address: string, dataType: DataType): string {
  const { area, bit, offset } = parseAddress(address)
  const start = `${area}:${offset}`
  if (bit !== undefined) return `${start}.${bit}`
  if (area !== 'hr') return start
  // A longer value would be written over the registers behind it as well.
  const [bits = '16'] = /\d+$/.exec(dataType) ?? []
  return `${start} (${bits} bits)`
}
