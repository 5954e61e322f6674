import type { TagValue } from '@zelmora/plugin-api'
import { coerce, messageOf, type Project, shortFraction, type Tag, tagReads } from '@zelmora/project-schema'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { ExprResult } from './expression-evaluator.ts'
import { isSteady } from './steady-expressions.ts'

interface ExpressionTagsParts {
  clock: Pick<Clock, 'now'>
  log: Pick<SystemLog, 'log'>
  tags: Pick<TagDB, 'get' | 'isAwaited' | 'set' | 'setCalculated'>
  stores: { alarms: Pick<AlarmEngine, 'batch' | 'onValue'> }
  scripts: { evalExpr(expr: string): ExprResult }
}

interface ExpressionTag {
  definition: Tag
  expr: string
  /** The tags that it names. */
  reads: readonly string[]
  /** Its value can change without a change of those tags. */
  restless: boolean
  /** The last evaluation failed, perhaps for want of time or memory: it is tried again. */
  failed: boolean
  /** It has had no value since the load, since a tag that it reads had none. */
  waits: boolean
  evaluating: boolean
}

/** A tag that is due, or the end of the evaluation of one whose dependents have all been evaluated. */
interface Step {
  tag: ExpressionTag
  ends: boolean
  /** When it has been evaluated already. */
  result?: ExprResult | undefined
}

/** Keeps the tags up to date that are worked out from others. */
export class ExpressionTags {
  readonly #parts: ExpressionTagsParts
  /** In project order. */
  #tags: ExpressionTag[] = []
  /** Tag name to the expression tags that read it. */
  #dependents = new Map<string, ExpressionTag[]>()
  /** What is left to do, the next step last. */
  readonly #steps: Step[] = []
  #working = false

  constructor(parts: ExpressionTagsParts) {
    this.#parts = parts
  }

  /** Takes the tags with the site's variables filled in. None is evaluated yet. */
  configure(project: Pick<Project, 'tags'> | undefined): void {
    this.#tags = []
    this.#dependents = new Map()
    for (const definition of project?.tags ?? []) {
      if (definition.source.type !== 'expression') continue
      const { expr } = definition.source
      const reads = tagReads(expr)
      const restless = !isSteady(expr)
      const tag = { definition, expr, reads, restless, failed: false, waits: false, evaluating: false }
      this.#tags.push(tag)
      for (const name of reads) {
        const dependents = this.#dependents.get(name)
        if (dependents) dependents.push(tag)
        else this.#dependents.set(name, [tag])
      }
    }
  }

  /** Evaluates what reads the tag, and what reads that, before it returns. */
  tagChanged(name: string): void {
    const dependents = this.#dependents.get(name)
    if (dependents) this.#evaluate(dependents)
  }

  evalAll(): void {
    for (const tag of this.#tags) this.#evaluate([tag])
  }

  /**
   * Evaluates what can change without a change of a tag: by the clock, the alarms or the variables of scripts, or since
   * it has waited long enough.
   */
  evalChanging(): void {
    const { stores, tags } = this.#parts
    const isDue = ({ definition, failed, restless, waits }: ExpressionTag) =>
      restless || failed || (waits && !tags.isAwaited(definition.name))
    // Thousands may have waited for the same device.
    stores.alarms.batch(() => {
      for (const tag of this.#tags) if (isDue(tag)) this.#evaluate([tag])
    })
  }

  /** Takes a new outcome of an expression that was too slow to wait for. */
  refreshed(expr: string, result: ExprResult): void {
    for (const tag of this.#tags) if (tag.expr === expr) this.#evaluate([tag], result)
  }

  /**
   * A new value reaches its dependents depth first. The steps are kept in a list: a chain of some thousand tags would
   * overflow the stack.
   */
  #evaluate(tags: readonly ExpressionTag[], result?: ExprResult): void {
    const steps = this.#steps
    for (let index = tags.length - 1; index >= 0; index -= 1)
      steps.push({ tag: tags[index]!, ends: false, result })
    if (this.#working) return
    this.#working = true
    try {
      for (let step = steps.pop(); step; step = steps.pop()) {
        const { tag, ends, result } = step
        if (ends) {
          tag.evaluating = false
        } else if (tag.evaluating) {
          this.#fail(tag)
        } else {
          tag.evaluating = true
          steps.push({ tag, ends: true })
          this.#update(tag, result)
        }
      }
    } finally {
      this.#working = false
    }
  }

  #update(tag: ExpressionTag, result?: ExprResult): void {
    const { clock, log, scripts, stores, tags } = this.#parts
    const { name } = tag.definition
    try {
      let q: 'good' | 'uncertain' | 'bad' = 'good'
      for (const read of tag.reads) {
        const quality = tags.get(read)?.q
        if (quality === 'bad') q = 'bad'
        else if (quality !== 'good' && q === 'good') q = 'uncertain'
      }
      const { ok, value, waits = false } = result ?? scripts.evalExpr(tag.expr)
      const hasWaited = tag.waits
      tag.waits = waits
      // A figure made of what no device has told yet would be recorded, and might raise alarms.
      if (waits) return
      tag.failed = !ok
      if (!ok) {
        this.#fail(tag)
        return
      }
      const outcome = { v: converted(tag.definition, value), q, ts: clock.now() }
      // One device that does not come up must not keep away the alarm that the others give.
      if (hasWaited && q === 'bad') stores.alarms.onValue(name, { ...outcome, q: 'uncertain' }, true)
      tags.setCalculated(name, outcome)
    } catch (error) {
      tag.failed = true
      this.#fail(tag)
      log.log('warn', `expression ${name}: ${messageOf(error)}`)
    }
  }

  #fail({ definition }: ExpressionTag): void {
    const { clock, tags } = this.#parts
    tags.set(definition.name, { v: null, q: 'bad', ts: clock.now(), sub: 'ConfigError' })
  }
}

/** A result that does not fit the tag's data type is no value. */
function converted(tag: Tag, value: unknown): TagValue {
  try {
    const result = coerce(tag, value)
    return typeof result === 'number' ? shortFraction(result) : result
  } catch {
    return null
  }
}
