import type { DriverContext, DriverItem } from '@zelmora/plugin-api'
import type { OpcUaParams } from '@zelmora/project-schema'
import {
  AttributeIds,
  ClientMonitoredItemGroup,
  type ClientSubscription,
  TimestampsToReturn,
} from 'node-opcua-client'
import { inParts, type OpcUaClient } from './opcua-client.ts'
import { isNodeId, tagValue } from './opcua-values.ts'

interface SubscriptionEvents extends Pick<DriverContext, 'onValues'> {
  onRead(): void
  /** How long one request for all values took. */
  onLatency(ms: number): void
  onError(message: string): void
  /** No value will come any more. */
  onEnded(cause: string): void
}

/** A server that has nothing to tell says so once in this many publishing intervals. */
const KEEP_ALIVE_COUNT = 10
const SILENT_KEEP_ALIVES = 3
const SHORTEST_SILENCE_MS = 5000
const WATCH_MS = 500

/** Has the server report every change of the items. */
export class OpcUaSubscription {
  readonly #events: SubscriptionEvents
  readonly #subscription: ClientSubscription
  readonly #watch: NodeJS.Timeout
  #heardAt = performance.now()
  #ended = false
  #endCause: string | undefined
  /** The items of which the server has reported anything, while those that it lacks are looked for. */
  #reported: Set<string> | undefined = new Set()

  private constructor(subscription: ClientSubscription, events: SubscriptionEvents) {
    this.#subscription = subscription
    this.#events = events
    // Values and keep-alives alike.
    subscription.on('raw_notification', () => {
      this.#heardAt = performance.now()
    })
    subscription.on('terminated', () => this.#end('SubscriptionEnded: the server ended the subscription'))
    subscription.on('internal_error', ({ message }) => events.onError(message))
    this.#watch = setInterval(() => this.#checkSilence(), WATCH_MS)
  }

  static async create(
    client: OpcUaClient,
    items: readonly DriverItem[],
    settings: Pick<OpcUaParams, 'publishingIntervalMs' | 'samplingIntervalMs'>,
    events: SubscriptionEvents,
  ): Promise<OpcUaSubscription> {
    const subscription = await client.session.createSubscription2({
      requestedPublishingInterval: settings.publishingIntervalMs,
      requestedLifetimeCount: 100,
      requestedMaxKeepAliveCount: KEEP_ALIVE_COUNT,
      maxNotificationsPerPublish: 1000,
      publishingEnabled: true,
      priority: 10,
    })
    const created = new OpcUaSubscription(subscription, events)
    created.#reportMalformed(items)
    const valid = items.filter(({ address }) => isNodeId(address))
    try {
      for (const part of inParts(valid, client.itemsPerSubscribe)) {
        await created.#monitor(part, settings.samplingIntervalMs)
      }
      await created.#reportUnreadable(client, valid)
      if (created.#endCause) throw new Error(created.#endCause)
      return created
    } catch (error) {
      created.#end()
      throw error
    }
  }

  async terminate(): Promise<void> {
    this.#end()
    await this.#subscription.terminate().catch(() => {})
  }

  #reportMalformed(items: readonly DriverItem[]): void {
    const ts = Date.now()
    for (const { address, id } of items.filter((item) => !isNodeId(item.address))) {
      this.#events.onError(`BadNodeIdInvalid: "${address}" is not a NodeId`)
      this.#events.onValues([{ id, v: null, q: 'bad', ts, sub: 'BadNodeIdInvalid' }])
    }
  }

  #monitor(items: readonly DriverItem[], samplingInterval: number): Promise<void> {
    const group = ClientMonitoredItemGroup.create(
      this.#subscription,
      items.map(({ address }) => ({ nodeId: address, attributeId: AttributeIds.Value })),
      { samplingInterval, queueSize: 1, discardOldest: true },
      TimestampsToReturn.Both,
    )
    group.on('changed', (_node, dataValue, index) => {
      const item = items[index]
      if (!item || this.#ended) return
      this.#reported?.add(item.id)
      this.#events.onRead()
      this.#events.onValues([tagValue(item.id, dataValue)])
    })
    return new Promise((resolve, reject) => {
      group.on('initialized', resolve)
      group.on('err', (message) => {
        this.#events.onError(message)
        reject(new Error(message))
      })
      group.on('terminated', () => reject(new Error('the subscription has ended')))
    })
  }

  /** Of a node that does not exist a subscription says nothing at all. */
  async #reportUnreadable(client: OpcUaClient, items: readonly DriverItem[]): Promise<void> {
    const askedAt = performance.now()
    const values = await client.read(items.map(({ address }) => address))
    this.#events.onLatency(performance.now() - askedAt)
    const ts = Date.now()
    this.#events.onValues(
      items.flatMap(({ id }, index) => {
        const status = values[index]!.statusCode
        if (!status.isBad() || this.#reported?.has(id)) return []
        return [{ id, v: null, q: 'bad', ts, sub: status.name }]
      }),
    )
    this.#reported = undefined
  }

  #checkSilence(): void {
    const { maxKeepAliveCount, publishingInterval } = this.#subscription
    const limit = Math.max(SHORTEST_SILENCE_MS, SILENT_KEEP_ALIVES * maxKeepAliveCount * publishingInterval)
    const silent = performance.now() - this.#heardAt
    if (silent > limit) this.#end(`BadTimeout: the server was silent for ${Math.round(silent / 1000)} s`)
  }

  #end(cause?: string): void {
    if (this.#ended) return
    this.#ended = true
    this.#endCause = cause
    clearInterval(this.#watch)
    if (cause) this.#events.onEnded(cause)
  }
}
