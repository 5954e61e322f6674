import type { RequestOptions } from '@zelmora/plugin-api'
import type { ResolvedElement } from '@zelmora/project-schema'
import { readTags, type ValueSamples, valueChangeTargets } from '../animations.ts'
import type { OperatedScreen } from './operated-screen.ts'
import type { ScreenOperator } from './screen-operator.ts'

/** For requests that no press has caused. */
const BY_ITSELF: RequestOptions = { background: true }

/** Runs the actions that a screen starts by itself: when it opens, when it closes, and when a value changes. */
export class ScreenEvents {
  readonly #screen: OperatedScreen
  readonly #operator: ScreenOperator
  #closing: readonly ResolvedElement[] = []
  /** The elements whose actions could write something when the screen opened. */
  #begun = new Set<ResolvedElement>()
  #samples: ValueSamples | undefined

  constructor(screen: OperatedScreen, operator: ScreenOperator) {
    this.#screen = screen
    this.#operator = operator
  }

  open(elements: readonly ResolvedElement[]): void {
    this.#closing = elements.filter(({ events }) => events.screenClose?.length)
    const { gate } = this.#operator
    for (const element of elements) {
      const { screenOpen = [] } = element.events
      const canWrite = gate.mayOperate() && !gate.actionsRefusal(element, screenOpen)
      if (screenOpen.length > 0 && canWrite) this.#begun.add(element)
      this.#operator.run(element, screenOpen, BY_ITSELF)
    }
  }

  close(): void {
    for (const element of this.#closing) {
      // These actions may switch off what the screen has switched on when it opened.
      const evenLate = this.#begun.has(element)
      this.#operator.run(element, element.events.screenClose!, { ...BY_ITSELF, evenLate })
    }
    this.#closing = []
    this.#begun.clear()
  }

  /**
   * Called after each change of values, for the elements that watch some. The values when the screen opens are only
   * noted.
   */
  valuesChanged(watching: readonly ResolvedElement[]): void {
    const { client } = this.#screen
    if (!client || watching.length === 0) return
    if (!this.#samples && !watching.flatMap(readTags).every((tag) => client.answered(tag))) return
    const { fire, next } = valueChangeTargets(watching, this.#samples, (tag) => client.values.get(tag)?.v)
    this.#samples = next
    for (const element of watching) {
      if (fire.includes(element.id)) this.#operator.run(element, element.events.valueChange!, BY_ITSELF)
    }
  }
}
