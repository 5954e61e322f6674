import { clickByTouch } from '@zelmora/ui'
import { EngineClient } from '../src/engine/engine-client.ts'
import { webSocketTransport } from '../src/engine/web-socket-transport.ts'

/** In a page that `openLivePage` opened: the client of its engine. Fingers press as in the window. */
export function connectPage(): EngineClient {
  clickByTouch()
  return new EngineClient(webSocketTransport(new URLSearchParams(location.search).get('engine')!))
}
