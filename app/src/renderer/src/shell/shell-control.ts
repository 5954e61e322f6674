import { within } from '@zelmora/basics'
import type { DeployResult, Inspect, SessionInfo, SiteInfo } from '@zelmora/plugin-api'
import { closeDialogs, toast } from '@zelmora/ui'
import { type EngineClient, EngineError, screensClosed, withLegacyFrame } from '@zelmora/widgets'
import type { DeployApi } from '../deploy/deploy-dialog.tsx'
import { DeploySignIn } from '../deploy/deploy-state.ts'
import { host, ipcError } from '../host.ts'
import { engNotice, notify, setNoticeAudience } from '../notices.ts'
import { deployToastText, PASSWORDS_FROM_STUDIO } from '../station-texts.ts'
import {
  can,
  type ShellEvent,
  type ShellState,
  type ShellTask,
  shellStep,
  startState,
  type WaitingFile,
} from './shell-state.ts'

/** For requests that the window makes by itself. Only requests that people cause keep their sign-in alive. */
const BY_ITSELF = { background: true }

/**
 * In ms. A sign-out waits so long for what screens do when they close. A dead device must not keep anybody signed in;
 * the engine then still lets the screens switch off what they have switched on.
 */
const CLOSING_MS = 2000

/** Holds the shell's state, and carries out the tasks that follow from its changes. */
export class ShellControl {
  state: ShellState
  /** The station's site values; `null` when the engine does not tell them. */
  site: SiteInfo | null = null
  /** The window's deploy dialog, from its first drawing on. */
  deployApi!: DeployApi
  /** How the console is opened, in short. */
  shortcut: string | null = null

  readonly #listeners = new Set<() => void>()
  readonly #deploySignIn = new DeploySignIn()
  readonly #storage: Pick<Storage, 'getItem' | 'setItem'>
  #client!: EngineClient
  #fetches = 0
  #signingOut: Promise<void> | undefined

  constructor(storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage) {
    this.#storage = storage
    this.state = startState((key) => storage.getItem(key))
  }

  readonly subscribe = (changed: () => void): (() => void) => {
    this.#listeners.add(changed)
    return () => {
      this.#listeners.delete(changed)
    }
  }

  readonly step = (event: ShellEvent): void => {
    const { session, overlay } = this.state
    const [state, ...tasks] = shellStep(this.state, event)
    this.state = state
    if (state.session !== session) {
      // Widgets read the session from there.
      this.#client.session = state.session
      setNoticeAudience(can(state, 'engineer'))
      if (state.session?.user !== session?.user) this.#deploySignIn.reset()
    }
    // An open question belongs to whoever was asked, and closes with that user's session. The sign-in sheet is a
    // dialog, too, but stays for the next user.
    const hasLeft = session?.user && state.session?.user !== session.user && state.overlay.kind !== 'login'
    const isCovered = state.overlay !== overlay && state.overlay.kind !== 'none'
    if (hasLeft || isCovered) closeDialogs()
    this.#tell()
    for (const task of tasks) this.#carryOut(task)
  }

