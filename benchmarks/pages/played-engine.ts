import type { RpcRequest, TagValue } from '@zelmora/plugin-api'
import { EngineClient } from '@zelmora/widgets'

/** A client whose engine knows only the values of tags, and tells of them when asked to. */
export function playEngine(valueAt: (tag: string) => TagValue) {
  let receive: (frame: unknown) => void = () => {}
  const read = (names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, { v: valueAt(name), q: 'good', ts: Date.now() }]))
  const client = new EngineClient({
    send({ id, method, params }: RpcRequest) {
      const result = method === 'tags.subscribe' ? read(params?.names as string[]) : null
      queueMicrotask(() => receive({ id, result }))
    },
    onMessage(callback) {
      receive = callback
    },
  })
  // A real engine sends this once a second, by which the client knows that it is alive.
  setInterval(() => receive({ event: 'connections', data: [] }), 1000)
  return { client, tell: (names: readonly string[]) => receive({ event: 'tags', data: read(names) }) }
}
