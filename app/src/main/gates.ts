import { within } from '@zelmora/basics'
import type { AppWindow } from '@zelmora/desktop'
import type { EngineHost } from '@zelmora/engine-keeper'
import { externalLinkRoute, fileDialogRoute, incomingRoute } from './kiosk-routes.ts'
import type { PolicyInForce } from './policy-in-force.ts'

const ANSWER_LIMIT_MS = 3000

const LOGIN_REQUIRED = 'forbidden: an engineer login is required'
const QUIT_REFUSED = 'forbidden: an engineer login is required to close the Runtime'
const OPEN_REFUSED = 'forbidden: file dialogs are disabled on this kiosk station — sign in as an engineer'
const LINK_REFUSED = 'forbidden: a kiosk station does not open a browser; scan the QR code with a phone'
const INCOMING_REFUSED = 'forbidden: sign in as an engineer to open this file'

/**
 * Who may ask the main process for what. The engine says who is signed in at a window; without its answer nobody is. A
 * gate lets a request through, with what it found out, or refuses it with the text to show.
 */
export class Gates {
  readonly #engine: Pick<EngineHost, 'becomesReady' | 'call' | 'sessionHas'>
  readonly #policy: Pick<PolicyInForce, 'current' | 'kiosk'>

  constructor(
    engine: Pick<EngineHost, 'becomesReady' | 'call' | 'sessionHas'>,
    policy: Pick<PolicyInForce, 'current' | 'kiosk'>,
  ) {
    this.#engine = engine
    this.#policy = policy
  }

  readonly anyone = (): void => {}

  readonly engineer = async (window: AppWindow): Promise<void> => {
    if (!(await this.#isEngineer(window))) throw new Error(LOGIN_REQUIRED)
  }

  /** Lets engineers through, and everybody while the station is empty: whoever uses it first sets it up. */
  readonly engineerOrFresh = async (window: AppWindow): Promise<'engineer' | 'first-use'> => {
    if (await this.#isEngineer(window)) return 'engineer'
    if (await this.stationFresh()) return 'first-use'
    throw new Error(LOGIN_REQUIRED)
  }

  readonly pairingLink = async (window: AppWindow): Promise<void> => {
    const engineer = (await this.engineerOrFresh(window)) === 'engineer'
    if (externalLinkRoute({ kiosk: this.#policy.kiosk, engineer }) !== 'open') throw new Error(LINK_REFUSED)
  }

  readonly openDialog = async (window: AppWindow): Promise<void> => {
    const requester = await this.#requester(window)
    if (fileDialogRoute({ ...requester, kind: 'open' }) !== 'dialog') throw new Error(OPEN_REFUSED)
  }

  /**
   * The user to whom a file dialog belongs: `null` without a sign-in, `undefined` where no dialog may be open. Waits
   * while the engine is busy.
   */
  readonly dialogUser = async (window: AppWindow): Promise<string | null | undefined> => {
    const session = await this.#engine.call('sessionPerms', { clientId: window.id }).catch(() => undefined)
    const engineer = session?.permissions.includes('engineer') === true
    const route = fileDialogRoute({ kiosk: this.#policy.kiosk, engineer, kind: 'open' })
    return route === 'dialog' ? (session?.user ?? null) : undefined
  }

  readonly saveDialog = async (window: AppWindow): Promise<'dialog' | 'exports'> => {
    const requester = await this.#requester(window)
    return fileDialogRoute({ ...requester, kind: 'save' }) === 'dialog' ? 'dialog' : 'exports'
  }

  readonly incomingFile = async (window: AppWindow): Promise<void> => {
    const engineer = await this.#isEngineer(window)
    const fresh = !engineer && (await this.stationFresh())
    const route = incomingRoute({ kiosk: this.#policy.kiosk, engineer, fresh })
    if (route !== 'give') throw new Error(INCOMING_REFUSED)
  }

  readonly quit = async (window: AppWindow): Promise<void> => {
    if (this.#policy.current.effective.kiosk.allowExitWithoutEngineer) return
    if (!(await this.#isEngineer(window))) throw new Error(QUIT_REFUSED)
  }

  /** Whether a window's user may get to the system's browser or file manager. */
  readonly mayLeaveApplication = async (window: AppWindow): Promise<boolean> =>
    externalLinkRoute(await this.#requester(window)) === 'open'

  /** Whether the station has neither a project nor an account. */
  async stationFresh(): Promise<boolean> {
    return (await this.#stationState())?.fresh === true
  }

  /** Whether the station is changing its project. */
  async stationBusy(): Promise<boolean> {
    return (await this.#stationState())?.busy === true
  }

  #isEngineer(window: AppWindow): Promise<boolean> {
    return this.#engine.sessionHas(window.id, 'engineer')
  }

  /** What the kiosk rules need to know of a window's user. Without a kiosk, the engine is not asked. */
  async #requester(window: AppWindow): Promise<{ kiosk: boolean; engineer: boolean }> {
    const { kiosk } = this.#policy
    return { kiosk, engineer: kiosk && (await this.#isEngineer(window)) }
  }

  async #stationState() {
    if (!(await this.#engine.becomesReady())) return undefined
    return within(ANSWER_LIMIT_MS, this.#engine.call('stationState')).catch(() => undefined)
  }
}
