import { type Connection, DRIVER_INFO, deviceAddress, type Tag } from '@zelmora/project-schema'

/**
 * Names the place in a device to which a tag's values are written. The name stays the same when a project gives the tag
 * or its connection another name. A tag that nobody can write has no place.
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

/** Whether a value that is written to one place also sets all of another: a register sets its bits. */
export function covers(written: string, place: string): boolean {
  if (written === place) return true
  const [outer, inner] = [registerBits(written), registerBits(place)]
  if (!outer || !inner || outer.device !== inner.device) return false
  return outer.first <= inner.first && inner.end <= outer.end
}

/** Whether a value that is written to one place changes something of the other: a bit is a part of its register. */
export function overlaps(written: string, place: string): boolean {
  if (written === place) return true
  const [one, other] = [registerBits(written), registerBits(place)]
  return Boolean(
    one && other && one.device === other.device && one.first < other.end && other.first < one.end,
  )
}

/**
 * Whether another device may put back an old value of this place while it writes something else. That happens only with
 * holding registers, which are read, changed and written as a whole.
 */
export function isSharedRegister(place: string): boolean {
  return registerBits(place) !== undefined
}

/** The bits that a place has in its device's holding registers, counted from the first register. */
function registerBits(place: string): { device: string; first: number; end: number } | undefined {
  const [, device, offset, bit, bits] = /^(modbus.* )hr:(\d+)(?:\.(\d+)| \((\d+) bits\))$/.exec(place) ?? []
  if (device === undefined) return undefined
  const first = Number(offset) * 16 + Number(bit ?? 0)
  return { device, first, end: first + Number(bits ?? 1) }
}
