/*
 * Mounts the engine gate around a small page, with the test in the part of the desktop host. The
 * test reads the recovery actions that were asked for and ends the latest one through
 * `window.host`, and it sends the message port from which `connectWindowPort` makes a client. Once
 * that client is in the state, the gate counts as connected, and a ping puts its answer into the
 * output.
 */
import '@zelmora/ui/styles.css'
import type { EngineHealth, RecoveryAction } from '@zelmora/plugin-api'
import { clickByTouch } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { EngineClient } from '../../src/engine/engine-client.ts'
import { EngineGate, type EngineHostApi } from '../../src/engine/engine-gate.tsx'
import { connectWindowPort } from '../../src/engine/window-port.ts'

/** The desktop host, played by the test through `window.host`. */
const host = {
  health: {
    state: 'fatal',
    error: 'Error: file is not a database\n    at open (runtime-database.ts:41)',
    dataDir: '/var/lib/zelmora',
    backups: [
      {
        ...{ file: '', name: 'b', size: 1536, mtime: Date.UTC(2026, 2, 12, 12) },
        project: { file: '', name: 'Pumps', deployedAt: '2026-03-12T11:00:00Z' },
      },
    ],
    restarts: 0,
    since: 1,
  } as EngineHealth,
  asked: [] as RecoveryAction[],
  /** Lets the running action end. */
  answer: (_ok: boolean) => {},
  /** An engine that answers every request with its method's name. */
  sendPort(source: 'host' | 'stranger' = 'host') {
    const { port1, port2 } = new MessageChannel()
    // Setting `onmessage` also starts the port. A request with id 3 for "session.ping" comes back
    // with id 3 and the result "session.ping"; empty messages are passed over.
    port1.onmessage = ({ data }) => data && port1.postMessage({ id: data.id, result: data.method })
    // A message posted by the window carries that window as its source, while a hand-made event
    // has the source null. Nothing else differs, so the receiver can tell them apart by the source
    // alone.
    if (source === 'host') window.postMessage('zm-engine-port', '*', [port2])
    else dispatchEvent(new MessageEvent('message', { data: 'zm-engine-port', ports: [port2] }))
    return port1
  },
}
const api: EngineHostApi = {
  status: async () => host.health,
  recover(action) {
    host.asked.push(action)
    return new Promise((resolve) => {
      // The action stays pending until the test calls `answer`. A later action replaces this
      // function, so an earlier one could then no longer be ended.
      host.answer = (ok) => resolve({ ok, message: ok ? 'Backup restored' : 'No room on the disk' })
    })
  },
  onFatal: () => () => {},
}
Object.assign(window, { host, connect: connectWindowPort })

function Window() {
  const [client, setClient] = useState<EngineClient | null>(null)
  const [answer, setAnswer] = useState('')
  useEffect(() => {
    void connectWindowPort().then(setClient)
  }, [])
  useEffect(() => {
    client?.call('session.ping').then(
      (pong) => setAnswer(String(pong)),
      () => {},
    )
  }, [client])
  return (
    <EngineGate api={api} connected={client !== null} appName="Zelmora Runtime">
      <button type="button">Below</button>
      <output>{answer}</output>
    </EngineGate>
  )
}

clickByTouch()
createRoot(document.getElementById('root')!).render(<Window />)

export type PlayedHost = typeof host
