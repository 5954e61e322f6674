import { setTimeout as pause } from 'node:timers/promises'
import { GrowingPause, messageOf } from '@zelmora/basics'
import type {
  BrowseNode,
  DriverConnection,
  DriverContext,
  DriverDiagnostics,
  DriverItem,
  DriverStatus,
  DriverWriteItem,
  DriverWriteResult,
} from '@zelmora/plugin-api'
import { parseEndpoint, probeEndpoint } from './failure-cause.ts'
import { nodeIdOf } from './node-id.ts'
import { browseNode } from './opcua-browse.ts'
import { OpcUaClient, type OpcUaSettings } from './opcua-client.ts'
import { OpcUaSubscription } from './opcua-subscription.ts'
import { nodeValue, UA_TYPE } from './opcua-values.ts'
import { stationIdentity } from './station-identity.ts'
import { WriteQueue } from './write-queue.ts'

/** The next pauses are whole numbers of the first. */
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 10_000
const MOST_ATTEMPTS = 1000
/** After these failures, trying again soon changes nothing. */
const FINAL_FAILURE = /^Bad(Certificate|Namespaces|Security|TcpEndpointUrlInvalid)/
const SIGN_IN_REFUSED = /^Bad(Identity|User)/
/**
 * A server that is just starting may refuse everybody. But servers lock accounts after some refusals, often five in 15
 * minutes, also for the people and machines that share them.
 */
const SIGN_IN_PAUSES_MS = [30_000, 60_000, 5 * 60_000]
const LATER_SIGN_INS_MS = 10 * 60_000
const COUNTDOWN_MS = 10_000

/** Keeps a session and a subscription with one server, from one start to the next. */
export class OpcUaConnection implements DriverConnection {
  readonly #settings: OpcUaSettings
  readonly #context: DriverContext
  readonly #diagnostics: DriverDiagnostics = { status: 'stopped', reads: 0, writes: 0, errors: 0 }
  readonly #closing = new AbortController()
  readonly #writes = new WriteQueue()
  #items: readonly DriverItem[] = []
  #client: OpcUaClient | undefined
  #subscription: OpcUaSubscription | undefined
  /** Whether values come from the server. */
  #isUp = false
  /** Why the link is not up. */
  #lastCause: string | undefined
  #backoffReports = 0

  constructor(settings: OpcUaSettings, context: DriverContext) {
    this.#settings = settings
    this.#context = context
  }

  /** The server reports changes by itself: there is nothing to poll. */
  async setItems(items: readonly DriverItem[]): Promise<void> {
    this.#items = items
  }

  async connect(): Promise<void> {
    this.#report('connecting')
    await this.#establish()
  }

  async disconnect(): Promise<void> {
    this.#isUp = false
    this.#closing.abort()
    void this.#subscription?.terminate()
    await this.#client?.close()
    this.#diagnostics.status = 'stopped'
  }

