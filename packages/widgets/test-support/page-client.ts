import { EngineClient } from '../src/engine/engine-client.ts'
import { webSocketTransport } from '../src/engine/web-socket-transport.ts'

/** In a page that `openLivePage` opened: the client of its engine. */
export function connectPage(): EngineClient {
  return new EngineClient(webSocketTransport(new URLSearchParams(location.search).get('engine')!))
}
