import type { RequestOptions, TagValue } from '@zelmora/plugin-api'
import {
  type Action,
  NON_WRITING_ACTIONS,
  type Project,
  type ResolvedElement,
  resolveLocalizedText,
  tagMeaning,
} from '@zelmora/project-schema'
import { afterPress } from '@zelmora/ui'
import { WIDGET_MAP } from '../../widgets/registry.ts'
import { BegunWork } from '../../writes/begun-work.ts'
import { type ConfirmLine, dialogNeeded, linesOf, requestTokens } from '../../writes/confirmation-requests.ts'
import {
  type Choice,
  type ConfirmedIntent,
  type CurrentValue,
  type WriteIntent,
  type WriteOutcome,
  writeIntent,
} from '../../writes/write-intents.ts'
import {
  changedMeaning,
  elementRefusal,
  operatorLoginRefusal,
  tagWriteRefusal,
  type WriteRefusal,
} from '../../writes/write-refusals.ts'
import type { PlannedElement } from '../screen-plan.ts'
import { type OperatedScreen, originOf } from './operated-screen.ts'
import type { SingleDialog } from './single-dialog.ts'

export interface ConfirmRequest {
  title: string
  /** Notes, each on a line of its own. */
  body?: string | undefined
  lines: readonly ConfirmLine[]
  /** Why the operator is asked again. */
  notice?: string | undefined
  danger: boolean
  /** Whether the engine has yet to answer what would be written. */
  isPending: boolean
}

export const RETRY = 'The value changed or the confirmation expired. Check the new value and confirm again.'
export const FIRST_CONFIRMATION = 'This change needs a confirmation.'

/** One entry is confirmed so many times at most. */
const MAX_CONFIRMATIONS = 5

export interface EntryOptions {
  choices?: readonly Choice[] | undefined
  /** The project as it was when the operator began to enter the value. Absent for the present one. */
  project?: Project | undefined
}

export interface ConfirmOptions {
  notes?: readonly string[]
  notice?: string | undefined
}

/**
 * The one way from an operator to a tag. It tells at once why something cannot be written, and asks for a confirmation
 * where that is needed.
 */
export class WriteGate {
  readonly #screen: OperatedScreen
  readonly #confirmations: SingleDialog<ConfirmRequest, readonly ConfirmLine[]>

  constructor(screen: OperatedScreen, confirmations: SingleDialog<ConfirmRequest, readonly ConfirmLine[]>) {
    this.#screen = screen
    this.#confirmations = confirmations
  }

  readonly currentValue: CurrentValue = (tag) => this.#screen.client?.values.get(tag)?.v

