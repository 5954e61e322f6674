import { within } from '@zelmora/basics'
import type { Project, Script } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import { after } from '../base/timers.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ScriptRunContext, TriggeringChange } from '../sandbox/host-operations.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'
import { outputPlace } from '../writes/output-place.ts'
import type { WritePath } from '../writes/write-path.ts'
import { isOff } from '../writes/write-request.ts'
import type { CutOffScripts } from './cut-off-scripts.ts'
import { isEndless } from './run-context.ts'
import type { RunOutputs } from './run-outputs.ts'
import { actorOf } from './run-writes.ts'

/** Timers that set one another are followed so far. */
const MOST_STEPS = 200
/** All scripts of a project are looked through in this time. */
const LOOK_MS = 500

export interface LateEndsParts {
  clock: Pick<Clock, 'monotonic'>
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'definition' | 'get'>
  writes: Pick<WritePath, 'writeTag'>
}

/** What does not answer for so long is named by the alarm. */
const LONGEST_WAIT_MS = 5000

/** What a timer of an ended script was to switch off. */
interface LateEnd {
  scriptId: string
  run: ScriptRunContext
  tag: string
  value: unknown
  /** The place in the device, which the tag may no longer have after a deploy. */
  place: string | undefined
  /** When the script ended and when the timer was due, in monotonic time. */
  askedAt: number
  dueAt: number
}

/** A run that is cut off. */
interface CutOffRun {
  outputs: RunOutputs
  /** As it is after the last step that was followed. */
  run: ScriptRunContext
  /** The device outputs that it has on. */
  on: Set<string>
  /** Whether what it does next does not depend on the plant. */
  isClear: boolean
  /** It was about to set one of them to another value than "off". */
  isChange: boolean
}

/**
 * Switches off what scripts have switched on when a deploy or a stop comes between that and their timers: in time where
 * the next project has the output, else at once. Where that depends on what the plant does until then, an alarm names
 * the script.
 */
export class LateEnds {
  readonly #parts: LateEndsParts
  readonly #cutOffScripts: CutOffScripts
  /** With what ends the timer of each, once the next project runs. */
  readonly #ends = new Map<LateEnd, () => void>()

  constructor(parts: LateEndsParts, cutOffScripts: CutOffScripts) {
    this.#parts = parts
    this.#cutOffScripts = cutOffScripts
  }

  /**
   * Ends what scripts still have to do. `later` is the project whose scripts run then. Answers the changes of tags for
   * which scripts are to begin anew there.
   */
  lookThrough(
    loaded: Iterable<{ box?: Sandbox; script: Script }>,
    later: Project | undefined,
  ): ({ scriptId: string } & TriggeringChange)[] {
    const until = performance.now() + LOOK_MS
    const triggers = new Map(later?.scripts.map(({ id, trigger }) => [id, trigger.type]))
    const changes = Array.from(loaded, ({ box, script: { id: scriptId } }) => {
      const runs = box ? this.#follow(scriptId, box, until) : []
      const left = runs.filter(({ outputs }) => !outputs.beginsAnew || triggers.get(scriptId) !== 'startup')
      if (left.some(isCutShort)) this.#cutOffScripts.add(scriptId)
      return left.flatMap((cutOff) => {
        const change = triggers.get(scriptId) === 'tagChange' && this.#changeToRepeat(cutOff)
        return change ? [{ scriptId, ...change }] : []
      })
    })
    this.#cutOffScripts.forgetAll()
    return changes.flat()
  }

