/*
 * Carries the frames of ports between pages and child processes. Each connection takes a new link
 * number, which both directions name: a page's frames go out with it, and a process's frames find
 * their page by it in the map of that process. An entry goes when either end closes or the process
 * exits.
 */
import type { BrowserWindow } from '../browser/app-window.ts'
import type { PortPeer } from '../browser/page-channel.ts'
import type { PortMessage } from './child-messages.ts'
import type { ForkedProcess } from './utility-process.ts'

/** Joins pages and processes by ports, whose frames it passes on unread. */
export class PortRelay {
  readonly #pages = new Map<ForkedProcess, Map<number, PortPeer>>()
  #lastLink = 0

  connect(window: BrowserWindow, channel: string, to: ForkedProcess, data: object): void {
    this.#lastLink += 1
    const link = this.#lastLink
    const pages = this.#pagesOf(to)
    const page = window.openPort(channel, {
      receive: (text) => to.send({ type: 'frame', link, text }),
      close() {
        // Where the process closed first, `closePage` has already removed the link, so no
        // `portClosed` goes back to it.
        if (pages.delete(link)) to.send({ type: 'portClosed', link })
      },
    })
    if (!page) return
    pages.set(link, page)
    to.send({ type: 'port', link, data })
  }

  /**
   * Subscribes once per process, at its first port; a second subscription would deliver every
   * frame twice.
   */
  #pagesOf(to: ForkedProcess): Map<number, PortPeer> {
    const known = this.#pages.get(to)
    if (known) return known
    const pages = new Map<number, PortPeer>()
    this.#pages.set(to, pages)
    to.on('frame', ({ link, text }: PortMessage & { type: 'frame' }) => pages.get(link)?.receive(text))
    to.on('portClosed', ({ link }: PortMessage) => closePage(pages, link))
    to.on('exit', () => {
      for (const link of [...pages.keys()]) closePage(pages, link)
      this.#pages.delete(to)
    })
    return pages
  }
}

function closePage(pages: Map<number, PortPeer>, link: number): void {
  const page = pages.get(link)
  pages.delete(link)
  page?.close()
}
