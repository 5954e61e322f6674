import { type Project, resolveString } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import { metaGet, metaSet } from '../runtime-database/runtime-database.ts'

const KEPT = 'alarm_texts'

export type TextsOfAlarms = Pick<Project, 'settings' | 'strings' | 'tags'>

/**
 * What translated alarm messages say, by their references. The journal holds the references, so that everybody reads
 * his own language; a later project may no longer have their texts.
 */
export class AlarmTexts {
  readonly #db: Database
  /** By reference, each text in the language of the project that it came with. */
  readonly #kept: Map<string, string>
  #present: ReadonlySet<string> = new Set()

  constructor(db: Database) {
    this.#db = db
    this.#kept = new Map(JSON.parse(metaGet(db, KEPT) ?? '[]'))
  }

  /** Takes over the texts of a project's alarms. */
  configure(project: TextsOfAlarms): void {
    this.#present = new Set(project.strings?.map(({ id }) => `string:${id}`))
    for (const { message } of project.tags.flatMap(({ alarms }) => alarms)) {
      if (this.#present.has(message)) this.#kept.set(message, resolveString(project, message))
    }
    const kept = JSON.stringify([...this.#kept])
    // A full disk may have refused the last texts.
    if (kept !== metaGet(this.#db, KEPT)) metaSet(this.#db, KEPT, kept)
  }

  /** The reference itself while the project has its text, else what it said. Other messages stay as they are. */
  readable(message: string): string {
    return this.#present.has(message) ? message : (this.#kept.get(message) ?? message)
  }
}
