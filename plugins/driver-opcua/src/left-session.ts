import type { ClientSession, OPCUAClient } from 'node-opcua-client'

/** What the library's type does not tell of its sessions. */
type WholeSession = ClientSession & {
  stopKeepAliveManager(): void
  /** For how many milliseconds the server will still keep the session. */
  evaluateRemainingLifetime(): number
}

/** By connection, the session that its last link has left at the server. */
const leftSessions = new Map<string, WholeSession>()

/**
 * Notes a session that could not end, since its link was lost. The server keeps it for another minute, and may have only
 * a few places: then nobody gets in again before, or other clients find no place.
 */
export function leaveSession(connectionId: string, session: ClientSession): void {
  const left = session as WholeSession
  // The library goes on asking the server otherwise, for ever.
  left.stopKeepAliveManager()
  leftSessions.set(connectionId, left)
}

/** Takes the session over that the last link has left, and ends it. Fails when this link is lost, too. */
export async function endLeftSession(connectionId: string, client: OPCUAClient): Promise<void> {
  const session = leftSessions.get(connectionId)
  if (!session || session.evaluateRemainingLifetime() === 0) return
  try {
    await client.reactivateSession(session)
  } catch (error) {
    const { message, response } = error as Error & { response?: unknown }
    // Where the password is refused, a new session would only be one more step towards a locked account.
    if (!response || /Bad(Identity|User)/.test(message)) throw error
  }
  leftSessions.delete(connectionId)
  await session.close(true)
}
