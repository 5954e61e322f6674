import type { RequestOptions } from '@zelmora/plugin-api'
import type { Action, ResolvedElement } from '@zelmora/project-schema'
import { readTags, type ValueSamples, valueChangeTargets } from '../animations.ts'
import type { OperatedScreen } from './operated-screen.ts'

type Run = (element: ResolvedElement, actions: readonly Action[], options: RequestOptions) => void

/** No press begins it. */
const BY_ITSELF: RequestOptions = { background: true }

/** What a screen does by itself: on opening, on closing, and when a value changes. */
export class ScreenEvents {
  readonly #screen: OperatedScreen
  readonly #run: Run
  #closing: readonly ResolvedElement[] = []
  #samples: ValueSamples | undefined

  constructor(screen: OperatedScreen, run: Run) {
    this.#screen = screen
    this.#run = run
  }

  open(elements: readonly ResolvedElement[]): void {
    this.#closing = elements.filter(({ events }) => events.screenClose?.length)
    for (const element of elements) this.#run(element, element.events.screenOpen ?? [], BY_ITSELF)
  }

  close(): void {
    // They may switch off what the screen switched on when it opened.
    for (const element of this.#closing) {
      const evenLate = Boolean(element.events.screenOpen?.length)
      this.#run(element, element.events.screenClose!, { ...BY_ITSELF, evenLate })
    }
    this.#closing = []
  }

  /** After each change of values, for the elements that watch some. The values on opening are only noted. */
  valuesChanged(watching: readonly ResolvedElement[]): void {
    const { client } = this.#screen
    if (!client || watching.length === 0) return
    if (!this.#samples && !watching.flatMap(readTags).every((tag) => client.answered(tag))) return
    const { fire, next } = valueChangeTargets(watching, this.#samples, (tag) => client.values.get(tag)?.v)
    this.#samples = next
    for (const element of watching) {
      if (fire.includes(element.id)) this.#run(element, element.events.valueChange!, BY_ITSELF)
    }
  }
}
