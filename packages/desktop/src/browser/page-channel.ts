import { FrameLink } from '../page/frame-link.ts'
import { type MessageToHost, type MessageToPage, RECEIVER, SEND_BINDING } from '../page/page-messages.ts'
import type { DevtoolsPipe } from './devtools-pipe.ts'
import type { PageServer } from './page-source.ts'

const TAKE_RECEIVER = `(() => {
  const receiver = window.${RECEIVER}
  delete window.${RECEIVER}
  return receiver
})()`

/** The other end of a port of the page. Its texts are those of a `FrameLink`, which nobody on the way reads. */
export interface PortPeer {
  receive(text: string): void
  close(): void
}

interface PageChannelOptions {
  pipe: DevtoolsPipe
  session: string
  server: PageServer
  invoke(channel: string, payload: unknown): unknown
  message(channel: string, payload: unknown): void
  accelerator(index: number): void
  /** A new page has begun, and can be sent to. */
  opened(): void
}

/** The page that is shown now. Another one, or the same loaded again, begins anew. */
interface CurrentPage {
  context: number
  messages: FrameLink
  ports: Map<number, PortPeer>
  receiver?: string
  waiting: string[]
}

/** Messages and ports between the main process and whatever page its window shows. */
export class PageChannel {
  readonly #options: PageChannelOptions
  #page: CurrentPage | undefined
  #lastLink = 0

  constructor(options: PageChannelOptions) {
    this.#options = options
    options.pipe.on('Runtime.bindingCalled', (params, session) => {
      if (session !== options.session || params.name !== SEND_BINDING) return
      this.#receive(String(params.payload), Number(params.executionContextId))
    })
  }

  /** Must run before the first page. `script` runs in every page before the page's own. */
  async install(script: string): Promise<void> {
    const { pipe, session } = this.#options
    await pipe.send('Runtime.enable', {}, session)
    await pipe.send('Runtime.addBinding', { name: SEND_BINDING }, session)
    await pipe.send('Page.addScriptToEvaluateOnNewDocument', { source: script }, session)
  }

  send(message: MessageToPage): void {
    this.#page?.messages.send(JSON.stringify(message))
  }

  /** Opens a port to the page; answers the page's end, or `undefined` when there is no page to take it. */
  openPort(channel: string, peer: PortPeer): PortPeer | undefined {
    const page = this.#page
    if (!page) return undefined
    this.#lastLink += 1
    const link = this.#lastLink
    page.ports.set(link, peer)
    this.send({ type: 'port', channel, link })
    return {
      receive: (text) => this.#post(page, `${link}:${text}`),
      close: () => {
        if (page.ports.delete(link) && page === this.#page) this.send({ type: 'portClosed', link })
      },
    }
  }

  /** The page is gone: ends its ports, so that nobody holds an output on for it. */
  end(): void {
    const page = this.#page
    this.#page = undefined
    this.#options.server.forgetOffers()
    for (const peer of page?.ports.values() ?? []) peer.close()
  }

  #receive(text: string, context: number): void {
    if (text === 'hello') {
      this.end()
      void this.#greet(context)
      return
    }
    const page = this.#page
    if (page?.context !== context) return
    const colon = text.indexOf(':')
    const link = Number(text.slice(0, colon))
    if (link === 0) page.messages.receive(text.slice(colon + 1))
    else page.ports.get(link)?.receive(text.slice(colon + 1))
  }

  async #greet(context: number): Promise<void> {
    const { pipe, session, opened } = this.#options
    const page: CurrentPage = {
      context,
      ports: new Map(),
      waiting: [],
      messages: new FrameLink({
        post: (text) => this.#post(page, `0:${text}`),
        deliver: (frame) => void this.#take(page, JSON.parse(frame)),
      }),
    }
    this.#page = page
    opened()
    try {
      const { result } = await pipe.send(
        'Runtime.evaluate',
        { expression: TAKE_RECEIVER, contextId: context },
        session,
      )
      page.receiver = (result as { objectId: string }).objectId
      for (const text of page.waiting.splice(0)) this.#post(page, text)
    } catch {
      // The page has been left. The next one greets, too.
    }
  }

  #post(page: CurrentPage, text: string): void {
    if (page !== this.#page) return
    if (!page.receiver) {
      page.waiting.push(text)
      return
    }
    this.#options.pipe
      .send(
        'Runtime.callFunctionOn',
        {
          objectId: page.receiver,
          functionDeclaration: 'function (text) { this(text) }',
          arguments: [{ value: text }],
          silent: true,
        },
        this.#options.session,
      )
      .catch(() => {
        // The page has been left.
      })
  }

  async #take(page: CurrentPage, message: MessageToHost): Promise<void> {
    const { invoke, server } = this.#options
    switch (message.type) {
      case 'invoke': {
        const { id } = message
        const reply: MessageToPage = { type: 'reply', id }
        try {
          reply.result = offerBytes(await invoke(message.channel, message.payload), server)
        } catch (error) {
          reply.error = error instanceof Error ? error.message : String(error)
        }
        if (page === this.#page) this.send(reply)
        break
      }
      case 'send':
        this.#options.message(message.channel, message.payload)
        break
      case 'portClosed': {
        const peer = page.ports.get(message.link)
        page.ports.delete(message.link)
        peer?.close()
        break
      }
      case 'accelerator':
        this.#options.accelerator(message.index)
    }
  }
}

/** The page gets bytes as base64 text; it fetches them in parts, so that none of the processes stands still. */
function offerBytes(result: unknown, server: PageServer): unknown {
  if (typeof result !== 'object' || result === null || Array.isArray(result)) return result
  return Object.fromEntries(
    Object.entries(result).map(([name, value]) => [
      name,
      value instanceof Uint8Array ? server.offer(value) : value,
    ]),
  )
}
