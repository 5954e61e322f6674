import {
  type ActiveAlarm,
  COMMANDS,
  type ConnectionState,
  type EngineCall,
  type EngineEvent,
  type EngineEvents,
  type EngineMethods,
  type FailureCode,
  type MethodName,
  type RequestOptions,
  type RpcReply,
  type RpcRequest,
  type SessionInfo,
  type UnknownAlarm,
  type Vqt,
} from '@zelmora/plugin-api'
import { answerPress } from '@zelmora/ui'
import { UiStore } from './override-table.ts'
import { someoneActs } from './someone-acts.ts'
import type { HistoryPoint } from './tag-history.ts'
import { TagWatches } from './tag-watches.ts'
import { type WindowClock, windowClock } from './window-clock.ts'

export type { ScreenOverrides, UiStore } from './override-table.ts'
export type { HistoryPoint } from './tag-history.ts'

/** The connection over which a client reaches the engine. */
export interface EngineTransport {
  send(request: RpcRequest): void
  /** The frames of the engine in their order, and "disconnected" once the connection has closed. */
  onMessage(receive: (frame: unknown) => void): void
  close?(): void
}

export interface ClientEvents extends EngineEvents {
  /** The connection is closed: no answer and no event will come any more. */
  disconnected: undefined
}

type Listener<Name extends keyof ClientEvents> = (data: ClientEvents[Name]) => void

export class EngineError extends Error {
  readonly code: FailureCode | 'disconnected'

  constructor(code: EngineError['code'], message: string) {
    super(message)
    this.name = 'EngineError'
    this.code = code
  }
}

interface Waiting {
  resolve(result: unknown): void
  reject(error: EngineError): void
  /** Whether the window has sent the request by itself, and not because somebody acts. */
  byItself: boolean
  /** The script that the request runs. */
  scriptId: unknown
}

/** The engine tells every client the state of its connections once a second. */
const SIGN_OF_LIFE_MS = 1000
const SILENT_SIGNS = 5
const SEEN_ACTIONS = 256

/** After these calls, other overrides of scripts may hold on the screens, so that they are asked for anew. */
const UI_RESNAPSHOT: ReadonlySet<MethodName> = new Set(['project.get', 'project.loadDirect'])

/**
 * The window's one connection to the engine: sends its requests, and keeps the latest state that the engine has told.
 */
export class EngineClient {
  alarms: readonly ActiveAlarm[] = []
  /** `null` until the engine has told its alarms. */
  unknownAlarms: readonly UnknownAlarm[] | null = null
  connections: readonly ConnectionState[] = []
  /** `null` until the engine has told it. */
  session: SessionInfo | null = null
  /** How often the engine has fallen silent. Work that was begun before a silence must not go on after it. */
  silences = 0
  readonly ui = new UiStore()
  /** The present value of every watched tag that has one. */
  readonly values: ReadonlyMap<string, Vqt>

  readonly #transport: EngineTransport
  readonly #clock: WindowClock
  readonly #tags: TagWatches
  readonly #waiting = new Map<RpcReply['id'], Waiting>()
  readonly #listeners = new Map<keyof ClientEvents, Set<(data: never) => void>>()
  readonly #seenActions = new Set<string>()
  #nextId = 1
  #lastWork = 0
  #snapshot: Promise<void> | undefined
  #state: 'alive' | 'silent' | 'disconnected' | 'closed' = 'alive'
  #missedSigns = 0
  #heard: number | undefined

  constructor(transport: EngineTransport, clock: WindowClock = windowClock) {
    this.#transport = transport
    this.#clock = clock
    this.#tags = new TagWatches(
      {
        subscribe: (names, byItself) =>
          this.call('tags.subscribe', { names }, byItself ? { background: true } : undefined),
        unsubscribe: (names) => {
          this.call('tags.unsubscribe', { names }, { background: true }).catch(() => {})
        },
      },
      clock,
    )
    this.values = this.#tags.values
    transport.onMessage((frame) => this.#receive(frame))
    this.#watchForSilence()
  }

