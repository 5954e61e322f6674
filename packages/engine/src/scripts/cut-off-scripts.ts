import type { AlarmEvent } from '@zelmora/plugin-api'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import { namingValue, SCRIPT_CUT_OFF } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'

export interface CutOffScriptsParts {
  clock: Pick<Clock, 'now'>
  stores: { alarms: Pick<AlarmEngine, 'on' | 'off'> }
  tags: Pick<TagDB, 'set'>
}

/**
 * The scripts that lost their timers when their sandbox broke. An alarm tells of them until somebody has looked after
 * it.
 */
export class CutOffScripts {
  readonly #parts: CutOffScriptsParts
  readonly #ids = new Set<string>()

  constructor(parts: CutOffScriptsParts) {
    this.#parts = parts
  }

  add(scriptId: string): void {
    if (this.#ids.size === 0) this.#parts.stores.alarms.on('event', this.#onAlarm)
    this.#ids.add(scriptId)
    this.#show()
  }

  readonly #onAlarm = ({ event, tag }: AlarmEvent): void => {
    if (event !== 'ACK' || tag !== SCRIPT_CUT_OFF) return
    this.#parts.stores.alarms.off('event', this.#onAlarm)
    this.#ids.clear()
    this.#show()
  }

  #show(): void {
    const { clock, tags } = this.#parts
    tags.set(SCRIPT_CUT_OFF, namingValue([...this.#ids], clock.now()))
  }
}
