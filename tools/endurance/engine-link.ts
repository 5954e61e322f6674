/*
 * Talks to the engine in JSON over one WebSocket. `call` gives each request a new id and stores
 * its promise in `#waiting`; `#receive` finds it again by the id of the reply. Events carry no id
 * and take a separate way, to `onTags`.
 */
import { once } from 'node:events'
import type {
  EngineCall,
  EngineEvent,
  EngineEvents,
  RequestOptions,
  RpcReply,
  RpcRequest,
} from '@zelmora/plugin-api'
import { WebSocket } from 'ws'

/** One connection to the engine. Requests that it did not answer fail when the connection closes. */
export class EngineLink {
  onTags: (values: EngineEvents['tags']) => void = () => {}
  readonly #socket: WebSocket
  readonly #waiting = new Map<
    RpcRequest['id'],
    { resolve(result: unknown): void; reject(error: Error): void }
  >()
  #lastId = 0

  private constructor(socket: WebSocket) {
    this.#socket = socket
    socket.on('message', (data) => this.#receive(JSON.parse(String(data))))
    // An "error" event without a listener would be thrown. Nothing else is needed here, as the
    // "close" that follows rejects the waiting calls.
    socket.on('error', () => {})
    socket.on('close', () => {
      for (const { reject } of this.#waiting.values()) reject(new Error('The connection has closed'))
      this.#waiting.clear()
    })
  }

  static async open(address: string): Promise<EngineLink> {
    const socket = new WebSocket(address)
    const link = new EngineLink(socket)
    // `once` also rejects on "error", so an engine that cannot be reached makes `open` fail.
    await once(socket, 'open')
    return link
  }

  get isOpen(): boolean {
    return this.#socket.readyState === WebSocket.OPEN
  }

  readonly call = ((method: string, params?: Record<string, unknown>, options?: RequestOptions) =>
    new Promise<unknown>((resolve, reject) => {
      // Thrown inside the promise, this rejects the call. Without it, a request made after the
      // close would wait forever, because `#waiting` has already been emptied.
      if (!this.isOpen) throw new Error('The connection has closed')
      this.#lastId += 1
      this.#waiting.set(this.#lastId, { resolve, reject })
      const request: RpcRequest = { id: this.#lastId, method, ...(params && { params }), ...options }
      this.#socket.send(JSON.stringify(request))
    })) as EngineCall

  /** Ends the connection without telling the engine, as when the cable is pulled. */
  close(): void {
    this.#socket.terminate()
  }

  #receive(frame: RpcReply | EngineEvent): void {
    if ('event' in frame) {
      if (frame.event === 'tags') this.onTags(frame.data)
      return
    }
    // A reply whose id nobody waits for is ignored.
    const waiting = this.#waiting.get(frame.id)
    this.#waiting.delete(frame.id)
    if ('error' in frame) waiting?.reject(new Error(frame.error.message))
    else waiting?.resolve(frame.result)
  }
}
