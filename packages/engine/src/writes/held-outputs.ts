/**
 * When does an output go off, whoever has switched it on?
 *
 * - One that an operator holds goes back to its safe value when it is let go, and a pulse after its time. Both do so, too,
 *   when the client, the user or the project is gone.
 * - What a button or a screen was to set back by itself goes off when its client is gone or the station stops, and at a
 *   deploy that takes the output away (`element-endings.ts`, `ending-scripts.ts`).
 * - What a script has on goes off when its project ends (`scripts/project-end.ts`).
 * - An "off" that its device has not taken, whoever has asked for it, is written again from here until it has, or until
 *   somebody has set the output since. If that takes long, an alarm names the output.
 * - While the engine hangs or has ended, the process of the driver switches off what operators hold
 *   (`entrusted-outputs.ts`).
 */

import { randomUUID } from 'node:crypto'
import { messageOf } from '@zelmora/basics'
import type { OpenHold, ReleaseReason, TagValue } from '@zelmora/plugin-api'
import { RpcError } from '../base/errors.ts'
import { after } from '../base/timers.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { HeldOutputWrites, type HeldOutputWritesParts, NO_SESSION } from './held-output-writes.ts'
import { type Duty, type Ending, noteOf, OutputDuties, type OutputDutiesParts } from './output-duties.ts'
import type { WriteRequest, WriteResult } from './write-request.ts'

const HOLD_HEARTBEAT_MS = 3000

type HeldOutputsParts = OutputDutiesParts &
  HeldOutputWritesParts & {
    options: Pick<EngineOptions, 'holdHeartbeatMs'>
    sessions: Pick<ClientSessions, 'sessionUser'>
  }

interface HoldStart extends Omit<Ending, 'duty' | 'holdId'> {
  /** Writes the on value. */
  request: WriteRequest & { value: TagValue }
  /** The shortest time that a hold stays on, 0 for none, or the length of a pulse. */
  pulseMs: number
  maxHoldMs: number | null
}

interface Hold extends HoldStart, Ending {
  request: HoldStart['request']
  /** The start in wall time, which clients are told, and in monotonic time, by which the hold ends. */
  since: number
  startedAt: number
  /** How long after its start the hold ends by itself. */
  endsAfterMs?: number | undefined
  endTimer?: (() => void) | undefined
  /**
   * The output was already on when this hold began, and no earlier hold will switch it off: this one has to, even if
   * its own start is refused.
   */
  inherited: boolean
}

/** A write by others. */
interface FollowedWrite {
  tag: string
  write: Promise<WriteResult>
  isOver: boolean
}

/** Owns the holds and the pulses of all clients, and every "off" that its device has yet to take. */
export class HeldOutputs {
  readonly #parts: HeldOutputsParts
  readonly #active = new Map<string, Hold>()
  readonly #duties: OutputDuties
  readonly #writes: HeldOutputWrites
  /** In the order in which they began, from the first that is still under way. */
  readonly #followed = new Set<FollowedWrite>()

  constructor(parts: HeldOutputsParts) {
    this.#parts = parts
    this.#duties = new OutputDuties(parts)
    this.#writes = new HeldOutputWrites(parts, this.#duties)
  }

  get heartbeatMs(): number {
    return this.#parts.options.holdHeartbeatMs ?? HOLD_HEARTBEAT_MS
  }

  /** Switches the output on. The caller has checked the on value and the safe value. */
  async start(start: HoldStart): Promise<{ holdId: string; since: number }> {
    this.#writes.refuseWhileClosed(start.request)
    const { clock } = this.#parts
    const { request } = start
    const replaced = this.#ofSession(start.sessionId).filter((hold) => hold.request.tag === request.tag)
    const identified = { ...start, holdId: randomUUID() }
    const hold: Hold = {
      ...identified,
      duty: this.#duties.findOrCreate(identified, request.value),
      since: clock.now(),
      startedAt: clock.monotonic(),
      inherited: replaced.length > 0,
    }
    this.#active.set(hold.holdId, hold)
    hold.duty.holds.add(hold)
    for (const earlier of replaced) this.#forget(earlier)

    const failure = await this.#switchOn(hold)
    if (failure !== undefined) throw new RpcError('write_failed', failure)
    if (this.#active.has(hold.holdId)) {
      if (hold.kind === 'pulse') this.#schedule(hold, hold.pulseMs, 'pulse')
      else if (hold.maxHoldMs !== null) this.#schedule(hold, hold.maxHoldMs, 'max_hold')
    }
    return { holdId: hold.holdId, since: hold.since }
  }

