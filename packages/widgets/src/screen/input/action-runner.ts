import type { RequestOptions, TagValue } from '@zelmora/plugin-api'
import { type Action, type Project, type ResolvedElement, tagMeaning } from '@zelmora/project-schema'
import { answerNoPress } from '@zelmora/ui'
import { MAIN_SLOT, slotName } from '../../navigation/history.ts'
import { maySee } from '../../system-api.ts'
import { dialogNeeded } from '../../writes/confirmation-requests.ts'
import {
  type ConfirmedIntent,
  failureOf,
  intentsOf,
  readCurrent,
  toggleTags,
  UNKNOWN_TOGGLE,
  wantsConfirmation,
} from '../../writes/write-intents.ts'
import { type OperatedScreen, originOf } from './operated-screen.ts'
import { FIRST_CONFIRMATION, RETRY, type WriteGate } from './write-gate.ts'

const INTERRUPTED = 'The engine did not answer in time. Check the present values before you repeat it.'

interface ActionEffects {
  enterSetpoint(element: ResolvedElement, tag: string): void
  /** The key under which an element holds and pulses outputs. */
  keyOf(elementId: string): string
}

/** Carries out the action lists of elements, each step after the one before it has been answered. */
export class ActionRunner {
  readonly #screen: OperatedScreen
  readonly #gate: WriteGate
  readonly #effects: ActionEffects

  constructor(screen: OperatedScreen, gate: WriteGate, effects: ActionEffects) {
    this.#screen = screen
    this.#gate = gate
    this.#effects = effects
  }

  /**
   * Completes after the last action, or when the operator cancels. Also stops when the engine has been silent since the
   * start: whatever is left would then come as a surprise. `evenLate` is for actions that end an output.
   */
  async run(element: ResolvedElement, actions: readonly Action[], options?: RequestOptions): Promise<void> {
    const { mode, client, project } = this.#screen
    if (mode !== 'live' || !client || actions.length === 0) return
    if (this.#gate.isRefused(this.#gate.actionsRefusal(element, actions), options)) return

    let next = 0
    let notice: string | undefined
    let { silences } = client
    const isOver = () => !options?.evenLate && client.silences !== silences
    while (next < actions.length) {
      const plan = await this.#ask(element, actions, next, { notice, project })
      if (!plan) return
      if (plan.isConfirmed) silences = client.silences
      for (; next < actions.length; next++) {
        if (isOver()) {
          this.#screen.notify('warn', 'Interrupted', INTERRUPTED)
          return
        }
        const outcome = await this.#step(element, actions[next]!, plan.intents.get(next), options)
        if (outcome === 'ask again') break
      }
      notice = plan.isConfirmed ? RETRY : FIRST_CONFIRMATION
    }
  }

  /**
   * The values that the actions from `from` on will write, confirmed where that is needed; `undefined` when the
   * operator cancels.
   */
  async #ask(
    element: ResolvedElement,
    actions: readonly Action[],
    from: number,
    { notice, project: before }: { notice: string | undefined; project: Project },
  ): Promise<{ intents: Map<number, ConfirmedIntent>; isConfirmed: boolean } | undefined> {
    const { client, project, tag } = this.#screen
    const rest = actions.slice(from)
    const fresh = client ? await readCurrent(client.call, toggleTags(rest)) : new Map<string, TagValue>()
    const planned = intentsOf(rest, (name) => fresh.get(name)).map((intent) => ({
      ...intent,
      i: intent.i + from,
      meaning: tagMeaning(before, intent.tag),
    }))
    if (notice === undefined && !dialogNeeded(project, tag, element, planned)) {
      return { intents: byAction(planned), isConfirmed: false }
    }

    const notes = rest
      .filter(({ type }) => !isIntent(type))
      .map(describe)
      .filter(Boolean)
    const current = (name: string) => fresh.get(name) ?? this.#gate.currentValue(name)
    const confirmed = await this.#gate.confirm(element, planned, current, { notes, notice })
    return confirmed && { intents: byAction(confirmed), isConfirmed: true }
  }

