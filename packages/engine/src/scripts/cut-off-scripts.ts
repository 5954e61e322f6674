import type { AlarmEvent } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import { FailureLog } from '../base/failure-log.ts'
import type { SystemLog } from '../base/system-log.ts'
import { commitDurably, metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { namingValue, SCRIPT_CUT_OFF } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'

export interface CutOffScriptsParts {
  clock: Pick<Clock, 'monotonic' | 'now'>
  log: Pick<SystemLog, 'log'>
  stores: { alarms: Pick<AlarmEngine, 'on' | 'off'>; db: Database }
  tags: Pick<TagDB, 'set'>
}

const KEY = 'cut-off scripts'
/** A script that works again and again is noted all the time, since each note that must survive a power cut takes long. */
const NOTED_MS = 1000

/**
 * The scripts that were cut off between switching something on and switching it off. An alarm tells of them until
 * somebody has looked after it. The disk also has those that would be if the engine ended now.
 */
export class CutOffScripts {
  readonly #parts: CutOffScriptsParts
  readonly #failures: FailureLog
  readonly #ids: Set<string>
  /** The scripts that have something on which they are to switch off later, with the end of that in monotonic time. */
  readonly #underWay = new Map<string, number>()
  #noted: ReadonlySet<string>

  constructor(parts: CutOffScriptsParts) {
    this.#parts = parts
    this.#failures = new FailureLog(parts)
    this.#ids = new Set(JSON.parse(metaGet(parts.stores.db, KEY) ?? '[]'))
    this.#noted = new Set(this.#ids)
    if (this.#ids.size > 0) parts.stores.alarms.on('event', this.#onAlarm)
  }

  add(scriptId: string): void {
    if (this.#ids.size === 0) this.#parts.stores.alarms.on('event', this.#onAlarm)
    this.#ids.add(scriptId)
    this.#note()
    this.show()
  }

  /** To be told whether a script would leave something on if the engine ended now. */
  follow(scriptId: string, isUnderWay: boolean): void {
    const wasUnderWay = this.#underWay.get(scriptId) === Number.POSITIVE_INFINITY
    if (isUnderWay === wasUnderWay) return
    const until = isUnderWay ? Number.POSITIVE_INFINITY : this.#parts.clock.monotonic() + NOTED_MS
    this.#underWay.set(scriptId, until)
    this.#note()
  }

  /** All scripts have ended, and those that have left something on were added. */
  forgetAll(): void {
    this.#underWay.clear()
  }

  /** Takes back notes that are no longer needed, and makes those that a full disk has refused. */
  writeWaiting(): void {
    const now = this.#parts.clock.monotonic()
    for (const [scriptId, until] of this.#underWay) if (until <= now) this.#underWay.delete(scriptId)
    this.#note()
    const left = this.#toNote()
    if (left.length < this.#noted.size) this.#attempt(() => this.#write(left))
  }

  /** Sets the tag that raises the alarm. To be called for each project, once it has its tags. */
  show(): void {
    const { clock, tags } = this.#parts
    tags.set(SCRIPT_CUT_OFF, namingValue([...this.#ids], clock.now()))
  }

  readonly #onAlarm = ({ event, tag }: AlarmEvent): void => {
    if (event !== 'ACK' || tag !== SCRIPT_CUT_OFF) return
    this.#parts.stores.alarms.off('event', this.#onAlarm)
    this.#ids.clear()
    this.show()
  }

  #toNote(): string[] {
    return [...new Set([...this.#ids, ...this.#underWay.keys()])]
  }

  /** Adds what is missing on the disk. */
  #note(): void {
    const ids = this.#toNote()
    if (ids.every((id) => this.#noted.has(id))) return
    this.#attempt(() => commitDurably(this.#parts.stores.db, () => this.#write(ids)))
  }

  /** A full disk must not keep a script from working. */
  #attempt(write: () => void): void {
    try {
      write()
    } catch (error) {
      this.#failures.report('noting scripts that have something on', error)
    }
  }

  #write(ids: readonly string[]): void {
    metaSet(this.#parts.stores.db, KEY, JSON.stringify(ids))
    this.#noted = new Set(ids)
  }
}
