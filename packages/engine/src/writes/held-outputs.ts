import { randomUUID } from 'node:crypto'
import type { HeldEvent, OpenHold, ReleaseReason } from '@zelmora/plugin-api'
import { messageOf, within } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import { type Clock, LONGEST_TIMER_MS } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { DriverProcess } from '../connections/driver-process.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { HELD_RELEASE_FAILED } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { newCorrelationId } from './audit-meta.ts'
import { type HeldOutputNote, HeldOutputNotes } from './held-output-notes.ts'
import { outputPlace } from './output-place.ts'
import { type Ending, NO_SESSION, type Output, OutputsLeftOn } from './outputs-left-on.ts'
import type { WritePath } from './write-path.ts'
import type { WriteRequest } from './write-request.ts'

const HOLD_HEARTBEAT_MS = 3000
/** Waits before the second to the eighth attempt to write a safe value. */
const RELEASE_RETRY_MS = [250, 500, 1000, 2000, 4000, 5000, 5000]
/** The host ends an engine that takes longer than 5 s to stop, and the stores have to be closed in that time. */
const STOP_WAIT_MS = 2000
/** The heartbeats are checked twice a second; a check this long after the last one comes from a blocked engine. */
const LATE_CHECK_MS = 1000

interface HeldOutputsParts {
  options: Pick<EngineOptions, 'holdHeartbeatMs'>
  clock: Clock
  log: Pick<SystemLog, 'log' | 'sink' | 'event'>
  stores: { db: Database }
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'definition' | 'list' | 'set'>
  drivers: { get(connectionId: string): Pick<DriverProcess, 'status'> | undefined }
  sessions: Pick<ClientSessions, 'find' | 'sessionUser'>
  events: Pick<ClientEvents, 'send'>
  writes: Pick<WritePath, 'writeTag' | 'releaseWrite' | 'refuseWrite'>
}

interface HoldStart extends Pick<Ending, 'kind' | 'sessionId' | 'safeValue'> {
  /** Writes the on value. */
  request: WriteRequest
  /** Of a hold the shortest on-time, 0 for none; of a pulse its length. */
  pulseMs: number
  maxHoldMs: number | null
}

interface Hold extends HoldStart {
  holdId: string
  output: Output
  /** The start in wall time, which clients are told, and in monotonic time, by which the hold ends. */
  since: number
  startedAt: number
  /** How long after its start the hold ends by itself. */
  endsAfterMs?: number | undefined
  timer?: NodeJS.Timeout | undefined
  /** The output was on before this hold and nobody else returns it: a refused start then has to. */
  inherited: boolean
}

/**
 * Owns every output that is on only while an operator holds it, and every pulse: whatever happens to the client, the
 * user, the project or the device, the output goes back to its safe value, or an alarm says that it did not.
 */
export class HeldOutputs {
  readonly #parts: HeldOutputsParts
  readonly #active = new Map<string, Hold>()
  /** The ends that are still being written. */
  readonly #ending = new Map<Ending, Promise<void>>()
  /** Every output that somebody still has to switch off, so that also the next run of the engine can do it. */
  readonly #notes: HeldOutputNotes
  /** The outputs that the alarm names: those of an earlier run, and those whose end could not be written. */
  readonly #leftOn: OutputsLeftOn
  /** The last write of each tag: a safe value never overtakes the on value that it ends. */
  readonly #lastWrites = new Map<string, Promise<unknown>>()
  /** Ends the waits between attempts. */
  readonly #wakeUps = new Set<() => void>()
  /** From the moment a project is taken down until the tags of the next one are there. */
  #closed = false
  #checkedAt = Number.POSITIVE_INFINITY

  constructor(parts: HeldOutputsParts) {
    this.#parts = parts
    this.#notes = new HeldOutputNotes(parts)
    this.#leftOn = new OutputsLeftOn(parts)
    for (const note of this.#notes.all()) {
      this.#leftOn.add(endingOf(note), 'restart', true)
      parts.log.log(
        'warn',
        `${note.tag}: may still be on since ${note.user} held it; ` +
          'its safe value is written as soon as its connection works',
      )
    }
  }

  get heartbeatMs(): number {
    return this.#parts.options.holdHeartbeatMs ?? HOLD_HEARTBEAT_MS
  }

