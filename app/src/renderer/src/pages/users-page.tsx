/*
 * Draws a read-only table of the station's accounts from an answer that is polled again and again.
 * A failed poll hands on the rows of the answer before it, so the table does not empty when the
 * engine is briefly out of reach. The project from the page context serves only to turn role ids
 * into names. Nothing here writes to the engine.
 */
import type { StationUser } from '@zelmora/plugin-api'
import { roleName } from '@zelmora/project-schema'
import { EmptyState } from '@zelmora/ui'
import { failureOf } from '@zelmora/widgets'
import Lock from 'lucide-react/icons/lock'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import './pages.css'
import './users-and-audit.css'

const USERS_FROM_STUDIO = 'Users are managed in Zelmora Studio.'

/**
 * Also about how long a new lockout or sign-in may take to appear in the table.
 */
const REFRESH_MS = 5000

/** The station's accounts, which only a deploy changes. */
export function UsersPage() {
  // While there is no project, the chips show the bare role ids instead of names.
  const { project } = useRt()
  const { answer } = usePoll<{ users: StationUser[]; error?: string }>({
    every: REFRESH_MS,
    // `last` is the answer before this one, and is missing on the first poll.
    async ask(call, last) {
      try {
        return { users: await call('users.list') }
      } catch (failure) {
        // The error shows only when there are no rows, because the empty state needs a length of
        // 0. With three users known, a failed poll leaves three rows; on a first poll that fails,
        // the message stands in place of the table's rows.
        return { users: last?.users ?? [], error: failureOf(failure).message }
      }
    },
  })
  // Until the first answer, neither rows nor the empty state are drawn, so "No users yet" does not
  // flash up during loading. A lockout is compared with the clock at each drawing: one that has
  // run out gives a dash.
  return (
    <div className="zm-page fills zm-users">
      <header>
        <h1>Users</h1>
        <span className="note" data-testid="users-from-studio">
          {USERS_FROM_STUDIO} They arrive with every deploy, with their roles, passwords and PINs; this
          station keeps only lockouts and the last sign-in.
        </span>
      </header>
      <section className="zm-section">
        <div className="scroll">
          <table className="zm-table" data-testid="users-table">
            <thead>
              <tr>
                <th>Username</th>
                <th>Name</th>
                <th>Roles</th>
                <th>Password</th>
                <th>PIN</th>
                <th>Last sign-in</th>
                <th>Locked until</th>
              </tr>
            </thead>
            <tbody>
              {answer?.users.map((user) => (
                <tr key={user.username} data-testid={`user-row-${user.username}`}>
                  <td title={user.username}>
                    <strong>{user.username}</strong>
                  </td>
                  <td className="name">{user.displayName}</td>
                  <td className="roles">
                    {user.roles.map((role) => (
                      <span key={role} className="zm-chip">
                        {project ? roleName(project, role) : role}
                      </span>
                    ))}
                  </td>
                  <td data-testid="user-password">
                    <SetOrNot set={user.password} />
                  </td>
                  <td data-testid="user-pin">
                    <SetOrNot set={user.pin} />
                  </td>
                  <td className="time">
                    {user.lastLogin === undefined ? '—' : <Moment at={user.lastLogin} />}
                  </td>
                  <td className="time">
                    {user.lockedUntil > Date.now() ? (
                      <span className="zm-chip danger">
                        <Lock aria-label="Locked" size={12} />
                        <Moment at={user.lockedUntil} />
                      </span>
                    ) : (
                      '—'
                    )}
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
          {answer?.users.length === 0 && (
            <EmptyState title={answer.error ? 'Users are not available' : 'No users yet'}>
              {answer.error ?? 'Users come with the first deploy from Zelmora Studio.'}
            </EmptyState>
          )}
        </div>
      </section>
    </div>
  )
}

/**
 * Gets just a flag, so the page can tell that a password or PIN exists without holding it.
 */
function SetOrNot({ set }: { set: boolean }) {
  return set ? 'Set' : <span className="note">Not set</span>
}

/** A date and a time, which stand below each other where one line has no room for both. */
function Moment({ at }: { at: number }) {
  // Relies on a single space between date and time in the formatted text; anything after a second
  // space would be dropped.
  const [date, time] = fmtDateTime(at).split(' ')
  return (
    <span className="moment">
      <span>{date}</span> <span>{time}</span>
    </span>
  )
}
