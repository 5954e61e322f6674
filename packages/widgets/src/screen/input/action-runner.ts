import type { RequestOptions, TagValue } from '@zelmora/plugin-api'
import { type Action, type Project, type ResolvedElement, tagMeaning } from '@zelmora/project-schema'
import { answerNoPress } from '@zelmora/ui'
import { MAIN_SLOT, slotName } from '../../navigation/history.ts'
import { maySee } from '../../system-api.ts'
import { BegunWork } from '../../writes/begun-work.ts'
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

interface ActionEffects {
  enterSetpoint(element: ResolvedElement, tag: string): void
  /** The key under which an element holds and pulses outputs. */
  keyOf(elementId: string): string
}

export interface ActionOptions {
  /** Set where the screen runs the actions by itself, and nobody has asked for them. */
  background?: boolean
  /**
   * What has been carried out and may have left outputs on, which these actions now end. They go on whoever is signed
   * in by then, and are left to the engine to judge: the window may show another project already.
   */
  ends?: readonly Action[] | undefined
  /** The number of the work to which the actions belong, if something else has begun it. */
  work?: number | undefined
}

/** One run of a list of actions. */
interface Run {
  element: ResolvedElement
  options: ActionOptions
  /** Absent for actions that end outputs. */
  work: BegunWork | undefined
  /** The project as the operator saw it. Absent for actions that nobody has just asked for. */
  seen: Project | undefined
}

function requestOf({ options: { background = false }, work }: Run): RequestOptions {
  return { background, ...(work ? work.options : { evenLate: true }) }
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

  /** Completes after the last action, or when the operator cancels or the work is over. */
  async run(
    element: ResolvedElement,
    actions: readonly Action[],
    options: ActionOptions = {},
  ): Promise<void> {
    const { mode, client, project, notify } = this.#screen
    if (mode !== 'live' || !client || actions.length === 0) return
    const { background, ends } = options
    if (!ends) {
      const refusal = this.#gate.actionsRefusal(element, actions)
      if (background && refusal) return
      if (this.#gate.isRefused(refusal)) return
    }
    const work = ends ? undefined : new BegunWork(client, options.work)
    const run: Run = { element, options, work, seen: ends || background ? undefined : project }

    let next = 0
    let notice: string | undefined
    while (next < actions.length) {
      const plan = await this.#ask(run, actions, next, notice)
      if (!plan) return
      if (plan.isConfirmed) work?.confirmed()
      for (; next < actions.length; next++) {
        if (work?.end) {
          const left = actions.slice(next).map(describe).filter(Boolean).join(', ')
          notify('warn', 'Interrupted', left ? `${work.end}\nLeft out: ${left}` : work.end)
          return
        }
        const outcome = await this.#step(run, actions[next]!, plan.intents.get(next))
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
    run: Run,
    actions: readonly Action[],
    from: number,
    notice: string | undefined,
  ): Promise<{ intents: Map<number, ConfirmedIntent>; isConfirmed: boolean } | undefined> {
    const { client, project, tag } = this.#screen
    const { element, seen } = run
    const rest = actions.slice(from)
    const fresh = client
      ? await readCurrent(client.call, toggleTags(rest), requestOf(run))
      : new Map<string, TagValue>()
    const planned = intentsOf(rest, (name) => fresh.get(name)).map((intent) => ({
      ...intent,
      i: intent.i + from,
      meaning: seen && tagMeaning(seen, intent.tag),
    }))
    // What ends an output waits for nobody, unless the engine wants a confirmation for it.
    const isAsked =
      notice !== undefined || (!run.options.ends && dialogNeeded(project, tag, element, planned))
    if (!isAsked) {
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
    run: Run,
    action: Action,
    intent: ConfirmedIntent | undefined,
  ): Promise<'ask again' | undefined> {
    switch (action.type) {
      case 'write':
      case 'toggle':
        return this.#write(run, intent ?? { i: -1, tag: action.tag })
      case 'pulse':
        return this.#pulse(run, action, intent)
      case 'momentary':
        return undefined
      case 'setpoint':
        this.#effects.enterSetpoint(run.element, action.tag)
        return undefined
      case 'script':
        await this.#runScript(run, action.scriptId)
        return undefined
      default:
        navigateBy(this.#screen, action, run.options)
        return undefined
    }
  }

  async #write(run: Run, intent: ConfirmedIntent): Promise<'ask again' | undefined> {
    if (intent.value === undefined) {
      this.#screen.notify('err', `Toggle of ${intent.tag} refused`, UNKNOWN_TOGGLE)
      return undefined
    }
    const outcome = await this.#gate.send(run.element, intent, requestOf(run))
    return !outcome.ok && outcome.askAgain ? 'ask again' : undefined
  }

  async #pulse(
    run: Run,
    { tag, ms }: Extract<Action, { type: 'pulse' }>,
    intent: ConfirmedIntent | undefined,
  ): Promise<'ask again' | undefined> {
    const { holds } = this.#screen
    const { element } = run
    const key = this.#effects.keyOf(element.id)
    const { meaning, token, expectedOld = null } = intent ?? {}
    const confirm = token === undefined ? undefined : { token, expectedOld }
    const origin = { ...originOf(this.#screen, element), meaning }
    const outcome = holds
      ? await holds.pulse(key, tag, ms, origin, { confirm, request: requestOf(run) })
      : { ok: false as const, code: '', error: 'No engine connection' }
    if (outcome.ok) return undefined
    if (wantsConfirmation(outcome.code)) return 'ask again'
    this.#gate.tellFailure('Pulse on', tag, outcome.error)
    return undefined
  }

  async #runScript(run: Run, scriptId: string): Promise<void> {
    const { client, notify } = this.#screen
    const { ends } = run.options
    const fail = (reason: string) => {
      if (ends) notify('err', `${outputsOf(ends)} may still be on`, `Script ${scriptId}: ${reason}`)
      else notify('err', 'Script failed', reason)
    }
    try {
      const params = { scriptId, ...originOf(this.#screen, run.element) }
      const result = await client?.call('scripts.run', params, requestOf(run))
      if (result && !result.ok) fail(result.error ?? '')
    } catch (failure) {
      fail(failureOf(failure).message)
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
export function navigateBy(
  screen: NavigatedScreen,
  action: Action,
  options?: Pick<ActionOptions, 'background'>,
): void {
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

/** The tags that a list of actions writes, for people. */
export function outputsOf(actions: readonly Action[]): string {
  const tags = new Set(actions.flatMap((action) => ('tag' in action ? [action.tag] : [])))
  return tags.size > 0 ? [...tags].join(', ') : 'Outputs'
}

function isIntent(type: Action['type']): boolean {
  return type === 'write' || type === 'toggle' || type === 'pulse'
}

function byAction(intents: readonly ConfirmedIntent[]): Map<number, ConfirmedIntent> {
  return new Map(intents.map((intent) => [intent.i, intent]))
}
