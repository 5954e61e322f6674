const MODBUS_EXCEPTIONS: ReadonlyMap<number, string> = new Map([
  [1, 'IllegalFunction'],
  [2, 'IllegalDataAddress'],
  [3, 'IllegalDataValue'],
  [4, 'ServerDeviceFailure'],
  [6, 'ServerDeviceBusy'],
  [10, 'GatewayPathUnavailable'],
  [11, 'GatewayTargetFailed'],
])

const EXPLANATIONS: ReadonlyMap<number, string> = new Map([
  [1, ': the device lacks this function'],
  [2, ': the device lacks this register'],
  [3, ': the device does not take this value'],
  [4, ': the device has failed'],
  [6, ': the device is busy'],
  [10, ': the gateway knows no way to the device'],
  [11, ': the device does not answer its gateway'],
])

const LINK_FAILURE = /port not open|econnreset|econnrefused|epipe|not connected|socket/i

/** The device has answered that it will not do what it was asked for. */
export class Refusal extends Error {
  readonly modbusCode: number

  constructor(modbusCode: number) {
    super(`Modbus exception ${modbusCode}${EXPLANATIONS.get(modbusCode) ?? ''}`)
    this.modbusCode = modbusCode
  }
}

/** The device has not answered in time. */
export class TimedOut extends Error {
  readonly code = 'ETIMEDOUT'

  constructor() {
    super('Timed out')
  }
}

/** The device was silent about what it has ignored before. That tells nothing new of it. */
export class Ignored extends TimedOut {}

interface ModbusFailure {
  code?: unknown
  errno?: unknown
  message?: string
  /** The exception code of a device that answered with a refusal. */
  modbusCode?: number
}

/** The name of the device's refusal, if it answered at all. */
export function exceptionName(failure: unknown): string | undefined {
  const { modbusCode } = failure as ModbusFailure
  return modbusCode ? (MODBUS_EXCEPTIONS.get(modbusCode) ?? `ModbusException${modbusCode}`) : undefined
}

/** The device has taken the request, and needs long to carry it out. */
export function isAccepted(failure: unknown): boolean {
  return (failure as ModbusFailure).modbusCode === 5
}

/** The device has not taken the request, and wants to be asked again. */
export function isBusy(failure: unknown): boolean {
  return (failure as ModbusFailure).modbusCode === 6
}

/** Whether a gateway refuses with this code in place of a device behind it, which is silent. */
export function isOfGateway(modbusCode: number): boolean {
  return modbusCode === 10 || modbusCode === 11
}

/** Whether the device itself has refused, and so is there. */
export function hasRefused(failure: unknown): boolean {
  const { modbusCode } = failure as ModbusFailure
  return modbusCode !== undefined && !isOfGateway(modbusCode)
}

export function modbusCause(failure: unknown): string {
  const { code, errno } = failure as ModbusFailure
  const message = messageOf(failure)
  const exception = exceptionName(failure)
  if (exception) return `${exception}: ${message}`
  const name = [code, errno, /\bE[A-Z]{3,}\b/.exec(message)?.[0]].find((text) => typeof text === 'string')
  return name && !message.startsWith(`${name}:`) ? `${name}: ${message}` : message
}

/** Whether the failure means that the link is gone, not only that the device is late. */
export function isLinkFailure(failure: unknown): boolean {
  const { code, errno } = failure as ModbusFailure
  return code === 'ECONNRESET' || errno === 'ECONNRESET' || LINK_FAILURE.test(messageOf(failure))
}

export function messageOf(failure: unknown): string {
  return (failure as ModbusFailure).message || String(failure)
}