  /** Switches the output on. The caller has checked the on value and the safe value. */
  async start(start: HoldStart): Promise<{ holdId: string; since: number }> {
    this.#refuseWhileClosed(start.request)
    const { clock } = this.#parts
    const { request } = start
    const replaced = this.#activeOn(request.tag).filter(({ sessionId }) => sessionId === start.sessionId)
    for (const hold of replaced) this.#forget(hold)
    const hold: Hold = {
      ...start,
      holdId: randomUUID(),
      output: this.#outputOf(request.tag),
      since: clock.now(),
      startedAt: clock.monotonic(),
      inherited: replaced.length > 0,
    }
    this.#active.set(hold.holdId, hold)
    const { actor, source } = request
    const { holdId, output, safeValue } = hold
    this.#notes.add({ ...output, holdId, safeValue, user: actor.user, station: actor.station, source })

    const failure = await this.#switchOn(hold)
    if (failure !== undefined) throw new RpcError('write_failed', failure)
    if (this.#active.has(hold.holdId)) {
      if (hold.kind === 'pulse') this.#schedule(hold, hold.pulseMs, 'pulse')
      else if (hold.maxHoldMs !== null) this.#schedule(hold, hold.maxHoldMs, 'max_hold')
    }
    return { holdId: hold.holdId, since: hold.since }
  }

