import type { ClientSession, OPCUAClient } from 'node-opcua-client'
import { ENDED } from './failure-cause.ts'

interface LeftSession {
  session: ClientSession
  /** Whether a link was already lost while it took the session over: then the server may have ended that link for it. */
  isTried: boolean
}

/** By connection, the session that its last link has left at the server. */
const leftSessions = new Map<string, LeftSession>()

/**
 * Notes a session that could not end, since its link was lost. The server keeps it for another minute, and may have only
 * a few places: then nobody gets in again before, or other clients find no place.
 */
export function leaveSession(connectionId: string, session: ClientSession): void {
  // The library goes on asking the server otherwise, for ever.
  const { stopKeepAliveManager } = session as ClientSession & { stopKeepAliveManager(): void }
  stopKeepAliveManager.call(session)
  leftSessions.set(connectionId, { session, isTried: false })
}

/** Takes the session over that the last link has left, and ends it. Fails only where no new session is possible now. */
export async function endLeftSession(connectionId: string, client: OPCUAClient): Promise<void> {
  const left = leftSessions.get(connectionId)
  if (!left) return
  leftSessions.delete(connectionId)
  const { isTried, session } = left
  try {
    await client.reactivateSession(session)
    await session.close(true)
  } catch (error) {
    const { message } = error as Error
    const isAnswered = message.includes('Bad')
    if (!isAnswered && !isTried) leftSessions.set(connectionId, { session, isTried: true })
    // A new session with the same password would be one more step towards a locked account. A token is not valid where
    // the server had taken the session over before, and its answer was lost: that tells nothing about the password.
    const isRefused = /Bad(IdentityTokenRejected|User)/.test(message)
    if (isRefused || ENDED.test(message)) throw error
  }
}
