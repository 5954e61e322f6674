/*
 * Turns client requests into tag reads, subscriptions, writes, confirmations and timed holds. A
 * write becomes a `WriteRequest` by way of `writeOf` and goes to the write path; `hold` and
 * `pulse` start from the same request, look up the button's own action and hand over to
 * `startHold`. A write that needs confirming takes two calls: `confirm.request` issues a token,
 * and `tags.write` brings it back with the old value. The handlers keep no state of their own;
 * subscriptions, tokens and holds live in the parts handed in.
 */
import { clamp, recordOf, roundHalfUp } from '@zelmora/basics'
import type {
  ConfirmRequestResult,
  HoldResult,
  PulseResult,
  TagView,
  WindowReleaseReason,
} from '@zelmora/plugin-api'
import { momentaryParams, type Tag, tagConfirmMode } from '@zelmora/project-schema'
import { RpcError } from '../../base/errors.ts'
import type { ClientEvents } from '../../sessions/client-events.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Session } from '../../sessions/session.ts'
import type { TagDB } from '../../tags/tag-database.ts'
import { newCorrelationId } from '../../writes/audit-meta.ts'
import { CONFIRM_TTL_MS, type ConfirmTokens } from '../../writes/confirmation-tokens.ts'
import type { HeldOutputs } from '../../writes/held-outputs.ts'
import { clickActionOf, startHold } from '../../writes/start-hold.ts'
import type { WritePath } from '../../writes/write-path.ts'
import type { WriteRequest, WriteSource } from '../../writes/write-request.ts'
import type { Asked, Methods } from '../method-table.ts'
import { listOf, meaningIf, numberOf, optStr, type Params, requireAtMost, textIf, textOf } from '../params.ts'

interface TagMethodsParts {
  tags: TagDB
  sessions: Pick<ClientSessions, 'all' | 'sessionActor'>
  events: Pick<ClientEvents, 'subscribe' | 'unsubscribe'>
  tokens: Pick<ConfirmTokens, 'issue'>
  writes: WritePath
  holds: HeldOutputs
}

/** The length of a pulse whose button does not give one. */
const PULSE_MS = { min: 50, max: 60_000, default: 500 }

/** So many tags one client may watch. */
const MOST_SUBSCRIPTIONS = 100_000
/** So many names that no tag has may all clients together watch, and each of them some in any case. */
const MOST_UNKNOWN = { all: 100_000, each: 1000 }

/** Why a window releases a held output by itself. */
const WINDOW_REASONS: readonly WindowReleaseReason[] = ['screen', 'blur', 'hidden', 'unmount']

/**
 * Reading tags and writing them. Whoever may look at the station may call the writing methods: the write itself is
 * checked against the rights for its tag.
 */
