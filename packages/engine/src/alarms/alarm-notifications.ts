import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf, shortReading } from '@zelmora/basics'
import type { AlarmEvent, EngineNotice } from '@zelmora/plugin-api'
import { type AlarmNotify, alarmMessage } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import { scrubNotifyText } from '../sessions/redaction.ts'
import { notifyAlarmActive } from './webhook.ts'

export interface AlarmNotificationsParts {
  clock: Pick<Clock, 'monotonic'>
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project' | 'running'>
  events: Pick<ClientEvents, 'noticeEngineers'>
}

/** A small receiver that gets hundreds of calls at once answers none of them in time. */
const SENT_TOGETHER = 4
const LOWEST_PRIORITY = 9
/** Events for one receiver: some megabytes. */
const MOST_WAITING = 10_000
/** Notices of the same receiver are at least so far apart. */
const QUIET_MS = 60_000

/** A notice that stands for several alarms, and names the most urgent of them. */
interface Untold {
  notice: Pick<EngineNotice, 'kind' | 'title' | 'desc'>
  priority: number
  settings: AlarmNotify | undefined
  others: number
}

/** What one address still has to get, and what people still have to be told about it. */
interface Receiver {
  address: string
  /** By priority; 1 is the highest. */
  waiting: AlarmEvent[][]
  waitingCount: number
  senders: number
  /** By title. */
  untold: Map<string, Untold>
  /** In monotonic time, like `toldAt`. */
  untoldSince: number
  toldAt: number
}

/** Calls the webhooks of alarm classes: for each address a few at a time, the most urgent alarm first. */
export class AlarmNotifications {
  readonly #parts: AlarmNotificationsParts
  readonly #receivers = new Map<string, Receiver>()

  constructor(parts: AlarmNotificationsParts) {
    this.#parts = parts
  }

  add(event: AlarmEvent): void {
    const settings = this.#settingsOf(event)
    if (!settings?.enabled) return
    const receiver = this.#receiverAt(addressOf(settings))
    receiver.waiting[event.priority]!.push(event)
    receiver.waitingCount += 1
    if (receiver.waitingCount > MOST_WAITING) this.#dropLeastUrgent(receiver)
    if (receiver.senders === SENT_TOGETHER) return
    receiver.senders += 1
    void this.#send(receiver)
  }

  #settingsOf({ classId }: AlarmEvent): AlarmNotify | undefined {
    return this.#parts.state.project?.alarmClasses.find(({ id }) => id === classId)?.notify
  }

  #receiverAt(address: string): Receiver {
    let receiver = this.#receivers.get(address)
    if (!receiver) {
      const never = Number.NEGATIVE_INFINITY
      receiver = {
        address,
        waiting: Array.from({ length: LOWEST_PRIORITY + 1 }, () => []),
        waitingCount: 0,
        senders: 0,
        untold: new Map(),
        untoldSince: never,
        toldAt: never,
      }
      this.#receivers.set(address, receiver)
    }
    return receiver
  }

  #dropLeastUrgent(receiver: Receiver): void {
    const event = receiver.waiting.findLast((events) => events.length > 0)!.pop()!
    receiver.waitingCount -= 1
    const desc = `${event.key}: too many were waiting`
    this.#gather(receiver, event.priority, { kind: 'warn', title: 'Alarm not notified', desc })
  }

  /** Nobody waits for the end of this, so failures are told in notices and never thrown. */
  async #send(receiver: Receiver): Promise<void> {
    for (;;) {
      // By then, alarms that were raised together are all waiting, and thousands of them do not hold up the engine.
      await nextTurn()
      const event = receiver.waiting.find((events) => events.length > 0)?.shift()
      if (!event) break
      receiver.waitingCount -= 1
      const settings = this.#settingsOf(event)
      if (settings?.enabled && addressOf(settings) === receiver.address) {
        await this.#notify(receiver, event, settings)
      } else {
        // The project was changed meanwhile, perhaps because nobody answered at this address.
        this.add(event)
      }
    }
    receiver.senders -= 1
    this.#tell(receiver)
  }

  async #notify(receiver: Receiver, event: AlarmEvent, settings: AlarmNotify): Promise<void> {
    const { log, state } = this.#parts
    const { key, tag, alarmId, classId, priority, ts } = event
    const value = typeof event.value === 'number' ? shortReading(event.value) : event.value
    try {
      const message = alarmMessage(state.running, event)
      const payload = { event: 'ACTIVE', key, tag, alarmId, classId, priority, message, value, ts } as const
      const { error, status, statusCode } = await notifyAlarmActive(settings, payload)
      if (status === 'posted') {
        log.log('info', `alarm notify posted: ${key} → HTTP ${statusCode}`)
      } else if (status === 'failed') {
        const desc = `${key}: ${error}`
        this.#gather(receiver, priority, { kind: 'warn', title: 'Alarm notify failed', desc }, settings)
      } else {
        const desc = `${message} · ${key} — set class webhook URL to POST`
        this.#gather(receiver, priority, { kind: 'info', title: 'Alarm notify (dry-run)', desc }, settings)
      }
    } catch (error) {
      log.log('warn', `alarm notify unexpected: ${scrubNotifyText(messageOf(error), settings)}`)
    }
  }

  #gather(receiver: Receiver, priority: number, notice: Untold['notice'], settings?: AlarmNotify): void {
    const { untold } = receiver
    if (untold.size === 0) receiver.untoldSince = this.#parts.clock.monotonic()
    const known = untold.get(notice.title)
    const others = known ? known.others + 1 : 0
    if (known && known.priority <= priority) known.others = others
    else untold.set(notice.title, { notice, priority, settings, others })
  }

  /** Sends the notices whose time has come. */
  tellGathered(): void {
    for (const receiver of this.#receivers.values()) this.#tell(receiver)
  }

  /** A flood is told at its end, or once a minute when it lasts. */
  #tell(receiver: Receiver): void {
    const { clock, events, log } = this.#parts
    const { senders, toldAt, untold, untoldSince } = receiver
    const now = clock.monotonic()
    if (untold.size === 0 || now - (senders === 0 ? toldAt : untoldSince) < QUIET_MS) return
    receiver.untold = new Map()
    receiver.toldAt = now
    for (const { notice, others, settings } of untold.values()) {
      const desc = others > 0 ? `${notice.desc} (and ${others} more)` : notice.desc
      log.log('info', scrubNotifyText(`${notice.title}: ${desc}`, settings))
      events.noticeEngineers({ ...notice, desc }, settings)
    }
  }
}

/** The address that a class calls: none for a dry run. */
function addressOf({ webhookUrl }: AlarmNotify): string {
  return webhookUrl?.trim() ?? ''
}
