import { isIP } from 'node:net'
import { messageOf, notAnswered, within } from '@zelmora/basics'
import { callDevice, JUST_ANSWERED_MS } from '@zelmora/basics/node'
import type { DriverContext, DriverItem } from '@zelmora/plugin-api'
import type { OpcUaParams } from '@zelmora/project-schema'
import {
  AttributeIds,
  type ClientSession,
  DataType,
  type DataValue,
  extractFirstCertificateInChain,
  type NodeId,
  OPCUAClient,
  type StatusCode,
  StatusCodes,
  setErrorLogger,
  setWarningLogger,
  UserTokenType,
  type VariantOptions,
} from 'node-opcua-client'
import { type IAcceptedReverseConnection, makeReverseClientTransportFactory } from 'node-opcua-transport'
import { opcuaCause, parseEndpoint } from './failure-cause.ts'
import { checkNamespaces, type Renumbering } from './known-namespaces.ts'
import { checkKnownServer } from './known-server.ts'
import { endLeftSession, leaveSession } from './left-session.ts'
import { nodeIdOf } from './node-id.ts'
import type { StationIdentity } from './station-identity.ts'
import { writeTimeout } from './write-queue.ts'

/** The project's settings with what the station adds to them. */
export interface OpcUaSettings extends OpcUaParams {
  connectionId: string
  password?: string
  /** Where the station's own certificate lives. */
  certificateFolder: string
  /** Remembers the certificate of the server. */
  knownServerFile: string
  /** Remembers what the numbers of the server's namespaces mean. */
  knownNamespacesFile: string
}

/** Items in one request, for servers that state no limit of their own. */
const ITEMS_PER_CALL = 100
/** What many servers take in a message. */
const MESSAGE_BYTES = 65_536
/** What an item takes at most in a request, besides its id. */
const ITEM_BYTES = 100
/** Without this limit, the library would wait for a minute. */
const CONNECT_TIMEOUT_MS = 10_000
/** How long a call may take while an output is on. */
const SHORT_CALL_MS = 2500
/**
 * When a network is back, what was sent before arrives only after pauses that have grown meanwhile. So while an output is
 * on, a link over which nothing has come for so long after a question is replaced by a new one.
 */
const SILENT_MS = 4000
/**
 * A write asks the server for as long as an earlier one still asks. As the server answers in order, a slow one gets a speed
 * before the "Start" that follows it. But after so many answers, the earlier write is taken to wait for a device.
 */
const MOST_QUESTIONS = 3
/** A session gets so long to end in order: the server then has its place free at once. */
const GOODBYE_MS = 800
const SERVER_STATE = nodeIdOf('i=2259')!
const NAMESPACE_NAMES = nodeIdOf('i=2255')!
const MOST_NODES_PER_READ = nodeIdOf('i=11705')!
const MOST_MONITORED_ITEMS_PER_CALL = nodeIdOf('i=11714')!

type PerformTransaction = (request: unknown, tell: (error: Error | null, response?: unknown) => void) => void

/** One session with a server. It does not reconnect: when the link ends, so does this object. */
export class OpcUaClient {
  readonly #settings: OpcUaSettings
  readonly #context: Pick<DriverContext, 'isOutputOn' | 'log'>
  readonly #onClosed: (error?: Error | null) => void
  readonly #client: OPCUAClient
  /** By address, the type that a node has by its declaration. */
  readonly #types = new Map<string, DataType>()
  readonly #closing = new AbortController()
  #session: ClientSession | undefined
  #namespaceNames = ''
  /** Not known before the sign-in is complete: until then, an address may lead to another machine. */
  #renumbering: Renumbering | undefined
  readonly #nodes = new Map<string, NodeId>()
  /** When the server last answered a request for values, in monotonic milliseconds. Reports come unasked. */
  #answeredAt = Number.NEGATIVE_INFINITY
  /** The writes that ask the server something before they are sent, in their order. */
  readonly #asking = new Set<symbol>()
  /** The writes that were sent and have no answer yet. */
  #openWrites = 0
  #nodesPerRead = ITEMS_PER_CALL
  #itemsPerSubscribe = ITEMS_PER_CALL

