import type { DriverPlugin, DriverReport, DriverRequest } from '@zelmora/plugin-api'
import { DriverHost } from './driver-host.ts'

/** The process of one field connection. The engine starts it and speaks with it over the process channel. */

const drivers = new Map<string, () => Promise<DriverPlugin>>([
  ['modbus-tcp', async () => (await import('@zelmora/driver-modbus')).modbusTcp],
  ['modbus-rtu', async () => (await import('@zelmora/driver-modbus')).modbusRtu],
  ['opcua', async () => (await import('@zelmora/driver-opcua')).opcua],
])

/** Lost when the engine has gone away. */
function send(report: DriverReport, sent?: () => void): void {
  if (process.connected) process.send?.(report, undefined, undefined, () => sent?.())
  else sent?.()
}

process.on('uncaughtException', (error) => {
  const msg = `uncaught: ${error instanceof Error ? (error.stack ?? error) : error}`
  send({ t: 'log', level: 'error', msg }, () => process.exit(70))
})
process.on('unhandledRejection', (reason) => {
  send({ t: 'log', level: 'error', msg: `unhandled rejection: ${reason}` })
})
process.on('disconnect', () => process.exit(0))

const host = new DriverHost({ drivers, send, exit: (code) => process.exit(code) })
process.on('message', (request) => host.receive(request as DriverRequest))
