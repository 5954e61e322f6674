import type { RpcRequest } from '@zelmora/plugin-api'
import type { EngineTransport } from './engine-client.ts'

/** Connects a window in a plain browser to a headless engine, at the address that the engine prints at its start. */
export function webSocketTransport(address: string): EngineTransport {
  const socket = new WebSocket(address)
  const early: RpcRequest[] = []
  const send = (request: RpcRequest) => socket.send(JSON.stringify(request))
  socket.addEventListener('open', () => {
    for (const request of early.splice(0)) send(request)
  })
  return {
    send(request) {
      if (socket.readyState === WebSocket.CONNECTING) early.push(request)
      else send(request)
    },
    onMessage(receive) {
      socket.addEventListener('message', ({ data }) => receive(JSON.parse(data)))
      socket.addEventListener('close', () => receive({ event: 'disconnected' }))
    },
    close: () => socket.close(),
  }
}
