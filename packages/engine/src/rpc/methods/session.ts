import type { Auth } from '../../accounts/accounts.ts'
import type { Clock } from '../../base/clock.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Methods } from '../method-table.ts'
import { textOf } from '../params.ts'

interface SessionMethodsParts {
  clock: Clock
  sessions: Pick<ClientSessions, 'sessionInfo' | 'signIn' | 'signOut'>
  stores: { accounts: Pick<Auth, 'login' | 'loginWithPin' | 'listUsers' | 'listRoles'> }
}

/** Who is signed in on a client, and the station's accounts. */
export const sessionMethods = (parts: SessionMethodsParts) =>
  ({
    'session.info': { run: (session) => parts.sessions.sessionInfo(session) },
    /** Shows that the client is alive, which held outputs rely on. */
    'session.ping': { run: () => parts.clock.now() },
    'auth.login': {
      async run(session, { username, password }) {
        const { accounts } = parts.stores
        const account = await accounts.login(textOf(username), textOf(password), session.link.station)
        parts.sessions.signIn(session, account)
        return parts.sessions.sessionInfo(session)
      },
    },
    'auth.loginWithPin': {
      async run(session, { username, pin }) {
        const { accounts } = parts.stores
        const account = await accounts.loginWithPin(textOf(username), textOf(pin), session.link.station)
        parts.sessions.signIn(session, account)
        return parts.sessions.sessionInfo(session)
      },
    },
    'auth.logout': {
      run(session) {
        parts.sessions.signOut(session, 'auth.logout', { notify: false })
        return parts.sessions.sessionInfo(session)
      },
    },
    'users.list': { permission: 'user.admin', run: () => parts.stores.accounts.listUsers() },
    'users.roles': { permission: 'view', run: () => parts.stores.accounts.listRoles() },
  }) satisfies Methods
