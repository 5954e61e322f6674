import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import { SCRIPT_CUT_OFF } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'

export interface CutOffScriptsParts {
  clock: Pick<Clock, 'now'>
  stores: { alarms: Pick<AlarmEngine, 'on'> }
  tags: Pick<TagDB, 'set'>
}

/** The scripts that lost their timers with their sandbox: an alarm tells of them until somebody has looked after it. */
export class CutOffScripts {
  readonly #parts: CutOffScriptsParts
  readonly #ids = new Set<string>()

  constructor(parts: CutOffScriptsParts) {
    this.#parts = parts
    parts.stores.alarms.on('event', ({ event, tag }) => {
      if (event !== 'ACK' || tag !== SCRIPT_CUT_OFF) return
      this.#ids.clear()
      this.#show()
    })
  }

  add(scriptId: string): void {
    this.#ids.add(scriptId)
    this.#show()
  }

  #show(): void {
    const names = [...this.#ids].join(', ').slice(0, 200)
    const { clock, tags } = this.#parts
    tags.set(SCRIPT_CUT_OFF, { v: names !== '', q: 'good', ts: clock.now(), sub: names || undefined })
  }
}
