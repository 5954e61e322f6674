import { once } from 'node:events'
import { createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { BACKUP_DIR, DEPLOYMENTS_DIR, onEndSignal, RUNTIME_DB_FILE } from '@zelmora/basics/node'
import { Engine } from '../engine.ts'
import { DatabaseDamaged } from '../runtime-database/runtime-database.ts'
import { CommandLine, engineOptions, StartRefused } from './command-line.ts'
import { deployAtStart } from './deploy-at-start.ts'
import { exportDemo } from './export-demo.ts'
import { allowMoreThreads } from './more-threads.ts'
import { startWsServer } from './websocket-server.ts'

/** The entry of an engine without a desktop host: clients reach it over a WebSocket. */

/**
 * After this time the process ends even if the engine has not stopped, since nobody else would end it. It is ample for
 * a slow disk.
 */
const STOP_LIMIT_MS = 30_000

async function main(): Promise<void> {
  allowMoreThreads()
  const commandLine = new CommandLine(process.argv.slice(2))
  const demoFolder = commandLine.arg('export-demo')
  if (demoFolder) {
    const folder = resolve(demoFolder)
    await exportDemo(folder)
    console.log(`Demo project written to ${folder}`)
    return
  }
  await requireFreePort(commandLine)
  const options = engineOptions(commandLine, process.env)
  const engine = new Engine(options)
  await engine.start().catch((error) => {
    throw error instanceof DatabaseDamaged ? new StartRefused(wayBack(error, options.dataDir)) : error
  })
  try {
    await deployAtStart(engine, commandLine, process.env)
    await serve(engine, commandLine)
  } catch (error) {
    await engine.stop()
    throw error
  }
}

/** What the recovery screen does for a station with a window. */
function wayBack({ message }: DatabaseDamaged, dataDir: string): string {
  return [
    `The station's database cannot be used: ${message}.`,
    `To go on with a backup, move runtime.db, runtime.db-wal and runtime.db-shm out of ${dataDir}, as far as they are ` +
      `there. Then copy the newest file of ${join(dataDir, BACKUP_DIR)} to ${join(dataDir, RUNTIME_DB_FILE)}, ` +
      'as the user under whom the station runs.',
    `To begin with an empty station, move them away too, and the folders "${BACKUP_DIR}" and "${DEPLOYMENTS_DIR}".`,
  ].join('\n')
}

function addressIn(commandLine: CommandLine): { port: number; host: string } {
  // An empty host, as of an unset shell variable, would open the port to the whole network.
  return { port: Number(commandLine.arg('port', '7420')), host: commandLine.arg('host') || '127.0.0.1' }
}

/** Fails before a project is deployed that nobody could reach. */
async function requireFreePort(commandLine: CommandLine): Promise<void> {
  const { port, host } = addressIn(commandLine)
  const server = createServer()
  try {
    server.listen(port, host)
    await once(server, 'listening')
  } catch (error) {
    throw portRefusal(commandLine, error as NodeJS.ErrnoException)
  }
  server.close()
  await once(server, 'close')
}

function portRefusal(commandLine: CommandLine, { code, message }: NodeJS.ErrnoException): StartRefused {
  const port = commandLine.arg('port', '7420')
  const taken = `Port ${port} of this machine is taken. Name another one with --port.`
  return new StartRefused(code === 'EADDRINUSE' ? taken : `Port ${port} cannot be used: ${message}`)
}

async function serve(engine: Engine, commandLine: CommandLine): Promise<void> {
  const options = { ...addressIn(commandLine), token: commandLine.arg('token') }
  const server = await startWsServer(engine, options).catch((error) => {
    throw portRefusal(commandLine, error)
  })
  const stop = async () => {
    setTimeout(() => process.exit(1), STOP_LIMIT_MS).unref()
    await server.close()
    await engine.stop()
    process.exit(0)
  }
  onEndSignal(() => stop().catch(fail))
  // The address on this machine is shown, also when the server listens on others.
  console.log(`Zelmora engine listening on ws://127.0.0.1:${server.port}/?token=${server.token}`)
}

function fail(error: unknown): void {
  if (error instanceof StartRefused) {
    console.error(error.message)
    process.exit(error.exitCode)
  }
  console.error(error)
  process.exit(1)
}

main().catch(fail)
