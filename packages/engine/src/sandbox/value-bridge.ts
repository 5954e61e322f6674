import { messageOf } from '@zelmora/basics'
import { Lifetime, type QuickJSContext, type QuickJSHandle } from 'quickjs-emscripten-core'
import { BRIDGE_JS } from './preludes.ts'
import type { ScriptEngineInstance } from './script-engine.ts'
import { TimeLimit } from './time-limit.ts'
import { LOOK_EVERY } from './watchful-engine.ts'

/** What a script passed to a host function; arguments that it left out are undefined. */
export type ScriptArguments = (QuickJSHandle | undefined)[]

/** So many promise continuations run between two looks at the clock. */
const JOB_BATCH = 50

/**
 * So many characters a script may hand to the engine in one run: the copies lie outside the memory that the sandbox is
 * held to.
 */
const MAX_HANDED_OUT = 64 * 1024 * 1024

const INTERRUPTED = 'InternalError: interrupted'

/**
 * A call of one of the script engine's own functions may exceed the time limit by so many ms. Freeing what a run has
 * made is such a call, too.
 */
const LONG_CALL_GRACE = { running: 100, interrupted: 1000 }

/**
 * The way into one script context. Values cross only as copies. Script code also runs when a value is read (`toJSON`,
 * `toString`, getters): all of it is held to the time given by `allow`. Script errors are thrown as handles.
 */
export class ValueBridge {
  readonly context: QuickJSContext
  /** The source name of a project's script. Absent for other code, in which nobody counts lines. */
  scriptName: string | undefined
  /** Why this instance of the script engine can no longer be used. */
  fault: string | undefined
  private readonly time = new TimeLimit()
  /** So many characters the script has handed to the engine since `allow`. */
  private handedOut = 0
  private readonly instance: Pick<ScriptEngineInstance, 'setLookEvery'>
  /** How many calls into script code are under way, one within the other. */
  private depth = 0
  /** Whether script code has looked at its time since the last check. The engine's own functions never do. */
  private looked = false
  private interrupted = false
  private dropping = false
  private readonly text: QuickJSHandle
  private readonly parse: QuickJSHandle
  private readonly stringify: QuickJSHandle
  private readonly describe: QuickJSHandle
  private readonly stackOf: QuickJSHandle
  private readonly messageOf: QuickJSHandle
  private readonly collect: QuickJSHandle

  constructor(context: QuickJSContext, instance: Pick<ScriptEngineInstance, 'onLongCall' | 'setLookEvery'>) {
    this.context = context
    this.instance = instance
    context.runtime.setInterruptHandler(() => {
      this.looked = true
      this.interrupted = this.expired
      return this.interrupted
    })
    instance.onLongCall = () => this.checkLongCall()
    const functions = this.evaluate(BRIDGE_JS, 'prelude')
    this.text = context.getProp(functions, 'text')
    this.parse = context.getProp(functions, 'parse')
    this.stringify = context.getProp(functions, 'stringify')
    this.describe = context.getProp(functions, 'describe')
    this.stackOf = context.getProp(functions, 'stackOf')
    this.messageOf = context.getProp(functions, 'messageOf')
    this.collect = context.getProp(functions, 'collectGarbage')
    functions.dispose()
  }

  /** Gives script code this long from now; then it is interrupted. */
  allow(milliseconds: number): void {
    this.time.start(milliseconds)
    this.handedOut = 0
    this.interrupted = false
  }

  get expired(): boolean {
    return this.fault !== undefined || this.dropping || this.time.isOver
  }

  /**
   * Gives up a call of one of the script engine's own functions that takes too long. It cannot be interrupted, only
   * abandoned together with the instance.
   */
  private checkLongCall(): void {
    const { looked } = this
    this.looked = false
    if (looked || this.depth === 0) return
    const grace = this.interrupted ? LONG_CALL_GRACE.interrupted : LONG_CALL_GRACE.running
    if (this.time.isWorkedOff(grace)) throw new LongCallError('interrupted in a call that takes too long')
  }

  evaluate(code: string, sourceName: string): QuickJSHandle {
    const result = this.guarded(() => this.context.evalCode(code, sourceName, { type: 'global' }))
    if (result.error) throw result.error
    return result.value
  }

  call(callee: QuickJSHandle, ...values: QuickJSHandle[]): QuickJSHandle {
    const result = this.guarded(() => this.context.callFunction(callee, this.context.undefined, values))
    if (result.error) throw result.error
    return result.value
  }

  get hasJobs(): boolean {
    return this.context.runtime.hasPendingJob()
  }

  /** Runs some of the promise continuations that are due; throws when one was cut short. */
  runJobs(): void {
    const result = this.guarded(() => this.context.runtime.executePendingJobs(JOB_BATCH))
    if (result.error) throw result.error
    // Without this check, short continuations could queue the next one for ever. An async function that is interrupted
    // does not report it.
    if (this.expired) throw INTERRUPTED
  }

