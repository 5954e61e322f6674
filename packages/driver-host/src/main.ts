import { hostProcess } from '@zelmora/basics/node'
import type { DriverPlugin, DriverReport, DriverRequest } from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import { DriverHost } from './driver-host.ts'

/**
 * The process of one field connection, or of all connections over one serial port or gateway. The engine starts it and
 * speaks with it over the process channel. Each connection has a seat, which the messages about it name. A message
 * without a seat is for all.
 */

const DRIVERS: Record<Connection['driver'], () => Promise<DriverPlugin>> = {
  'modbus-tcp': async () => (await import('@zelmora/driver-modbus')).modbusTcp,
  'modbus-rtu': async () => (await import('@zelmora/driver-modbus')).modbusRtu,
  opcua: async () => (await import('@zelmora/driver-opcua')).opcua,
}

const stackOf = (fault: unknown) => (fault instanceof Error && fault.stack) || String(fault)

const drivers = new Map(Object.entries(DRIVERS))
const { exit, send } = hostProcess(stackOf)
const hosts = new Map<number, DriverHost>()
let isEnding = false

function openSeat(seat: number): DriverHost {
  const host: DriverHost = new DriverHost({
    drivers,
    send: (report: DriverReport) => send({ ...report, seat }),
    exit: () => {
      // A host that took too long to stop may already have a successor on its seat.
      if (hosts.get(seat) === host) hosts.delete(seat)
      if (isEnding && hosts.size === 0) exit(0)
    },
  })
  hosts.set(seat, host)
  return host
}

process.on('message', async ({ seat, ...request }: DriverRequest & { seat?: number; reqId?: number }) => {
  if (seat === undefined) {
    isEnding ||= request.t === 'stop'
    for (const host of hosts.values()) void host.receive(request)
    if (isEnding && hosts.size === 0) exit(0)
    return
  }
  // The engine starts another process for connections that begin now.
  if (isEnding && request.t === 'init') return
  const host = request.t === 'init' ? openSeat(seat) : hosts.get(seat)
  await host?.receive(request)
  if (request.t === 'stop') send({ t: 'stopped', seat, reqId: request.reqId })
})

process.on('disconnect', () => {
  isEnding = true
  for (const host of hosts.values()) void host.engineGone()
  if (hosts.size === 0) exit(0)
})
