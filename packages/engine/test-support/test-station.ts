import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { RpcRequest } from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import { onTestFinished } from 'vitest'
import type { Clock } from '../src/base/clock.ts'
import { Engine } from '../src/engine.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import type { Session } from '../src/sessions/session.ts'
import { Client } from './client.ts'
import { openFilesHere } from './open-files-here.ts'
import { PlayedDevice } from './played-device.ts'
import { TestClock } from './test-clock.ts'

/** The whole engine on a data folder of its own, with played devices and a clock that the test moves. */
export class TestStation {
  readonly clock = new TestClock()
  readonly dataDir: string
  /** One for every connection that was ever started, the newest last. */
  readonly devices: PlayedDevice[] = []
  /** What the engine logged. */
  readonly lines: string[] = []
  /** Called before a device is made: what it throws keeps the connection from starting. */
  beforeDevice: (connection: Connection) => void = () => {}
  /** Available from the first start on. */
  engine!: Engine
  readonly #options: Partial<EngineOptions>
  readonly #engineClock: Clock

  /** `engineClock` is for tests in which real time passes, in place of `clock`. */
  constructor(options: Partial<EngineOptions> = {}, engineClock?: Clock) {
    this.#engineClock = engineClock ?? this.clock
    this.dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'station-'))
    this.#options = options
  }

  /** Starts an engine; after a stop, the next one on the same data folder. */
  async start(): Promise<Engine> {
    const engine = new Engine(
      {
        dataDir: this.dataDir,
        driverFactory: (...given) => {
          this.beforeDevice(given[0])
          const device = new PlayedDevice(...given)
          this.devices.push(device)
          return device
        },
        opener: openFilesHere,
        log: (level, line) => this.lines.push(`${level}: ${line}`),
        tickMs: 10,
        ...this.#options,
      },
      this.#engineClock,
    )
    this.engine = engine
    await engine.start()
    return engine
  }

  /** Stops the engine and removes its data folder. */
  async close(): Promise<void> {
    await this.engine?.stop()
    rmSync(this.dataDir, { recursive: true, force: true })
  }

  get parts() {
    return this.engine.parts
  }

  /** A client, signed in when a user is named. */
  connect = (username?: string): TestClient => {
    const client = new TestClient(this.engine)
    if (username) client.signIn(username)
    return client
  }

  /** The rows of one action in the audit trail, the newest first. */
  audit = (action: string) => this.parts.stores.audit.query({ action })
}

/** A running station that ends with the test. */
export async function startTestStation(options?: Partial<EngineOptions>): Promise<TestStation> {
  const station = new TestStation(options)
  onTestFinished(() => station.close())
  await station.start()
  return station
}

/** A client in the engine's own process. */
export class TestClient extends Client {
  readonly session: Session
  readonly #engine: Engine

  constructor(engine: Engine) {
    super()
    this.#engine = engine
    this.session = engine.attach({
      station: 'panel',
      send: (frame) => this.receive(frame),
    })
  }

  /** Signs a user in without a password, which only the tests of signing in need. */
  signIn(username: string): void {
    this.#engine.parts.sessions.signIn(this.session, { username, displayName: username })
  }

  protected override transmit(request: RpcRequest): void {
    void this.#engine.handle(this.session, request)
  }
}