  /** Gives up the promise continuations that are due: none of them runs. */
  dropJobs(): void {
    if (this.fault || !this.hasJobs) return
    const { context, instance } = this
    this.dropping = true
    instance.setLookEvery(1)
    try {
      // An endless loop makes the engine look at the time. From then on it looks at each call, and so interrupts every
      // continuation before its first step.
      this.guarded(() => context.evalCode('for (;;);')).error?.dispose()
      while (this.hasJobs) this.guarded(() => context.runtime.executePendingJobs(1)).error?.dispose()
    } catch {
      // The instance broke, and its continuations are gone with it.
    } finally {
      this.dropping = false
      instance.setLookEvery(LOOK_EVERY)
    }
  }

  /** Makes a script function that answers what the operation returns. */
  hostFunction(name: string, operation: (...values: ScriptArguments) => unknown): QuickJSHandle {
    return this.context.newFunction(name, (...values) => {
      try {
        return this.toScript(operation(...values))
      } catch (error) {
        if (isStackOverflow(error)) this.fault ??= String(error)
        throw error
      }
    })
  }

  toScript(value: unknown): QuickJSHandle {
    const { context } = this
    if (value === undefined) return context.undefined
    if (value === null) return context.null
    if (typeof value === 'number') return context.newNumber(value)
    if (typeof value === 'boolean') return value ? context.true : context.false
    if (value instanceof Lifetime) return value
    // The script engine ends a text at a zero character. In JSON text that character is escaped.
    if (typeof value === 'string' && !value.includes('\0')) return context.newString(value)
    const json = JSON.stringify(value) as string | undefined
    if (json === undefined) return context.undefined
    return context.newString(json).consume((text) => this.call(this.parse, text))
  }

  toHost(handle: QuickJSHandle | undefined): unknown {
    if (!handle) return undefined
    const { context } = this
    const type = context.typeof(handle)
    if (type === 'number') return context.getNumber(handle)
    if (type === 'boolean') return context.getNumber(handle) === 1
    if (type === 'undefined') return undefined
    const json = this.call(this.stringify, handle).consume((text) =>
      context.typeof(text) === 'string' ? context.getString(text) : undefined,
    )
    if (json === undefined) return undefined
    this.handedOut += json.length
    if (this.handedOut > MAX_HANDED_OUT) throw new Error('too much data for one run (64 MB)')
    return JSON.parse(json)
  }

  /** The text of any value, as the script's own `String` gives it. */
  textOf(handle: QuickJSHandle | undefined): string {
    if (!handle) return 'undefined'
    if (this.context.typeof(handle) === 'string') return this.context.getString(handle)
    return this.call(this.text, handle).consume(this.context.getString)
  }

  /** Like `textOf`, but empty for undefined and null. */
  optionalText(handle: QuickJSHandle | undefined): string {
    const type = handle ? this.context.typeof(handle) : 'undefined'
    const text = type === 'undefined' ? '' : this.textOf(handle)
    return type === 'object' && text === 'null' ? '' : text
  }

  /** "<name>: <message> (line <number>)" of what was thrown, which is then released. */
  errorText(thrown: unknown): string {
    if (!(thrown instanceof Lifetime)) return String(thrown)
    const place = this.placeIn(this.described(this.stackOf, thrown.dup()))
    return this.described(this.describe, thrown) + place
  }

  /** " (line <number>)" of the author's text, where a stack tells it. The engine puts one line before that text. */
  placeIn(stack: string): string {
    const { scriptName } = this
    if (scriptName === undefined) return ''
    for (const frame of stack.split('\n')) {
      const [before = '', after = ''] = frame.split(`${scriptName}:`)
      const line = /^ +at (?:.*\()?$/.test(before) ? Number.parseInt(after, 10) - 1 : 0
      if (line > 0) return ` (line ${line})`
    }
    return ''
  }

  /** The message of what was thrown, without its name. */
  errorMessage(thrown: unknown): string {
    return thrown instanceof Lifetime ? this.described(this.messageOf, thrown) : messageOf(thrown)
  }

  /** Frees objects that only refer to each other. The script engine itself would free them too late. */
  collectGarbage(): void {
    this.context.callFunction(this.collect, this.context.undefined).dispose()
  }

  /** Gives up a script value. */
  release(handle: QuickJSHandle): void {
    // A broken instance is given up as a whole, with all its values.
    if (!this.fault && handle.alive) handle.dispose()
  }

  private described(describe: QuickJSHandle, thrown: QuickJSHandle): string {
    try {
      return this.call(describe, thrown).consume(this.context.getString)
    } catch {
      return this.expired ? INTERRUPTED : 'InternalError: out of memory'
    } finally {
      this.release(thrown)
    }
  }

  /** Calls the script engine. It returns the errors of scripts: when it throws one, it is broken itself. */
  private guarded<T>(enter: () => T): T {
    this.depth += 1
    try {
      return enter()
    } catch (error) {
      this.fault ??= String(error)
      throw error
    } finally {
      this.depth -= 1
    }
  }
}

class LongCallError extends Error {
  override readonly name = 'InternalError'
}

function isStackOverflow(error: unknown): boolean {
  return error instanceof RangeError && error.message.includes('call stack')
}
