import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AppWindow } from '@zelmora/desktop'
import type { IncomingAnnouncement } from '../shared/host-api.ts'
import type { IncomingSlot } from './incoming-files.ts'

/**
 * Tells the window of files that the system hands over. The window gets their name and size, and has to ask for the
 * content.
 */
export class FileAnnouncer {
  readonly #pending: IncomingSlot
  readonly #window: () => AppWindow | undefined
  readonly #log: (message: string) => void

  constructor(pending: IncomingSlot, window: () => AppWindow | undefined, log: (message: string) => void) {
    this.#pending = pending
    this.#window = window
    this.#log = log
  }

  receive(file: string): void {
    this.#pending.put(file)
    this.#log(`file received from the system: ${basename(file)}`)
    void this.announce()
  }

  /** Announces the waiting file, unless a page is loading: then the end of its load does so. */
  async announce(): Promise<void> {
    const file = this.#pending.peek()
    const window = this.#window()
    if (!file || !window || window.destroyed || window.loading) return
    let size: number
    try {
      size = (await stat(file)).size
    } catch {
      if (this.#pending.peek() === file) this.#pending.take()
      return
    }
    window.send('pkg:incoming', { name: basename(file), size } satisfies IncomingAnnouncement)
    window.focus()
  }
}
