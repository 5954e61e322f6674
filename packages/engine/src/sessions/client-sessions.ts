import type { SessionInfo, StationUser } from '@zelmora/plugin-api'
import { ALL_PERMISSIONS, coversArea } from '@zelmora/project-schema'
import type { Auth } from '../accounts/accounts.ts'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientEvents } from './client-events.ts'
import type { CallerRights, Session, SessionActor, SessionLink } from './session.ts'

/** The value of the project setting `anonymousRole` that, like its absence, gives no role. */
const NO_ANONYMOUS_ROLE = 'none'
const DEFAULT_TIMEOUT_MIN = 30

type SignOutAction = 'auth.logout' | 'auth.timeout' | 'auth.session_ended'

/** What the release of held outputs is told about the end of a sign-in. */
const RELEASE_REASON = {
  'auth.logout': 'logout',
  'auth.timeout': 'timeout',
  'auth.session_ended': 'session_ended',
} as const satisfies Record<SignOutAction, string>

interface ClientSessionsParts {
  options: Pick<EngineOptions, 'previewMode'>
  clock: Clock
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project'>
  stores: {
    audit: Pick<AuditLog, 'log'>
    accounts: Pick<Auth, 'getUser' | 'permissionsFor' | 'areasFor' | 'userCount'>
    alarms: Pick<AlarmEngine, 'areaOf'>
  }
  events: Pick<ClientEvents, 'send' | 'forget'>
  tokens: { dropSession(sessionId: number): void }
  holds: {
    releaseHolds(
      session: Session,
      reason: 'detach' | 'user_change' | (typeof RELEASE_REASON)[SignOutAction],
    ): unknown
  }
  writes: { endOutputsOf(session: Session): unknown }
  overrides: {
    markFull(session: Session): void
    dropSessionLayer(session: Session): void
    detach(session: Session): void
  }
}

/** The connected clients: who is signed in on each, and what that user may do. */
export class ClientSessions {
  readonly #parts: ClientSessionsParts
  readonly #sessions = new Map<number, Session>()
  #lastId = 0

  constructor(parts: ClientSessionsParts) {
    this.#parts = parts
  }

  attach(link: SessionLink): Session {
    const { clock } = this.#parts
    this.#lastId += 1
    const session: Session = {
      id: this.#lastId,
      link,
      user: null,
      roles: [],
      perms: new Set(),
      areas: new Set(),
      lastActivity: clock.now(),
      idleSince: clock.monotonic(),
      lastSeen: clock.monotonic(),
      works: new Map(),
      subs: new Set(),
      alarmsDirty: true,
      unmarked: 0,
      markedAt: 0,
    }
    this.refreshSessionPerms(session)
    this.#sessions.set(session.id, session)
    return session
  }

