import { clickByTouch } from '@zelmora/ui'
import { EngineClient } from '../src/engine/engine-client.ts'
import { webSocketTransport } from '../src/engine/web-socket-transport.ts'

/** The client of the engine, for a page that `openLivePage` has opened. Fingers press as in the window. */
export function connectPage(): EngineClient {
  clickByTouch()
  return new EngineClient(webSocketTransport(new URLSearchParams(location.search).get('engine')!))
}
