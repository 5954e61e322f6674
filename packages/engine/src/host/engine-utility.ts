import { Engine } from '../engine.ts'
import { type HostChannel, serveHost } from './host-messages.ts'

/** The entry of the engine process that the desktop host starts. */

const { parentPort } = process as NodeJS.Process & { parentPort?: HostChannel }
if (parentPort) {
  serveHost(parentPort, (options) => new Engine(options), process.exit)
} else {
  console.error(
    "This entry needs the desktop host's utility process. In a plain process, start the headless entry.",
  )
  process.exitCode = 1
}
