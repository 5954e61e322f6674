import { FrameLink } from '../page/frame-link.ts'
import type { MessageFromChild, MessageToChild } from '../processes/child-messages.ts'

/** The channel between a process that the desktop platform has started and the main process. */
interface ParentPort {
  postMessage(message: unknown): void
  /** `ports` holds the port that came with the message, if there is one. */
  on(event: 'message', listener: (message: { data: never; ports: ChildPort[] }) => void): void
  /** The main process has ended. */
  on(event: 'close', listener: () => void): void
}

/** One end of a port whose other end is in the window's page. */
interface ChildPort {
  postMessage(frame: unknown): void
  on(event: 'message', listener: (message: { data: unknown }) => void): void
  on(event: 'close', listener: () => void): void
  /** Delivers the messages that came before anyone listened, and from then on all others. */
  start(): void
  close(): void
}

/** Answers `undefined` in a process that was started in another way. */
export function openParentPort(): ParentPort | undefined {
  if (!process.send) return undefined
  const send = (message: MessageFromChild) => {
    // Sending fails only when the main process has ended, which "disconnect" reports.
    if (process.connected) process.send?.(message, undefined, undefined, () => {})
  }
  const ports = new Map<number, Port>()
  const listeners: ((message: { data: never; ports: ChildPort[] }) => void)[] = []
  const deliver = (data: unknown, transferred: ChildPort[]) => {
    for (const listener of listeners) listener({ data: data as never, ports: transferred })
  }

  process.on('message', (message: MessageToChild) => {
    switch (message.type) {
      case 'message':
        deliver(message.data, [])
        break
      case 'port': {
        const port = new Port(message.link, send, () => ports.delete(message.link))
        ports.set(message.link, port)
        deliver(message.data, [port])
        break
      }
      case 'frame':
        ports.get(message.link)?.frames.receive(message.text)
        break
      case 'portClosed':
        ports.get(message.link)?.end()
    }
  })

  return {
    postMessage: (data) => send({ type: 'message', data }),
    on(event: 'message' | 'close', listener: (message: { data: never; ports: ChildPort[] }) => void) {
      if (event === 'message') listeners.push(listener)
      else process.on('disconnect', listener)
    },
  } as ParentPort
}

class Port implements ChildPort {
  readonly frames: FrameLink
  readonly #send: (message: MessageFromChild) => void
  readonly #link: number
  readonly #forget: () => void
  readonly #messageListeners: ((message: { data: unknown }) => void)[] = []
  readonly #closeListeners: (() => void)[] = []
  #early: unknown[] | undefined = []
  #ended = false

  constructor(link: number, send: (message: MessageFromChild) => void, forget: () => void) {
    this.#link = link
    this.#send = send
    this.#forget = forget
    this.frames = new FrameLink({
      post: (text) => send({ type: 'frame', link, text }),
      deliver: (frame) => this.#deliver(JSON.parse(frame)),
      stuck: () => this.close(),
    })
  }

  postMessage(frame: unknown): void {
    if (!this.#ended) this.frames.send(JSON.stringify(frame))
  }

  on(event: 'message' | 'close', listener: (message: { data: unknown }) => void): void {
    if (event === 'message') this.#messageListeners.push(listener)
    else if (this.#ended) queueMicrotask(listener as () => void)
    else this.#closeListeners.push(listener as () => void)
  }

  start(): void {
    const early = this.#early ?? []
    this.#early = undefined
    for (const data of early) this.#deliver(data)
  }

  close(): void {
    if (this.#ended) return
    this.#send({ type: 'portClosed', link: this.#link })
    this.end()
  }

  end(): void {
    if (this.#ended) return
    this.#ended = true
    this.#forget()
    for (const listener of this.#closeListeners) listener()
  }

  #deliver(data: unknown): void {
    if (this.#early) this.#early.push(data)
    else for (const listener of this.#messageListeners) listener({ data })
  }
}
