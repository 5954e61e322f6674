import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import Database from 'better-sqlite3'

type Call = (...args: unknown[]) => unknown

/** These statements only begin or end a part of a transaction, and change nothing on the disk. */
const NO_WRITE = /^(?:BEGIN|SAVEPOINT|RELEASE)/

/**
 * From now on calls `before` ahead of everything in this process that changes the disk. If it throws, that write fails.
 * Answers a function that ends this.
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