  /** Whether the engine can be heard: false while it is silent or gone. Changes are told by the event "connections". */
  get isHeard(): boolean {
    return this.#state === 'alive'
  }

  /** Fails with an `EngineError` that carries the engine's code and message. */
  readonly call = ((method, params, options) =>
    this.#request(method, params as Record<string, unknown>, options)) as EngineCall

  /**
   * Calls `listener` for each such event, after the client has stored what it tells. Answers a function that ends the
   * subscription.
   */
  on<Name extends keyof ClientEvents>(event: Name, listener: Listener<Name>): () => void {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    return () => {
      listeners.delete(listener)
    }
  }

  /** A new number for a piece of work whose steps are several requests. */
  beginWork(): number {
    this.#lastWork += 1
    return this.#lastWork
  }

  /**
   * Keeps the tag's value in `values`, and calls `changed` at every new one. Answers a function that ends the watch.
   */
  watch(tag: string, changed: () => void): () => void {
    return this.#tags.watch(tag, changed)
  }

  /** Whether a watched tag was shown as on at that time, by the window's clock; undefined where that is not known. */
  wasOn(tag: string, at: number): boolean | undefined {
    return this.#tags.wasOn(tag, at)
  }

  /**
   * Whether the engine has told what it knows of a watched tag. If the tag has no value then, the engine does not know
   * it or has no value yet, or this session may not see it.
   */
  answered(tag: string): boolean {
    return this.#tags.answered(tag)
  }

  /**
   * The latest points of a watched tag, the oldest first. They are kept from the first call on, for as long as the tag
   * is watched. Answers the same list until there is a new point.
   */
  history(tag: string): readonly HistoryPoint[] {
    return this.#tags.history(tag)
  }

  /** Tells the engine that the user is not idle. Nobody waits for an answer. */
  tellActivity(): void {
    if (this.#state !== 'alive') return
    this.#transport.send({ id: this.#nextId, method: 'session.info' })
    this.#nextId += 1
  }

  /** Whether a script runs now that somebody has started on this panel. */
  isAskedFor(scriptId: string): boolean {
    return [...this.#waiting.values()].some((request) => !request.byItself && request.scriptId === scriptId)
  }

  /** Called for a new project, which may have other tags under the watched names. */
  resubscribe(): void {
    this.#tags.subscribeAgain()
  }

  /** Reads the overrides of scripts from the engine. Completes also when they could not be read. */
  refreshUi(): Promise<void> {
    this.#snapshot ??= this.call('ui.snapshot', {}, { background: true })
      .then((patch) => {
        this.ui.apply(patch)
      })
      .catch(() => {})
      .finally(() => {
        this.#snapshot = undefined
      })
    return this.#snapshot
  }

  /** Answers `true` only the first time for an id: a panel carries out each action of a script once. */
  claimUiAction(id: string): boolean {
    if (this.#seenActions.has(id)) return false
    this.#seenActions.add(id)
    if (this.#seenActions.size > SEEN_ACTIONS) {
      const [oldest] = this.#seenActions
      this.#seenActions.delete(oldest!)
    }
    return true
  }

  /** Closes this client for good, since another one has taken over. */
  close(): void {
    if (this.#state === 'closed') return
    this.#disconnect()
    this.#state = 'closed'
    this.#transport.close?.()
  }

  #request<Name extends MethodName>(
    method: Name,
    params?: Record<string, unknown>,
    options?: RequestOptions,
  ): Promise<EngineMethods[Name]['result']> {
    if (this.#state === 'disconnected' || this.#state === 'closed') return Promise.reject(disconnected())
    const isCommand = COMMANDS.has(method) && !options?.evenLate
    if (isCommand && this.#state === 'silent') {
      return Promise.reject(new EngineError('too_late', 'The engine does not answer. Nothing was done.'))
    }
    const id = this.#nextId
    this.#nextId += 1
    const result = new Promise<unknown>((resolve, reject) => {
      // Nobody acts while a script leads from screen to screen, so that such a panel still signs out its idle user.
      const byItself = options?.background || !someoneActs()
      this.#waiting.set(id, { resolve, reject, byItself, scriptId: params?.scriptId })
      this.#transport.send({
        ...{ id, method },
        ...(params && { params }),
        ...(byItself && { background: true }),
        ...(isCommand && this.#heard !== undefined && { heard: this.#heard }),
        ...(!options?.evenLate && options?.work !== undefined && { work: options.work }),
      })
    })
    if (UI_RESNAPSHOT.has(method)) {
      result.then(
        () => this.refreshUi(),
        () => {},
      )
    }
    return result as Promise<EngineMethods[Name]['result']>
  }

  #receive(frame: unknown): void {
    if (this.#state === 'closed' || typeof frame !== 'object' || frame === null) return
    if ('event' in frame && frame.event === 'disconnected') {
      this.#disconnect()
      return
    }
    this.#hearSignOfLife()
    if ('event' in frame) this.#take(frame as EngineEvent)
    else if ('id' in frame && !('method' in frame)) this.#settle(frame as RpcReply)
  }

  #take({ event, data }: EngineEvent): void {
    if (event === 'tags') this.#tags.apply(data)
    else if (event === 'alarms') {
      this.alarms = data.active
      this.unknownAlarms = data.unknown
    } else if (event === 'alive') this.#confirm(data.at)
    else if (event === 'session') this.session = data
    else if (event === 'connections') this.connections = data
    else if (event === 'ui' && this.ui.apply(data) === 'gap') void this.refreshUi()
    else if (event === 'uiAction') {
      const [first] = this.#listeners.get(event) ?? []
      if (this.claimUiAction(data.id)) first?.(data as never)
      return
    }
    this.#tell(event, data)
  }

  #confirm(at: number): void {
    this.#heard = at
    this.call('session.taken', { at }, { background: true }).catch(() => {})
  }

  #settle(reply: RpcReply): void {
    const waiting = this.#waiting.get(reply.id)
    this.#waiting.delete(reply.id)
    // Somebody has asked for the answer by a press, so that whatever it draws answers that press.
    if (waiting?.byItself === false) answerPress()
    if ('error' in reply) waiting?.reject(new EngineError(reply.error.code, reply.error.message))
    else waiting?.resolve(reply.result)
  }

  #tell<Name extends keyof ClientEvents>(event: Name, data: ClientEvents[Name]): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(data as never)
  }

