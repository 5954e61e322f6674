import type { WebSocket } from 'ws'

/** So much may wait for a client that reads nothing. */
const MOST_UNREAD_BYTES = 64 * 1024 * 1024
/** While more than this waits for all clients together, none may read nothing for long. */
const MOST_OF_ALL_BYTES = 4 * MOST_UNREAD_BYTES
/** So much may wait behind the message that is being sent, for a client that reads, but slower than events come. */
const MOST_BEHIND_BYTES = 4 * MOST_UNREAD_BYTES
/**
 * Messages go to the socket in pieces of this size: each piece that has gone shows that the client reads, however long
 * the whole message takes. Behind a slow line, a piece takes some seconds.
 */
const PIECE_BYTES = 32 * 1024
const PATIENCE_MS = 10_000
/** While more than this waits for a client, it has better things to do than to ask. */
const READ_SOON_BYTES = 2 * 1024 * 1024

/** What waits for all clients together. */
let waitingForAll = 0

/** Sends a client its messages, in order, and ends its connection when they would fill the memory. */
export class ClientOutput {
  readonly #socket: WebSocket
  readonly #onRead: () => void
  readonly #patienceMs: number
  /** Messages that the socket has not got yet; of the first, some pieces may have gone. */
  readonly #waiting: Buffer[] = []
  #sentOfFirst = 0
  #waitingBytes = 0
  #pieceUnderWay = false
  #progressAt = 0
  /** Called once little waits. */
  readonly #patient: (() => void)[] = []

  /** `onRead` is called for each piece of a long message that has gone. */
  constructor(socket: WebSocket, onRead: () => void, patienceMs = PATIENCE_MS) {
    this.#socket = socket
    this.#onRead = onRead
    this.#patienceMs = patienceMs
    socket.once('close', () => {
      this.#count(-this.#waitingBytes)
      this.#tellPatient()
    })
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
      this.#count(message.length)
      this.#sendPiece()
    }
  }

  /** Completes once little waits for the client, or its connection has ended. */
  async caughtUp(): Promise<void> {
    if (this.#waitingBytes > READ_SOON_BYTES) await new Promise<void>((goOn) => this.#patient.push(goOn))
  }

  #count(bytes: number): void {
    this.#waitingBytes += bytes
    waitingForAll += bytes
  }

  #tellPatient(): void {
    for (const goOn of this.#patient.splice(0)) goOn()
  }

  #isHopeless(): boolean {
    const most = waitingForAll > MOST_OF_ALL_BYTES ? READ_SOON_BYTES : MOST_UNREAD_BYTES
    if (this.#waitingBytes <= most) return false
    const restOfFirst = this.#waiting[0]!.length - this.#sentOfFirst
    if (this.#waitingBytes - restOfFirst > MOST_BEHIND_BYTES) return true
    return performance.now() - this.#progressAt > this.#patienceMs
  }

  #sendPiece(): void {
    const [message] = this.#waiting
    if (!message || this.#pieceUnderWay) return
    const piece = message.subarray(this.#sentOfFirst, this.#sentOfFirst + PIECE_BYTES)
    this.#sentOfFirst += piece.length
    this.#count(-piece.length)
    const fin = this.#sentOfFirst === message.length
    if (fin) {
      this.#waiting.shift()
      this.#sentOfFirst = 0
    }
    this.#pieceUnderWay = true
    this.#socket.send(piece, { binary: false, fin }, (error) => {
      this.#pieceUnderWay = false
      this.#progressAt = performance.now()
      this.#onRead()
      if (!error) this.#sendPiece()
      if (this.#waitingBytes <= READ_SOON_BYTES) this.#tellPatient()
    })
  }
}
