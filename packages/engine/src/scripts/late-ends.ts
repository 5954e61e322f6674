import { type Project, type Script, within } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import { after } from '../base/timers.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ScriptRunContext } from '../sandbox/host-operations.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'
import { outputPlace } from '../writes/output-place.ts'
import type { WritePath } from '../writes/write-path.ts'
import { isOff } from '../writes/write-request.ts'
import type { CutOffScripts } from './cut-off-scripts.ts'
import type { RunOutputs } from './run-outputs.ts'
import { actorOf } from './run-writes.ts'

/** Timers that set one another are followed so far. */
const MOST_STEPS = 100
/** All scripts of a project are looked through in this time. */
const LOOK_MS = 500

export interface LateEndsParts {
  clock: Pick<Clock, 'monotonic'>
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'definition'>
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

/**
 * Switches off what scripts have switched on when a deploy or a stop comes between that and their timers: in time where
 * the next project has the output, else at once. Where the script does not tell so clearly what it was about to do, an
 * alarm names it.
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
   * To be called while the project that ends still has its devices. `next` takes them over, and `later` is the project
   * whose scripts run then. Completes when all is off that cannot wait.
   */
  async takeOver(
    boxes: Iterable<{ box?: Sandbox; script: Script }>,
    { later, next }: { later?: Project | undefined; next?: Project | undefined },
  ): Promise<void> {
    const until = performance.now() + LOOK_MS
    for (const { box, script } of boxes) {
      if (box) this.#lookThrough(script, box, { until, startsAgain: startsWith(later, script) })
    }
    this.#cutOffScripts.forgetAll()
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

  #lookThrough(
    { id: scriptId }: Script,
    box: Sandbox,
    { startsAgain, until }: { startsAgain: boolean; until: number },
  ): void {
    const { clock, state, tags } = this.#parts
    const askedAt = clock.monotonic()
    const open = new Map<RunOutputs, Set<string>>()
    for (const { outputs } of box.waitingRuns) {
      const on = outputs?.tags.filter((tag) => tags.definition(tag)?.source.type === 'device') ?? []
      if (outputs && on.length > 0) open.set(outputs, new Set(on))
    }
    if (open.size === 0) return

    let steps = 0
    /** Whether the script would go on without ever coming to an end. */
    let isEndless = false
    let isChange = false
    for (const { afterMs, run, writes } of box.foretell()) {
      for (const { tag, value } of writes) {
        const definition = tags.definition(tag)
        if (!run?.outputs || !definition || !open.get(run.outputs)?.delete(tag)) continue
        if (isOff(value)) {
          const place = outputPlace(definition, state.running?.connections ?? [])
          this.#ends.set({ scriptId, run, tag, value, place, askedAt, dueAt: askedAt + afterMs }, () => {})
        } else {
          isChange = true
        }
      }
      steps += 1
      isEndless = steps === MOST_STEPS || performance.now() > until
      if (isEndless) break
    }
    const isLeftOn = [...open.values()].some(({ size }) => size > 0)
    if (!startsAgain && (isLeftOn || (isChange && !isEndless))) this.#cutOffScripts.add(scriptId)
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

/** Whether the script begins anew with the next project, and so takes up its work by itself. */
function startsWith(next: Project | undefined, { id, trigger }: Script): boolean {
  if (trigger.type !== 'startup') return false
  return next?.scripts.some((script) => script.id === id && script.trigger.type === 'startup') ?? false
}
