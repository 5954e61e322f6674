import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import Database from 'better-sqlite3'

type Call = (...args: unknown[]) => unknown

/** What only begins a transaction changes nothing on the disk. */
const NO_WRITE = /^(?:BEGIN|SAVEPOINT|RELEASE)/

/**
 * Calls `before` ahead of everything that changes the disk from now on, in this whole process; what it throws is the
 * failure of that write. The answer ends it.
 */
export function watchWrites(before: (write: string) => void): () => void {
  const files = fs as unknown as Record<string, Call>
  const statement = Object.getPrototypeOf(new Database(':memory:').prepare('SELECT 1')) as Record<
    string,
    Call
  >
  const { run } = statement
  const fileCalls = ['copyFileSync', 'renameSync', 'rmSync', 'writeFileSync'].map(
    (name) => [name, files[name]!] as const,
  )
  for (const [name, call] of fileCalls) {
    files[name] = (...args) => {
      before(name)
      return call(...args)
    }
  }
  statement.run = function (this: { source: string }, ...args) {
    if (!NO_WRITE.test(this.source)) before(this.source)
    return run!.apply(this, args)
  }
  syncBuiltinESMExports()
  return () => {
    for (const [name, call] of fileCalls) files[name] = call
    statement.run = run!
    syncBuiltinESMExports()
  }
}