  async #step(
    element: ResolvedElement,
    action: Action,
    intent: ConfirmedIntent | undefined,
    options: RequestOptions | undefined,
  ): Promise<'ask again' | undefined> {
    switch (action.type) {
      case 'write':
      case 'toggle':
        return this.#write(element, intent ?? { i: -1, tag: action.tag }, options)
      case 'pulse':
        return this.#pulse(element, action, intent)
      case 'momentary':
        return undefined
      case 'setpoint':
        this.#effects.enterSetpoint(element, action.tag)
        return undefined
      case 'script':
        await this.#runScript(action.scriptId, options)
        return undefined
      default:
        navigateBy(this.#screen, action, options)
        return undefined
    }
  }

  async #write(
    element: ResolvedElement,
    intent: ConfirmedIntent,
    options: RequestOptions | undefined,
  ): Promise<'ask again' | undefined> {
    if (intent.value === undefined) {
      this.#screen.notify('err', `Toggle of ${intent.tag} refused`, UNKNOWN_TOGGLE)
      return undefined
    }
    const outcome = await this.#gate.send(element, intent, options)
    return !outcome.ok && outcome.askAgain ? 'ask again' : undefined
  }

  async #pulse(
    element: ResolvedElement,
    { tag, ms }: Extract<Action, { type: 'pulse' }>,
    intent: ConfirmedIntent | undefined,
  ): Promise<'ask again' | undefined> {
    const { holds, notify } = this.#screen
    const key = this.#effects.keyOf(element.id)
    const { meaning, token, expectedOld = null } = intent ?? {}
    const confirm = token === undefined ? undefined : { token, expectedOld }
    const outcome = holds
      ? await holds.pulse(key, tag, ms, { ...originOf(this.#screen, element), meaning }, { confirm })
      : { ok: false as const, code: '', error: 'No engine connection' }
    if (outcome.ok) return undefined
    if (wantsConfirmation(outcome.code)) return 'ask again'
    notify('err', `Pulse on ${tag} failed`, outcome.error)
    return undefined
  }

  async #runScript(scriptId: string, options: RequestOptions | undefined): Promise<void> {
    const { client, notify } = this.#screen
    try {
      const result = await client?.call('scripts.run', { scriptId }, options)
      if (result && !result.ok) notify('err', 'Script failed', result.error ?? '')
    } catch (failure) {
      notify('err', 'Script failed', failureOf(failure).message)
    }
  }
}

export type NavigatedScreen = Pick<
  OperatedScreen,
  'project' | 'popups' | 'system' | 'navigate' | 'runSystemAction'
>

/**
 * Carries out an action that writes nothing: navigation, popups, sign-in, theme and language. Scripts ask for some of
 * these, too.
 */
export function navigateBy(screen: NavigatedScreen, action: Action, options?: RequestOptions): void {
  const { project, popups, system, navigate, runSystemAction } = screen
  if (options?.background) answerNoPress()
  if (options?.background && 'screenId' in action) {
    const target = project.screens.find(({ id }) => id === action.screenId)
    // Without this, somebody who has asked for nothing would be told why the screen does not open, or be asked to sign
    // in.
    if (!target || !maySee(system, target)) return
  }
  switch (action.type) {
    case 'navigate':
      if (slotName(action.target) !== MAIN_SLOT && runSystemAction) runSystemAction(action)
      else navigate?.(action.screenId)
      break
    case 'home':
      if (runSystemAction) runSystemAction(action)
      else if (project.settings.startScreen) navigate?.(project.settings.startScreen)
      break
    case 'openPopup':
      popups?.open(action.screenId, action.params)
      break
    case 'closePopup':
      popups?.close()
      break
    default:
      runSystemAction?.(action)
  }
}

/** What a confirmation says of an action that it does not list as a change of a value. */
export function describe(action: Action): string {
  switch (action.type) {
    case 'write':
      return `Write ${action.value} to ${action.tag}`
    case 'toggle':
      return `Toggle ${action.tag}`
    case 'pulse':
      return `Pulse ${action.tag}`
    case 'momentary':
      return `Hold to set ${action.tag}`
    case 'script':
      return `Run script ${action.scriptId}`
    case 'setpoint':
      return `Change ${action.tag}`
    default:
      return ''
  }
}

function isIntent(type: Action['type']): boolean {
  return type === 'write' || type === 'toggle' || type === 'pulse'
}

function byAction(intents: readonly ConfirmedIntent[]): Map<number, ConfirmedIntent> {
  return new Map(intents.map((intent) => [intent.i, intent]))
}
