import type {
  EngineCall,
  EngineEvent,
  EngineEvents,
  RequestOptions,
  RpcReply,
  RpcRequest,
} from '@zelmora/plugin-api'

/** What every client of a test can do, however its frames reach the engine. */
export abstract class Client {
  /** All events that came, in order. */
  readonly events: EngineEvent[] = []
  readonly #waiting = new Set<() => void>()
  readonly #requests = new Map<RpcRequest['id'], (reply: RpcReply) => void>()
  #lastId = 0

  protected abstract transmit(request: RpcRequest): void

  protected receive(frame: RpcReply | EngineEvent): void {
    if ('event' in frame) {
      this.events.push(frame)
      for (const look of this.#waiting) look()
      return
    }
    this.#requests.get(frame.id)?.(frame)
    this.#requests.delete(frame.id)
  }

  readonly call = ((method, params, options) =>
    this.request(method, params as Record<string, unknown>, options)) as EngineCall

  /** Sends a request, which may have parameters that the method does not take. A refusal is thrown with its code. */
  async request(
    method: string,
    params?: Record<string, unknown>,
    options?: RequestOptions,
  ): Promise<unknown> {
    this.#lastId += 1
    const id = this.#lastId
    const reply = await new Promise<RpcReply>((resolve) => {
      this.#requests.set(id, resolve)
      this.transmit({ id, method, ...(params && { params }), ...options })
    })
    if ('error' in reply) throw Object.assign(new Error(reply.error.message), { code: reply.error.code })
    return reply.result
  }

  /** The code with which a request is refused; fails when it is not. */
  async refusal(method: string, params?: Record<string, unknown>): Promise<string> {
    const result = await this.request(method, params).catch((error: { code: string }) => error.code)
    if (typeof result !== 'string') throw new Error(`${method} was not refused`)
    return result
  }

  /** The data of the first event that matches, whether it has come already or is still to come. */
  event<Name extends keyof EngineEvents>(
    name: Name,
    matches: (data: EngineEvents[Name]) => boolean = () => true,
  ): Promise<EngineEvents[Name]> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.events.find(
          (event) => event.event === name && matches(event.data as EngineEvents[Name]),
        )
        if (!found) return
        this.#waiting.delete(look)
        resolve(found.data as EngineEvents[Name])
      }
      this.#waiting.add(look)
      look()
    })
  }
}
