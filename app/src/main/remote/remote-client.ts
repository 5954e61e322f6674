import type { Keychain } from '@zelmora/desktop'
import { secretBoxFor, secretBoxOf } from '@zelmora/engine-keeper'
import { PLATFORM_URL, type RemoteState } from '../../shared/host-api.ts'
import { type Confirmation, PairedStation, Platform, PlatformRefusal } from './platform-api.ts'
import { ReleaseFlow, type ReleaseFlowOptions } from './release-flow.ts'
import { RemoteRecord } from './remote-record.ts'

const POLL_MS = 60_000
const LONGEST_POLL_MS = 300_000
const FIRST_POLL_MS = 2000
const PAIRING_RETRY_MS = 5000

const ALREADY_PAIRED = 'Already paired'
const NO_SEAL_KEY =
  "This station's seal key is not available, so it cannot receive connection passwords. " +
  'Check System > Seal key, then pair.'

interface RemoteClientOptions extends Omit<ReleaseFlowOptions, 'now'> {
  fetch?: typeof fetch
  /** Encrypts the station's token. */
  keychain: Keychain
  hostname: string
  /** Used in place of the stored server. */
  serverUrl?: string | undefined
  /** Used in place of the stored headers. */
  headers?: Record<string, string> | undefined
  pollMs?: number | undefined
  requestLimitMs?: number
  onChange(state: RemoteState): void
  now?(): Date
}

/** Pairs the station with the maker's platform, and asks the platform for the release that it wants on this station. */
export class RemoteClient {
  readonly #options: RemoteClientOptions
  readonly #record: RemoteRecord
  readonly #flow: ReleaseFlow
  readonly #pollMs: number
  readonly #now: () => Date
  /** Present while the station is paired and its token can be read. */
  #station: PairedStation | undefined
  #polling: PairedStation | undefined
  #retryMs: number
  #timer: NodeJS.Timeout | undefined
  #stopped = true
  #toldOfLockedToken = false
  /** Ends all attempts to pair that are under way. */
  #pairings = new AbortController()
  #pairing: RemoteState['pairing']
  #lastPoll: RemoteState['lastPoll']

