import type { Server } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { modbusDevice, type Responder } from './modbus-device.ts'

const TARGET_FAILED = 11

/**
 * A gateway with devices by unit id. It serves one request after the other, and waits for a device that it lacks. Then
 * it tells of that, or says nothing.
 */
export function gateway(devices: Record<number, Responder>, waitMs: number, tellsOfSilence: boolean): Server {
  let last: Promise<unknown> = Promise.resolve()
  return modbusDevice((request, unitId) => {
    const answer = last.then(async () => {
      const device = devices[unitId!]
      if (device) return device(request)
      await pause(waitMs)
      return tellsOfSilence ? Buffer.from([request[0]! | 0x80, TARGET_FAILED]) : undefined
    })
    last = answer
    return answer.then((said) => said ?? new Promise<Buffer>(() => {}))
  })
}
