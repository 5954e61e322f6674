import type { RpcRequest } from '@zelmora/plugin-api'
import { WebSocket } from 'ws'
import { Client } from './client.ts'

/** A client on the network, which knows only the published frames of the engine. */
export class WebSocketClient extends Client {
  readonly #socket: WebSocket

  constructor(url: string) {
    super()
    this.#socket = new WebSocket(url)
    this.#socket.on('message', (data) => this.receive(JSON.parse(String(data))))
  }

  protected override transmit(request: RpcRequest): void {
    const send = () => this.#socket.send(JSON.stringify(request))
    if (this.#socket.readyState === WebSocket.CONNECTING) this.#socket.once('open', send)
    else send()
  }
}