  /** Follows an engine. The state of the previous engine stays until this one answers. */
  connect(client: EngineClient): () => void {
    this.#client = client
    const ends = [
      client.on('session', (session) => this.step({ type: 'session', session })),
      client.on('project', () => void this.#refresh()),
      client.on('notice', ({ kind = 'info', title, desc, audience }) =>
        notify(kind, title, desc, audience === 'engineer' ? 'engineer' : 'all'),
      ),
    ]
    void this.#refresh()
    return () => {
      for (const end of ends) end()
    }
  }

  /** Asks for the session first: a new project may have changed its rights, which decide what it gets. */
  async #refresh(): Promise<void> {
    const client = this.#client
    const session = await client.call('session.info', {}, BY_ITSELF).catch(() => null)
    if (session && client === this.#client) this.step({ type: 'session', session, isNew: true })
  }

  /**
   * The project is shown only together with the station's own variables: with their defaults, its screens would show
   * and operate another line.
   */
  async #fetchProject(): Promise<void> {
    const client = this.#client
    this.#fetches += 1
    const fetch = this.#fetches
    const [project, site] = await Promise.all([
      client.call('project.get', {}, BY_ITSELF).catch(unlessDisconnected),
      client.call('site.info', {}, BY_ITSELF).catch(unlessDisconnected),
    ])
    // The connection was lost: the next engine will tell the project.
    if (project === undefined || site === undefined || fetch !== this.#fetches) return
    this.site = site
    this.step({ type: 'project', project: project && withLegacyFrame(project) })
    if (project) client.resubscribe()
    tellProblems(site)
  }

  /**
   * Signs in by the request that `ask` sends. When `signal` tells that the form is gone, nobody waits for the sign-in
   * any more, and it is ended again so that its rights do not stay on the panel.
   */
  async signIn(
    ask: (client: EngineClient) => Promise<SessionInfo>,
    username: string,
    signal?: AbortSignal,
  ): Promise<void> {
    // The sign-out of the user before would end this sign-in.
    if (this.#signingOut) await this.#signingOut
    const client = this.#client
    const session = await ask(client)
    if (signal?.aborted) {
      await this.#endSignIn(client, session)
      return
    }
    if (this.state.project) toast('ok', `Welcome, ${session.displayName || username}`)
    this.step({ type: 'signedIn', session })
  }

  readonly signOut = (): Promise<void> => {
    this.#signingOut = this.#signOut()
    return this.#signingOut
  }

  async #signOut(): Promise<void> {
    const client = this.#client
    this.step({ type: 'signingOut' })
    // The screens that this leaves close with the next drawing.
    await new Promise((drawn) => setTimeout(drawn))
    await within(CLOSING_MS, screensClosed(client))
    await this.#endSignIn(client, this.state.session)
  }

  /** Ends the sign-in. When that fails, the window still shows who is signed in. */
  async #endSignIn(client: EngineClient, signedIn: SessionInfo | null): Promise<void> {
    try {
      this.step({ type: 'session', session: await client.call('auth.logout') })
    } catch (failure) {
      toast('err', 'Sign-out failed', ipcError(failure))
      if (signedIn && client === this.#client) this.step({ type: 'session', session: signedIn })
    }
  }

  readonly deployed = (result: Partial<DeployResult>, info: Inspect): void => {
    this.#deploySignIn.ended('deployed')
    this.step({ type: 'deployed' })
    if (!result.signedOut && this.state.session?.user) void this.signOut()
    const { title, desc } = deployToastText(info.name ?? '', this.shortcut)
    notify('ok', title, desc, 'all', { durationMs: 10_000, testId: 'deploy-toast' })
  }

  readonly deployCancelled = (): void => {
    if (this.#deploySignIn.ended('cancelled')) void this.signOut()
  }

  #carryOut(task: ShellTask): void {
    switch (task.do) {
      case 'toast':
        toast(task.kind, task.title, task.desc)
        break
      case 'fetchProject':
        void this.#fetchProject()
        break
      case 'signOut':
        void this.signOut()
        break
      case 'tellPasswordsPlace':
        notify('info', PASSWORDS_FROM_STUDIO)
        break
      case 'markDeploySignIn':
        this.#deploySignIn.started()
        break
      case 'deploy':
        void this.#deploy(task.waiting)
        break
      case 'store':
        this.#storage.setItem(task.key, task.value)
    }
  }

  async #deploy(waiting: WaitingFile): Promise<void> {
    try {
      const file = waiting.file ?? (await host().takeIncoming())
      if (file) await this.deployApi.open(file)
      else this.deployCancelled()
    } catch (failure) {
      notify('err', 'Could not open the file', ipcError(failure))
      this.deployCancelled()
    }
  }

  #tell(): void {
    for (const changed of [...this.#listeners]) changed()
  }
}

/** What the engine does not tell is null, and what it could not tell any more is undefined. */
function unlessDisconnected(failure: unknown): null | undefined {
  return failure instanceof EngineError && failure.code === 'disconnected' ? undefined : null
}

function tellProblems(site: SiteInfo | null): void {
  const [first, ...more] = site?.issues.filter(({ severity }) => severity === 'error') ?? []
  if (!first) return
  const count = more.length + 1
  engNotice(
    'err',
    `Site configuration: ${count} problem${count > 1 ? 's' : ''}`,
    `${first.message}${more.length > 0 ? ` (+${more.length} more)` : ''}\nSee the station console → Site configuration.`,
  )
}
