import type { WebSocket } from 'ws'

/** So much may wait for a client that reads nothing. */
const MOST_UNREAD_BYTES = 64 * 1024 * 1024
/** So much may wait behind the message that is being sent, for a client that reads, but slower than events come. */
const MOST_BEHIND_BYTES = 4 * MOST_UNREAD_BYTES
/**
 * Messages go to the socket in pieces of this size: each piece that has gone shows that the client reads, however long
 * the whole message takes.
 */
const PIECE_BYTES = 256 * 1024
const PATIENCE_MS = 10_000
/** While more than this waits for a client, it has better things to do than to ask. */
const READ_SOON_BYTES = 2 * 1024 * 1024

/** Sends a client its messages, in order, and ends its connection when they would fill the memory. */
export class ClientOutput {
  readonly #socket: WebSocket
  readonly #patienceMs: number
  /** Messages that the socket has not got yet; of the first, some pieces may have gone. */
  readonly #waiting: Buffer[] = []
  #sentOfFirst = 0
  #waitingBytes = 0
  #pieceUnderWay = false
  #progressAt = 0
  #hasCaughtUp: (() => void) | undefined

  constructor(socket: WebSocket, patienceMs = PATIENCE_MS) {
    this.#socket = socket
    this.#patienceMs = patienceMs
  }

  send(message: Buffer): void {
    const socket = this.#socket
    if (socket.readyState !== socket.OPEN) return
    if (this.#waiting.length === 0 && socket.bufferedAmount + message.length <= PIECE_BYTES) {
      socket.send(message, { binary: false })
    } else if (this.#isHopeless()) {
      socket.terminate()
    } else {
      if (this.#waiting.length === 0) this.#progressAt = performance.now()
      this.#waiting.push(message)
      this.#waitingBytes += message.length
      this.#sendPiece()
    }
  }

  /** Completes once little waits for the client, or its connection has ended. Only one caller may wait. */
  async caughtUp(): Promise<void> {
    if (this.#isBehind()) await new Promise<void>((resolve) => (this.#hasCaughtUp = resolve))
  }

  #isBehind(): boolean {
    const socket = this.#socket
    return socket.readyState === socket.OPEN && this.#waitingBytes > READ_SOON_BYTES
  }

  #isHopeless(): boolean {
    if (this.#waitingBytes <= MOST_UNREAD_BYTES) return false
    const restOfFirst = this.#waiting[0]!.length - this.#sentOfFirst
    if (this.#waitingBytes - restOfFirst > MOST_BEHIND_BYTES) return true
    return performance.now() - this.#progressAt > this.#patienceMs
  }

  #sendPiece(): void {
    const [message] = this.#waiting
    if (!message || this.#pieceUnderWay) return
    const piece = message.subarray(this.#sentOfFirst, this.#sentOfFirst + PIECE_BYTES)
    this.#sentOfFirst += piece.length
    this.#waitingBytes -= piece.length
    const fin = this.#sentOfFirst === message.length
    if (fin) {
      this.#waiting.shift()
      this.#sentOfFirst = 0
    }
    this.#pieceUnderWay = true
    this.#socket.send(piece, { binary: false, fin }, (error) => {
      this.#pieceUnderWay = false
      this.#progressAt = performance.now()
      if (!error) this.#sendPiece()
      if (!this.#isBehind()) this.#hasCaughtUp?.()
    })
  }
}
