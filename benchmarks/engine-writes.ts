/*
 * Measures how fast one client can write a tag through the engine's WebSocket server, with writing
 * the audit rows alone as the baseline. The module runs in two threads: the main thread sets up
 * station, server and audit database, and a worker plays the client. They take turns by messages:
 * the worker reports that it is connected, the main thread asks for a batch, and the worker
 * reports back once the whole batch is answered.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { AuditLog, openRuntimeDb, startWsServer } from '@zelmora/engine'
import { SCHEMA_VERSION } from '@zelmora/project-schema'
import { WebSocket } from 'ws'
import { startStation } from './make-station.ts'
import { compareAsyncTimes } from './measure.ts'

/** Writes of a memory tag that one client sends without waiting for the answers, against their audit rows alone. */
const WRITES = 10_000

if (isMainThread) await measureWrites()
else await serveAsClient(workerData)

async function measureWrites(): Promise<void> {
  const { engine, stop } = await startStation({ previewMode: true })
  const session = engine.attach({ station: 'local', send: () => {} })
  const speed = { name: 'Speed', dataType: 'float64', access: 'RW', source: { type: 'memory' } }
  const project = { schemaVersion: SCHEMA_VERSION, id: 'plant', name: 'Plant', tags: [speed] }
  await engine.call(session, 'project.loadDirect', { project })
  const server = await startWsServer(engine)
  const address = `ws://127.0.0.1:${server.port}/?token=${server.token}`
  // The client runs in a thread of its own, as real clients run elsewhere.
  const client = new Worker(new URL(import.meta.url), { workerData: address })
  await once(client, 'message')

  const folder = mkdtempSync(join(tmpdir(), 'benchmark-writes-'))
  const db = openRuntimeDb(folder)
  const audit = new AuditLog(db)
  const meta = {
    cid: '0b1f8a52-7d1c-4c7e-9a51-0f3f5d0b7a11',
    source: { kind: 'ui' },
    confirmed: false,
  } as const
  const { changes } = engine.parts.tags
  const { milliseconds } = await compareAsyncTimes(
    `${WRITES} writes of a memory tag over a WebSocket, against writing as many audit rows (aim: 3)`,
    async () => {
      // The reply cannot be delivered before this function yields, so listening after sending
      // misses nothing. An error thrown in the worker makes once reject, which ends the benchmark.
      client.postMessage('write')
      await once(client, 'message')
    },
    () => {
      for (let value = 0; value < WRITES; value++) {
        audit.log({
          user: 'ann',
          action: 'tag.write',
          target: 'Speed',
          oldValue: value,
          newValue: value + 1,
          meta,
        })
      }
    },
  )
  console.log(
    JSON.stringify({ name: 'writes per second', value: Math.round((WRITES / milliseconds) * 1000) }),
  )
  // The local number was copied before the runs, while this reads the counter again. The batch may
  // have run more than once, so WRITES is a lower bound.
  if (engine.parts.tags.changes < changes + WRITES) throw new Error('A write was lost')

  await client.terminate()
  await server.close()
  await stop()
  db.close()
  rmSync(folder, { recursive: true })
}

async function serveAsClient(address: string): Promise<void> {
  const socket = new WebSocket(address)
  await once(socket, 'open')
  let answers = 0
  socket.on('message', (data: Buffer) => {
    const { id, error } = JSON.parse(data.toString())
    if (error) throw new Error(error.message)
    // Id 0 belongs to a real answer, so the test is for undefined and not for a falsy id.
    if (id === undefined) return
    answers += 1
    // Ids start again at 0 with each batch, so the running count marks the end: at 10,000, then at
    // 20,000.
    if (answers % WRITES === 0) parentPort?.postMessage('written')
  })
  // Goes on counting across batches, so that each write carries a new value.
  let value = 0
  parentPort?.on('message', () => {
    for (let id = 0; id < WRITES; id++) {
      value += 1
      socket.send(JSON.stringify({ id, method: 'tags.write', params: { name: 'Speed', value } }))
    }
  })
  parentPort?.postMessage('connected')
}
