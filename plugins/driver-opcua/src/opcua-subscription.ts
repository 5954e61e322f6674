import { setTimeout as pause } from 'node:timers/promises'
import { messageOf, within } from '@zelmora/basics'
import { machineTime } from '@zelmora/basics/node'
import type { DriverContext, DriverItem, DriverValue } from '@zelmora/plugin-api'
import type { OpcUaParams } from '@zelmora/project-schema'
import {
  AttributeIds,
  type ClientMonitoredItemBase,
  ClientMonitoredItemGroup,
  ClientSubscription,
  type StatusCode,
  TimestampsToReturn,
} from 'node-opcua-client'
import { nodeIdOf } from './node-id.ts'
import { inParts, type OpcUaClient } from './opcua-client.ts'
import { tagValue, withoutValue } from './opcua-values.ts'

interface SubscriptionEvents extends Pick<DriverContext, 'onValues'> {
  onRead(count: number): void
  /** How long one request for all values took. */
  onLatency(ms: number): void
  onError(message: string): void
  /** No value will come any more. */
  onEnded(cause: string): void
}

/** A server without new values says this often that it is still there, where its publishing interval allows it. */
const KEEP_ALIVE_MS = 2500
/** How much later than it should a sign of the server may come. */
const LATE_MS = 5000
/** How long the server may be silent before it is asked, and how long it may then take for the answer. */
const ASK_AFTER_MS = 5000
const LOOK_MS = 500
const POLL_PATIENCE_MS = 5000
const ANY_AGE_MS = 2 ** 31 - 1
/** So many missing nodes are looked for at a time, with such a pause between two looks: a server may lack thousands. */
const NODES_PER_LOOK = 100
const LOOK_PAUSE_MS = 1000

type Settings = Pick<OpcUaParams, 'publishingIntervalMs' | 'samplingIntervalMs'>

/** Has the server report every change of the items, and polls the items that it does not report. */
export class OpcUaSubscription {
  readonly #client: OpcUaClient
  readonly #subscription: ClientSubscription
  readonly #settings: Settings
  readonly #events: SubscriptionEvents
  readonly #watch: NodeJS.Timeout
  /**
   * How long no value or keep-alive has come, and no answer either. Counted in looks: between two looks this process reads
   * what has arrived, also after it was itself asleep.
   */
  #withoutNewsMs = 0
  #withoutAnswerMs = 0
  #ended = false
  /** Fails when the subscription ends. */
  readonly #over: Promise<never>
  #tellEnd: (error: Error) => void = () => {}
  /**
   * Items without a node, each with what monitored its old node. The server's program is not loaded yet, or is being
   * replaced.
   */
  readonly #missing = new Map<DriverItem, ClientMonitoredItemBase | undefined>()
  /** Items that have a value but that the server refuses to monitor, since it has a limit. */
  readonly #polled = new Set<DriverItem>()
  /** The values of the message that is being read. */
  #changed: DriverValue[] = []

