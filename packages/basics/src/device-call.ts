import { once } from 'node:events'
import { Socket } from 'node:net'
import { stableHash } from './stable-hash.ts'

/**
 * A network may hold a message up and deliver it much later, when an operator was told long ago that the write failed.
 * So a device gets a write only within this time after an answer. Otherwise it is first asked something, and gets the
 * write once it has answered.
 */
export const JUST_ANSWERED_MS = 20

/** The ports lie above those of most services, and below those that systems give out by themselves. */
const FIRST_PORT = 20_000
const PORTS = 10_000
/** The errors when another connection has the port, or when the system still keeps it. */
const PORT_UNUSABLE = ['EADDRINUSE', 'EADDRNOTAVAIL', 'EACCES']

interface Place {
  host: string
  port: number
}

/** By connection, the local port from which it last reached its device; 0 for any port. */
const provenPorts = new Map<string, number>()

/**
 * Opens a field connection over the network; `signal` ends it at any time. When the network fails, a device may never
 * learn that a connection has ended, and many devices take only one. So each connection always calls from the same
 * local port, even after a restart of the station: a new call from that port makes the device's system ask about the
 * old connection, and this station answers that there is none.
 *
 * But a device that has ended a connection by itself may remember it for minutes, and refuse calls from its port. Then
 * any other port will do.
 */
export async function callDevice(connectionId: string, place: Place, signal: AbortSignal): Promise<Socket> {
  const localPort = provenPorts.get(connectionId) ?? firstPort(connectionId)
  const socket = await call({ ...place, localPort }, signal).catch((error) => {
    // There is one failure for each address of the host.
    const failures: NodeJS.ErrnoException[] = error instanceof AggregateError ? error.errors : [error]
    if (failures.some(({ code = '' }) => PORT_UNUSABLE.includes(code))) return call(place, signal)
    throw error
  })
  const usedPort = socket.localPort
  let isEndedByDevice = false
  socket.on('end', () => {
    isEndedByDevice = true
  })
  socket.on('close', () => {
    if (isEndedByDevice) provenPorts.set(connectionId, 0)
    else if (socket.bytesRead > 0 && usedPort) provenPorts.set(connectionId, usedPort)
  })
  return socket
}

function firstPort(connectionId: string): number {
  return FIRST_PORT + (Number.parseInt(stableHash(connectionId).slice(0, 8), 16) % PORTS)
}

async function call(place: Place & { localPort?: number }, signal: AbortSignal): Promise<Socket> {
  signal.throwIfAborted()
  const socket = new DeviceSocket()
  // A socket that is given the signal itself would be kept for as long as the signal, also after its end.
  const abort = () => void socket.destroy(signal.reason)
  const end = () => void socket.destroy()
  signal.addEventListener('abort', abort)
  process.once('exit', end)
  socket.on('close', () => {
    signal.removeEventListener('abort', abort)
    process.off('exit', end)
  })
  socket.connect({ ...place, noDelay: true })
  try {
    await once(socket, 'connect')
  } catch (error) {
    signal.throwIfAborted()
    throw error
  }
  return socket
}

/**
 * A connection that is ended by a reset: data that was not sent yet is dropped, and the local port is free at once. An
 * orderly end would wait for the device, for minutes when the network is away.
 */
class DeviceSocket extends Socket {
  override _destroy(error: Error | null, callback: (error?: Error | null) => void): void {
    // This is what `resetAndDestroy` does. But the libraries that get this socket call `destroy`.
    if (!this.connecting) Object.assign(this, { resetAndClosing: true })
    super._destroy(error, callback)
  }
}