  #disconnect(): void {
    if (this.#state === 'disconnected') return
    this.#state = 'disconnected'
    const waiting = [...this.#waiting.values()]
    this.#waiting.clear()
    for (const { reject } of waiting) reject(disconnected())
    this.ui.forget()
    this.#distrustValues()
    this.#tell('disconnected', undefined)
  }

  /** Marks all values as doubtful, since they may have changed while the engine is silent. */
  #distrustValues(): void {
    this.#tags.distrust()
    this.connections = this.connections.map((connection) => ({
      ...connection,
      diag: { ...connection.diag, status: 'connecting' },
    }))
    this.#tell('connections', this.connections)
  }

  #hearSignOfLife(): void {
    this.#missedSigns = 0
    if (this.#state === 'alive') return
    this.#state = 'alive'
    this.resubscribe()
  }

  /**
   * Watches for signs of life from the engine. Counts ticks and not time: a window that was itself held up must not
   * take that for the engine's silence.
   */
  #watchForSilence(): void {
    this.#clock.after(SIGN_OF_LIFE_MS, () => {
      if (this.#state === 'closed') return
      this.#missedSigns += 1
      if (this.#missedSigns === SILENT_SIGNS && this.#state === 'alive') {
        this.#state = 'silent'
        this.silences += 1
        this.#distrustValues()
      }
      this.#watchForSilence()
    })
  }
}

function disconnected(): EngineError {
  return new EngineError('disconnected', 'Connection to the engine closed')
}
