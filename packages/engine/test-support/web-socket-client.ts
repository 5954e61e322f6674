import { once } from 'node:events'
import type { RpcReply } from '@zelmora/plugin-api'
import { WebSocket } from 'ws'
import { Client } from './client.ts'

/** A client on the network: it knows the published frames and nothing else of the engine. */
export class WebSocketClient extends Client {
  readonly #socket: WebSocket
  readonly #requests = new Map<RpcReply['id'], (reply: RpcReply) => void>()
  #lastId = 0

  constructor(url: string) {
    super()
    this.#socket = new WebSocket(url)
    this.#socket.on('message', (data) => {
      const frame = JSON.parse(String(data))
      if ('event' in frame) this.take(frame)
      else this.#requests.get(frame.id)?.(frame)
    })
  }

  override async call<Result = unknown>(method: string, params?: Record<string, unknown>): Promise<Result> {
    if (this.#socket.readyState === WebSocket.CONNECTING) await once(this.#socket, 'open')
    this.#lastId += 1
    const id = this.#lastId
    const reply = await new Promise<RpcReply>((resolve) => {
      this.#requests.set(id, resolve)
      this.#socket.send(JSON.stringify({ id, method, params }))
    })
    this.#requests.delete(id)
    if ('error' in reply) throw Object.assign(new Error(reply.error.message), { code: reply.error.code })
    return reply.result as Result
  }
}