export function tagMethods(parts: TagMethodsParts): Methods {
  const { events, holds, sessions, tags } = parts
  return {
    'tags.list': {
      permission: 'view',
      run: () => tags.list().map((tag) => tagView(tag, tags)),
    },
    'tags.subscribe': {
      permission: 'view',
      run: (session, params) => {
        const names = namesOf(params)
        const added = names.filter((name) => !session.subs.has(name))
        const isUnknown = (name: string) => tags.get(name) === undefined
        // Checked before anything is subscribed, so a request that is too large changes nothing. A
        // name given twice in one request counts twice.
        requireAtMost(MOST_SUBSCRIPTIONS, session.subs.size + added.length, 'subscribed tags')
        // Names that no tag has are subscribed, too: the next project may define them. What is too many is left out,
        // since the tags beside them must have their values, and windows subscribe anew for a new project.
        let room = 0
        if (added.some(isUnknown)) {
          // With 4 sessions each has room for 25,000 unknown names; with 200 the share would be
          // 500, so the floor of 1000 applies. Unknown names that the session already watches are
          // then taken off.
          room = Math.max(MOST_UNKNOWN.each, MOST_UNKNOWN.all / [...sessions.all()].length)
          for (const name of session.subs) if (isUnknown(name)) room -= 1
        }
        // A known name passes before `room` is touched, so only unknown ones use it up. The share
        // may be a fraction: 33,333.3 for 3 sessions lets 33,333 names in, because the test asks
        // for at least 1.
        events.subscribe(
          session,
          added.filter((name) => !isUnknown(name) || room-- >= 1),
        )
        // Answers for all names asked for, not just the newly added ones, so a client that
        // subscribes again gets current values. Names without a value are missing from the answer.
        const values = names.flatMap((name) => {
          const value = tags.get(name)
          return value ? [[name, value] as const] : []
        })
        return Object.fromEntries(values)
      },
    },
    'tags.unsubscribe': {
      permission: 'view',
      run: (session, params) => {
        events.unsubscribe(session, namesOf(params))
        return true
      },
    },
    'tags.read': {
      permission: 'view',
      // Spreading `undefined` adds nothing, so an unknown name comes back as the bare `{ name }`
      // and the answer keeps the length and order of the request.
      run: (_session, params) => namesOf(params).map((name) => ({ name, ...tags.get(name) })),
    },
    'tags.write': { run: (...call) => write(parts, ...call) },
    'confirm.request': {
      permission: 'view',
      run: (session, params) => requestConfirmation(parts, session, params),
    },
    'tags.hold': { permission: 'view', run: (...call) => hold(parts, ...call) },
    'tags.pulse': { permission: 'view', run: (...call) => pulse(parts, ...call) },
    'tags.release': {
      run: (session, { holdId, name, reason }) => {
        // An id decides if there is one; a missing or empty id means a release by tag name. Either
        // way the session's own id goes along.
        const id = textIf(holdId)
        const which = id ? { holdId: id } : { tag: textOf(name) }
        return { released: holds.release(session.id, which, windowReason(reason)) }
      },
    },
    'tags.releaseAll': {
      run: (session, { reason }) => ({
        released: holds.releaseHolds(session, windowReason(reason) ?? 'client'),
      }),
    },
    'tags.holds': { run: (session) => holds.list(session.id) },
  }
}

/**
 * Anything outside the list gives `undefined`, so a client cannot bring in a reason of its own.
 * `tags.releaseAll` then puts 'client' in its place, while `tags.release` passes the `undefined`
 * on.
 */
function windowReason(reason: unknown): WindowReleaseReason | undefined {
  return WINDOW_REASONS.find((known) => known === reason)
}

/**
 * Fails if the list is missing. Entries are turned into text rather than refused, so 5 becomes
 * "5".
 */
function namesOf(params: Params): string[] {
  return listOf(params, 'names').map(textOf)
}

/**
 * Members are picked one by one, so a new member of `Tag` does not reach clients until it is added
 * here.
 */
function tagView(tag: Tag, tags: Pick<TagDB, 'get'>): TagView {
  const { name, description, dataType, access, units, decimals, min, max, confirmWrite, riskClass, area } =
    tag
  return {
    name,
    description,
    dataType,
    access,
    units,
    decimals,
    min,
    max,
    confirmWrite,
    confirmMode: tagConfirmMode(tag),
    riskClass,
    area,
    historized: tag.historian.enabled,
    source: tag.source.type,
    value: tags.get(name),
  }
}

/**
 * The method table names no permission for this one, so the check is made here, after the request
 * is built, because `isEnding` needs the whole request. An error thrown by `writeTag` keeps its
 * own code; a result that is not ok becomes `write_failed`.
 */
async function write(
  { sessions, writes }: TagMethodsParts,
  session: Session,
  params: Params,
  asked: Asked,
): Promise<true> {
  // The actor comes from the session, never from the parameters. The value is passed on as it was
  // sent, and the comment is cut at 500 characters.
  const request: WriteRequest = {
    ...writeOf(params, asked),
    value: params.value,
    actor: sessions.sessionActor(session),
    reason: optStr(params.comment, 500),
  }
  // Where nobody is signed in, there may be no right at all, and yet an output to switch off.
  if (!session.perms.has('view') && !writes.isEnding(request)) {
    throw new RpcError('forbidden', 'Permission "view" required')
  }
  const result = await writes.writeTag(request)
  if (!result.ok) throw new RpcError('write_failed', result.error)
  return true
}

