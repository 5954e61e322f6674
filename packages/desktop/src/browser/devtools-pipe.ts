/*
 * Matches replies to commands by number and hands events to listeners by method name. A command
 * waits in a shared map from `send` until its reply arrives or either stream fails or closes.
 * Incoming bytes are gathered into whole messages first, and only then sorted into replies and
 * events.
 */
import type { Readable, Writable } from 'node:stream'

export type Reply = Record<string, unknown>
type Listener = (params: Reply, sessionId: string | undefined) => void

/**
 * Speaks the browser's debugging protocol over two inherited descriptors: there is no port that another process could
 * reach. Messages are JSON, each ended by a zero byte.
 */
export class DevtoolsPipe {
  readonly #input: Writable
  readonly #listeners = new Map<string, Listener[]>()
  readonly #calls = new Map<number, { resolve(reply: Reply): void; reject(error: Error): void }>()
  #lastId = 0
  /**
   * Pieces of a message whose zero byte has not come yet. They stay bytes until joined, since a
   * chunk may end in the middle of a UTF-8 character.
   */
  #unfinished: Buffer[] = []
  #closed = false

  constructor(input: Writable, output: Readable) {
    this.#input = input
    output.on('data', (data: Buffer) => this.#read(data))
    for (const stream of [input, output]) {
      stream.on('error', () => this.#end())
      stream.on('close', () => this.#end())
    }
  }

  /** Sends a command to the page of a session, or without one to the browser itself. */
  send(method: string, params: object = {}, sessionId?: string): Promise<Reply> {
    if (this.#closed) return Promise.reject(new Error('The browser has ended'))
    this.#lastId += 1
    const id = this.#lastId
    // JSON escapes a zero character inside strings, so the only raw one is the end mark. An
    // undefined `sessionId` is left out.
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return new Promise((resolve, reject) => this.#calls.set(id, { resolve, reject }))
  }

  on(method: string, listener: Listener): void {
    const listeners = this.#listeners.get(method)
    if (listeners) listeners.push(listener)
    else this.#listeners.set(method, [listener])
  }

  #read(data: Buffer): void {
    let start = 0
    // With `ab\0c`, `end` is 2: `ab` completes a message, `start` becomes 3, and `c` waits for the
    // next chunk.
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      this.#unfinished.push(data.subarray(start, end))
      const message = Buffer.concat(this.#unfinished).toString()
      this.#unfinished = []
      start = end + 1
      this.#take(JSON.parse(message))
    }
    if (start < data.length) this.#unfinished.push(data.subarray(start))
  }

  #take(message: {
    id?: number
    result?: Reply
    error?: { message: string }
    method?: string
    params?: Reply
    sessionId?: string
  }): void {
    if (message.method) {
      for (const listener of this.#listeners.get(message.method) ?? []) {
        listener(message.params ?? {}, message.sessionId)
      }
      return
    }
    // Numbers start at 1, so a message without an id finds no call.
    const call = this.#calls.get(message.id ?? 0)
    this.#calls.delete(message.id ?? 0)
    if (message.error) call?.reject(new Error(message.error.message))
    else call?.resolve(message.result ?? {})
  }

  #end(): void {
    // Set first, so that later commands are rejected at once instead of waiting forever. A
    // repeated call finds the map empty.
    this.#closed = true
    for (const { reject } of this.#calls.values()) reject(new Error('The browser has ended'))
    this.#calls.clear()
  }
}