  /**
   * The operator lets go: ends the holds that match, but no pulses, which end by themselves. Answers how many holds
   * matched.
   */
  release(
    sessionId: number,
    which: { holdId: string } | { tag: string },
    reason: ReleaseReason = 'release',
  ): number {
    const matching = this.#ofSession(sessionId).filter(
      ({ kind, holdId, request }) =>
        kind === 'hold' && ('holdId' in which ? holdId === which.holdId : request.tag === which.tag),
    )
    for (const hold of matching) {
      if (this.#parts.clock.monotonic() < hold.startedAt + hold.pulseMs) {
        this.#schedule(hold, hold.pulseMs, reason)
      } else {
        this.#end(hold, reason)
      }
    }
    return matching.length
  }

  /** Ends all holds and pulses of a session. Answers how many there were. */
  releaseHolds(session: Session, reason: ReleaseReason): number {
    const count = this.#endSession(session.id, reason)
    if (count > 0) {
      const user = this.#parts.sessions.sessionUser(session)
      this.#parts.log.log(
        'info',
        `${count} held output(s) of ${user} returned to their safe value (${reason})`,
      )
    }
    return count
  }

  /**
   * Ends all holds and lets nothing begin until `reapply`. Completes when there was an attempt to switch off each
   * output, and when the engine stops, after two seconds at the latest.
   */
  async releaseEverything(reason: 'unload' | 'stop'): Promise<number> {
    // Outputs that were left on get one more attempt, since the next project may not know them.
    this.returnLeftOn()
    const holds = [...this.#active.values()]
    for (const hold of holds) this.#end(hold, reason)
    await this.#writes.close(reason)
    return holds.length
  }

  /** Called when the tags of the next project are there: outputs can be held again. */
  reapply(): void {
    this.#writes.closed = false
    this.#followed.clear()
    this.#duties.findWriters()
  }

  /**
   * Tells of outputs that are still on and that the new project does not have. Called once that project is sure to
   * stay, since until then the one before may come back. After a deploy the outputs are gone `forGood`.
   */
  reportRemovedOutputs(forGood: boolean): void {
    this.#duties.reportGone(forGood)
  }

  /** Called twice a second: switches off what was left on, as soon as its device can be reached. */
  returnLeftOn(): void {
    this.#writes.returnLeftOn()
  }

  /** Called twice a second: ends the holds of clients that have gone silent. */
  async checkHeartbeats(): Promise<void> {
    const { clock, log, sessions } = this.#parts
    const now = clock.monotonic()
    // Clients are silent only if they have sent nothing: what arrived while the engine was held up is read first.
    await new Promise((resolve) => setImmediate(resolve))
    for (const sessionId of new Set(Array.from(this.#active.values(), ({ sessionId }) => sessionId))) {
      const session = sessions.find(sessionId)
      if (session && now - session.lastSeen <= this.heartbeatMs) continue
      const count = this.#endSession(sessionId, 'heartbeat')
      log.log(
        'warn',
        `session ${sessionId}: no heartbeat for ${this.heartbeatMs} ms; ` +
          `${count} held output(s) returned to their safe value`,
      )
    }
  }

  /** The driver has switched these outputs off by itself, since the engine was held up for too long. */
  endSwitchedOff(tags: readonly string[]): void {
    this.#parts.log.log('warn', `${tags.join(', ')}: switched off by the driver, as the engine was held up`)
    const isConcerned = ({ writer }: Duty) => writer !== undefined && tags.includes(writer)
    for (const hold of [...this.#active.values()]) if (isConcerned(hold.duty)) this.#end(hold, 'stalled')
    // Outputs that could not be switched off before get another attempt, since the device may take it now.
    for (const duty of this.#duties) if (isConcerned(duty)) duty.isDue = true
  }

  list(sessionId: number): OpenHold[] {
    return this.#ofSession(sessionId).map(({ holdId, request, kind, since, safeValue, endsAfterMs }) => ({
      holdId,
      tag: request.tag,
      kind,
      since,
      safeValue,
      releaseAt: endsAfterMs === undefined ? undefined : since + endsAfterMs,
    }))
  }

  /**
   * Somebody else writes the tag. Once the device has taken that value, it stays: the tag's output no longer has to be
   * switched off. Where the device has not taken an "off", it has to be from now on.
   */
  async followWrite(tag: string, write: Promise<WriteResult>): Promise<WriteResult> {
    const followed = { tag, write, isOver: false }
    this.#followed.add(followed)
    try {
      const result = await this.#duties.followWrite(tag, write)
      if (result.leftOn) void this.#switchOffLater(result.leftOn, followed)
      return result
    } finally {
      followed.isOver = true
      for (const oldest of this.#followed) {
        if (!oldest.isOver) break
        this.#followed.delete(oldest)
      }
    }
  }

  async #switchOffLater(request: WriteRequest & { value: TagValue }, followed: FollowedWrite): Promise<void> {
    // The next project may have another tag by this name.
    if (!this.#followed.has(followed)) return
    const { tag, value: safeValue } = request
    const hold = { holdId: randomUUID(), kind: 'hold', sessionId: NO_SESSION, safeValue, request } as const
    const duty = this.#duties.findOrCreate(hold, safeValue)
    const { state } = duty
    if (state !== 'off') return
    duty.expectOn(noteOf(hold), tag)
    duty.reason = 'release'
    this.#writes.delayAlarm(duty)
    // What somebody has set since stays.
    const all = [...this.#followed]
    const later = all.slice(all.indexOf(followed) + 1).filter((other) => this.#duties.covers(other.tag, tag))
    await Promise.allSettled(later.map(({ write }) => this.#duties.followWrite(tag, write)))
    if (duty.state === 'waiting') this.#writes.expectReturn(duty)
  }

  #ofSession(sessionId: number): Hold[] {
    return [...this.#active.values()].filter((hold) => hold.sessionId === sessionId)
  }

  /** Answers why the device did not take the on value, or `undefined`. A refusal is thrown. */
  async #switchOn(hold: Hold): Promise<string | undefined> {
    try {
      const { failure, sent } = await this.#writes.switchOn(hold)
      if (failure !== undefined) this.#giveUp(hold, sent)
      return failure
    } catch (error) {
      const refused = error instanceof RpcError
      this.#giveUp(hold, !refused)
      if (refused) throw error
      return messageOf(error)
    }
  }

  /**
   * The start of the hold failed. The output is switched off only if the on value may have reached the device, or if it
   * was on before.
   */
  #giveUp(hold: Hold, sent: boolean): void {
    if (sent || hold.inherited) this.#end(hold, 'hold_failed')
    else if (this.#forget(hold)) this.#duties.publish()
  }

  /**
   * Ends the hold so long after its start. An earlier end that is already set stays: no limit may prolong a hold that
   * was let go.
   */
  #schedule(hold: Hold, afterMs: number, reason: ReleaseReason): void {
    if (hold.endsAfterMs !== undefined && hold.endsAfterMs <= afterMs) return
    hold.endTimer?.()
    hold.endsAfterMs = afterMs
    const elapsed = this.#parts.clock.monotonic() - hold.startedAt
    hold.endTimer = after(Math.max(0, afterMs - elapsed), () => this.#end(hold, reason))
  }

  #endSession(sessionId: number, reason: ReleaseReason): number {
    const holds = this.#ofSession(sessionId)
    for (const hold of holds) this.#end(hold, reason)
    return holds.length
  }

  /** Drops the hold without a write. Answers whether it was still active. */
  #forget(hold: Hold): boolean {
    hold.endTimer?.()
    hold.duty.holds.delete(hold)
    return this.#active.delete(hold.holdId)
  }

  #end(hold: Hold, reason: ReleaseReason): void {
    if (this.#forget(hold)) this.#writes.switchOff(hold, reason)
  }
}
