import type { ClientSession, OPCUAClient } from 'node-opcua-client'

/** For so long a server keeps a session of which it hears nothing more. */
export const SESSION_TIMEOUT_MS = 60_000

/** By connection, the session that its last link has left at the server, and when it ends by itself. */
const leftSessions = new Map<string, { session: ClientSession; endsAt: number }>()

/**
 * Notes a session that could not end, since its link was lost. A server may have only a few places: then nobody gets in
 * again before it has given the session up, or other clients find no place.
 */
export function leaveSession(connectionId: string, session: ClientSession): void {
  // The library goes on asking the server otherwise, for ever.
  const { stopKeepAliveManager } = session as ClientSession & { stopKeepAliveManager(): void }
  stopKeepAliveManager.call(session)
  leftSessions.set(connectionId, { session, endsAt: performance.now() + SESSION_TIMEOUT_MS })
}

/** Takes the session over that the last link has left, and ends it. A new session is possible in any case. */
export async function endLeftSession(connectionId: string, client: OPCUAClient): Promise<void> {
  const left = leftSessions.get(connectionId)
  if (!left || performance.now() > left.endsAt) return
  try {
    await client.reactivateSession(left.session)
  } catch (error) {
    const { message } = error as Error
    // Without an answer of the server, the link is lost again, and the next one tries.
    if (message.includes('Bad')) leftSessions.delete(connectionId)
    // A new session with the same password would be one more step towards a locked account.
    if (/Bad(Identity|User)/.test(message)) throw error
    return
  }
  leftSessions.delete(connectionId)
  await left.session.close(true)
}
