import * as z from 'zod'
import { id, ident, wholeNumber } from './vocabulary.ts'

/**
 * The order of a value's bytes across the registers of a multi-register Modbus value. "ABCD": most significant
 * register first, each register high byte first; "CDAB": the registers reversed; "BADC": the bytes of each register
 * swapped; "DCBA": both.
 */
export const ByteOrder = z.enum(['ABCD', 'CDAB', 'BADC', 'DCBA'])
export type ByteOrder = z.infer<typeof ByteOrder>

const unitId = wholeNumber.min(0).max(255).default(1)
const requestTimeoutMs = wholeNumber.min(100).max(60_000)
/** The largest block of registers that one request reads. */
const maxRegistersPerRead = wholeNumber.min(1).max(125)

export const ModbusTcpParams = z.object({
  host: z.string().min(1),
  port: wholeNumber.min(1).max(65_535).default(502),
  unitId,
  timeoutMs: requestTimeoutMs.default(2000),
  byteOrder: ByteOrder.default('ABCD'),
  maxRegistersPerRead: maxRegistersPerRead.default(100),
})
export type ModbusTcpParams = z.infer<typeof ModbusTcpParams>

export const ModbusRtuParams = z.object({
  /** The serial port. */
  path: z.string().min(1),
  baudRate: wholeNumber.default(9600),
  parity: z.enum(['none', 'even', 'odd']).default('none'),
  dataBits: wholeNumber.min(7).max(8).default(8),
  stopBits: wholeNumber.min(1).max(2).default(1),
  unitId,
  timeoutMs: requestTimeoutMs.default(1000),
  byteOrder: ByteOrder.default('ABCD'),
  maxRegistersPerRead: maxRegistersPerRead.default(60),
})
export type ModbusRtuParams = z.infer<typeof ModbusRtuParams>

export const OpcUaParams = z.object({
  endpointUrl: z.string().startsWith('opc.tcp://', 'Must start with opc.tcp://'),
  securityMode: z.enum(['None', 'Sign', 'SignAndEncrypt']).default('None'),
  securityPolicy: z
    .enum(['None', 'Basic256Sha256', 'Aes128_Sha256_RsaOaep', 'Aes256_Sha256_RsaPss'])
    .default('None'),
  auth: z.enum(['anonymous', 'username']).default('anonymous'),
  username: z.string().optional(),
  /** The name of the password in the station's password store; absent or empty: "connection:<connection id>". */
  secretRef: z.string().optional(),
  publishingIntervalMs: wholeNumber.min(50).max(60_000).default(250),
  samplingIntervalMs: wholeNumber.min(0).max(60_000).default(250),
})
export type OpcUaParams = z.infer<typeof OpcUaParams>

const everyConnection = {
  id,
  name: z.string().min(1),
  /** Settings that take the value of a project variable: a key of `params` to the variable's name. */
  vars: z.record(z.string(), ident).optional(),
  /** A disabled connection gets no driver process. */
  enabled: z.boolean().default(true),
  /** The Modbus poll period, and the basis of the staleness limit for confirmed writes. */
  pollMs: wholeNumber.min(50).max(3_600_000).default(500),
  description: z.string().optional(),
}

/** A device connection. It holds no password: those live in the station's password store. */
export const Connection = z.discriminatedUnion('driver', [
  z.object({ ...everyConnection, driver: z.literal('modbus-tcp'), params: ModbusTcpParams }),
  z.object({ ...everyConnection, driver: z.literal('modbus-rtu'), params: ModbusRtuParams }),
  z.object({ ...everyConnection, driver: z.literal('opcua'), params: OpcUaParams }),
])
export type Connection = z.infer<typeof Connection>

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
