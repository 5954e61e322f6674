import type { WebSocket } from 'ws'

/** The most that waits for a client that reads nothing. */
const MOST_UNREAD_BYTES = 64 * 1024 * 1024
/** The most that gathers behind the message on its way, for a client that reads, but slower than events come. */
const MOST_BEHIND_BYTES = 4 * MOST_UNREAD_BYTES
/** Handed to the socket at a time. When a piece has gone the client is reading, however long the whole message takes. */
const PIECE_BYTES = 256 * 1024
export const PATIENCE_MS = 10_000

/** Sends a client its messages, in order, and ends its connection when they would fill the memory. */
export class ClientOutput {
  readonly #socket: WebSocket
  readonly #patienceMs: number
  /** Not sent, or not in full. */
  readonly #messages: Buffer[] = []
  #sentOfFirst = 0
  #unsentBytes = 0
  /** Handed to the socket, and not taken yet. */
  #underWayBytes = 0
  #progressAt = 0

  constructor(socket: WebSocket, patienceMs = PATIENCE_MS) {
    this.#socket = socket
    this.#patienceMs = patienceMs
  }

  send(message: Buffer): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return
    if (this.#isHopeless()) {
      this.#socket.terminate()
      return
    }
    this.#messages.push(message)
    this.#unsentBytes += message.length
    this.#sendPieces()
  }

  #isHopeless(): boolean {
    if (this.#unsentBytes <= MOST_UNREAD_BYTES) return false
    const restOfFirst = this.#messages[0]!.length - this.#sentOfFirst
    if (this.#unsentBytes - restOfFirst > MOST_BEHIND_BYTES) return true
    return performance.now() - this.#progressAt > this.#patienceMs
  }

  #sendPieces(): void {
    while (this.#underWayBytes < PIECE_BYTES) {
      const [message] = this.#messages
      if (!message) return
      const piece = message.subarray(this.#sentOfFirst, this.#sentOfFirst + PIECE_BYTES)
      this.#sentOfFirst += piece.length
      const fin = this.#sentOfFirst === message.length
      if (fin) {
        this.#messages.shift()
        this.#sentOfFirst = 0
      }
      if (this.#underWayBytes === 0) this.#progressAt = performance.now()
      this.#unsentBytes -= piece.length
      this.#underWayBytes += piece.length
      this.#socket.send(piece, { binary: false, fin }, (error) => {
        this.#underWayBytes -= piece.length
        this.#progressAt = performance.now()
        if (!error) this.#sendPieces()
      })
    }
  }
}
