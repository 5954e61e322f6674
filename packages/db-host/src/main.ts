import { messageOf } from '@zelmora/basics'
import { hostProcess } from '@zelmora/basics/node'
import type { DbHostRequest } from '@zelmora/plugin-api'
import { adapterFor } from './adapters/index.ts'
import { DbHost } from './db-host.ts'

/** The process of one project database. The engine starts it and speaks with it over the process channel. */

const { exit, logError, send } = hostProcess()
const host = new DbHost({ adapterFor, send, exit })
process.on('message', (request) => {
  host.receive(request as DbHostRequest).catch((error) => logError(`db-host: ${messageOf(error)}`))
})
process.on('disconnect', () => exit(0))