/** What the parameters of every method that writes have in common. */
function writeOf(params: Params, asked: Asked): Omit<WriteRequest, 'value' | 'actor' | 'reason'> {
  // `expectedOld` becomes `null` when left out. Without a token of type text there is no
  // confirmation at all, whatever else `confirm` holds.
  const { token, expectedOld = null } = recordOf(params.confirm)
  return {
    tag: textOf(params.name),
    meaning: meaningIf(params.meaning),
    source: sourceOf(params, params.source === 'alarm' ? 'alarm' : 'ui'),
    confirm: typeof token === 'string' ? { token, expectedOld } : undefined,
    correlationId: optStr(params.cid) ?? newCorrelationId(),
    ...asked,
  }
}

function sourceOf({ screenId, elementId }: Params, kind: 'ui' | 'alarm'): WriteSource {
  return { kind, screenId: optStr(screenId), elementId: optStr(elementId) }
}

/** Tells the operator's window whether the write needs a confirmation, and hands out the token for it. */
function requestConfirmation(
  { sessions, tags, tokens, writes }: TagMethodsParts,
  session: Session,
  params: Params,
): ConfirmRequestResult {
  const name = textOf(params.name)
  const actor = sessions.sessionActor(session)
  const source = sourceOf(params, 'ui')
  // This request is only checked, never written, so it needs no correlation id.
  const request: WriteRequest = {
    tag: name,
    value: params.value,
    meaning: meaningIf(params.meaning),
    actor,
    source,
    correlationId: '',
  }
  const check = writes.checkWrite(request, 'issuing')
  // Comes before `issue`, so no token is handed out for a write that would be refused.
  if (check.refusal) throw new RpcError(check.refusal.code, check.refusal.error)

  // `v` is the value after conversion: 'true' has become `true`, and 2.5 for an int16 has become
  // 3. The operator is shown this value, and the token is issued for it.
  const { mode, old, tag, v } = check
  const { q, ts } = tags.get(name)!
  const { units, decimals, description } = tag
  const asked = { value: v, old, q, ts, ageMs: writes.valueAgeMs(name), units, decimals, description }
  if (mode === 'none') return { ...asked, mode }
  const { user } = actor
  // The token is tied to session, user, tag, new value and old value. The client gets
  // `expectedOld` as well, since it has to send it back with the write.
  const issued = tokens.issue({ sessionId: session.id, user, tag: name, value: v, expectedOld: old })
  return { ...asked, mode, ...issued, expectedOld: old, ttlMs: CONFIRM_TTL_MS }
}

/**
 * The settings come from the button's 'momentary' action in the project, and from the defaults of
 * `momentaryParams` if there is none. Times or values that a client sends along are not read.
 */
async function hold(
  parts: TagMethodsParts,
  session: Session,
  params: Params,
  asked: Asked,
): Promise<HoldResult> {
  const request = writeOf(params, asked)
  const { tag, source } = request
  const action = clickActionOf(parts.writes, source, tag, 'momentary')
  const settings = momentaryParams(action ?? { type: 'momentary', tag })
  const started = await startHold(parts, session, { ...request, ...settings, kind: 'hold' })
  const { pulseMs, maxHoldMs } = settings
  return { ...started, tag, pulseMs, maxHoldMs, heartbeatMs: parts.holds.heartbeatMs }
}

async function pulse(
  parts: TagMethodsParts,
  session: Session,
  params: Params,
  asked: Asked,
): Promise<PulseResult> {
  const request = writeOf(params, asked)
  const { tag, source } = request
  // The client's own length counts only where no button with a 'pulse' action for this tag is
  // found, and only then do the limits of `pulseLength` apply.
  const ms = clickActionOf(parts.writes, source, tag, 'pulse')?.ms ?? pulseLength(numberOf(params.ms))
  const settings = { kind: 'pulse', safeValue: false, pulseMs: ms, maxHoldMs: null } as const
  const { holdId, since } = await startHold(parts, session, { ...request, ...settings })
  // `since` comes from the started hold, so the client learns the due time by the engine's clock:
  // a start at 1000 with 250 ms gives 1250.
  return { holdId, tag, ms, resetAt: since + ms }
}

/**
 * 9 gives 50, 70,000 gives 60,000, and NaN or an infinite number gives the default of 500.
 */
function pulseLength(ms: number): number {
  return Number.isFinite(ms) ? clamp(roundHalfUp(ms), PULSE_MS.min, PULSE_MS.max) : PULSE_MS.default
}
