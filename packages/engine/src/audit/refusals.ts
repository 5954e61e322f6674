import type { AuditEntry } from './audit-log.ts'

/** So many refusals of one client get a row each within a minute. More would soon fill the disk. */
const MOST_A_MINUTE = 60
const MINUTE_MS = 60_000

interface RefusedClient {
  since: number
  count: number
  last: AuditEntry
}

/** Counts what clients are refused, so that one row can tell of many. */
export class Refusals {
  readonly #clients = new Map<string, RefusedClient>()

  /** Answers whether the refusal gets a row of its own. */
  add(client: string, entry: AuditEntry, now: number): boolean {
    const known = this.#clients.get(client) ?? { since: now, count: 0, last: entry }
    this.#clients.set(client, known)
    known.count += 1
    known.last = entry
    return known.count <= MOST_A_MINUTE
  }

  /** Answers one row for each client that was refused more, once its minute is over. */
  take(now: number): AuditEntry[] {
    const rows: AuditEntry[] = []
    for (const [client, { since, count, last }] of this.#clients) {
      // The clock may have been set back.
      if (Math.abs(now - since) < MINUTE_MS) continue
      this.#clients.delete(client)
      const others = count - MOST_A_MINUTE - 1
      if (others < 0) continue
      const note = `and ${others} more refusals of this client within a minute`
      rows.push({ ...last, comment: last.comment ? `${last.comment} (${note})` : note })
    }
    return rows
  }
}