  detach(session: Session): void {
    if (!this.#sessions.delete(session.id)) return
    const { events, holds, overrides, tokens, writes } = this.#parts
    holds.releaseHolds(session, 'detach')
    writes.endOutputsOf(session)
    tokens.dropSession(session.id)
    overrides.detach(session)
    events.forget(session)
  }

  find(id: number): Session | undefined {
    return this.#sessions.get(id)
  }

  /** In the order in which they were attached. */
  all(): Iterable<Session> {
    return this.#sessions.values()
  }

  /** Takes over a user whose password or PIN was just accepted. */
  signIn(session: Session, account: Pick<StationUser, 'username' | 'displayName'>): void {
    // The client may have gone while its password was checked.
    if (!this.#sessions.has(session.id)) return
    if (this.sessionUser(session) !== account.username) {
      this.#parts.holds.releaseHolds(session, 'user_change')
      this.#parts.overrides.dropSessionLayer(session)
    }
    session.user = account.username
    session.displayName = account.displayName
    // The time until the automatic sign-out begins anew, whichever way the user signed in.
    session.lastActivity = this.#parts.clock.now()
    session.idleSince = this.#parts.clock.monotonic()
    this.refreshSessionPerms(session)
  }

  /** The one place where a sign-in ends. The client learns it from an event, unless `notify` is false. */
  signOut(
    session: Session,
    action: SignOutAction,
    { reason, notify = true }: { reason?: string; notify?: boolean } = {},
  ): void {
    const { user } = session
    if (user === null || !this.#sessions.has(session.id)) return
    const { events, holds, overrides, tokens } = this.#parts
    tokens.dropSession(session.id)
    holds.releaseHolds(session, RELEASE_REASON[action])
    const { station } = session.link
    // A full disk must not keep anybody from signing out.
    recordAfterwards(this.#parts, { user, action, target: user, station, comment: reason })
    overrides.dropSessionLayer(session)
    session.user = null
    session.displayName = undefined
    this.refreshSessionPerms(session)
    if (notify) events.send(session, 'session', this.sessionInfo(session))
  }

  /** Signs a user out everywhere, because the account is no longer what it was at the sign-in. */
  endUserSessions(userName: string, reason: string): void {
    for (const session of this.#sessions.values()) {
      if (session.user === userName) this.signOut(session, 'auth.session_ended', { reason })
    }
  }

  /** Signs out whoever has done nothing for the project's time-out. */
  checkSessions(): void {
    const now = this.#parts.clock.monotonic()
    for (const session of this.#sessions.values()) {
      if (now - session.idleSince > this.#timeoutMs()) this.signOut(session, 'auth.timeout')
    }
  }

  #timeoutMs(): number {
    return (this.#parts.state.project?.settings.sessionTimeoutMin ?? DEFAULT_TIMEOUT_MIN) * 60_000
  }

  refreshAll(): void {
    for (const session of this.#sessions.values()) this.refreshSessionPerms(session)
  }

  /** Works out anew what the session may do and see. */
  refreshSessionPerms(session: Session): void {
    const { options, overrides, state } = this.#parts
    overrides.markFull(session)
    if (options.previewMode) {
      if (session.user === null) session.roles = ['preview']
      session.perms = new Set(ALL_PERMISSIONS)
      session.areas = new Set(['*'])
      return
    }
    if (session.user === null && !state.project) {
      session.roles = []
      session.perms = new Set(['view'])
      session.areas = new Set(['*'])
      return
    }
    // Only here are the accounts needed: after a failed start there are none, and clients are served all the same.
    const { accounts } = this.#parts.stores
    session.roles =
      session.user === null ? this.#anonymousRoles() : (accounts.getUser(session.user)?.roles ?? [])
    session.perms = new Set(accounts.permissionsFor(session.roles))
    session.areas = new Set(accounts.areasFor(session.roles))
  }

  #anonymousRoles(): string[] {
    const role = this.#parts.state.project?.settings.anonymousRole
    return role && role !== NO_ANONYMOUS_ROLE ? [role] : []
  }

  sessionInfo(session: Session): SessionInfo {
    return {
      user: session.user,
      displayName: session.displayName,
      roles: session.roles,
      permissions: [...session.perms],
      areas: [...session.areas],
      ...(session.user !== null && { expiresAt: session.lastActivity + this.#timeoutMs() }),
      fresh: this.isFresh(),
    }
  }

  /** A station without a project and without an account trusts its first user. */
  isFresh(): boolean {
    const { options, state } = this.#parts
    if (options.previewMode || state.project) return false
    try {
      return this.#parts.stores.accounts.userCount() === 0
    } catch {
      // Accounts that cannot be read, as after a failed start, are no sign of an empty station.
      return false
    }
  }

  /** The name under which the session's deeds are recorded. */
  sessionUser(session: Session): string {
    return session.user ?? (this.#parts.options.previewMode ? 'studio-preview' : 'anonymous')
  }

  sessionActor(session: Session): SessionActor {
    return { user: this.sessionUser(session), sessionId: session.id, station: session.link.station }
  }

  /** The rights of a session for what still runs on its behalf, such as a script with a timer. */
  callerRights({ user, sessionId }: { user: string; sessionId: number }): CallerRights {
    const session = this.#sessions.get(sessionId)
    if (!session) return { error: `the session of ${user} has ended` }
    if (this.sessionUser(session) !== user) {
      return { error: `${user} is no longer signed in on this session` }
    }
    return { perms: session.perms, areas: session.areas }
  }

  inArea(session: Session, area: string | undefined): boolean {
    return coversArea(session.areas, area)
  }

  /** Refuses an alarm that does not exist or lies in an area of others. */
  assertAlarmArea(session: Session, key: unknown): void {
    const area = this.#parts.stores.alarms.areaOf(String(key))
    if (area === null) throw new RpcError('not_found', 'Unknown alarm')
    if (!this.inArea(session, area)) {
      throw new RpcError('forbidden', `Area "${area}" is not assigned to your role`)
    }
  }
}
