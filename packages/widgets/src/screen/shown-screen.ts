import type { SessionInfo } from '@zelmora/plugin-api'
import type { ResolvedElement } from '@zelmora/project-schema'
import { windowFrames } from '../engine/frame-collector.ts'
import { sessionRights } from '../writes/write-refusals.ts'
import { alarmBadges } from './alarm-badges.ts'
import { subscribeMotionPreview } from './design-mode.ts'
import type { LiveInputs } from './element-state.ts'
import type { EndReason, GestureInput } from './input/gestures.ts'
import type { OperatedScreen } from './input/operated-screen.ts'
import { ScreenEvents } from './input/screen-events.ts'
import { ScreenOperator } from './input/screen-operator.ts'
import { LiveScreen } from './live-screen.ts'
import type { ScreenPlan } from './screen-plan.ts'

let views = 0

/** One view of a screen while it is shown with one engine client: follows the values and answers the operator. */
export class ShownScreen {
  readonly screen: OperatedScreen
  readonly live: LiveScreen
  readonly operator: ScreenOperator
  readonly #events: ScreenEvents
  readonly #watches = new Map<string, () => void>()
  readonly #subscriptions: (() => void)[] = []
  /** The pressed elements that could be operated at the last look. */
  readonly #operable = new Set<string>()
  #isOpen = false
  #drawn: { plan: ScreenPlan; session: SessionInfo | null | undefined; isWaiting: boolean }
  /** The elements that do something when a value changes. */
  #watchers: ResolvedElement[] = []

  constructor(plan: ScreenPlan, screen: OperatedScreen) {
    views += 1
    this.screen = screen
    this.operator = new ScreenOperator(views, screen, () => this.live.plan)
    this.#events = new ScreenEvents(screen, this.operator)
    this.live = new LiveScreen(plan, this.#inputs())
    this.#drawn = { plan, session: screen.client?.session, isWaiting: screen.isWaiting }
  }

  start(): void {
    const { client, mode, screenId } = this.screen
    this.screen.isShown = true
    if (mode === 'design') this.#subscriptions.push(subscribeMotionPreview(() => this.#redraw()))
    if (mode === 'design' || !client) return
    this.#watch()
    const alarms = () => {
      this.live.change({ alarms: this.#inputs().alarms })
      // The value that raised the alarm came first, so that the update of this frame may be over.
      this.#update()
    }
    this.#subscriptions.push(
      client.on('alarms', () => windowFrames.request(alarms)),
      client.ui.subscribe(screenId, () => {
        this.live.change({ overrides: client.ui.overrides(screenId) })
        windowFrames.request(this.#update)
      }),
      () => windowFrames.cancel(alarms),
    )
    this.#open()
  }

  /**
   * Runs the actions of an opened screen, but not before it is known for which machine, and who is signed in: its writes
   * would reach another machine, or be refused.
   */
  #open(): void {
    const { client, isWaiting } = this.screen
    if (this.#isOpen || isWaiting || !client?.session) return
    this.#isOpen = true
    this.#events.open([...this.live.plan.places.values()])
  }

  /** Ends the view. The reason "client" means that the engine has gone, not the screen. */
  stop(reason: EndReason | 'client'): void {
    this.screen.isShown = false
    this.#isOpen = false
    this.handle({ type: 'end', reason: reason === 'client' ? 'unmount' : reason })
    this.operator.cancelDialogs()
    if (reason !== 'client') this.#events.close()
    for (const end of [...this.#subscriptions.splice(0), ...this.#watches.values()]) end()
    this.#watches.clear()
    windowFrames.cancel(this.#update)
  }

  /** Brings every element up to date after a new plan of the same screen, or a change of the session. */
  refresh(): void {
    const { client, isWaiting } = this.screen
    const { plan, session, isWaiting: wasWaiting } = this.#drawn
    if (plan === this.live.plan && session === client?.session && wasWaiting === isWaiting) return
    this.#drawn = { plan: this.live.plan, session: client?.session, isWaiting }
    // An open dialog belongs to whoever has asked for it.
    if (session?.user !== client?.session?.user) this.operator.cancelDialogs()
    this.screen.rights = sessionRights(client?.session)
    if (this.screen.isShown) {
      this.#watch()
      this.#open()
    }
    this.#redraw()
  }

  handle(input: GestureInput): void {
    this.operator.handle(input)
    if ('target' in input && this.live.isOperable(input.target)) this.#operable.add(input.target)
  }

  #redraw(): void {
    this.live.change(this.#inputs())
    this.#update()
  }

  #inputs(): LiveInputs {
    const { client, project, screenId, rights } = this.screen
    return {
      value: (tag) => client?.values.get(tag),
      answered: (tag) => client?.answered(tag) ?? false,
      overrides: client?.ui.overrides(screenId) ?? new Map(),
      alarms: alarmBadges(client?.alarms ?? [], project.alarmClasses),
      permissions: rights.perms,
      isRefused: (planned) => this.operator.gate.clickRefusal(planned) !== undefined,
      now: Date.now,
    }
  }

  /** Watches the tags of the plan. Tags that were watched before keep their watch. */
  #watch(): void {
    const { client } = this.screen
    const { plan } = this.live
    this.#watchers = [...plan.places.values()].filter(({ events }) => events.valueChange?.length)
    const tags = new Set(plan.tags)
    for (const [tag, end] of this.#watches) {
      if (tags.has(tag)) continue
      end()
      this.#watches.delete(tag)
    }
    for (const tag of tags) {
      if (!client || this.#watches.has(tag)) continue
      const end = client.watch(tag, () => {
        this.live.tagChanged(tag)
        windowFrames.request(this.#update)
      })
      this.#watches.set(tag, end)
      // The value may be known already, since another view watches the tag.
      this.live.tagChanged(tag)
    }
    windowFrames.request(this.#update)
  }

  /** Called once a frame, after a change of anything that elements depend on. */
  readonly #update = (): void => {
    this.live.update()
    for (const target of this.operator.gestures.pressed) {
      if (this.live.isOperable(target)) this.#operable.add(target)
      else if (this.#operable.delete(target)) this.handle({ type: 'inoperable', target })
    }
    if (this.#isOpen && !this.screen.isWaiting) this.#events.valuesChanged(this.#watchers)
  }
}
