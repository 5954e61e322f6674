import { join } from 'node:path'
import type { Engine } from '../src/engine.ts'
import { Historian } from '../src/historian/historian.ts'

/**
 * Gives a running engine a past: `record` files a value in its historian as if the engine had run at that time. Null is a
 * bad value.
 */
export function recordPast(
  { parts }: Pick<Engine, 'parts'>,
  work: (record: (tag: string, v: number | null, ts: number) => void) => void,
): void {
  // The engine writes the names of its tags first, and would not read them again later.
  parts.stores.historian.flush()
  let now = 0
  const historian = new Historian(join(parts.options.dataDir, 'historian'), { now: () => now })
  historian.configure(parts.tags.list())
  work((tag, v, ts) => {
    now = ts
    historian.record(tag, { v, q: v === null ? 'bad' : 'good', ts })
  })
  historian.close()
}
