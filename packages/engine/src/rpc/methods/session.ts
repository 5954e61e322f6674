import type { StationUser } from '@zelmora/plugin-api'
import type { Auth } from '../../accounts/accounts.ts'
import type { Clock } from '../../base/clock.ts'
import { RpcError } from '../../base/errors.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Session } from '../../sessions/session.ts'
import type { Methods } from '../method-table.ts'
import { numberOf, textOf } from '../params.ts'

interface SessionMethodsParts {
  clock: Clock
  sessions: Pick<ClientSessions, 'find' | 'sessionInfo' | 'signIn' | 'signOut'>
  stores: { accounts: Pick<Auth, 'login' | 'loginWithPin' | 'listUsers' | 'listRoles'> }
}

/** Who is signed in on a client, and the station's accounts. */
export function sessionMethods(parts: SessionMethodsParts) {
  const { sessions } = parts
  const attempts = new WeakMap<Session, Promise<void>>()
  /** How often each client has signed out. */
  const signOuts = new WeakMap<Session, number>()

  function signOut(session: Session): void {
    sessions.signOut(session, 'auth.logout', { notify: false })
  }

  /** Checks one sign-in of a client at a time: each takes long, and many at once would keep all other users waiting. */
  async function signIn(session: Session, check: () => Promise<StationUser>) {
    const signOutsBefore = signOuts.get(session)
    const hasSignedOut = () => signOuts.get(session) !== signOutsBefore
    const attempt = (attempts.get(session) ?? Promise.resolve()).then(async () => {
      if (!sessions.find(session.id)) return
      if (!hasSignedOut()) sessions.signIn(session, await check())
      if (!hasSignedOut()) return
      // The audit trail has the sign-in already, and so needs its end as well.
      signOut(session)
      throw new RpcError('session_ended', 'The client has signed out since')
    })
    attempts.set(
      session,
      attempt.catch(() => {}),
    )
    await attempt
    return sessions.sessionInfo(session)
  }

  return {
    'session.info': { run: (session) => sessions.sessionInfo(session) },
    /** Shows that the client is alive, which held outputs rely on. */
    'session.ping': { run: () => parts.clock.now() },
    'session.taken': {
      run(session, { at }) {
        session.takenAt = numberOf(at)
        return null
      },
    },
    'auth.login': {
      run(session, params) {
        const username = textOf(params.username)
        const password = textOf(params.password)
        const { station } = session.link
        return signIn(session, () => parts.stores.accounts.login(username, password, station))
      },
    },
    'auth.loginWithPin': {
      run(session, params) {
        const username = textOf(params.username)
        const pin = textOf(params.pin)
        const { station } = session.link
        return signIn(session, () => parts.stores.accounts.loginWithPin(username, pin, station))
      },
    },
    'auth.logout': {
      run(session) {
        signOuts.set(session, (signOuts.get(session) ?? 0) + 1)
        signOut(session)
        return sessions.sessionInfo(session)
      },
    },
    'users.list': { permission: 'user.admin', run: () => parts.stores.accounts.listUsers() },
    'users.roles': { permission: 'view', run: () => parts.stores.accounts.listRoles() },
  } satisfies Methods
}
