import type { DbHostReport, DbHostRequest } from '@zelmora/plugin-api'
import { messageOf } from '@zelmora/project-schema'
import { adapterFor } from './adapters/index.ts'
import { DbHost } from './db-host.ts'

/** The process of one project database. The engine starts it and speaks with it over the process channel. */

/** Lost when the engine has gone away. */
function send(report: DbHostReport, sent?: () => void): void {
  if (process.connected) process.send?.(report, undefined, undefined, () => sent?.())
  else sent?.()
}

const logError = (msg: string, sent?: () => void) => send({ t: 'log', level: 'error', msg }, sent)

process.on('uncaughtException', (error) => logError(`uncaught: ${messageOf(error)}`, () => process.exit(70)))
process.on('unhandledRejection', (reason) => logError(`unhandled rejection: ${messageOf(reason)}`))
process.on('disconnect', () => process.exit(0))

const host = new DbHost({ adapterFor, send, exit: (code) => process.exit(code) })
process.on('message', (request) => {
  host.receive(request as DbHostRequest).catch((error) => logError(`db-host: ${messageOf(error)}`))
})