  elementRefusal(element: ResolvedElement): WriteRefusal | undefined {
    return elementRefusal(element, this.#screen.rights.perms)
  }

  /** Why the operator may not write the tag now. */
  writeRefusal(element: ResolvedElement | undefined, tag: string): WriteRefusal | undefined {
    const { rights, client } = this.#screen
    return (
      (element && this.elementRefusal(element)) ??
      tagWriteRefusal(tag, this.#screen.tag(tag), rights, element, client?.values.get(tag))
    )
  }

  /**
   * Why the actions would be refused. The present values do not count, since an action may write the very value that
   * makes a bad one good.
   */
  actionsRefusal(element: ResolvedElement, actions: readonly Action[]): WriteRefusal | undefined {
    const { rights } = this.#screen
    const refusal = this.elementRefusal(element)
    const writing = actions.filter(isWriting)
    if (refusal || writing.length === 0) return refusal
    if (!this.mayOperate()) return operatorLoginRefusal()
    for (const action of writing) {
      if (!('tag' in action)) continue
      const tagRefusal = tagWriteRefusal(action.tag, this.#screen.tag(action.tag), rights, element)
      if (tagRefusal) return tagRefusal
    }
    return undefined
  }

  /** Why a click on the element would do nothing. */
  clickRefusal({ el, writes }: PlannedElement): WriteRefusal | undefined {
    const { click, press = [], release = [] } = el.events
    const actions = [...click, ...press, ...release]
    if (actions.some(isWriting)) return this.actionsRefusal(el, actions)
    const refusal = this.elementRefusal(el)
    if (refusal || writes.length === 0) return refusal
    if (!this.mayOperate()) return operatorLoginRefusal()
    const refusals = writes.map((tag) => this.writeRefusal(el, tag))
    return refusals.every(Boolean) ? refusals[0] : undefined
  }

  /** Shows the refusal, if there is one. */
  isRefused(refusal: WriteRefusal | undefined): boolean {
    if (refusal) this.#screen.notify('warn', refusal.title, refusal.error)
    return refusal !== undefined
  }

  /** Writes a value; answers whether the engine has accepted it. */
  async write(
    element: ResolvedElement | undefined,
    tag: string,
    value: TagValue,
    { choices, project: before }: EntryOptions = {},
  ): Promise<boolean> {
    const { client, mode, project, notify } = this.#screen
    if (mode === 'live' && this.isRefused(this.writeRefusal(element, tag))) return false
    const work = client && new BegunWork(client)
    const intent: WriteIntent = { i: -1, tag, value, choices, meaning: tagMeaning(before ?? project, tag) }
    let notice: string | undefined
    if (!dialogNeeded(project, this.#screen.tag, element, [intent])) {
      const outcome = await this.send(element, intent, work?.options)
      if (outcome.ok || !outcome.askAgain) return outcome.ok
      notice = FIRST_CONFIRMATION
    }
    // When a press takes the focus from a typed value, that value is written. A question about it must take neither the
    // press itself nor the place of a question that the pressed button asks.
    await new Promise<void>(afterPress)
    await this.#confirmations.closed()
    for (let count = 0; count < MAX_CONFIRMATIONS; count++) {
      if (work?.end) {
        notify('warn', `${tag} not written`, work.end)
        return false
      }
      const [line] = (await this.confirm(element, [intent], this.currentValue, { notice })) ?? []
      if (!line) return false
      work?.confirmed()
      const outcome = await this.send(element, line, work?.options)
      if (outcome.ok || !outcome.askAgain) return outcome.ok
      notice = RETRY
    }
    return false
  }

  /** Sends one write. A failure is shown, unless the engine wants it confirmed. */
  async send(
    element: ResolvedElement | undefined,
    intent: ConfirmedIntent,
    options?: RequestOptions,
  ): Promise<WriteOutcome> {
    const { client } = this.#screen
    if (!client) return { ok: false, askAgain: false, error: 'No engine connection' }
    const outcome = await writeIntent(client.call, intent, originOf(this.#screen, element), options)
    if (!outcome.ok && !outcome.askAgain) this.tellFailure('Write to', intent.tag, outcome.error)
    return outcome
  }

  /** Whoever has just pressed "Stop" must not read that writing has failed when an older "Start" gives way to it. */
  tellFailure(verb: string, tag: string, error: string): void {
    const { notify } = this.#screen
    const stays = `${tag} stays as it is`
    if (error.startsWith(stays)) notify('warn', stays, error.slice(stays.length).replace(/^: /, ''))
    else notify('err', `${verb} ${tag} failed`, error)
  }

  /** Asks for a confirmation. Answers the confirmed lines, or `undefined` when the operator cancels. */
  async confirm(
    element: ResolvedElement | undefined,
    intents: readonly WriteIntent[],
    current: CurrentValue,
    { notes = [], notice }: ConfirmOptions = {},
  ): Promise<readonly ConfirmLine[] | undefined> {
    const screen = this.#screen
    const { client, project, locale } = screen
    if (!screen.isShown) {
      const tags = intents.map(({ tag }) => tag).join(', ')
      screen.notify(
        'warn',
        'Nothing written',
        `${tags}: the screen that would ask for confirmation has closed.`,
      )
      return undefined
    }
    for (const { tag, meaning } of intents) {
      const changed = meaning && changedMeaning(project, tag, meaning)
      if (!changed) continue
      screen.notify('warn', 'Nothing written', changed)
      return undefined
    }
    const names = element && WIDGET_MAP.get(element.type)?.valueNames?.({ el: element, project, locale })
    const shown = element?.bindings.value
    const named = intents.map((intent) => {
      const isShown = shown && 'tag' in shown && shown.tag === intent.tag
      return { ...intent, choices: intent.choices ?? (isShown ? names : undefined) }
    })
    const lines = linesOf(project, screen.tag, element, named, current, locale)
    const isPending = client !== null && lines.length > 0
    const confirmed =
      isPending &&
      requestTokens(client.call, lines, originOf(screen, element), screen.tag, locale).then((complete) => ({
        lines: complete,
        isPending: false,
      }))
    const ownTitle = resolveLocalizedText(project, element?.props.confirm, locale)
    const request: ConfirmRequest = {
      title: typeof ownTitle === 'string' && ownTitle.trim() ? ownTitle : usualTitle(lines),
      body: notes.join('\n') || undefined,
      lines,
      notice,
      danger: element?.props.variant === 'danger',
      isPending,
    }
    return this.#confirmations.ask(request, confirmed || undefined)
  }

  mayOperate(): boolean {
    const { mode, rights } = this.#screen
    return mode === 'live' && (rights.perms.has('operate') || rights.perms.has('setpoint'))
  }
}

function usualTitle(lines: readonly ConfirmLine[]): string {
  return lines.length === 1 ? `Change ${lines[0]!.label}?` : 'Confirm the change'
}

function isWriting({ type }: Action): boolean {
  return !(NON_WRITING_ACTIONS as readonly string[]).includes(type)
}
