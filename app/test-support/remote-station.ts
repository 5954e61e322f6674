import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { RemoteClient } from '../src/main/remote/remote-client.ts'
import type { RemoteState } from '../src/shared/host-api.ts'
import type { StandInPlatform } from './platform.ts'

/** A remote client with an engine, a keychain, a policy and a clock that the test decides on. */
export class RemoteStation {
  readonly dataDir = mkdtempSync(join(tmpdir(), 'remote-test-'))
  readonly #platform: StandInPlatform
  /**
   * A time without a zone is local time, so it is noon wherever the test runs.
   */
  now = new Date('2026-10-11T12:00:00')
  fresh = false
  engineRuns = true
  /** The package that runs, or is to be loaded. */
  deployed: string | undefined
  policy: ReturnType<ConstructorParameters<typeof RemoteClient>[0]['policy']> = {
    remoteDeploy: 'auto',
    deployWindow: '',
  }
  keychain = new MemoryKeychain()
  log: string[] = []
  states: RemoteState[] = []
  verdict: Record<string, unknown> = { ok: true, stations: [], secrets: null }
  /** The outcome of each installation in turn. Without one, the installation succeeds. */
  installs: (() => Promise<unknown>)[] = []
  /** The installations that the engine was asked for. */
  installed: Record<string, unknown>[] = []
  client: RemoteClient

  constructor(platform: StandInPlatform) {
    this.#platform = platform
    // Field values are set before this line, so boot() already finds the folder, the keychain and
    // the policy.
    this.client = this.boot()
  }

  /** Starts the application, each time on the same folder. */
  boot(options: Partial<ConstructorParameters<typeof RemoteClient>[0]> = {}): RemoteClient {
    this.client = new RemoteClient({
      dataDir: this.dataDir,
      fetch: this.#platform.fetch,
      keychain: this.keychain,
      engine: { call: (method, ...[params]) => this.#call(method, { ...params }) },
      // This and the functions below read the fields when called, so a test can change them while
      // the client runs.
      stationFresh: async () => this.fresh,
      policy: () => this.policy,
      log: (level, message) => this.log.push(`${level} ${message}`),
      onChange: (state) => this.states.push(state),
      appVersion: '1.0.0',
      os: 'linux',
      hostname: 'panel-7',
      serverUrl: this.#platform.url,
      headers: { 'x-plant': 'north' },
      now: () => this.now,
      ...options,
    })
    return this.client
  }

  async pair(): Promise<void> {
    this.#platform.addKey('key')
    // The platform compares keys exactly, so pairing succeeds only if the client strips the
    // spaces.
    await this.client.pairWithKey(' key ')
  }

  end(): void {
    // The client stops first, so that it does not go on working in a folder that is being removed.
    this.client.stop()
    rmSync(this.dataDir, { recursive: true, force: true })
  }

  async #call(method: string, params: Record<string, unknown> = {}): Promise<never> {
    if (!this.engineRuns) throw Object.assign(new Error('No engine'), { code: 'engine_stopped' })
    if (method === 'stationIdentity') return { state: 'ok', publicKey: 'seal-key', storage: 'test' } as never
    if (method === 'stationState') return { deployed: this.deployed } as never
    const { deployed = null } = this
    if (method === 'inspectKit') return { ...(await this.verdict), replaces: deployed } as never
    // Imitates a project that changed between inspection and installation. If inspectKit reported
    // "1.zmproj" and the test then sets deployed to "2.zmproj", an installation that names the
    // first is refused. One that names none skips the check.
    if (params.replaces !== undefined && params.replaces !== deployed) {
      throw Object.assign(new Error('Somebody has changed the running project'), { code: 'changed' })
    }
    // Counted before the outcome is known. After one failed installation, the next that succeeds
    // is therefore "2.zmproj", while the failure leaves deployed as it was.
    this.installed.push(params)
    await this.installs.shift()?.()
    this.deployed = `${this.installed.length}.zmproj`
    return { file: this.deployed } as never
  }
}

export class MemoryKeychain {
  locked = false
  missing = false

  async available(): Promise<boolean> {
    // A locked keychain still counts as available; only encrypt() and decrypt() fail then.
    return !this.missing
  }

  async encrypt(text: string): Promise<Uint8Array> {
    this.#requireOpen()
    // Reversal merely makes the stored bytes differ from the text: "abc" becomes "cba". It goes by
    // whole characters, so decrypt() also restores those outside the basic range.
    return Buffer.from([...text].reverse().join(''))
  }

  async decrypt(data: Uint8Array): Promise<string> {
    this.#requireOpen()
    return [...Buffer.from(data).toString()].reverse().join('')
  }

  #requireOpen(): void {
    if (this.locked || this.missing) throw new Error('The keychain is locked')
  }
}
