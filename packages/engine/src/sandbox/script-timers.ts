import type { QuickJSHandle } from 'quickjs-emscripten-core'
import { after } from '../base/timers.ts'
import type { ScriptHostApi, ScriptRunContext } from './host-operations.ts'
import type { Sandbox } from './sandbox.ts'
import type { ScriptArguments, ValueBridge } from './value-bridge.ts'

const MAX_PENDING = 32
const CALLBACK_MS = 200

/** What a script can ask of the engine without changing anything, as long as it makes a dry run. */
const LOOKING = [
  'activeAlarmCount',
  'dbStatus',
  'getVar',
  'isAwaited',
  'listAlarms',
  'projectInfo',
  'read',
  'ui',
] as const

interface ScriptTimer {
  end: () => void
  callback: QuickJSHandle
  run: ScriptRunContext | undefined
  dueAt: number
}

/** What a script would do when its next timer fires. */
export interface ForetoldStep {
  run: ScriptRunContext | undefined
  /** In how many ms the timer was to fire. */
  afterMs: number
  writes: readonly { tag: string; value: unknown }[]
  /** Whether it has looked at the plant, which may be another then. */
  hasLooked: boolean
}

/** The timers that a script has set. */
export class ScriptTimers {
  private readonly box: Sandbox
  private readonly bridge: ValueBridge
  private readonly pending = new Map<unknown, ScriptTimer>()
  private lastNumber = 0
  /** The time that timers count from, when they are only tried out. */
  private playedTime: number | undefined

  constructor(box: Sandbox, bridge: ValueBridge) {
    this.box = box
    this.bridge = bridge
  }

  /** Sets a timer; answers its number, by which a script can clear it. */
  set(callback: ScriptArguments[0], ms: ScriptArguments[0]): number {
    const delay = Math.max(Number(this.bridge.toHost(ms)) || 0, 0)
    if (this.pending.size >= MAX_PENDING) {
      throw new Error(`setTimeout: too many pending timers (max ${MAX_PENDING})`)
    }
    const kept = callback?.dup() ?? this.bridge.context.undefined
    const runContext = this.box.host.captureContext?.()
    const number = ++this.lastNumber
    const run = () => {
      // The timer may have been cleared while its callback waited for its turn.
      if (!this.pending.delete(number)) return
      try {
        this.box.resume(runContext, CALLBACK_MS, () => this.fire(kept))
      } catch (error) {
        this.box.asyncError(`setTimeout: ${this.bridge.errorText(error)}`)
      }
    }
    const end = after(delay, () => this.box.takeTurn(run))
    const dueAt = (this.playedTime ?? performance.now()) + delay
    this.pending.set(number, { end, callback: kept, run: runContext, dueAt })
    return number
  }

  clear(number: ScriptArguments[0]): void {
    const key = this.bridge.toHost(number)
    const entry = this.pending.get(key)
    if (!entry) return
    entry.end()
    this.pending.delete(key)
    this.bridge.release(entry.callback)
  }

  /** The runs to which the timers belong. */
  *runs(): Iterable<ScriptRunContext> {
    for (const { run } of this.pending.values()) if (run) yield run
  }

  /**
   * Plays through the timers that the script has set, and those that they set, without an end where they go on for ever.
   * Tells what they would write. None of it takes effect, and the script can do nothing else afterwards.
   */
  *foretell(): Iterable<ForetoldStep> {
    const { box } = this
    const { host } = box
    let run: ScriptRunContext | undefined
    let hasLooked = false
    const looks: ScriptHostApi = Object.fromEntries(
      LOOKING.map((name) => [
        name,
        (...given: never[]) => {
          hasLooked = true
          return (host[name] as ((...args: never[]) => unknown) | undefined)?.(...given)
        },
      ]),
    )
    box.host = { ...looks, captureContext: () => ({ ...run, steps: (run?.steps ?? 0) + 1 }) }
    box.caps = { ...box.caps, write: 'dryrun' }
    box.onAsyncError = undefined
    const start = performance.now()
    try {
      for (let next = this.takeNext(); next; next = this.takeNext()) {
        const { callback, dueAt } = next
        run = next.run
        hasLooked = false
        box.dryWrites.length = 0
        this.playedTime = dueAt
        box.resume(undefined, CALLBACK_MS, () => this.fire(callback))
        yield { run, afterMs: Math.max(0, dueAt - start), writes: [...box.dryWrites], hasLooked }
      }
    } finally {
      box.dispose()
    }
  }

  /** The timer that is due first, which is then no longer set. */
  private takeNext(): ScriptTimer | undefined {
    const [next] = [...this.pending].sort(([, one], [, other]) => one.dueAt - other.dueAt)
    if (!next) return undefined
    const [number, timer] = next
    timer.end()
    this.pending.delete(number)
    return timer
  }

  /** Ends all timers together with the engine instance, which holds their callbacks. */
  cancelAll(): void {
    for (const { end } of this.pending.values()) end()
    this.pending.clear()
  }

  private fire(callback: QuickJSHandle): void {
    try {
      this.bridge.release(this.box.watch(this.bridge.call(callback)))
    } catch (thrown) {
      this.box.asyncError(`setTimeout: ${this.bridge.errorText(thrown)}`)
    } finally {
      this.bridge.release(callback)
    }
  }
}
