import { isRequest, type Session, type SessionHost } from '../sessions/session.ts'

/** A message port as the desktop host's processes pass it on. */
export interface FramePort {
  postMessage(frame: unknown): void
  on(event: 'message', listener: (message: { data: unknown }) => void): unknown
  on(event: 'close', listener: () => void): unknown
  /** Delivers the messages that came before anyone listened, and from then on all others. */
  start(): void
}

/** Makes a session for the client at the other end of a message port. */
export function attachPort(engine: SessionHost, port: FramePort, station = 'local'): Session {
  const session = engine.attach({ station, send: (frame) => port.postMessage(frame) })
  port.on('message', ({ data }) => {
    if (isRequest(data)) void engine.handle(session, data)
  })
  port.on('close', () => engine.detach(session))
  port.start()
  return session
}
