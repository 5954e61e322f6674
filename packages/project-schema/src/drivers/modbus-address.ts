import type { DataType } from '../records/vocabulary.ts'

/** Coils, discrete inputs, input registers and holding registers. */
export type ModbusArea = 'coil' | 'di' | 'ir' | 'hr'

export interface ModbusAddress {
  area: ModbusArea
  /** Zero-based within the area. */
  offset: number
  /** One bit of a register. */
  bit?: number
  unit?: number
}

const MODBUS_AREA_ALIASES: ReadonlyMap<string, ModbusArea> = new Map([
  ['coil', 'coil'],
  ['co', 'coil'],
  ['c', 'coil'],
  ['di', 'di'],
  ['d', 'di'],
  ['i', 'di'],
  ['ir', 'ir'],
  ['hr', 'hr'],
  ['h', 'hr'],
])

/** The first digit of a classic number such as 40001. */
const CLASSIC_AREA: ReadonlyMap<string, ModbusArea> = new Map([
  ['0', 'coil'],
  ['1', 'di'],
  ['3', 'ir'],
  ['4', 'hr'],
])

const MODBUS_MAX_OFFSET = 65_535
const MODBUS_ADDRESS_HELP = 'use hr:100, ir:5, coil:3, di:7, hr:100.3 or 40001'

const UNIT_PREFIX = /^(\d{1,3})\s*:\s*(.+)$/s
const AREA_ADDRESS = /^([a-z]+)\s*:\s*(\d+)(?:\.(\d+))?$/
const CLASSIC_ADDRESS = /^([0134])(\d{4,5})(?:\.(\d+))?$/

/** Reads an address. Throws an error whose message names the fault. */
export function parseModbusAddress(address: string, { allowUnit = false } = {}): ModbusAddress {
  const text = String(address ?? '')
    .trim()
    .toLowerCase()
  const prefixed = UNIT_PREFIX.exec(text)
  const afterPrefix = prefixed && readPlace(prefixed[2]!)
  const place = afterPrefix ?? readPlace(text)
  if (afterPrefix && !allowUnit) {
    throw new Error(
      `Unit prefix "${prefixed[1]}:" in "${address}" is not supported yet; set the unit id on the connection`,
    )
  }
  const unit = afterPrefix ? Number(prefixed[1]) : undefined
  if (unit !== undefined && (unit < 1 || unit > 247)) {
    throw new Error(`Unit id ${unit} out of range (1..247) in "${address}"`)
  }
  if (!place) throw new Error(`Invalid Modbus address "${address}" (${MODBUS_ADDRESS_HELP})`)
  const { area, offset, bit } = place
  if (offset < 0 || offset > MODBUS_MAX_OFFSET) throw new Error(`Offset out of range in "${address}"`)
  if (bit !== undefined && (area === 'coil' || area === 'di' || bit > 15)) {
    throw new Error(`Bit index invalid in "${address}"`)
  }
  return unit === undefined ? place : { ...place, unit }
}

/** Area, offset and bit as written, not yet held against their limits. */
function readPlace(text: string): ModbusAddress | undefined {
  const named = AREA_ADDRESS.exec(text)
  const classic = CLASSIC_ADDRESS.exec(text)
  const area = named ? MODBUS_AREA_ALIASES.get(named[1]!) : CLASSIC_AREA.get(classic?.[1] ?? '')
  const [, , digits, bit] = named ?? classic ?? []
  if (!area) return undefined
  const offset = named ? Number(digits) : Number(digits) - 1
  return { area, offset, ...(bit !== undefined && { bit: Number(bit) }) }
}

export function parseAddress(address: string): ModbusAddress {
  return parseModbusAddress(address)
}

/** Why a Modbus address cannot serve a tag of this type, or `null`. */
export function addressError(address: string, dataType: DataType): string | null {
  let place: ModbusAddress
  try {
    place = parseAddress(address)
  } catch (error) {
    return (error as Error).message
  }
  const isBit = place.area === 'coil' || place.area === 'di' || place.bit !== undefined
  if (isBit && dataType !== 'bool') return `${address} is a bit address; data type must be bool`
  return dataType === 'string' ? 'string tags are not supported over Modbus in v1' : null
}

/** A text for the place that an address means, since an address can be written in several ways. */
export function modbusPlace(address: string, dataType: DataType): string {
  const { area, bit, offset } = parseAddress(address)
  const start = `${area}:${offset}`
  if (bit !== undefined) return `${start}.${bit}`
  if (area !== 'hr') return start
  // A longer value is also written to the registers that follow.
  const [bits = '16'] = /\d+$/.exec(dataType) ?? []
  return `${start} (${bits} bits)`
}