  constructor(options: RemoteClientOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date())
    this.#pollMs = options.pollMs || POLL_MS
    this.#retryMs = this.#pollMs
    this.#record = new RemoteRecord(
      options.dataDir,
      (message) => options.log('warn', message),
      () => this.#publish(),
    )
    this.#flow = new ReleaseFlow(this.#record, { ...options, now: this.#now })
  }

  get state(): RemoteState {
    const { stationId, name, release, installedReleaseId, tokenKind } = this.#record.data
    const paired = this.#station !== undefined
    return {
      serverUrl: this.#serverUrl,
      paired,
      stationId,
      name,
      release,
      installedReleaseId,
      ...(paired && { tokenStorage: tokenKind }),
      pairing: this.#pairing,
      lastPoll: this.#lastPoll,
    }
  }

  start(): void {
    this.#stopped = false
    this.#schedule(this.#record.data.token ? FIRST_POLL_MS : this.#pollMs)
    void this.#openStation()
  }

  /** Stops asking the platform. A request or an installation that runs already goes on. */
  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#pairings.abort()
  }

  /** Begins a pairing: gets a code, which the platform's owner confirms there. */
  async pairStart(name = this.#options.hostname): Promise<void> {
    if (await this.#openStation()) throw new Error(ALREADY_PAIRED)
    this.cancelPairing()
    const { signal } = this.#pairings
    const platform = this.#platform()
    const code = await platform.startPairing(await this.#identity(name))
    if (signal.aborted) return
    const { userCode, verifyUrl, verifyUrlComplete, deviceCode, expiresIn, interval } = code
    const expiresAt = new Date(this.#now().getTime() + expiresIn * 1000).toISOString()
    this.#lastPoll = undefined
    this.#pairing = { userCode, verifyUrl, verifyUrlComplete, expiresAt }
    this.#publish()
    void this.#awaitConfirmation(platform, deviceCode, Math.max(1, interval) * 1000, name, signal)
  }

  cancelPairing(): void {
    this.#pairings.abort()
    this.#pairings = new AbortController()
    if (!this.#pairing) return
    this.#pairing = undefined
    this.#publish()
  }

  async pairWithKey(key: string, name = this.#options.hostname): Promise<void> {
    if (await this.#openStation()) throw new Error(ALREADY_PAIRED)
    const { signal } = this.#pairings
    const platform = this.#platform()
    const confirmation = await platform.pairWithKey(key, await this.#identity(name))
    await this.#pairedAs(platform, confirmation, name, signal)
  }

  async unpair(): Promise<void> {
    const station = await this.#openStation()
    try {
      await this.#forget('unpaired on this station')
    } finally {
      await station?.leave()
    }
  }

  setServer(url: string): void {
    const { origin, protocol } = new URL(url)
    if (protocol !== 'http:' && protocol !== 'https:') throw new Error('Server must be an http(s) URL')
    if (this.#station) throw new Error('Unpair first to change the server')
    this.cancelPairing()
    // The old token is dropped, even if it cannot be read now: it must not reach the new server later.
    this.#record.startOver({ serverUrl: origin })
  }

  async installNow(by: 'engineer' | 'first-use'): Promise<void> {
    await this.#flow.installNow(this.#station, by)
  }

  /** Asks the platform now. The outcome shows in the state. */
  async tick(): Promise<void> {
    const station = await this.#openStation()
    if (station && station !== this.#polling) await this.#poll(station)
    this.#schedule(this.#retryMs)
  }

  async #poll(station: PairedStation): Promise<void> {
    this.#polling = station
    try {
      await this.#lookForRelease(station)
      this.#retryMs = this.#pollMs
    } catch (error) {
      if (station.ended) return
      this.#retryMs = Math.min(this.#retryMs * 2, LONGEST_POLL_MS)
      this.#setLastPoll(error as Error)
    } finally {
      if (this.#polling === station) this.#polling = undefined
    }
  }

  /** Asks the platform before a scheduled release is installed, which may have been replaced because it was faulty. */
  async #lookForRelease(station: PairedStation): Promise<void> {
    let failure: unknown
    try {
      await this.#askPlatform(station)
    } catch (error) {
      failure = error
    }
    if (station.ended) return
    await this.#orAskAgain(station, this.#flow.installScheduled(station))
    if (failure) throw failure
  }

  /** Where the work on a release fails, the next answer of the platform brings that release once more. */
  async #orAskAgain(station: PairedStation, work: Promise<void>): Promise<void> {
    try {
      await work
    } catch (error) {
      if (!station.ended && !this.#flow.gaveUp) this.#record.change({ etag: undefined })
      throw error
    }
  }

  async #askPlatform(station: PairedStation): Promise<void> {
    const record = this.#record
    record.writeNoted()
    const { seen: before } = record.data
    const state = await station.during(this.#options.engine.call('stationState').catch(() => undefined))
    const deployed = state && (state.deployed ?? null)
    if (deployed === null) this.#flow.forgetLost()
    const answer = await station.desired(this.#flow.awaitsSealKey ? undefined : record.data.etag)
    if (answer === 'unknown station') {
      await this.#forget('the server no longer knows this station (unpaired in the portal); pair again')
      this.#setLastPoll(new Error('The platform no longer knows this station. Pair it again.'))
      return
    }
    this.#setLastPoll()
    const { seen = deployed } = record.data
    // An installation that has ended meanwhile has noted what runs now.
    const isCurrent = record.data.seen === before
    if (isCurrent && deployed !== undefined && deployed !== before) record.note({ seen: deployed })
    await this.#flow.repeatReport(station)
    if (answer === 'unchanged') return
    if (answer === 'nothing') return this.#flow.dropWithdrawn(undefined)
    const { release, etag } = answer
    // Without the `etag`, the platform is asked for the release again once the present installation has ended.
    if (this.#flow.isInstalling) return record.change({ etag: undefined })
    await this.#flow.dropWithdrawn(release)
    record.change({ etag })
    if (this.#flow.isHandled(release)) return
    await this.#orAskAgain(station, this.#flow.receive(station, release, seen))
  }

  #schedule(delayMs: number): void {
    clearTimeout(this.#timer)
    if (!this.#stopped) this.#timer = setTimeout(() => void this.tick(), delayMs)
  }

  /**
   * The pairing, or `undefined` while its stored token cannot be read: a keychain may be locked until somebody has
   * logged in.
   */
  async #openStation(): Promise<PairedStation | undefined> {
    const { token, tokenKind = 'os-keychain' } = this.#record.data
    if (this.#station || !token) return this.#station
    try {
      const text = await secretBoxOf(tokenKind, this.#options.keychain).decrypt(token)
      // Another call may have been faster, or another pairing may have begun meanwhile.
      if (this.#station || this.#record.data.token !== token) return this.#station
      this.#station = new PairedStation(this.#platform(), text)
      this.#publish()
    } catch {
      if (!this.#toldOfLockedToken) {
        const advice = 'the stored station token could not be decrypted; pair the station again'
        this.#options.log('warn', `remote publish: ${advice}`)
      }
      this.#toldOfLockedToken = true
    }
    return this.#station
  }

  async #awaitConfirmation(
    platform: Platform,
    deviceCode: string,
    intervalMs: number,
    name: string,
    signal: AbortSignal,
  ): Promise<void> {
    let delayMs = intervalMs
    for (;;) {
      await new Promise((resolve) => setTimeout(resolve, delayMs))
      if (signal.aborted) return
      delayMs = intervalMs
      try {
        const confirmation = await platform.askConfirmation(deviceCode)
        if (!confirmation) continue
        await this.#pairedAs(platform, confirmation, name, signal)
        return
      } catch (error) {
        if (signal.aborted) return
        const { message } = error as Error
        if (error instanceof PlatformRefusal) {
          this.cancelPairing()
          this.#options.log('warn', `remote publish: pairing refused (${message})`)
          this.#setLastPoll(new Error(`Pairing: ${message}`))
          return
        }
        this.#options.log('warn', `remote publish: pairing poll failed (${message})`)
        delayMs = PAIRING_RETRY_MS
      }
    }
  }

  /** Takes over a new pairing. A token that comes too late, or cannot be kept, is given back to the platform. */
  async #pairedAs(
    platform: Platform,
    { stationId, token }: Confirmation,
    name: string,
    signal: AbortSignal,
  ): Promise<void> {
    const station = new PairedStation(platform, token)
    try {
      const box = await secretBoxFor(this.#options.keychain)
      const encrypted = await box.encrypt(token)
      if (signal.aborted) throw new Error('The pairing was cancelled')
      this.#record.startOver({ stationId, name, token: encrypted, tokenKind: box.kind })
    } catch (error) {
      await station.leave()
      throw new PlatformRefusal((error as Error).message)
    }
    this.#station = station
    this.#options.log('info', `remote publish: paired as "${name}" with ${this.#serverUrl}`)
    this.cancelPairing()
    this.#publish()
    void this.tick()
  }

  async #forget(reason: string): Promise<void> {
    this.#station?.end()
    this.#station = undefined
    this.#record.startOver()
    this.#lastPoll = undefined
    this.#options.log('info', `remote publish: ${reason}`)
    await this.#flow.dropKit()
  }

  async #identity(name: string) {
    const { engine, os } = this.#options
    const identity = await engine.call('stationIdentity')
    const sealKey = identity.state === 'ok' && identity.publicKey
    if (!sealKey) throw new Error(NO_SEAL_KEY)
    return { name, os, sealKey }
  }

  #setLastPoll(failure?: Error): void {
    const at = this.#now().toISOString()
    this.#lastPoll = failure ? { at, ok: false, error: failure.message } : { at, ok: true }
    this.#publish()
  }

  get #serverUrl(): string {
    const url = this.#options.serverUrl || this.#record.data.serverUrl || PLATFORM_URL
    return url.replace(/\/+$/, '')
  }

  #platform(): Platform {
    const { fetch = globalThis.fetch, headers, requestLimitMs } = this.#options
    return new Platform({
      fetch,
      url: this.#serverUrl,
      headers: { ...this.#record.data.headers, ...headers },
      requestLimitMs,
    })
  }

  #publish(): void {
    this.#options.onChange(this.state)
  }
}

/** The address that a browser may open to confirm a pairing. */
export function pairLink({ pairing, serverUrl }: RemoteState): string | undefined {
  if (!pairing || !URL.canParse(pairing.verifyUrlComplete)) return undefined
  const { origin, protocol } = new URL(pairing.verifyUrlComplete)
  const isWeb = protocol === 'http:' || protocol === 'https:'
  return isWeb && origin === new URL(serverUrl).origin ? pairing.verifyUrlComplete : undefined
}
