import type { ClientSession, OPCUAClient } from 'node-opcua-client'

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

/** Takes the session over that the last link has left, and ends it. A new session is possible in any case. */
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
    // A new session with the same password would be one more step towards a locked account.
    if (/Bad(Identity|User)/.test(message)) throw error
  }
}
