import { once } from 'node:events'
import { type AddressInfo, createServer, Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

/** A connection to a server of this machine. It can be cut, swallow everything, or hold everything back. */
export class Cable {
  /** Whether everything is swallowed: nothing arrives any more, and nobody is told. */
  isDead = false
  readonly #target: number
  readonly #sockets = new Set<Socket>()
  #delayMs = 0
  /** The messages and ends that are held back, in order. */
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

  /** Cuts all connections. Nobody gets through until the cable is opened again. */
  cut(): void {
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
  }

  /** From now on everything is held back until it is delivered, as by a radio link that stands still. */
  hold(): void {
    this.#held = []
  }

  deliver(): void {
    const held = this.#held ?? []
    this.#held = undefined
    for (const pass of held) pass()
  }

  /** From now on everything takes so long in each direction. */
  async delay(ms: number): Promise<void> {
    // What is under way must not be overtaken.
    this.hold()
    await pause(this.#delayMs)
    this.#delayMs = ms
    this.deliver()
  }

  #pass(happen: () => void): void {
    if (this.#held) this.#held.push(happen)
    else if (this.#delayMs > 0) setTimeout(happen, this.#delayMs)
    else happen()
  }
}
