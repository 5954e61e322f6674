import { type Action, elementType, type ResolvedElement, type Tag, tagMeaning } from '@zelmora/project-schema'
import type { KeypadLimits } from '../../widget-context.ts'
import { keypadBounds, setpointFaceOf } from '../../widgets/shared/setpoint-faces.ts'
import type { ConfirmLine } from '../../writes/confirmation-requests.ts'
import { elementKey } from '../../writes/held-buttons.ts'
import { switchedValue } from '../../writes/write-intents.ts'
import { operatorLoginRefusal } from '../../writes/write-refusals.ts'
import { sameContent } from '../same-content.ts'
import type { PlannedElement, ScreenPlan } from '../screen-plan.ts'
import { type ActionOptions, ActionRunner } from './action-runner.ts'
import { type GestureEffect, type GestureInput, Gestures } from './gestures.ts'
import { type OperatedScreen, originOf } from './operated-screen.ts'
import { SingleDialog } from './single-dialog.ts'
import { type ConfirmRequest, WriteGate } from './write-gate.ts'

export interface KeypadRequest {
  tag: Tag
  title: string
  limits: KeypadLimits
  units: string
}

interface Press {
  /**
   * The element as it was when pressed. An output that it has switched on is switched off in the same way, whatever has
   * become of the element.
   */
  element: ResolvedElement
  /** Completes when the press actions have ended. */
  started: Promise<void>
  /** The press actions, unless they were refused: the release actions end what these have begun. */
  begun: readonly Action[] | undefined
}

/** Turns what the operator does on one view of a screen into writes, navigation and dialogs. */
export class ScreenOperator {
  readonly confirmations = new SingleDialog<ConfirmRequest, readonly ConfirmLine[]>()
  readonly keypads = new SingleDialog<KeypadRequest, number>()
  readonly gestures = new Gestures()
  readonly gate: WriteGate
  readonly screen: OperatedScreen
  /** The actions that clicks have begun, by element. What an element does when its screen closes ends them. */
  readonly clicked = new Map<string, readonly Action[]>()
  readonly #view: number
  readonly #runner: ActionRunner
  readonly #plan: () => ScreenPlan
  readonly #presses = new Map<string, Press>()
  /** The plan of each element when it was last pressed. */
  readonly #pressedAs = new Map<string, PlannedElement>()

