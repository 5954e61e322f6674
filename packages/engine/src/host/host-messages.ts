import type { EngineToHostMessage, HostToEngineMessage } from '@zelmora/plugin-api'
import type { EngineOptions } from '../engine-options.ts'
import type { Params } from '../rpc/params.ts'
import type { Session, SessionHost } from '../sessions/session.ts'
import { attachPort, type FramePort } from './port-session.ts'
import { callError, type UtilityEngine, utilityCall } from './utility-calls.ts'

/** The engine process's channel to the desktop host's main process. */
export interface HostChannel {
  postMessage(message: EngineToHostMessage): void
  on(
    event: 'message',
    listener: (message: { data: HostToEngineMessage; ports: FramePort[] }) => void,
  ): unknown
  /** The main process has ended, in whatever way. */
  on(event: 'close', listener: () => void): unknown
}

/** Once the main process is gone, the engine has so long to stop before it is ended: nobody else would end it. */
const ORPHAN_LIMIT_MS = 5000

export interface HostedEngine extends SessionHost, UtilityEngine {
  start(): Promise<void>
  stop(): Promise<void>
  on(event: 'projectStarts' | 'projectLoaded', listener: () => void): unknown
}

/** Runs one engine for the desktop host: starts and stops it, and hands it the windows and calls of the host. */
export function serveHost(
  channel: HostChannel,
  createEngine: (options: EngineOptions) => HostedEngine,
  exit: (status: number) => void,
): { stop(): Promise<void> } {
  const post = (message: EngineToHostMessage) => channel.postMessage(message)
  const clients = new Map<number, Session>()
  let engine: HostedEngine | undefined
  let startEnded!: (engine: HostedEngine) => void
  /** Completes also after a failed start, since the host then still asks why nothing runs. */
  const started = new Promise<HostedEngine>((resolve) => {
    startEnded = resolve
  })

  function tellLongestWork(started: HostedEngine): void {
    post({ type: 'longestWork', ms: started.longestWork() })
  }

  async function start(options: EngineOptions): Promise<void> {
    if (engine) return
    engine = createEngine({ ...options, log: (level, msg) => post({ type: 'log', level, msg }) })
    engine.on('projectStarts', () => tellLongestWork(engine!))
    engine.on('projectLoaded', () => post({ type: 'policyChanged' }))
    try {
      await engine.start()
      post({ type: 'ready' })
      tellLongestWork(engine)
    } catch (error) {
      post({ type: 'fatal', error: (error instanceof Error && error.stack) || String(error) })
    }
    startEnded(engine)
  }

  async function connect(port: FramePort, station?: string, clientId?: number): Promise<void> {
    const session = attachPort(await started, port, station)
    if (typeof clientId !== 'number') return
    clients.set(clientId, session)
    port.on('close', () => {
      // The window may have connected again since.
      if (clients.get(clientId) === session) clients.delete(clientId)
    })
  }

  async function call(id: number, method: string, params: Params): Promise<void> {
    try {
      post({ type: 'callResult', id, result: await utilityCall(await started, clients, method, params) })
    } catch (error) {
      post({ type: 'callResult', id, ...callError(error) })
    }
  }

  async function stop(): Promise<void> {
    try {
      await engine?.stop()
      exit(0)
    } catch (error) {
      post({ type: 'log', level: 'error', msg: `engine stop: ${callError(error).error}` })
      exit(1)
    }
  }

  channel.on('message', ({ data, ports: [port] }) => {
    if (data.type === 'init') void start(data.options)
    else if (data.type === 'connect' && port) void connect(port, data.station, data.clientId)
    else if (data.type === 'call') void call(data.id, String(data.method), { ...data.params })
    else if (data.type === 'stop') void stop()
  })
  channel.on('close', () => {
    setTimeout(exit, ORPHAN_LIMIT_MS, 1).unref()
    void stop()
  })
  return { stop }
}