  /**
   * To be called while the project that ends still has its devices. `next` takes them over. Completes when all is off
   * that cannot wait.
   */
  async takeOver(next: Project | undefined): Promise<void> {
    const tags = new Map(next?.tags.map((tag) => [tag.name, tag]))
    const now: Promise<void>[] = []
    for (const [end, endTimer] of this.#ends) {
      endTimer()
      const tag = tags.get(end.tag)
      if (next && tag && outputPlace(tag, next.connections) === end.place) {
        this.#cutOffScripts.follow(end.scriptId, true, end.tag)
      } else {
        this.#ends.delete(end)
        now.push(this.#switchOff(end))
      }
    }
    await within(LONGEST_WAIT_MS, Promise.all(now))
  }

  /** The next project runs. */
  start(): void {
    for (const end of this.#ends.keys()) {
      const wait = Math.max(0, end.dueAt - this.#parts.clock.monotonic())
      const endTimer = after(wait, () => {
        this.#ends.delete(end)
        void this.#switchOff(end).finally(() => this.#cutOffScripts.follow(end.scriptId, false, end.tag))
      })
      this.#ends.set(end, endTimer)
    }
  }

  /** Plays through what the script was about to do, and notes what it was to switch off. */
  #follow(scriptId: string, box: Sandbox, until: number): CutOffRun[] {
    const { clock, state, tags } = this.#parts
    const askedAt = clock.monotonic()
    const isDevice = (tag: string) => tags.definition(tag)?.source.type === 'device'
    const runs = new Map<RunOutputs | undefined, CutOffRun>()
    for (const run of box.waitingRuns) {
      const { outputs } = run
      const on = new Set(outputs?.tags.filter(isDevice))
      if (outputs) runs.set(outputs, { outputs, run, on, isClear: true, isChange: false })
    }
    const isOpen = ({ isChange, isClear, on, run }: CutOffRun) =>
      isEndless(run) ? isClear && on.size > 0 : isChange || on.size > 0 || run.change !== undefined
    const isAnyOpen = () => [...runs.values()].some(isOpen)
    if (!isAnyOpen()) return [...runs.values()]

    let steps = 0
    for (const { afterMs, hasLooked, run, writes } of box.foretell()) {
      const cutOff = runs.get(run?.outputs)
      if (run && cutOff) {
        cutOff.run = run
        cutOff.isClear &&= !hasLooked
        for (const { tag, value } of cutOff.isClear ? writes : []) {
          const definition = tags.definition(tag)
          if (!definition || !cutOff.on.delete(tag)) continue
          if (isOff(value)) {
            const place = outputPlace(definition, state.running?.connections ?? [])
            this.#ends.set({ scriptId, run, tag, value, place, askedAt, dueAt: askedAt + afterMs }, () => {})
          } else {
            cutOff.isChange = true
          }
        }
      }
      steps += 1
      if (!isAnyOpen()) break
      if (steps < MOST_STEPS && performance.now() < until) continue
      // What cannot be followed to its end is taken for endless.
      for (const run of box.waitingRuns) {
        const left = runs.get(run.outputs)
        if (left) left.run = { ...run, steps: Number.POSITIVE_INFINITY }
      }
      break
    }
    return [...runs.values()]
  }

  /** A script goes on with what it does for as long as its tag has a value, or until the plant has got somewhere. */
  #changeToRepeat({ on, run }: CutOffRun): TriggeringChange | undefined {
    const { caller, change } = run
    if (!change || caller || (on.size === 0 && !isEndless(run))) return undefined
    return this.#parts.tags.get(change.tag)?.v === change.value ? change : undefined
  }

  async #switchOff({ askedAt, run, scriptId, tag, value }: LateEnd): Promise<void> {
    const { log, writes } = this.#parts
    const correlationId = run.cid ?? newCorrelationId()
    const source = { kind: 'script', scriptId } as const
    const actor = actorOf(run.caller)
    const times = { askedAt, begunAt: askedAt }
    try {
      const request = { tag, value, actor, source, ...times, finishes: true, correlationId }
      const { error } = await writes.writeTag(request)
      if (error === undefined) return
      log.log('error', `script ${scriptId}: ${tag} may still be on: ${error}`)
    } catch (error) {
      // Somebody or something has set it since.
      if (error instanceof RpcError && error.code === 'changed') return
      log.log('error', `script ${scriptId}: ${tag} may still be on: ${String(error)}`)
    }
    this.#cutOffScripts.add(scriptId)
  }
}

/** Whether somebody has to look after what the run leaves behind. */
function isCutShort({ isChange, on, outputs, run }: CutOffRun): boolean {
  return [...on].some((tag) => !outputs.isRepeated(tag)) || (isChange && !isEndless(run))
}