  constructor(view: number, screen: OperatedScreen, plan: () => ScreenPlan) {
    this.#view = view
    this.screen = screen
    this.#plan = plan
    this.gate = new WriteGate(screen, this.confirmations)
    this.#runner = new ActionRunner(screen, this.gate, {
      keyOf: (elementId) => this.keyOf(elementId),
      enterSetpoint: (element, tag) => this.openKeypad(element, tag),
    })
  }

  keyOf(elementId: string): string {
    return elementKey(this.#view, this.screen.screenId, elementId)
  }

  handle(input: GestureInput): void {
    for (const effect of this.gestures.handle(input)) this.#carryOut(effect)
  }

  run(
    element: ResolvedElement,
    actions: readonly Action[] = element.events.click,
    options?: ActionOptions,
  ): Promise<void> {
    return this.#runner.run(element, actions, options)
  }

  /** Asks for a value and writes it. A setpoint's own limits hold for the keypad that it opens. */
  openKeypad(element: ResolvedElement, name: string, limits?: KeypadLimits): void {
    const tag = this.screen.tag(name)
    if (this.gate.isRefused(this.gate.writeRefusal(element, name)) || !tag) return
    const own = this.#plan().byId.get(element.id)
    const isOwn = own?.bTag.value === name && elementType(own.el.type).writesOnClick === 'keypad'
    const { units, min, max, isWhole } = isOwn ? setpointFaceOf(own.el.props, tag) : keypadBounds(tag)
    const { project } = this.screen
    const request = { tag, title: tag.description || name, limits: limits ?? { min, max, isWhole }, units }
    void this.keypads.ask(request).then((value) => {
      if (value !== undefined) void this.gate.write(element, name, value, { project })
    })
  }

  /** Closes the dialogs of this screen without an answer, since nobody is there to give one. */
  cancelDialogs(): void {
    this.confirmations.answer()
    this.keypads.answer()
  }

  #carryOut(effect: GestureEffect): void {
    if (effect.type === 'releaseAll') {
      this.#releaseAll(effect.reason, effect.targets)
      return
    }
    const planned = this.#plan().byId.get(effect.target)
    if (effect.type === 'release') this.#release(effect.target)
    else if (planned && effect.type === 'press') {
      this.#pressedAs.set(effect.target, planned)
      this.#press(planned.el)
    } else if (planned && this.#isAsPressed(planned)) this.#click(planned)
  }

  /**
   * Whether a click still does what it did when the press began. A faceplate may have changed to another machine before
   * the finger went up.
   */
  #isAsPressed(planned: PlannedElement): boolean {
    const pressed = this.#pressedAs.get(planned.id)
    this.#pressedAs.delete(planned.id)
    if (!pressed || sameContent(deedOf(pressed), deedOf(planned))) return true
    this.screen.notify('warn', 'Nothing done', 'The button changed while it was pressed.')
    return false
  }

  #press(element: ResolvedElement): void {
    const { press = [], click } = element.events
    const { client, holds, mode } = this.screen
    const request = client ? { work: client.beginWork() } : {}
    const hasBegun = press.length > 0 && !this.gate.actionsRefusal(element, press)
    const started = this.#runner.run(element, press, request)
    this.#presses.set(element.id, { element, started, begun: hasBegun ? press : undefined })
    const momentary = click.filter((action) => action.type === 'momentary')
    if (mode !== 'live' || !holds || momentary.length === 0) return
    const refusal = this.gate.actionsRefusal(element, momentary)
    if (refusal) {
      const isShown = press.length > 0 && this.gate.actionsRefusal(element, press)
      if (!isShown) this.gate.isRefused(refusal)
      return
    }
    const key = this.keyOf(element.id)
    for (const { tag } of momentary) {
      const meaning = tagMeaning(this.screen.project, tag)
      void holds.hold(key, tag, { ...originOf(this.screen, element), meaning }, request)
    }
  }

  #release(id: string): void {
    this.screen.holds?.release(this.keyOf(id))
    this.#runReleaseActions(id)
  }

  #releaseAll(
    reason: Extract<GestureEffect, { type: 'releaseAll' }>['reason'],
    ids: readonly string[],
  ): void {
    const { holds } = this.screen
    // Leaving a screen ends only the holds of its buttons, not their pulses: a machine may need the whole length of a
    // pulse to notice it.
    if (reason === 'screen' || reason === 'unmount') {
      for (const id of ids) holds?.release(this.keyOf(id), reason)
    } else {
      holds?.releaseAll(reason)
    }
    for (const id of ids) this.#runReleaseActions(id)
  }

  /**
   * Runs the release actions after the press actions, which may still be waiting for a device: "off" must not overtake
   * "on". A failure of a press action must not leave "on" standing.
   */
  #runReleaseActions(id: string): void {
    const press = this.#presses.get(id)
    this.#presses.delete(id)
    if (!press?.element.events.release?.length) return
    // Where no press actions have begun, the release actions are commands like others, and must not come late.
    const { element, started, begun } = press
    void started
      .catch(console.error)
      .then(() => this.#runner.run(element, element.events.release!, { ends: begun }))
  }

  #click({ el, bTag }: PlannedElement): void {
    const { screen, gate } = this
    if (screen.mode !== 'live') return
    const { click } = el.events
    const actions = click.filter(({ type }) => type !== 'momentary')
    if (actions.length > 0) {
      if (!gate.actionsRefusal(el, actions)) this.clicked.set(el.id, actions)
      void this.#runner.run(el, actions.map(this.#asSeen))
    }
    if (click.length > 0 || gate.isRefused(gate.elementRefusal(el))) return

    const tag = bTag.value
    const { writesOnClick } = elementType(el.type)
    if (el.type === 'core.navButton') {
      if (typeof el.props.screenId === 'string' && el.props.screenId) screen.navigate?.(el.props.screenId)
    } else if (tag && writesOnClick) {
      const refusal = gate.mayOperate() ? gate.writeRefusal(el, tag) : operatorLoginRefusal(SETPOINT_LOGIN)
      if (gate.isRefused(refusal)) return
      if (writesOnClick === 'keypad') this.openKeypad(el, tag)
      else void this.#runner.run(el, [this.#asSeen({ type: 'toggle', tag })])
    }
  }

  /** The direction of a switch is decided when the switch is pressed, and not when its action has its turn. */
  readonly #asSeen = (action: Action): Action => {
    const { client } = this.screen
    if (action.type !== 'toggle' || !client) return action
    const { tag } = action
    const value = switchedValue(client, tag)
    return value === undefined ? action : { type: 'write', tag, value }
  }
}

/** What a click on the element does, apart from outputs that it has held since it was pressed. */
function deedOf({ el, bTag }: PlannedElement): unknown {
  const { click } = el.events
  if (click.length > 0) return click.filter(({ type }) => type !== 'momentary')
  return [el.props.screenId, elementType(el.type).writesOnClick && bTag.value]
}

const SETPOINT_LOGIN = 'Log in with an operator account to change setpoints.'