  /** The operator lets go. Pulses end by themselves. Answers how many holds that concerns. */
  release(sessionId: number, which: { holdId: string } | { tag: string }): number {
    const matching = this.#ofSession(sessionId).filter(
      ({ kind, holdId, request }) =>
        kind === 'hold' && ('holdId' in which ? holdId === which.holdId : request.tag === which.tag),
    )
    for (const hold of matching) {
      if (this.#parts.clock.monotonic() < hold.startedAt + hold.pulseMs) {
        this.#schedule(hold, hold.pulseMs, 'release')
      } else {
        this.#end(hold, 'release')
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
   * Ends everything and lets nothing begin until `reapply`. Completes when every output has had its attempt; when the
   * engine stops, after two seconds at the latest.
   */
  async releaseEverything(reason: 'unload' | 'stop'): Promise<number> {
    // The next project may not know them.
    this.returnLeftOn()
    this.#closed = true
    const holds = [...this.#active.values()]
    for (const hold of holds) this.#end(hold, reason)
    for (const wakeUp of this.#wakeUps) wakeUp()
    const allEnded = Promise.all(this.#ending.values())
    if (reason === 'unload') {
      await allEnded
      return holds.length
    }

    await within(STOP_WAIT_MS, allEnded)
    for (const hold of this.#ending.keys()) {
      this.#addFailed(hold, reason)
      this.#logLost(hold, reason, 1, 'no answer while the engine stops')
    }
    return holds.length
  }

  /** The tags of the next project are there. */
  reapply(): void {
    this.#closed = false
    this.#leftOn.findTags()
    this.#reportFailed()
  }

  /**
   * The next project stays. Until then the one before may come back, with the outputs that it could not switch off. A
   * later start can do something about what is missing now, unless it is gone for good.
   */
  reportRemovedOutputs(forGood: boolean): void {
    for (const { ending } of this.#leftOn.reportGone(forGood)) this.#notes.remove(ending.output)
    this.#reportFailed()
  }

  /** Called twice a second: what was left on goes off as soon as its device can be reached. */
  returnLeftOn(): void {
    this.#notes.removeObsolete()
    if (this.#closed) return
    for (const left of this.#leftOn.within()) {
      const { tag } = left.ending.request
      if (this.#driverStatus(tag) !== 'connected') left.isDue = true
      else if (left.isDue && !this.#isInHand(tag)) {
        // A device that was there for all attempts is not asked again.
        left.isDue = false
        void this.#return(left.ending, left.reason)
      }
    }
  }

  /** Called twice a second: a client that has gone silent no longer holds anything. */
  checkHeartbeats(): void {
    const { clock, log, sessions } = this.#parts
    const now = clock.monotonic()
    const late = now - this.#checkedAt > LATE_CHECK_MS
    // After a late check the next one counts in any case, so that an overloaded engine still ends holds.
    this.#checkedAt = late ? Number.POSITIVE_INFINITY : now
    // The clients' requests were held up as well and are waiting to be read.
    if (late) return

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

  /** Whoever wrote the tag: its value is now one that somebody wanted. */
  noteWriteOk(tag: string): void {
    const written = this.#leftOn.on(tag)
    if (written.length === 0) return
    for (const left of written) {
      this.#leftOn.remove(left)
      this.#dropNote(left.ending)
    }
    this.#reportFailed()
  }

  #outputOf(tag: string): Output {
    const { state, tags } = this.#parts
    const definition = tags.definition(tag)
    const place = definition && outputPlace(definition, state.running?.connections ?? [])
    return { tag, place: place ?? '' }
  }

  /** Whether the tag is held, or its safe value on the way. */
  #isInHand(tag: string): boolean {
    const isOn = ({ request }: Ending) => request.tag === tag
    return [...this.#active.values()].some(isOn) || [...this.#ending.keys()].some(isOn)
  }

  /** Of the device that takes the tag's values; a memory tag can always be written. */
  #driverStatus(tag: string): DriverProcess['status'] | undefined {
    const source = this.#parts.tags.definition(tag)?.source
    if (source?.type === 'device') return this.#parts.drivers.get(source.connectionId)?.status
    return source && 'connected'
  }

  /** Nobody has to switch the output off any more, unless somebody has. */
  #dropNote({ output: { tag, place } }: Ending): void {
    const concerns = ({ output }: Ending) => output.tag === tag && output.place === place
    const others = [...this.#active.values(), ...this.#ending.keys(), ...this.#leftOn.endings()]
    if (!others.some(concerns)) this.#notes.remove({ tag, place })
  }

  #ofSession(sessionId: number): Hold[] {
    return [...this.#active.values()].filter((hold) => hold.sessionId === sessionId)
  }

  #activeOn(tag: string): Hold[] {
    return [...this.#active.values()].filter(({ request }) => request.tag === tag)
  }

  #refuseWhileClosed(request: WriteRequest): void {
    if (!this.#closed) return
    const error = `${request.tag}: nothing can be held while the project changes or the engine stops`
    this.#parts.writes.refuseWrite(request, { refusal: { code: 'busy', error } })
  }

  /** Answers why the device did not take the on value. A refusal is thrown. */
  async #switchOn(hold: Hold): Promise<string | undefined> {
    const { request } = hold
    let sent = false
    try {
      const { error } = await this.#inTurn(request.tag, () => {
        this.#refuseWhileClosed(request)
        sent = this.#driverStatus(request.tag) !== undefined
        return this.#parts.writes.writeTag(request)
      })
      if (error !== undefined) this.#giveUp(hold, sent)
      return error
    } catch (error) {
      const refused = error instanceof RpcError
      this.#giveUp(hold, !refused)
      if (refused) throw error
      return messageOf(error)
    }
  }

  /** The hold did not begin. Only what may have reached the device, or was on before, has to be switched off. */
  #giveUp(hold: Hold, sent: boolean): void {
    if (sent || hold.inherited) this.#end(hold, 'hold_failed')
    else if (this.#forget(hold)) this.#dropNote(hold)
  }

  /** Runs the writes of one tag one after another. */
  #inTurn<Result>(tag: string, write: () => Promise<Result>): Promise<Result> {
    const result = (this.#lastWrites.get(tag) ?? Promise.resolve()).then(write)
    const settled = result
      .catch(() => {})
      .then(() => {
        if (this.#lastWrites.get(tag) === settled) this.#lastWrites.delete(tag)
      })
    this.#lastWrites.set(tag, settled)
    return result
  }

  /** Ends the hold so long after its start. An earlier end stays: no limit may prolong what was let go. */
  #schedule(hold: Hold, afterMs: number, reason: ReleaseReason): void {
    if (hold.endsAfterMs !== undefined && hold.endsAfterMs <= afterMs) return
    clearTimeout(hold.timer)
    hold.endsAfterMs = afterMs
    const elapsed = this.#parts.clock.monotonic() - hold.startedAt
    this.#endIn(hold, Math.max(0, afterMs - elapsed), reason)
  }

  #endIn(hold: Hold, ms: number, reason: ReleaseReason): void {
    const later = ms - LONGEST_TIMER_MS
    hold.timer = setTimeout(
      () => (later > 0 ? this.#endIn(hold, later, reason) : this.#end(hold, reason)),
      Math.min(ms, LONGEST_TIMER_MS),
    ).unref()
  }

  #endSession(sessionId: number, reason: ReleaseReason): number {
    const holds = this.#ofSession(sessionId)
    for (const hold of holds) this.#end(hold, reason)
    return holds.length
  }

  /** Drops the hold without a write. Answers whether it was still active. */
  #forget(hold: Hold): boolean {
    clearTimeout(hold.timer)
    return this.#active.delete(hold.holdId)
  }

  #end(hold: Hold, reason: ReleaseReason): void {
    if (this.#forget(hold)) void this.#return(hold, reason)
  }

  #return(hold: Ending, reason: ReleaseReason): Promise<void> {
    const returned = this.#writeSafeValue(hold, reason).finally(() => {
      this.#ending.delete(hold)
      this.#dropNote(hold)
    })
    this.#ending.set(hold, returned)
    return returned
  }

  async #writeSafeValue(hold: Ending, reason: ReleaseReason): Promise<void> {
    const { log } = this.#parts
    const { tag, actor } = hold.request
    for (let attempt = 1; ; attempt += 1) {
      const { failure, refused } = await this.#tryRelease(hold, reason)
      if (attempt === 1) this.#notify(hold, reason, failure === undefined)
      if (failure === undefined) {
        if (attempt > 1) {
          const release = `release of ${actor.user}, ${reason}`
          log.log('info', `${tag}: safe value written after ${attempt} attempts (${release})`)
        }
        return
      }

      const wait = RELEASE_RETRY_MS[attempt - 1]
      const givesUp = wait === undefined || refused || this.#closed
      if (givesUp || attempt > 1) this.#addFailed(hold, reason)
      if (givesUp) {
        this.#logLost(hold, reason, attempt, failure)
        return
      }
      log.log('warn', `${tag}: safe-value write failed (${failure}); retrying`)
      await this.#pause(wait)

      if (this.#closed) {
        this.#addFailed(hold, reason)
        log.log(
          'error',
          `${tag}: safe-value retry stopped (project unloaded / engine stopping) after ${attempt} failed attempt(s)`,
        )
        return
      }
      const heldAgain = this.#activeOn(tag)
      if (heldAgain.length > 0) {
        // The duty passes to whoever holds the tag now, also if that start is refused yet.
        for (const next of heldAgain) next.inherited = true
        log.log('warn', `${tag}: safe-value retry stopped: the tag is held again`)
        return
      }
    }
  }

  async #tryRelease(hold: Ending, reason: ReleaseReason): Promise<{ failure?: string; refused?: boolean }> {
    const { holdId, safeValue } = hold
    const { tag, actor, source } = hold.request
    const request: WriteRequest = {
      tag,
      value: safeValue,
      actor,
      source,
      reason: `release of ${actor.user} (${reason})`,
      correlationId: newCorrelationId(),
    }
    try {
      const release = { reason, holdId, of: actor.user }
      const result = await this.#inTurn(tag, () => this.#parts.writes.releaseWrite(request, release))
      return result.ok ? {} : { failure: result.error }
    } catch (error) {
      return { failure: messageOf(error), refused: error instanceof RpcError }
    }
  }

  #notify(hold: Ending, reason: ReleaseReason, ok: boolean): void {
    const { events, log, sessions } = this.#parts
    const { holdId, kind } = hold
    const { tag } = hold.request
    const event: HeldEvent = { holdId, tag, kind, state: 'released', reason, ok }
    try {
      const session = sessions.find(hold.sessionId)
      if (session) events.send(session, 'held', event)
    } catch (error) {
      log.log('warn', `${tag}: held event not delivered: ${messageOf(error)}`)
    }
  }

  #pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const wakeUp = () => {
        clearTimeout(timer)
        this.#wakeUps.delete(wakeUp)
        resolve()
      }
      const timer = setTimeout(wakeUp, ms).unref()
      this.#wakeUps.add(wakeUp)
    })
  }

  #logLost(hold: Ending, reason: ReleaseReason, attempts: number, failure: string): void {
    const { tag, actor } = hold.request
    this.#parts.log.log(
      'error',
      `${tag}: the safe value ${JSON.stringify(hold.safeValue)} could not be written ` +
        `(release of ${actor.user}, ${reason}; ${attempts} attempt(s)): ${failure}. ` +
        'Check the device: the output may still be on.',
    )
  }

  #addFailed(ending: Ending, reason: ReleaseReason): void {
    const { tag } = ending.request
    if (this.#leftOn.on(tag).length > 0) return
    this.#leftOn.add(ending, reason, this.#driverStatus(tag) !== 'connected')
    this.#reportFailed()
  }

  #reportFailed(): void {
    const { clock, tags } = this.#parts
    const names = this.#leftOn.names().join(', ').slice(0, 200)
    tags.set(HELD_RELEASE_FAILED, { v: names !== '', q: 'good', ts: clock.now(), sub: names || undefined })
  }
}

function endingOf({ tag, place, holdId, safeValue, user, station, source }: HeldOutputNote): Ending {
  const request = { tag, actor: { user, station }, source }
  return { holdId, kind: 'hold', sessionId: NO_SESSION, safeValue, output: { tag, place }, request }
}