  private constructor(
    client: OpcUaClient,
    subscription: ClientSubscription,
    settings: Settings,
    events: SubscriptionEvents,
  ) {
    this.#client = client
    this.#subscription = subscription
    this.#settings = settings
    this.#events = events
    this.#over = new Promise((_, reject) => {
      this.#tellEnd = reject
    })
    // The subscription may end while nobody waits for anything.
    this.#over.catch(() => {})
    // Comes for values and for keep-alives.
    subscription.on('raw_notification', () => {
      this.#withoutNewsMs = 0
      this.#withoutAnswerMs = 0
    })
    subscription.on('terminated', () => this.#end('SubscriptionEnded: the server ended the subscription'))
    subscription.on('internal_error', ({ message }) => events.onError(message))
    this.#watch = setInterval(() => this.#look(), LOOK_MS)
  }

  static async create(
    client: OpcUaClient,
    items: readonly DriverItem[],
    settings: Settings,
    events: SubscriptionEvents,
  ): Promise<OpcUaSubscription> {
    const keepAliveCount = Math.ceil(KEEP_ALIVE_MS / settings.publishingIntervalMs)
    // The library refuses keep-alives that are rarer than the session's time-out, though it keeps the session alive.
    ClientSubscription.ignoreNextWarning = true
    const subscription = await client.session.createSubscription2({
      requestedPublishingInterval: settings.publishingIntervalMs,
      requestedLifetimeCount: Math.max(100, 3 * keepAliveCount),
      requestedMaxKeepAliveCount: keepAliveCount,
      maxNotificationsPerPublish: 1000,
      publishingEnabled: true,
      priority: 10,
    })
    const created = new OpcUaSubscription(client, subscription, settings, events)
    const malformed = new Set(items.filter(({ address }) => !nodeIdOf(address)))
    created.#reportMalformed(malformed)
    const valid = items.filter((item) => !malformed.has(item))
    try {
      await created.#monitorThere(valid)
      if (created.#ended) await created.#over
    } catch (error) {
      created.#end()
      throw error
    }
    void created.#repeat(LOOK_PAUSE_MS, () => created.#lookForMissing())
    void created.#repeat(settings.publishingIntervalMs, () => created.#poll())
    return created
  }

  async terminate(): Promise<void> {
    this.#end()
    await this.#subscription.terminate().catch(() => {})
  }

  #reportMalformed(items: Iterable<DriverItem>): void {
    const ts = Date.now()
    for (const { address, id } of items) {
      this.#events.onError(`BadNodeIdInvalid: "${address}" is not a NodeId`)
      this.#events.onValues([{ id, v: null, q: 'bad', ts, sub: 'BadNodeIdInvalid' }])
    }
  }

  /** Monitors the items whose node is there, and notes the others. */
  async #monitorThere(items: readonly DriverItem[]): Promise<void> {
    // The server knows this without a device, which may be slow to tell a value, or away.
    const classes = await this.#readStatuses(items, AttributeIds.NodeClass)
    const [gone, there] = [true, false].map((wanted) =>
      items.filter((item) => isGone(classes.get(item)) === wanted),
    ) as [DriverItem[], DriverItem[]]
    for (const item of gone) this.#missing.set(item, this.#missing.get(item))
    this.#reportWithoutValue(gone, classes)
    for (const part of inParts(there, this.#client.itemsPerSubscribe)) {
      await Promise.all(part.map((item) => this.#missing.get(item)?.terminate()))
      const refused = await this.#monitor(part)
      for (const item of part) this.#missing.delete(item)
      if (refused.length === 0) continue
      const values = await this.#readStatuses(refused, AttributeIds.Value)
      const unread = refused.filter((item) => values.get(item)!.isBad())
      for (const item of refused) this.#polled.add(item)
      for (const item of unread) {
        this.#polled.delete(item)
        this.#missing.set(item, undefined)
      }
      this.#reportWithoutValue(unread, values)
    }
  }

  async #readStatuses(
    items: readonly DriverItem[],
    attributeId: AttributeIds,
  ): Promise<Map<DriverItem, StatusCode>> {
    const askedAt = performance.now()
    const nodeIds = items.map(({ address }) => this.#client.nodeAt(address))
    const values = await this.#client.read(nodeIds, attributeId, ANY_AGE_MS)
    this.#events.onLatency(performance.now() - askedAt)
    return new Map(items.map((item, index) => [item, values[index]!.statusCode]))
  }

  #reportWithoutValue(items: readonly DriverItem[], statuses: ReadonlyMap<DriverItem, StatusCode>): void {
    const ts = Date.now()
    this.#events.onValues(items.map((item) => withoutValue(item.id, ts, statuses.get(item)!.name)))
  }

  /** Answers the items that the server refused. */
  async #monitor(items: readonly DriverItem[]): Promise<DriverItem[]> {
    const group = ClientMonitoredItemGroup.create(
      this.#subscription,
      items.map(({ address }) => ({ nodeId: this.#client.nodeAt(address), attributeId: AttributeIds.Value })),
      { samplingInterval: this.#settings.samplingIntervalMs, queueSize: 1, discardOldest: true },
      TimestampsToReturn.Both,
    )
    group.on('changed', (monitored, dataValue, index) => {
      const item = items[index]
      if (!item || this.#ended) return
      if (isGone(dataValue.statusCode)) this.#missing.set(item, monitored)
      if (this.#changed.length === 0) queueMicrotask(() => this.#tellChanged())
      // Both are what the server has granted, which may be much more than it was asked for.
      const toldWithinMs =
        monitored.monitoringParameters.samplingInterval + this.#subscription.publishingInterval
      this.#changed.push({ ...tagValue(item.id, dataValue), toldWithinMs })
    })
    const answered = new Promise<void>((resolve, reject) => {
      group.on('initialized', resolve)
      group.on('err', (message) => {
        this.#events.onError(message)
        // Some servers refuse all items when there is one too many.
        if (message.includes('BadTooManyMonitoredItems')) resolve()
        else reject(new Error(message))
      })
    })
    await Promise.race([answered, this.#over])
    return items.filter((_item, index) => !group.monitoredItems[index]!.statusCode.isGood())
  }

  /** Tells all values of one message together. */
  #tellChanged(): void {
    const values = this.#changed
    this.#changed = []
    if (this.#ended) return
    this.#events.onRead(values.length)
    this.#events.onValues(values)
  }

  /** Looks for missing nodes part by part. As long as some have come back, the next ones probably have, too. */
  async #lookForMissing(): Promise<void> {
    if (this.#missing.size === 0) return
    if (await this.#client.hasOtherNamespaces()) {
      return this.#end('NamespacesChanged: the server has other namespaces than before')
    }
    let before: number
    do {
      before = this.#missing.size
      const part = [...this.#missing].slice(0, NODES_PER_LOOK)
      // These items go to the end of the line.
      for (const [item, monitored] of part) {
        this.#missing.delete(item)
        this.#missing.set(item, monitored)
      }
      await this.#monitorThere(part.map(([item]) => item))
    } while (this.#missing.size < before && !this.#ended)
  }

  async #poll(): Promise<void> {
    for (const part of inParts([...this.#polled], this.#client.nodesPerRead)) await this.#pollAtOnce(part)
  }

  /**
   * Reads items in one request. One whose device does not answer holds up all of them: it is found by asking for halves,
   * and then waits for its answer alone.
   */
  async #pollAtOnce(items: readonly DriverItem[]): Promise<void> {
    const nodeIds = items.map(({ address }) => this.#client.nodeAt(address))
    const readAt = machineTime()
    const values = await within(POLL_PATIENCE_MS, this.#client.read(nodeIds))
    if (this.#ended) return
    if (values) {
      this.#events.onRead(1)
      this.#events.onValues(items.map(({ id }, index) => ({ ...tagValue(id, values[index]!), readAt })))
    } else if (items.length > 1) {
      const halves = inParts(items, Math.ceil(items.length / 2))
      await Promise.all(Array.from(halves, (half) => this.#pollAtOnce(half)))
    } else {
      const [item] = items as [DriverItem]
      this.#polled.delete(item)
      this.#events.onValues([withoutValue(item.id, Date.now(), 'BadTimeout')])
      void this.#awaitAnswer(item)
    }
  }

  async #awaitAnswer(item: DriverItem): Promise<void> {
    while (!this.#ended) {
      const values = await this.#client.read([this.#client.nodeAt(item.address)]).catch(() => undefined)
      if (values) {
        this.#polled.add(item)
        return
      }
      await pause(LOOK_PAUSE_MS, undefined, { ref: false })
    }
  }

  async #repeat(pauseMs: number, work: () => Promise<void>): Promise<void> {
    while (!this.#ended) {
      await pause(pauseMs, undefined, { ref: false })
      if (!this.#ended) await work().catch((error) => this.#events.onError(messageOf(error)))
    }
  }

  #look(): void {
    const { maxKeepAliveCount, publishingInterval } = this.#subscription
    this.#withoutNewsMs += LOOK_MS
    this.#withoutAnswerMs += LOOK_MS
    const nextNewsMs = (maxKeepAliveCount + 1) * publishingInterval
    if (this.#withoutNewsMs > nextNewsMs + LATE_MS || this.#withoutAnswerMs > 2 * ASK_AFTER_MS) {
      this.#end(`BadTimeout: the server was silent for ${Math.round(this.#withoutNewsMs / 1000)} s`)
    } else if (this.#withoutNewsMs % ASK_AFTER_MS === 0) void this.#ask()
  }

  /** A server may drop a subscription without a word, and its next keep-alive may be far away. */
  async #ask(): Promise<void> {
    const answer = await this.#subscription.setPublishingMode(true).then(({ name }) => name, messageOf)
    if (/BadSubscriptionIdInvalid|BadNoSubscription/.test(answer)) {
      this.#end('SubscriptionEnded: the server has dropped the subscription')
    }
    this.#withoutAnswerMs = 0
  }

  #end(cause?: string): void {
    if (this.#ended) return
    this.#ended = true
    clearInterval(this.#watch)
    this.#tellEnd(new Error(cause ?? 'the subscription has ended'))
    if (cause) this.#events.onEnded(cause)
  }
}

function isGone(status: StatusCode | undefined): boolean {
  return status?.name.startsWith('BadNodeId') ?? false
}
