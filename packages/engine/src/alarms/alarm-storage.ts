import { messageOf } from '@zelmora/basics'
import type { AlarmEvent } from '@zelmora/plugin-api'
import type { Log } from '../base/log.ts'
import { type WaitingCounts, WaitingRows } from '../runtime-database/waiting-rows.ts'
import type { AlarmJournal } from './alarm-journal.ts'
import type { AlarmRuntime } from './alarm-record.ts'
import { type SavedAlarmState, savedStateOf } from './saved-alarm-state.ts'

/** Brings transitions and states to the disk. What a full disk refuses waits here, so that it keeps no alarm back. */
export class AlarmStorage {
  readonly #journal: AlarmJournal
  readonly #log: Log
  #persistState = true
  /** States to save. They stay here while the database refuses them. */
  readonly #unsaved = new Set<AlarmRuntime>()
  /** Announced transitions that the database refused. */
  readonly #waiting = new WaitingRows<AlarmEvent>()

  constructor(journal: AlarmJournal, log: Log) {
    this.#journal = journal
    this.#log = log
  }

  get persistState(): boolean {
    return this.#persistState
  }

  /** Whether the states of alarms survive a restart. The journal is kept in any case. */
  setPersistState(persist: boolean, alarms: Iterable<AlarmRuntime>): void {
    // The saved states are from before this was switched off.
    if (persist && !this.#persistState) for (const alarm of alarms) this.#unsaved.add(alarm)
    this.#persistState = persist
  }

  /** The alarm's state is saved with the next transitions, or with what waits. */
  noteState(alarm: AlarmRuntime): void {
    this.#unsaved.add(alarm)
  }

  /** The states as they were last noted, also those that the disk has not taken yet. */
  savedStates(): Iterable<SavedAlarmState> {
    const states = new Map(this.#journal.savedStates().map((state) => [state.key, state]))
    for (const alarm of this.#unsaved) states.set(alarm.key, savedStateOf(alarm))
    return states.values()
  }

  /** What has happened is true on a full disk as well, so a failure is only logged. */
  keep(transitions: readonly AlarmEvent[]): void {
    try {
      // On a full disk, thousands of attempts would hold up the engine.
      if (this.#waiting.isEmpty) this.#store(transitions)
      else this.#waiting.add(transitions)
    } catch (error) {
      this.#waiting.addRefused(transitions, error)
      const first = transitions[0]!
      this.#log(
        'error',
        `alarm journal: ${messageOf(error)}; ` +
          `${transitions.length} event(s) not stored yet, the first ${first.event} ${first.key}`,
      )
    }
  }

  /** Stores the events and states that the database has refused so far. Fails while the database still refuses them. */
  writeWaiting(): WaitingCounts {
    this.#waiting.write((events) => this.#journal.store(events, []))
    if (this.#unsaved.size > 0) this.#store([])
    return this.#waiting.takeCounts()
  }

  #store(transitions: readonly AlarmEvent[]): void {
    this.#journal.store(transitions, this.#persistState ? this.#unsaved : [])
    this.#unsaved.clear()
  }
}
