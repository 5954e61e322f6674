import { onEndSignal } from '@zelmora/basics/node'
import { openParentPort } from '@zelmora/desktop/child'
import { Engine } from '../engine.ts'
import { serveHost } from './host-messages.ts'
import { allowMoreThreads } from './more-threads.ts'

/** The entry of the engine process that the desktop host starts. */

allowMoreThreads()
const parentPort = openParentPort()
if (parentPort) {
  const { stop } = serveHost(parentPort, (options) => new Engine(options), process.exit)
  // Stops the engine first. The desktop host waits until this process has ended.
  onEndSignal(stop)
} else {
  console.error('This entry needs the desktop host. In a plain process, start the headless entry.')
  process.exitCode = 1
}
