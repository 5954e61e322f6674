import { once } from 'node:events'
import { Socket } from 'node:net'
import { stableHash } from './stable-hash.ts'

/**
 * What a network holds up is carried out when it is back, long after an operator was told that it failed. So a device
 * gets a write only so long after an answer. Later it is asked something first, and gets the write once it has answered.
 */
export const JUST_ANSWERED_MS = 20

/** Above most services, and below the ports that systems give out by themselves. */
const FIRST_PORT = 20_000
const PORTS = 10_000
/** Another connection has the port, or the system keeps it for a while. */
const PORT_UNUSABLE = ['EADDRINUSE', 'EADDRNOTAVAIL', 'EACCES']

interface Place {
  host: string
  port: number
}

/** By connection, the local port from which it last reached its device. */
const provenPorts = new Map<string, number>()

/**
 * Opens a field connection over the network; `signal` ends it, at any time. When the network fails, its end may never
 * reach the device, and many devices take only one connection. So each connection keeps a local port, also from one
 * start of the station to the next: a new call from the same port makes the device's system ask about the old
 * connection, and ours answers that there is none.
 */
export async function callDevice(connectionId: string, place: Place, signal: AbortSignal): Promise<Socket> {
  const localPort = provenPorts.get(connectionId) ?? firstPort(connectionId)
  const socket = await call({ ...place, localPort }, signal).catch((error) => {
    // One for each address of the host.
    const failures: NodeJS.ErrnoException[] = error instanceof AggregateError ? error.errors : [error]
    if (failures.some(({ code = '' }) => PORT_UNUSABLE.includes(code))) return call(place, signal)
    throw error
  })
  const usedPort = socket.localPort
  socket.on('close', () => {
    if (socket.bytesRead > 0 && usedPort) provenPorts.set(connectionId, usedPort)
  })
  return socket
}

function firstPort(connectionId: string): number {
  return FIRST_PORT + (Number.parseInt(stableHash(connectionId).slice(0, 8), 16) % PORTS)
}

async function call(place: Place & { localPort?: number }, signal: AbortSignal): Promise<Socket> {
  signal.throwIfAborted()
  const socket = new DeviceSocket({ signal })
  socket.connect({ ...place, noDelay: true })
  try {
    await once(socket, 'connect')
  } catch (error) {
    signal.throwIfAborted()
    throw error
  }
  const end = () => void socket.destroy()
  process.once('exit', end)
  socket.on('close', () => process.off('exit', end))
  return socket
}

/**
 * Whoever closes it resets it: what was not sent yet never is, and the local port is free at once. A goodbye would
 * wait for the device, for minutes when the network is away.
 */
class DeviceSocket extends Socket {
  override _destroy(error: Error | null, callback: (error?: Error | null) => void): void {
    // What `resetAndDestroy` does. The libraries that get this socket call `destroy`.
    if (!this.connecting) Object.assign(this, { resetAndClosing: true })
    super._destroy(error, callback)
  }
}
