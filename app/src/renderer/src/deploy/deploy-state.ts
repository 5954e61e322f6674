import type { DeployResult, Inspect, SecretsVerdict } from '@zelmora/plugin-api'
import { type EngineClient, EngineError } from '@zelmora/widgets'
import type { SecretsFile } from '../../../shared/host-api.ts'
import { host, ipcError } from '../host.ts'
import { notify } from '../notices.ts'
import { type OpenedFile, preselectStation } from './deploy-files.ts'

/** Whether the dialog is open. Tells once that it has ended without a deploy. */
class DeployFlowState {
  #open = false
  readonly #onCancelled: () => void

  constructor(onCancelled: () => void) {
    this.#onCancelled = onCancelled
  }

  opened(): void {
    this.#open = true
  }

  /** A newly opened file could not be inspected. Where the dialog shows another file, it goes on with that. */
  inspectFailed(): void {
    if (!this.#open) this.#onCancelled()
  }

  closed(): void {
    if (!this.#open) return
    this.#open = false
    this.#onCancelled()
  }

  deployed(): void {
    this.#open = false
  }
}

/** Whether somebody signed in only to deploy a file that waited, and must not stay signed in without a deploy. */
export class DeploySignIn {
  #forDeploy = false

  get active(): boolean {
    return this.#forDeploy
  }

  started(): void {
    this.#forDeploy = true
  }

  /** The dialog has ended. Answers whether that sign-in is to be ended now; a deploy ends it by itself. */
  ended(outcome: 'deployed' | 'cancelled'): boolean {
    const signsOut = this.#forDeploy && outcome === 'cancelled'
    this.#forDeploy = false
    return signsOut
  }

  /** The sign-in has ended in some other way. */
  reset(): void {
    this.#forDeploy = false
  }
}

export interface DeployView {
  /** The file that the dialog shows; without one it is closed. */
  pkg: (OpenedFile & { info: Inspect }) | null
  /** Another deployment runs than when the file was opened, and the file is now compared with that one. */
  isComparedAnew: boolean
  /** The path of the kit's row for this station; empty until one is chosen. */
  station: string
  unlockCode: string
  comment: string
  /** Why the last deploy refused the passwords. */
  secretsErr: string | null
  /** Whether an inspection is under way. */
  inspecting: boolean
  /** Whether a deploy is under way. */
  busy: boolean
}

const CLOSED: DeployView = {
  pkg: null,
  isComparedAnew: false,
  station: '',
  unlockCode: '',
  comment: '',
  secretsErr: null,
  inspecting: false,
  busy: false,
}

export interface DeployOptions {
  client: EngineClient
  hostname?: string | undefined
  /** Whether this session may see the dialog: an engineer, or anyone on a fresh station. */
  allowed: boolean
  onDeployed(result: Partial<DeployResult>, info: Inspect): void
  onCancelled(): void
  /** Called with a file that came during a deploy, once the deploy has ended. */
  onWaited(file: OpenedFile): void
}

interface InspectOptions {
  /** Set when nobody has asked for the inspection. */
  byItself?: boolean
}

const REFUSED_FILE = 'Not a valid package'

/** The window's one way from a file to a deployment. */
export class DeployFlow {
  view = CLOSED
  #options: DeployOptions
  readonly #listeners = new Set<() => void>()
  readonly #ending = new DeployFlowState(() => this.#options.onCancelled())
  #inspections = 0
  #waiting: OpenedFile | null = null
  /** Resolves the wait for the next connection to an engine. */
  #reconnected: (() => void) | undefined

  constructor(options: DeployOptions) {
    this.#options = options
  }

  readonly subscribe = (changed: () => void): (() => void) => {
    this.#listeners.add(changed)
    return () => {
      this.#listeners.delete(changed)
    }
  }

  /** Takes new options. The dialog closes when the session may no longer see it. */
  setOptions(options: DeployOptions): void {
    const isReconnected = options.client !== this.#options.client
    this.#options = options
    if (isReconnected) this.#reconnected?.()
    if (!options.allowed && this.view.pkg) this.cancel()
  }

  readonly open = async (file: OpenedFile): Promise<void> => {
    if (this.view.busy) {
      this.#waiting = file
      return
    }
    const info = await this.#inspect(file)
    if (info === 'outdated') return
    const { allowed, hostname } = this.#options
    if (info === 'refused' || !allowed) {
      this.#ending.inspectFailed()
      return
    }
    this.#show({ ...CLOSED, pkg: { ...file, info }, station: stationOf(info, hostname) })
    this.#ending.opened()
  }

  readonly pick = async (): Promise<void> => {
    const file = await this.#ask(REFUSED_FILE, () => host().openPackage())
    if (file) await this.open(file)
  }

  readonly addSecrets = async (): Promise<void> => {
    const secrets = await this.#ask('Passwords file', () => host().openSecrets())
    if (secrets) await this.withSecrets(secrets)
  }

  /** Inspects the shown file again, with this passwords file or without one. */
  async withSecrets(secrets?: SecretsFile): Promise<void> {
    const { pkg } = this.view
    if (!pkg) return
    const file = { name: pkg.name, data: pkg.data, ...(secrets && { secrets }) }
    if (await this.#inspectAgain(pkg, file)) this.#show({ unlockCode: '', secretsErr: null })
  }

  /**
   * Called when another project has begun to run: inspects the file again. That is not possible during another
   * inspection, or after the engineer was signed out. The engine then refuses a deploy that was decided on for the
   * project before.
   */
  readonly projectChanged = async (): Promise<void> => {
    const { busy, inspecting, pkg } = this.view
    if (pkg && !busy && !inspecting) await this.#inspectAgain(pkg, pkg, { byItself: true })
  }

  /** Inspects the shown file again. Answers whether the dialog still shows it. */
  async #inspectAgain(
    shown: NonNullable<DeployView['pkg']>,
    file: OpenedFile,
    options?: InspectOptions,
  ): Promise<boolean> {
    const info = await this.#inspect(file, options)
    if (info === 'outdated' || info === 'refused' || this.view.pkg !== shown) return false
    const isComparedAnew = this.view.isComparedAnew || info.replaces !== shown.info.replaces
    // The chosen row was meant for another station, to whose machines this one would write.
    const isOtherStation = info.kit?.ownSite !== shown.info.kit?.ownSite
    const station = isOtherStation ? stationOf(info, this.#options.hostname) : this.view.station
    this.#show({ pkg: { ...file, info }, isComparedAnew, station })
    return true
  }

  readonly choose = (station: string): void => this.#show({ station })
  readonly typeComment = (comment: string): void => this.#show({ comment })
  readonly typeUnlockCode = (unlockCode: string): void => this.#show({ unlockCode, secretsErr: null })

  readonly cancel = (): void => {
    if (this.view.busy) return
    this.#show(CLOSED)
    this.#ending.closed()
  }

  readonly deploy = async (): Promise<void> => {
    const { pkg, comment, station, unlockCode } = this.view
    if (!pkg || !canDeploy(this.view)) return
    this.#show({ busy: true, secretsErr: null })
    const { client } = this.#options
    const deploying = client.call('project.deploy', {
      data: pkg.data,
      comment,
      replaces: pkg.info.replaces,
      ...(station && { station }),
      ...(pkg.secrets && { secrets: pkg.secrets.text }),
      ...(passwordsOf(pkg).verdict?.unlock === 'code' && { unlockCode }),
    })
    const settled = deploying.catch((failure: EngineError) => {
      if (failure.code !== 'disconnected') throw failure
      return this.#outcomeAfter(client, pkg.info)
    })
    await settled.then(
      (result) => {
        this.#show(CLOSED)
        this.#ending.deployed()
        this.#options.onDeployed(result ?? {}, pkg.info)
      },
      ({ code, message }: EngineError) => {
        this.#show({ busy: false, secretsErr: /secrets|unlock/.test(code) ? message : null })
        // The dialog shows that another project runs now.
        if (code === 'changed') void this.#inspectAgain(pkg, pkg)
        else notify('err', 'Deploy failed', message)
        if (!this.#options.allowed) this.cancel()
      },
    )
    const waiting = this.#waiting
    this.#waiting = null
    if (waiting) this.#options.onWaited(waiting)
  }

  /**
   * The engine has ended during the deploy, which may have been complete. The project that the next engine runs tells
   * how it went.
   */
  async #outcomeAfter(lost: EngineClient, { hash, replaces }: Inspect): Promise<Partial<DeployResult>> {
    if (this.#options.client === lost) {
      await new Promise<void>((resolve) => {
        this.#reconnected = resolve
      })
    }
    const running = await this.#options.client.call('project.info', {}, { background: true })
    // The same package may have run before, with other addresses. So the deployment must be another one, too.
    if (running?.hash === hash && running.deployment !== replaces) return { signedOut: true }
    const now = running ? `${running.name} is running as before` : 'no project is running'
    throw new EngineError('error', `The engine ended before it was done; ${now}.`)
  }

  /** Inspects a file. Only the latest one counts: an answer for an earlier file must not take its place. */
  async #inspect(
    { data, secrets }: OpenedFile,
    { byItself = false }: InspectOptions = {},
  ): Promise<Inspect | 'refused' | 'outdated'> {
    this.#inspections += 1
    const inspection = this.#inspections
    this.#show({ inspecting: true })
    let info: Inspect | 'refused' = 'refused'
    let cause: unknown
    try {
      const request = { data, ...(secrets && { secrets: secrets.text }) }
      info = await this.#options.client.call('project.inspect', request, { background: byItself })
    } catch (failure) {
      cause = failure
    }
    if (inspection !== this.#inspections) return 'outdated'
    this.#show({ inspecting: false })
    if (info === 'refused' && !byItself) notify('err', REFUSED_FILE, ipcError(cause))
    return info
  }

  async #ask<Chosen>(title: string, dialog: () => Promise<Chosen | null>): Promise<Chosen | null> {
    try {
      return await dialog()
    } catch (failure) {
      notify('err', title, ipcError(failure))
      return null
    }
  }

  #show(change: Partial<DeployView>): void {
    this.view = { ...this.view, ...change }
    for (const changed of [...this.#listeners]) changed()
  }
}

function stationOf({ kit }: Inspect, hostname: string | undefined): string {
  return kit ? preselectStation(kit, hostname) : ''
}

interface PasswordsSource {
  /** Where the passwords of a kit come from. */
  source: 'kit' | 'file' | null
  verdict: SecretsVerdict | null
}

export function passwordsOf({ info: { kit }, secrets }: NonNullable<DeployView['pkg']>): PasswordsSource {
  const source = kit ? (kit.secretsSource ?? (secrets ? 'file' : null)) : null
  return { source, verdict: source && kit ? kit.secrets : null }
}

export function passwordsWord(count: number): string {
  return `${count} password${count === 1 ? '' : 's'}`
}

/** Whether the code is complete. Only the engine can tell whether it opens the passwords. */
function unlockCodeTyped(text: string): boolean {
  return text.replace(/[\s-]/g, '').length === 20
}

/** What the engineer still has to do before this can be deployed. */
export function missingFor({ pkg, station, unlockCode }: DeployView) {
  if (!pkg) return { package: true, station: false, siteFile: false, passwords: false }
  const chosen = pkg.info.kit?.stations.find(({ path }) => path === station)
  const { source, verdict } = passwordsOf(pkg)
  const opens = verdict?.ok && (verdict.unlock !== 'code' || unlockCodeTyped(unlockCode))
  return {
    package: !pkg.info.deployable,
    station: pkg.info.kit !== undefined && pkg.info.kit.stations.length > 0 && !chosen,
    siteFile: chosen !== undefined && chosen.errors > 0,
    passwords: source !== null && !opens,
  }
}

export function canDeploy(view: DeployView): boolean {
  return !view.busy && !view.inspecting && !Object.values(missingFor(view)).includes(true)
}
