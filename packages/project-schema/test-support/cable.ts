import { once } from 'node:events'
import { type AddressInfo, createServer, Socket } from 'node:net'

/** The network between a client and a server of this machine: it can be cut, swallow everything, or hold it back. */
export class Cable {
  /** Nothing arrives any more, and nobody is told. */
  isDead = false
  readonly #target: number
  readonly #sockets = new Set<Socket>()
  /** What happened while everything is held back. */
  #held: (() => void)[] | undefined
  readonly #server = createServer((near) => {
    const far = new Socket()
    this.#pass(() => far.connect(this.#target, '127.0.0.1'))
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      this.#sockets.add(from)
      from.on('data', (data) => this.#pass(() => void (this.isDead || to.write(data))))
      from.on('error', () => {})
      from.on('close', () => {
        this.#sockets.delete(from)
        this.#pass(() => to.destroySoon())
      })
    }
  })

  constructor(target: number) {
    this.#target = target
  }

  async open(port = 0): Promise<number> {
    this.#server.listen(port, '127.0.0.1')
    await once(this.#server, 'listening')
    return (this.#server.address() as AddressInfo).port
  }

  /** Until it is opened again nobody gets through. */
  cut(): void {
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
  }

  /** From now on nothing arrives before it is delivered, as with a radio link that stands still. */
  hold(): void {
    this.#held = []
  }

  deliver(): void {
    const held = this.#held ?? []
    this.#held = undefined
    for (const pass of held) pass()
  }

  #pass(happen: () => void): void {
    if (this.#held) this.#held.push(happen)
    else happen()
  }
}
