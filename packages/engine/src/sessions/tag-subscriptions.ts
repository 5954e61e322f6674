import type { Vqt } from '@zelmora/plugin-api'
import { isBehind, type Session } from './session.ts'

/** Which client watches which tag, and which of these tags changed since the last flush. */
export class TagSubscriptions {
  readonly #sessions = new Map<string, Set<Session>>()
  #changed = new Set<string>()
  /** The tags that changed while a client had to wait. */
  readonly #owed = new Map<Session, Set<string>>()

  add(session: Session, names: Iterable<string>): void {
    for (const name of names) {
      session.subs.add(name)
      const sessions = this.#sessions.get(name)
      if (sessions) sessions.add(session)
      else this.#sessions.set(name, new Set([session]))
    }
  }

  remove(session: Session, names: Iterable<string>): void {
    for (const name of names) {
      session.subs.delete(name)
      const sessions = this.#sessions.get(name)
      if (sessions?.delete(session) && sessions.size === 0) this.#sessions.delete(name)
    }
    if (session.subs.size === 0) this.#owed.delete(session)
  }

  changed(name: string): void {
    if (this.#sessions.has(name)) this.#changed.add(name)
  }

  /** After this every client gets the values of all tags that it watches. */
  changedAll(): void {
    this.#changed = new Set(this.#sessions.keys())
  }

  /** Answers the latest values of the changed tags, for each client that watches some of them and need not wait. */
  takeChanges(currentValue: (name: string) => Vqt | undefined): Map<Session, WatchedChanges> {
    const values = new ChangedValues()
    const changes = new Map<Session, WatchedChanges>()
    const tell = (name: string, sessions: Iterable<Session>) => {
      const value = currentValue(name)
      const index = value && values.add(name, value)
      for (const session of sessions) {
        let watched = changes.get(session)
        if (!watched) {
          if (mustWait(session)) {
            this.#owe(session, name)
            continue
          }
          watched = new WatchedChanges(values)
          changes.set(session, watched)
        }
        if (index !== undefined) watched.add(index)
      }
    }
    for (const [session, names] of this.#owed) {
      if (mustWait(session)) continue
      this.#owed.delete(session)
      for (const name of names) if (session.subs.has(name) && !this.#changed.has(name)) tell(name, [session])
    }
    for (const name of this.#changed) {
      const sessions = this.#sessions.get(name)
      if (sessions) tell(name, sessions)
    }
    this.#changed.clear()
    return changes
  }

  #owe(session: Session, name: string): void {
    const names = this.#owed.get(session)
    if (names) names.add(name)
    else this.#owed.set(session, new Set([name]))
  }
}

/**
 * Whether a client is told later: because it is behind, or because its user has signed out, and whoever stands there now
 * may see nothing.
 */
function mustWait(session: Session): boolean {
  return isBehind(session) || !session.perms.has('view')
}

/** The values of one flush, written as text once for all clients. */
class ChangedValues {
  readonly entries: [name: string, value: Vqt][] = []
  #text = ''
  /** Where each entry begins in the text; the last number is the end of the text. */
  #starts: number[] = []

  add(name: string, value: Vqt): number {
    return this.entries.push([name, value]) - 1
  }

  /** The entries from one index up to another, without braces. */
  textOf(from: number, to: number): string {
    if (this.#starts.length === 0) this.#write()
    return this.#text.slice(this.#starts[from], this.#starts[to]! - 1)
  }

  #write(): void {
    const texts = this.entries.map(([name, value]) => `${JSON.stringify(name)}:${JSON.stringify(value)}`)
    this.#text = texts.join(',')
    let start = 0
    for (const text of texts) {
      this.#starts.push(start)
      start += text.length + 1
    }
    this.#starts.push(start)
  }
}

/** The entries of a flush that one client watches. There are none where its changed tags no longer exist. */
class WatchedChanges {
  readonly #values: ChangedValues
  /**
   * Runs of neighbouring entries, each as its first index and its end. Clients mostly watch neighbours together, so
   * that a whole run is copied at once.
   */
  readonly #runs: [from: number, to: number][] = []

  constructor(values: ChangedValues) {
    this.#values = values
  }

  add(index: number): void {
    const last = this.#runs.at(-1)
    if (last?.[1] === index) last[1] = index + 1
    else this.#runs.push([index, index + 1])
  }

  get size(): number {
    return this.#runs.reduce((sum, [from, to]) => sum + to - from, 0)
  }

  toRecord(): Record<string, Vqt> {
    return Object.fromEntries(this.#runs.flatMap(([from, to]) => this.#values.entries.slice(from, to)))
  }

  toJson(): string {
    return `{${this.#runs.map(([from, to]) => this.#values.textOf(from, to)).join(',')}}`
  }
}
