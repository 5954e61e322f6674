import { WRITE_MUST_START_MS } from '@zelmora/plugin-api'
import type { Clock } from '../base/clock.ts'
import { isOff, type WriteRefusal, type WriteRequest, type WriteResult } from './write-request.ts'

/** So many writes of one script are under way on a connection: a "Stop" that comes now waits for no more of them. */
const MOST_UNDER_WAY = 2
/** Behind one server there may be several devices. One that does not answer holds up writes to the others for so long. */
const LONGEST_TURN_MS = 500

/** Carries the write out, or records why that is not done. */
type Carry = (refusal?: WriteRefusal) => Promise<WriteResult>

interface WaitingWrite {
  request: WriteRequest
  since: number
  carry: Carry
}

/** What one script has to write to one connection. */
interface Line {
  underWay: number
  waiting: WaitingWrite[]
  /** When the connection last took a value, in monotonic time. */
  takenAt: number
}

/**
 * The writes of scripts to devices. A script may write hundreds of tags at once: here they wait for their turn, so that
 * the device is free for what somebody presses meanwhile.
 */
export class ScriptWrites {
  readonly #clock: Pick<Clock, 'monotonic'>
  readonly #lines = new Map<string, Line>()

  constructor({ clock }: { clock: Pick<Clock, 'monotonic'> }) {
    this.#clock = clock
  }

  /** `isPolled`: the connection leads to one device, which does one thing after another. */
  add(
    request: WriteRequest,
    { id, isPolled }: { id: string; isPolled: boolean },
    write: Carry,
  ): Promise<WriteResult> {
    const key = `${id} ${request.source.scriptId}`
    const since = this.#clock.monotonic()
    const line = this.#lines.get(key) ?? { underWay: 0, waiting: [], takenAt: since }
    this.#lines.set(key, line)
    return new Promise((resolve) => {
      const carry: Carry = (refusal) => {
        const result = write(refusal)
        resolve(result)
        return result
      }
      line.waiting.push({ request, since, carry })
      this.#goOn(key, line, isPolled)
    })
  }

  /** The scripts end. What switches something off is written now, and nothing else begins. */
  end(): void {
    for (const { waiting } of this.#lines.values()) {
      for (const { request, carry } of waiting.splice(0)) {
        const reason = 'not written, since the project of the script has ended'
        carry(isOff(request.value) ? undefined : tooLate(request, reason)).catch(() => {})
      }
    }
  }

  #goOn(key: string, line: Line, isPolled: boolean): void {
    while (line.underWay < MOST_UNDER_WAY && line.waiting.length > 0) {
      const next = line.waiting.shift()!
      const refusal = this.#refusalOf(next, line)
      if (refusal) {
        next.carry(refusal).catch(() => {})
        continue
      }
      line.underWay += 1
      let isUnderWay = true
      const end = () => {
        clearTimeout(timer)
        if (!isUnderWay) return
        isUnderWay = false
        line.underWay -= 1
        this.#goOn(key, line, isPolled)
      }
      const timer = isPolled ? undefined : setTimeout(end, LONGEST_TURN_MS).unref()
      next
        .carry()
        .then(({ ok }) => {
          if (ok) line.takenAt = this.#clock.monotonic()
        })
        .then(end, end)
    }
    if (line.underWay === 0) this.#lines.delete(key)
  }

  #refusalOf({ request, since }: WaitingWrite, { takenAt, waiting }: Line): WriteRefusal | undefined {
    const now = this.#clock.monotonic()
    if (now - since <= WRITE_MUST_START_MS) return undefined
    if (waiting.some((later) => later.request.tag === request.tag)) {
      return tooLate(request, 'passed over, since the script has written it again meanwhile')
    }
    // Nothing may begin to move after an outage that was to begin before it.
    if (now - takenAt <= WRITE_MUST_START_MS || isOff(request.value)) return undefined
    return tooLate(request, 'not written, since its device took nothing for too long')
  }
}

function tooLate({ tag }: WriteRequest, reason: string): WriteRefusal {
  return { code: 'too_late', error: `${tag}: ${reason}` }
}
