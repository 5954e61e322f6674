import { type SilenceWatch, within } from '@zelmora/basics'
import { waitsForDisk } from '@zelmora/basics/node'
import type { UtilityProcess } from '@zelmora/desktop'
import type { HostToEngineMessage } from '@zelmora/plugin-api'

const STOP_CAP_MS = 5000

/** One engine process, from its start to its exit. */
export interface EngineRun {
  process: UtilityProcess
  ready: Deferred<void>
  isReady: boolean
  /** The host ends it, so its exit is no crash. */
  isStopping: boolean
  gone: Promise<void>
  /** Present once the engine has begun its start. */
  silence?: SilenceWatch
}

export function post(run: EngineRun, message: HostToEngineMessage): void {
  run.process.post(message)
}

/** Asks a process to end, and kills it when it has not ended in time. */
export async function stopRun(run: EngineRun, log: (message: string) => void): Promise<'exited' | 'killed'> {
  post(run, { type: 'stop' })
  const exited = run.gone.then(() => 'exited' as const)
  // A process that waits for a disk could not be killed before the disk answers, and has outputs to switch off
  // afterwards.
  do {
    if (await within(STOP_CAP_MS, exited)) return 'exited'
  } while (waitsForDisk(run.process.pid))
  log(`engine did not stop within ${STOP_CAP_MS} ms; killing it`)
  run.process.kill()
  return 'killed'
}

/** A promise that others settle. */
export interface Deferred<Result> {
  promise: Promise<Result>
  resolve(result: Result): void
  reject(error: unknown): void
}

export function deferred<Result>(): Deferred<Result> {
  let settle!: Omit<Deferred<Result>, 'promise'>
  const promise = new Promise<Result>((resolve, reject) => {
    settle = { resolve, reject }
  })
  return { promise, ...settle }
}