  diagnostics(): DriverDiagnostics {
    return { ...this.#diagnostics }
  }

  async browse(nodeId: string): Promise<BrowseNode[]> {
    if (!this.#client) throw new Error('not connected')
    return browseNode(this.#client, nodeId)
  }

  /** The order in which writes are sent is that of `WriteQueue`. */
  write(items: readonly DriverWriteItem[], startBefore: number): Promise<DriverWriteResult[]> {
    return Promise.all(items.map((item) => this.#write(item, startBefore)))
  }

  async #write(item: DriverWriteItem, startBefore: number): Promise<DriverWriteResult> {
    const { address, dataType, id, value } = item
    try {
      if (value === null || value === undefined) throw new Error('Refusing to write an empty (null) value')
      const nodeId = nodeIdOf(address)
      if (!nodeId) throw new Error('BadNodeIdInvalid')
      const valueAs = (nodeType = UA_TYPE[dataType]) => nodeValue(value, nodeType)
      const status = await this.#writes.add(nodeId.toString(), startBefore, async () => {
        if (!this.#client) throw new Error('not connected')
        return this.#client.write(address, valueAs, startBefore)
      })
      this.#diagnostics.writes += 1
      return status.isGoodish() ? { id, ok: true } : { id, ok: false, error: status.name }
    } catch (failure) {
      this.#diagnostics.errors += 1
      return { id, ok: false, error: messageOf(failure) }
    }
  }

  async #establish(): Promise<void> {
    const client = await this.#openWithRetries()
    this.#lastCause = undefined
    this.#diagnostics.lastError = undefined
    this.#diagnostics.connectedSince = Date.now()
    this.#report('connected')
    if (this.#items.length > 0) {
      this.#subscription = await OpcUaSubscription.create(client, this.#items, this.#settings, {
        onValues: this.#context.onValues,
        onRead: (count) => {
          this.#diagnostics.reads += count
        },
        onLatency: (ms) => {
          this.#diagnostics.lastLatencyMs = ms
        },
        onError: (message) => {
          this.#diagnostics.errors += 1
          this.#diagnostics.lastError = message
        },
        onEnded: (cause) => {
          if (cause.startsWith('BadTimeout')) client.leaveSession()
          if (this.#isUp) this.#fail(cause)
        },
      })
    }
    this.#isUp = true
  }

  async #openWithRetries(): Promise<OpcUaClient> {
    const growing = new GrowingPause(FIRST_PAUSE_MS, LONGEST_PAUSE_MS)
    const signInPauses = [...SIGN_IN_PAUSES_MS]
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#open()
      } catch (failure) {
        const cause = messageOf(failure)
        this.#diagnostics.lastError = cause
        if (FINAL_FAILURE.test(cause) || attempt === MOST_ATTEMPTS) throw failure
        if (SIGN_IN_REFUSED.test(cause)) {
          await this.#countDown(signInPauses.shift() ?? LATER_SIGN_INS_MS, cause)
          continue
        }
        // The report on a failure without a reason of its own looks for one, which then stays while it holds.
        const code = cause.split(':', 1)[0]!
        if (code !== 'ConnectFailed' && !this.#lastCause?.startsWith(`${code}:`)) this.#lastCause = cause
      }
      void this.#reportBackoff()
      await this.#pause(growing.take())
    }
  }

  /** Waits before the next call, but only shortly while an output is on. */
  async #pause(pauseMs: number): Promise<void> {
    for (let leftMs = pauseMs; leftMs > 0; leftMs -= FIRST_PAUSE_MS) {
      await pause(FIRST_PAUSE_MS, undefined, { signal: this.#closing.signal })
      if (this.#context.isOutputOn()) return
    }
  }

  /** Waits, and says for how much longer. */
  async #countDown(pauseMs: number, cause: string): Promise<void> {
    for (let leftMs = pauseMs; leftMs > 0; leftMs -= COUNTDOWN_MS) {
      this.#report('backoff', `retrying in ${leftMs / 1000} s: ${cause}`)
      await pause(COUNTDOWN_MS, undefined, { signal: this.#closing.signal })
    }
  }

  async #open(): Promise<OpcUaClient> {
    const identity = await stationIdentity(this.#settings.certificateFolder)
    this.#closing.signal.throwIfAborted()
    const client = new OpcUaClient(this.#settings, identity, this.#context, () => {
      if (this.#isUp && client === this.#client) this.#linkLost()
    })
    this.#client = client
    try {
      await client.connect(this.#items)
      return client
    } catch (failure) {
      void client.close()
      throw failure
    }
  }

  #linkLost(): void {
    this.#isUp = false
    void this.#subscription?.terminate()
    void this.#client?.close()
    this.#lastCause = 'ConnectionLost: the link to the server was lost'
    this.#markBad()
    void this.#reportBackoff()
    this.#establish().catch((failure) => this.#fail(messageOf(failure)))
  }

  /** Ends this connection, which the host then replaces by a new one. */
  #fail(cause: string): void {
    this.#isUp = false
    this.#diagnostics.lastError = cause
    this.#markBad()
    this.#report('error', cause)
  }

  /** Reports the known cause at once, and then what a look at the server's port shows, if that tells more. */
  async #reportBackoff(): Promise<void> {
    this.#backoffReports += 1
    const report = this.#backoffReports
    const { endpointUrl } = this.#settings
    this.#diagnostics.status = 'backoff'
    if (this.#lastCause) this.#report('backoff', `retrying: ${this.#lastCause}`)
    const fault = await probeEndpoint(endpointUrl)
    const isOutdated = report !== this.#backoffReports || this.#diagnostics.status !== 'backoff'
    if (isOutdated || this.#closing.signal.aborted) return
    const cause = fault ?? this.#lastCause ?? handshakeFailed(endpointUrl)
    if (cause === this.#lastCause) return
    this.#lastCause = cause
    this.#diagnostics.lastError = cause
    this.#report('backoff', `retrying: ${cause}`)
  }

  #markBad(): void {
    const ts = Date.now()
    this.#context.onValues(this.#items.map(({ id }) => ({ id, v: null, q: 'bad', ts, sub: 'CommFailure' })))
  }

  #report(status: DriverStatus, cause?: string): void {
    this.#diagnostics.status = status
    this.#context.setStatus(status, cause)
  }
}

function handshakeFailed(endpointUrl: string): string {
  const endpoint = parseEndpoint(endpointUrl)
  const server = endpoint ? `${endpoint.host}:${endpoint.port}` : 'the server'
  return `HandshakeFailed: ${server} accepts TCP connections but the OPC UA connection did not open; check the endpoint URL and the security settings`
}
