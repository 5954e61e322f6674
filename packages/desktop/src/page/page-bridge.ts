import { FrameLink } from './frame-link.ts'
import { guardPage } from './page-guards.ts'
import {
  type FetchedBytes,
  type MessageToHost,
  type MessageToPage,
  type PageGuard,
  RECEIVER,
  SEND_BINDING,
} from './page-messages.ts'

/** The page's way to the main process. */
export interface PageBridge {
  /** Fails with the message that the main process's handler threw. */
  invoke(channel: string, payload?: unknown): Promise<unknown>
  send(channel: string, payload?: unknown): void
  /** Answers a function that ends the subscription. */
  on(channel: string, listener: (payload: unknown) => void): () => void
  /** Browsers do not tell that the other end of a port has closed: each end says so with a last message, `null`. */
  onPort(channel: string, listener: (port: MessagePort) => void): void
}

type Pending = { resolve(result: unknown): void; reject(error: Error): void }

/** Answers `undefined` in frames inside the page, which have no way to the main process. */
export function openPageBridge(): PageBridge | undefined {
  const globals = window as unknown as Record<string, unknown>
  const post = globals[SEND_BINDING] as ((text: string) => void) | undefined
  delete globals[SEND_BINDING]
  if (!post || window !== window.top) return undefined

  const links = new Map<number, FrameLink>()
  const ports = new Map<number, MessagePort>()
  const pending = new Map<number, Pending>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const portListeners = new Map<string, (port: MessagePort) => void>()
  const guard: PageGuard = { swallowed: [], accelerators: [], minWidth: 0, minHeight: 0 }
  let lastId = 0

  const openLink = (link: number, deliver: (frame: string) => void) => {
    const frames = new FrameLink({ post: (text) => post(`${link}:${text}`), deliver })
    links.set(link, frames)
    return frames
  }
  const host = openLink(0, (frame) => receive(JSON.parse(frame)))
  const tell = (message: MessageToHost) => host.send(JSON.stringify(message))

  function receive(message: MessageToPage): void {
    switch (message.type) {
      case 'reply':
        void settle(message)
        break
      case 'message':
        for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(message.payload)
        break
      case 'port':
        portListeners.get(message.channel)?.(openPort(message.link))
        break
      case 'portClosed':
        closePort(message.link)
        break
      case 'guard':
        Object.assign(guard, message)
        keepLeastSize()
    }
  }

  /**
   * Lets the page scroll where the window is too small, and only in the direction that needs it: a bar takes room, and
   * would bring the other one.
   */
  function keepLeastSize() {
    const { style } = document.documentElement
    style.minWidth = innerWidth < guard.minWidth ? `${guard.minWidth}px` : ''
    style.minHeight = innerHeight < guard.minHeight ? `${guard.minHeight}px` : ''
  }

  async function settle({ id, result, error }: { id: number; result?: unknown; error?: string }) {
    const call = pending.get(id)
    pending.delete(id)
    if (error !== undefined) call?.reject(new Error(error))
    else await withFetchedBytes(result).then(call?.resolve, call?.reject)
  }

  function openPort(link: number): MessagePort {
    const { port1, port2 } = new MessageChannel()
    const frames = openLink(link, (frame) => port1.postMessage(JSON.parse(frame)))
    ports.set(link, port1)
    port1.onmessage = ({ data }) => {
      if (data !== null) {
        frames.send(JSON.stringify(data))
        return
      }
      closePort(link)
      tell({ type: 'portClosed', link })
    }
    return port2
  }

  function closePort(link: number): void {
    links.delete(link)
    ports.get(link)?.postMessage(null)
    ports.get(link)?.close()
    ports.delete(link)
  }

  guardPage(guard, (index) => tell({ type: 'accelerator', index }))
  addEventListener('resize', keepLeastSize)
  Object.defineProperty(window, RECEIVER, {
    configurable: true,
    value(text: string) {
      const colon = text.indexOf(':')
      links.get(Number(text.slice(0, colon)))?.receive(text.slice(colon + 1))
    },
  })
  post('hello')

  return {
    invoke(channel, payload) {
      lastId += 1
      const id = lastId
      tell({ type: 'invoke', id, channel, payload })
      return new Promise((resolve, reject) => pending.set(id, { resolve, reject }))
    },
    send: (channel, payload) => tell({ type: 'send', channel, payload }),
    on(channel, listener) {
      // A function of its own for each subscription, so that a listener that subscribes twice is called twice, and each
      // end is that of one.
      const own = (payload: unknown) => listener(payload)
      const subscribed = listeners.get(channel) ?? new Set()
      listeners.set(channel, subscribed.add(own))
      return () => subscribed.delete(own)
    },
    onPort: (channel, listener) => portListeners.set(channel, listener),
  }
}

/** Fetches the bytes of a result. Only the members of a record can be bytes. */
async function withFetchedBytes(result: unknown): Promise<unknown> {
  if (typeof result !== 'object' || result === null) return result
  const record = result as Record<string, unknown>
  for (const [name, value] of Object.entries(record)) {
    if (isFetchedBytes(value)) record[name] = await fetchBytes(value)
  }
  return record
}

function isFetchedBytes(value: unknown): value is FetchedBytes {
  return typeof value === 'object' && value !== null && '$fetch' in value
}

async function fetchBytes({ $fetch, parts }: FetchedBytes): Promise<string> {
  const texts: string[] = []
  for (let part = 0; part < parts; part += 1) {
    const response = await fetch(`${$fetch}/${part}`)
    if (!response.ok) throw new Error('The file could not be read')
    texts.push(await response.text())
  }
  return texts.join('')
}
