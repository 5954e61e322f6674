import { setTimeout as pause } from 'node:timers/promises'

/** Even a very busy machine needs no longer. */
const LIMIT_MS = 90_000

/** Waits until `isSo` answers true. Fails with `what` when that takes too long. */
export async function eventually(what: string, isSo: () => boolean | Promise<boolean>): Promise<void> {
  const started = performance.now()
  while (!(await isSo())) {
    if (performance.now() - started > LIMIT_MS) throw new Error(`Waited in vain until ${what}`)
    await pause(250)
  }
}