  /** `onClosed` is called when the link closes by itself or is given up. */
  constructor(
    settings: OpcUaSettings,
    identity: StationIdentity,
    context: Pick<DriverContext, 'isOutputOn' | 'log'>,
    onClosed: (error?: Error | null) => void,
  ) {
    this.#settings = settings
    this.#context = context
    this.#onClosed = onClosed
    const { log } = context
    // The library prints pages of text, certificates included: only the first line of each is kept.
    const quietly = (_context: unknown, ...parts: unknown[]) => log.debug(parts.join(' ').split('\n', 1)[0]!)
    setWarningLogger(quietly)
    setErrorLogger(quietly)
    this.#client = OPCUAClient.create({
      // With no certificate store beside it, the library accepts every server, whatever the dates of its certificate.
      // Before the sign-in, `#checkServer` checks whether it is the right one.
      ...identity,
      endpointMustExist: false,
      securityMode: settings.securityMode,
      securityPolicy: settings.securityPolicy,
      // The library's own reconnection would carry out writes that were answered "failed", and try a refused password
      // for ever.
      connectionStrategy: { maxRetry: 0 },
      requestedSessionTimeout: 60_000,
      keepSessionAlive: true,
      keepPendingSessionsOnDisconnect: true,
      // The library takes any connected socket from this factory, which is made for servers that call the client.
      transportFactory: makeReverseClientTransportFactory(() => this.#call()),
    })
    this.#client.on('close', (error) => {
      this.leaveSession()
      onClosed(error)
    })
  }

  get session(): ClientSession {
    if (!this.#session) throw new Error('not connected')
    return this.#session
  }

  /** How many nodes the server reads in one call. */
  get nodesPerRead(): number {
    return this.#nodesPerRead
  }

  /** How many monitored items the server takes in one call. */
  get itemsPerSubscribe(): number {
    return this.#itemsPerSubscribe
  }

  /** Fails with a cause. The items are those that will be read and written. */
  async connect(items: readonly DriverItem[]): Promise<void> {
    await withCause('ConnectFailed', this.#openChannel())
    this.#checkServer()
    await withCause('SessionFailed', this.#signIn())
    await withCause('SessionFailed', this.#readLimits(items))
    await this.#findNamespaces(items)
  }

  async #openChannel(): Promise<void> {
    const { endpointUrl } = this.#settings
    await within(CONNECT_TIMEOUT_MS, this.#client.connect(endpointUrl), () => {
      throw new Error('the server did not answer')
    })
  }

  async #call(): Promise<IAcceptedReverseConnection> {
    const { connectionId, endpointUrl } = this.#settings
    const place = parseEndpoint(endpointUrl)
    if (!place) throw new Error(`Invalid endpoint URL ${endpointUrl}`)
    // A system that gets no answer calls again after pauses that grow. A name may take long to look up.
    const isShort = this.#context.isOutputOn() && isIP(place.host) !== 0
    const giveUp = () =>
      this.#closing.abort(new Error(`ETIMEDOUT: no answer from ${place.host}:${place.port}`))
    const timer = isShort ? setTimeout(giveUp, SHORT_CALL_MS) : undefined
    try {
      const socket = await callDevice(connectionId, place, this.#closing.signal)
      return { socket: socket as IAcceptedReverseConnection['socket'], endpointUrl, serverUri: '' }
    } finally {
      clearTimeout(timer)
    }
  }

  /** Checks the server's certificate. Has to come before the sign-in, which tells the server a password. */
  #checkServer(): void {
    const { serverCertificate } = this.#client
    if (this.#settings.securityMode !== 'None' && serverCertificate) {
      const certificate = extractFirstCertificateInChain(serverCertificate)
      if (certificate) checkKnownServer(this.#settings.knownServerFile, certificate)
    }
  }

  async #signIn(): Promise<void> {
    const { auth, connectionId, password = '', username: userName = '' } = this.#settings
    await endLeftSession(connectionId, this.#client)
    this.#session =
      auth === 'username'
        ? await this.#client.createSession({ type: UserTokenType.UserName, userName, password })
        : await this.#client.createSession()
    this.#endWithSession(this.#session)
    if (auth === 'username') this.#warnOfClearPassword()
  }

  /**
   * When the server ends the session, the library would sign in again by itself: every other second, also where the
   * password is refused, and it would then send requests that were given up meanwhile.
   */
  #endWithSession(session: ClientSession): void {
    const open = session as ClientSession & { _performMessageTransaction: PerformTransaction }
    const perform = open._performMessageTransaction.bind(session)
    open._performMessageTransaction = (request, tell) =>
      perform(request, (error, response) => {
        if (!error || !/BadSession(Closed|IdInvalid)/.test(error.message)) return tell(error, response)
        tell(new Error('BadSessionClosed: the server has ended the session'))
        this.#onClosed()
      })
  }

  async #readLimits(items: readonly DriverItem[]): Promise<void> {
    const longestId = items.reduce((most, { address }) => Math.max(most, Buffer.byteLength(address)), 0)
    const { maxMessageSize = 0 } = this.session.getTransportSettings?.() ?? {}
    // Some servers state more items than their messages can hold.
    const fitting = Math.floor((maxMessageSize || MESSAGE_BYTES) / (ITEM_BYTES + longestId))
    const limitAt = async (nodeId: NodeId) => {
      const [limit] = await this.read([nodeId])
      return Math.min(Number(limit?.value?.value) || ITEMS_PER_CALL, fitting)
    }
    // One at a time, since others take only a few nodes in a request.
    this.#nodesPerRead = await limitAt(MOST_NODES_PER_READ)
    this.#itemsPerSubscribe = await limitAt(MOST_MONITORED_ITEMS_PER_CALL)
  }

  async #findNamespaces(items: readonly DriverItem[]): Promise<void> {
    const names = await withCause('SessionFailed', this.#readNamespaceNames())
    this.#namespaceNames = names.join('\n')
    this.#renumbering = checkNamespaces(this.#settings.knownNamespacesFile, names, items)
    if (this.#renumbering.size > 0) {
      this.#context.log.warn('The server numbers its namespaces anew. The tags keep the nodes that they had')
    }
  }

  async #readNamespaceNames(): Promise<string[]> {
    const [names] = await this.read([NAMESPACE_NAMES])
    return names?.value?.value ?? []
  }

  /** Whether the server has other namespaces than when this session began. */
  async hasOtherNamespaces(): Promise<boolean> {
    const names = await this.#readNamespaceNames()
    return names.length > 0 && names.join('\n') !== this.#namespaceNames
  }

  /** The node that a valid address means on this server. */
  nodeAt(address: string): NodeId {
    if (!this.#renumbering) throw new Error('not connected')
    const known = this.#nodes.get(address)
    if (known) return known
    const nodeId = nodeIdOf(address)!
    nodeId.namespace = this.#renumbering.get(nodeId.namespace) ?? nodeId.namespace
    this.#nodes.set(address, nodeId)
    return nodeId
  }

  /** To be called when the server does not answer any more: it will not hear a goodbye. */
  leaveSession(): void {
    if (this.#session) leaveSession(this.#settings.connectionId, this.#session)
    this.#session = undefined
  }

  #giveUp(): void {
    this.leaveSession()
    this.#onClosed()
  }

  /** Never fails. */
  async close(): Promise<void> {
    const goodbye = this.#session?.close(true).catch(() => {})
    this.#session = undefined
    if (goodbye) await within(GOODBYE_MS, goodbye)
    const disconnected = this.#client.disconnect().catch(() => {})
    this.#closing.abort()
    await disconnected
  }

  /** The server asks no device for a value that it has, unless that is older than `mostAgeMs`. */
  async read(
    nodeIds: readonly NodeId[],
    attributeId = AttributeIds.Value,
    mostAgeMs = 0,
  ): Promise<DataValue[]> {
    const values: DataValue[] = []
    for (const part of inParts(nodeIds, this.#nodesPerRead)) {
      const asked = part.map((nodeId) => ({ nodeId, attributeId }))
      values.push(...(await this.session.read(asked, mostAgeMs)))
      this.#answeredAt = performance.now()
    }
    return values
  }

  /** Fails, and sends nothing, when the server doesn't answer before `startBefore`. */
  async write(
    address: string,
    valueAs: (nodeType: DataType | undefined) => VariantOptions,
    startBefore: number,
  ): Promise<StatusCode> {
    const hadType = this.#types.has(address)
    const { answer } = await this.#send(address, valueAs, startBefore)
    const status = await answer
    this.#answeredAt = performance.now()
    if (status.isBad()) this.#types.delete(address)
    // The node may have come back with another type.
    const isOutdated = hadType && status.equals(StatusCodes.BadTypeMismatch)
    return isOutdated ? this.write(address, valueAs, startBefore) : status
  }

  /** Completes when the write has left. */
  async #send(
    address: string,
    valueAs: (nodeType: DataType | undefined) => VariantOptions,
    startBefore: number,
  ): Promise<{ answer: Promise<StatusCode> }> {
    const { bytesRead } = this.#client
    const askedAt = performance.now()
    const inTime = <Answer>(answer: Promise<Answer>) =>
      within(startBefore - performance.now(), answer, () => {
        const isSilent = this.#client.bytesRead === bytesRead && performance.now() - askedAt > SILENT_MS
        // A write that is under way could arrive after later ones that take another way.
        if (isSilent && this.#openWrites === 0 && this.#context.isOutputOn()) this.#giveUp()
        return writeTimeout()
      })
    const turn = Symbol(address)
    this.#asking.add(turn)
    try {
      const nodeId = this.nodeAt(address)
      const value = valueAs(this.#types.get(address) ?? (await inTime(this.#readType(address, nodeId))))
      for (let questions = 0; questions < MOST_QUESTIONS; questions += 1) {
        const [first] = this.#asking
        if (first === turn) break
        await inTime(this.read([SERVER_STATE]))
      }
      if (performance.now() - this.#answeredAt > JUST_ANSWERED_MS) await inTime(this.read([SERVER_STATE]))
      if (performance.now() > startBefore) writeTimeout()
      return { answer: this.#writeNow(nodeId, value) }
    } finally {
      this.#asking.delete(turn)
    }
  }

  async #writeNow(nodeId: NodeId, value: VariantOptions): Promise<StatusCode> {
    const { session } = this
    this.#openWrites += 1
    try {
      return await session.write({ nodeId, attributeId: AttributeIds.Value, value: { value } })
    } catch (failure) {
      throw new Error(notAnswered(messageOf(failure)))
    } finally {
      this.#openWrites -= 1
    }
  }

  /** The type in which a node stores its value; `undefined` when the server does not tell. */
  async #readType(address: string, nodeId: NodeId): Promise<DataType | undefined> {
    const declared = await this.session.getBuiltInDataType(nodeId).catch(() => DataType.Null)
    if (declared !== DataType.Null && declared !== DataType.Variant) {
      this.#answeredAt = performance.now()
      this.#types.set(address, declared)
      return declared
    }
    // Such as "Number", which stands for many types. This read fails where the link has failed.
    const [present] = await this.read([nodeId])
    return present?.value?.dataType || undefined
  }

  #warnOfClearPassword(): void {
    const { endpoint } = this.#client
    const token = endpoint?.userIdentityTokens?.find(({ tokenType }) => tokenType === UserTokenType.UserName)
    const policy = token?.securityPolicyUri || endpoint?.securityPolicyUri
    if (this.#settings.securityMode !== 'SignAndEncrypt' && policy?.endsWith('#None')) {
      this.#context.log.warn(
        'The server takes passwords only without encryption: anyone on the network can read it',
      )
    }
  }
}

async function withCause<Result>(fallback: string, step: Promise<Result>): Promise<Result> {
  try {
    return await step
  } catch (failure) {
    throw new Error(opcuaCause(failure, fallback))
  }
}

export function* inParts<Item>(items: readonly Item[], size: number): Generator<Item[]> {
  for (let start = 0; start < items.length; start += size) yield items.slice(start, start + size)
}
