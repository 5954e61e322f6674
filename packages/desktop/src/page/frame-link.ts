/**
 * The length of a part, in UTF-16 units. A single message of some 100 MB would end the page process for want of memory.
 */
const PART_LENGTH = 2 ** 20
/** So much may be sent before the other end confirms it. */
const MAX_UNCONFIRMED = 8 * PART_LENGTH
/** When more waits, the other end hangs. Of a long frame only the last part counts, since it may take its time. */
const MAX_WAITING = 64 * PART_LENGTH

interface FrameLinkOptions {
  /** Carries one text of the link to its other end, in order. */
  post(text: string): void
  deliver(frame: string): void
  /** The other end does not take anything any more. */
  stuck?(): void
}

/**
 * Carries texts of any length over a channel that takes only short ones. Each text on the way begins with its kind:
 * "+" more parts follow, "." the frame ends here, "k" so much was received.
 */
export class FrameLink {
  readonly #options: FrameLinkOptions
  #waiting: string[] = []
  #waitingLength = 0
  #unconfirmed = 0
  #received = 0
  #parts: string[] = []

  constructor(options: FrameLinkOptions) {
    this.#options = options
  }

  send(frame: string): void {
    if (this.#waitingLength > MAX_WAITING) {
      this.#options.stuck?.()
      return
    }
    let start = 0
    while (frame.length - start > PART_LENGTH) {
      const end = cutBefore(frame, start + PART_LENGTH)
      this.#queue(`+${frame.slice(start, end)}`)
      start = end
    }
    this.#queue(`.${start === 0 ? frame : frame.slice(start)}`)
    this.#flush()
  }

  receive(text: string): void {
    if (text[0] === 'k') {
      this.#unconfirmed -= Number(text.slice(1))
      this.#flush()
      return
    }
    this.#received += text.length
    if (this.#received >= PART_LENGTH) {
      this.#options.post(`k${this.#received}`)
      this.#received = 0
    }
    this.#parts.push(text.slice(1))
    if (text[0] !== '.') return
    const frame = this.#parts.length === 1 ? this.#parts[0]! : this.#parts.join('')
    this.#parts = []
    this.#options.deliver(frame)
  }

  #queue(text: string): void {
    this.#waiting.push(text)
    this.#waitingLength += countedLength(text)
  }

  #flush(): void {
    while (this.#unconfirmed < MAX_UNCONFIRMED) {
      const text = this.#waiting.shift()
      if (text === undefined) return
      this.#unconfirmed += text.length
      this.#waitingLength -= countedLength(text)
      this.#options.post(text)
    }
  }
}

function countedLength(text: string): number {
  return text[0] === '.' ? text.length : 0
}

/** Where to cut a text: never between the two halves of a character, which would not survive the way. */
function cutBefore(text: string, index: number): number {
  const code = text.charCodeAt(index)
  return code >= 0xdc00 && code <= 0xdfff ? index - 1 : index
}
