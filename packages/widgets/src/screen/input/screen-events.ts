import type { Action, ResolvedElement } from '@zelmora/project-schema'
import type { EngineClient } from '../../engine/engine-client.ts'
import { NO_SAMPLES, type ValueSamples, valueChangeTargets } from '../animations.ts'
import { outputsOf } from './action-runner.ts'
import type { OperatedScreen } from './operated-screen.ts'
import type { ScreenOperator } from './screen-operator.ts'

/** For actions that no press has caused. */
const BY_ITSELF = { background: true }

/** One stay on the screen, from its opening to its closing. */
interface Visit {
  closing: readonly ResolvedElement[]
  /** The closing actions that were allowed when the screen opened. */
  allowed: ReadonlySet<ResolvedElement>
  /** The opening actions that were carried out, by their element: its closing actions end what these have begun. */
  begun: Map<ResolvedElement, readonly Action[]>
  /** Completes when the opening actions have ended; answers whether they were begun at all. */
  opened: Promise<boolean>
}

/** The closing actions that still run, of all screens of a client. */
const closings = new WeakMap<EngineClient, Set<Promise<unknown>>>()

/** Completes when the closing actions of all screens that have closed by now have ended. */
export async function screensClosed(client: EngineClient): Promise<void> {
  await Promise.all(closings.get(client) ?? [])
}

/**
 * Runs the actions that a screen starts by itself: when it opens, when it closes, and when a value changes. "Off" never
 * overtakes "on": closing waits for opening, and the next screen, which may need the same output, for the closing.
 */
export class ScreenEvents {
  readonly #screen: OperatedScreen
  readonly #operator: ScreenOperator
  #visit: Visit | undefined
  #samples: ValueSamples = NO_SAMPLES

  constructor(screen: OperatedScreen, operator: ScreenOperator) {
    this.#screen = screen
    this.#operator = operator
  }

  open(elements: readonly ResolvedElement[]): void {
    const closing = elements.filter(({ events }) => events.screenClose?.length)
    const allowed = new Set(closing.filter((element) => this.#mayRun(element, element.events.screenClose!)))
    const visit: Visit = { closing, allowed, begun: new Map(), opened: Promise.resolve(false) }
    const opening = elements.filter(({ events }) => events.screenOpen?.length)
    this.#visit = visit
    visit.opened = this.#runOpening(visit, opening)
  }

  async #runOpening(visit: Visit, opening: readonly ResolvedElement[]): Promise<boolean> {
    const { client } = this.#screen
    if (client) await screensClosed(client)
    // Whoever has left meanwhile needs nothing switched on any more.
    if (this.#visit !== visit || !this.#screen.isShown) return false
    await Promise.all(
      opening.map((element) => {
        const actions = element.events.screenOpen!
        if (this.#mayRun(element, actions)) visit.begun.set(element, actions)
        // A fault in one list must not keep what the others have switched on from being switched off.
        return this.#operator.run(element, actions, BY_ITSELF).catch(console.error)
      }),
    )
    return true
  }

  close(): void {
    const { client } = this.#screen
    const visit = this.#visit
    this.#visit = undefined
    if (!client || !visit) return
    const running = closings.get(client) ?? new Set()
    closings.set(client, running)
    const closed = visit.opened
      .then((hasOpened) => {
        const closing = visit.closing.filter(({ events }) => hasOpened || !events.screenOpen?.length)
        return Promise.all(closing.map((element) => this.#runClosing(visit, element)))
      })
      .catch(console.error)
      .finally(() => running.delete(closed))
    running.add(closed)
  }

  async #runClosing({ allowed, begun }: Visit, element: ResolvedElement): Promise<void> {
    const actions = element.events.screenClose!
    const ends = begun.get(element)
    if (!ends && allowed.has(element) && !this.#mayRun(element, actions)) {
      this.#screen.notify(
        'warn',
        `${outputsOf(actions)} not written`,
        'Nobody with the right to do so is signed in.',
      )
    }
    await this.#operator.run(element, actions, { ...BY_ITSELF, ends })
  }

  #mayRun(element: ResolvedElement, actions: readonly Action[]): boolean {
    const { gate } = this.#operator
    return gate.mayOperate() && !gate.actionsRefusal(element, actions)
  }

  /** Called after each change of values, for the elements that watch some. */
  valuesChanged(watching: readonly ResolvedElement[]): void {
    const { client } = this.#screen
    if (!client || watching.length === 0) return
    const { fire, next } = valueChangeTargets(watching, this.#samples, (tag) => client.values.get(tag)?.v)
    this.#samples = next
    for (const element of watching) {
      if (fire.includes(element.id)) {
        void this.#operator.run(element, element.events.valueChange!, BY_ITSELF)
      }
    }
  }
}
