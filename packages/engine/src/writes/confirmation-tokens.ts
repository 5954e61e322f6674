import { randomUUID } from 'node:crypto'
import type { TagValue } from '@zelmora/plugin-api'
import type { Clock } from '../base/clock.ts'
import { clip } from '../base/text.ts'
import { jsonText } from './audit-meta.ts'
import type { WriteRefusal } from './write-request.ts'

export const CONFIRM_TTL_MS = 30_000
const CONFIRM_MAX_PER_SESSION = 32

/** What an operator confirmed. */
interface Confirmation {
  sessionId: number
  user: string
  tag: string
  /** In the tag's data type. */
  value: TagValue
  /** What the tag held when the operator was asked. */
  expectedOld: TagValue
}

interface OpenConfirmation extends Confirmation {
  /** Monotonic time from which on the confirmation no longer counts. */
  endsAt: number
}

/** A write that presents a confirmation. */
interface PresentedWrite extends Omit<Confirmation, 'expectedOld'> {
  /** The old value as the client sent it. */
  expectedOld: unknown
  current: TagValue
  deadband: number
}

/** The confirmations that operators were asked for and have not used yet. Each serves one attempt to write. */
export class ConfirmTokens {
  readonly #clock: Clock
  /** By token, in the order of issue. */
  readonly #open = new Map<string, OpenConfirmation>()

  constructor({ clock }: { clock: Clock }) {
    this.#clock = clock
  }

  get size(): number {
    return this.#open.size
  }

  /** `expiresAt` is wall time, for the client. */
  issue(confirmation: Confirmation): { token: string; expiresAt: number } {
    this.sweep()
    const ofSession = [...this.#open].filter(([, { sessionId }]) => sessionId === confirmation.sessionId)
    const surplus = Math.max(0, ofSession.length + 1 - CONFIRM_MAX_PER_SESSION)
    for (const [oldest] of ofSession.slice(0, surplus)) this.#open.delete(oldest)

    const token = randomUUID()
    this.#open.set(token, { ...confirmation, endsAt: this.#clock.monotonic() + CONFIRM_TTL_MS })
    return { token, expiresAt: this.#clock.now() + CONFIRM_TTL_MS }
  }

  /** Why the token does not confirm this write, or `undefined`. The token stays open. */
  refusalOf(token: string, write: PresentedWrite): WriteRefusal | undefined {
    const given = this.#open.get(token)
    const { tag } = write
    const invalid = (reason: string): WriteRefusal => ({
      code: 'confirm_invalid',
      error: `${tag}: the confirmation ${reason}`,
    })

    if (!given) return invalid('is unknown or was already used; confirm again')
    if (given.endsAt <= this.#clock.monotonic()) {
      return { code: 'confirm_expired', error: `${tag}: the confirmation expired; confirm again` }
    }
    if (given.sessionId !== write.sessionId || given.user !== write.user) {
      return invalid('belongs to another session')
    }
    if (given.tag !== tag) return invalid(`was given for ${given.tag}`)
    if (!sameValue(given.value, write.value)) {
      return invalid(`was given for the value ${shown(given.value)}, not ${shown(write.value)}`)
    }
    const before = given.expectedOld
    if (!sameValue(before, write.expectedOld)) {
      return invalid(`was given with the old value ${shown(before)}, not ${shown(write.expectedOld)}`)
    }
    if (!sameValue(before, write.current, write.deadband)) {
      return {
        code: 'confirm_changed',
        error:
          `${tag} changed from ${shown(before)} to ${shown(write.current)} since you confirmed; ` +
          'check the value and confirm again',
      }
    }
    return undefined
  }

  take(token: string): void {
    this.#open.delete(token)
  }

  dropSession(sessionId: number): void {
    for (const [token, given] of this.#open) if (given.sessionId === sessionId) this.#open.delete(token)
  }

  /** Forgets all confirmations: what was confirmed for one project says nothing about the next. */
  dropAll(): void {
    this.#open.clear()
  }

  sweep(): void {
    const now = this.#clock.monotonic()
    for (const [token, { endsAt }] of this.#open) if (endsAt <= now) this.#open.delete(token)
  }
}

function sameValue(a: unknown, b: unknown, tolerance = 0): boolean {
  if (Object.is(a, b)) return true
  return typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) <= tolerance
}

function shown(value: unknown): string {
  return clip(typeof value === 'number' ? String(value) : jsonText(value))
}
