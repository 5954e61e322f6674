import { EngineClient, type EngineTransport } from './engine-client.ts'

interface EngineBridge {
  /** The answer is a window message that carries the port. */
  requestEnginePort?(): void
}

const PORT_MESSAGE = 'zm-engine-port'

let waiting: Promise<EngineClient> | undefined
let latest: EngineClient | undefined

/**
 * The client of this window's engine, once the host hands over a port to it. To be called after every start of the
 * engine; the previous client is closed then.
 */
export function connectWindowPort(): Promise<EngineClient> {
  waiting ??= receivePort().then((port) => {
    waiting = undefined
    latest?.close()
    latest = new EngineClient(portTransport(port))
    return latest
  })
  const { zm } = window as { zm?: EngineBridge }
  zm?.requestEnginePort?.()
  return waiting
}

function receivePort(): Promise<MessagePort> {
  return new Promise((resolve) => {
    const take = ({ data, ports: [port], source }: MessageEvent) => {
      // A frame inside the page could hand in an engine of its own.
      if (source !== window || data !== PORT_MESSAGE || !port) return
      removeEventListener('message', take)
      resolve(port)
    }
    addEventListener('message', take)
  })
}

function portTransport(port: MessagePort): EngineTransport {
  return {
    send: (request) => port.postMessage(request),
    onMessage(receive) {
      // Browsers do not tell that a port has closed. Each end says so with an empty message.
      port.onmessage = ({ data }) => receive(data ?? { event: 'disconnected' })
    },
    close() {
      port.postMessage(null)
      port.close()
    },
  }
}
