/*
 * Implements the host's API inside a browser page, so that the renderer runs without a desktop
 * shell. api() builds the object that the page uses, while the test drives the same instance
 * through setPolicy(), handOver(), tell() and chosen. Events pass through one table of listeners,
 * and engine traffic is bridged from a message port to a WebSocket. Most other calls give fixed
 * answers that change nothing.
 */
import { type RuntimePolicyInput, resolveRuntimePolicy } from '@zelmora/project-schema'
import type {
  AppInfo,
  AppliedPolicy,
  HostApi,
  IncomingFile,
  RemoteState,
  SaveFileOptions,
  SavePdfOptions,
} from '../src/shared/host-api.ts'

/**
 * The desktop host as the operator's window sees it, for a window in a plain browser: its engine answers at a WebSocket
 * address. A test plays the rest of the host on the page:
 *
 *   await page.evaluate(() => window.played.setPolicy({ site: { runtime: { kiosk: { enabled: true } } } }))
 */
export class PlayedHost {
  /**
   * Options of both kinds of save in the order of the calls, for tests to look at. No file is
   * written.
   */
  readonly saved: (SaveFileOptions | SavePdfOptions)[] = []
  /** The answer of the next open dialog. */
  chosen: IncomingFile | null = null
  #incoming: IncomingFile | null = null
  #policy = policyOf({})
  readonly #address: string
  readonly #listeners = new Map<string, Set<(payload: never) => void>>()

  constructor(address: string) {
    this.#address = address
  }

  setPolicy(input: Omit<RuntimePolicyInput, 'os'>): void {
    // Worked out from the defaults and this input alone, so settings from an earlier call do not
    // carry over. The policy is stored before the event, so a listener that asks for it gets the
    // new one.
    this.#policy = policyOf(input)
    this.tell('policy', this.#policy)
  }

  /** Hands a file over, as if somebody had opened it on the station. */
  handOver(file: IncomingFile): void {
    // Kept before the event goes out, since a listener may call takeIncoming() at once. The event
    // itself carries only the name and the size.
    this.#incoming = file
    this.tell('incoming', { name: file.name, size: file.data.length })
  }

  tell(event: string, payload?: unknown): void {
    // An event that nobody listens to is lost; it is not kept for later listeners.
    for (const listener of this.#listeners.get(event) ?? []) listener(payload as never)
  }

  #on(event: string) {
    return (listener: (payload: never) => void) => {
      // As a set, it calls a listener that was added twice only once, and a single removal ends
      // both.
      const listeners = this.#listeners.get(event) ?? new Set()
      this.#listeners.set(event, listeners.add(listener))
      return () => {
        listeners.delete(listener)
      }
    }
  }

  #connect(): void {
    // The page gets port2 only when the socket is open, so it cannot send anything before the
    // socket can carry it. Objects travel on the port and JSON text on the socket.
    const { port1, port2 } = new MessageChannel()
    const socket = new WebSocket(this.#address)
    socket.addEventListener('open', () => {
      port1.onmessage = ({ data }) => socket.send(JSON.stringify(data))
      postMessage('zm-engine-port', '*', [port2])
    })
    socket.addEventListener('message', ({ data }) => port1.postMessage(JSON.parse(data)))
    // A null message tells the page that its engine is gone, as a port has no close event to rely
    // on here.
    socket.addEventListener('close', () => port1.postMessage(null))
  }

  api(): HostApi {
    // Serves both kinds of save. A name of "a.csv" gives the path /exports/a.csv.
    const save = async (options: SaveFileOptions | SavePdfOptions) => {
      this.saved.push(options)
      return `/exports/${options.name}`
    }
    // All remote calls but openPairLink share this answer, so pairing on the page never succeeds.
    // A test shows other states by telling "remoteState".
    const remoteState = async (): Promise<RemoteState> => ({ serverUrl: '', paired: false })
    const updateState = async () => ({ state: 'disabled' as const, error: 'development build' })
    const nothing = async () => {}
    return {
      app: 'runtime',
      requestEnginePort: () => this.#connect(),
      booted: () => {},
      engine: {
        status: async () => ({ state: 'ready', backups: [] }) as never,
        recover: async () => ({ ok: false, message: '' }),
        onFatal: this.#on('fatal'),
      },
      // Read at the time of the call, so the test can set it after the page has loaded. It stays
      // until the test changes it, and null means that nothing was chosen.
      openPackage: async () => this.chosen,
      openSecrets: async () => null,
      openCsv: async () => this.chosen,
      onIncoming: this.#on('incoming'),
      takeIncoming: async () => {
        // Each file is given out once; a second call gets null until the next handOver().
        const file = this.#incoming
        this.#incoming = null
        return file
      },
      onOpenConsole: this.#on('openConsole'),
      resetSealKey: () => Promise.reject(new Error('The key stays')),
      saveFile: save,
      savePdf: save,
      // Made anew for each call, so its kiosk flag follows the latest setPolicy().
      info: async () => infoWith(this.#policy),
      policy: async () => this.#policy,
      onPolicy: this.#on('policy'),
      quit: nothing,
      onEngineRestarted: this.#on('engineRestarted'),
      onNotice: this.#on('notice'),
      onLastingNotice: this.#on('lastingNotice'),
      onUpdate: this.#on('update'),
      onUpdateDownloaded: this.#on('updateDownloaded'),
      downloadUpdate: nothing,
      installUpdate: nothing,
      updateState,
      checkUpdate: updateState,
      onUpdateState: this.#on('updateState'),
      remote: {
        openPairLink: nothing,
        state: remoteState,
        pairStart: remoteState,
        pairCancel: remoteState,
        pairKey: remoteState,
        unpair: remoteState,
        setServer: remoteState,
        check: remoteState,
        install: remoteState,
        onState: this.#on('remoteState'),
      },
    }
  }
}

function policyOf(input: Omit<RuntimePolicyInput, 'os'>): AppliedPolicy {
  const autoStart = { applied: 'none', detail: 'not applied yet' } as const
  return { ...resolveRuntimePolicy({ os: 'linux', ...input }), autoStart }
}

function infoWith(policy: AppliedPolicy): AppInfo {
  return {
    version: '1.0.0',
    shellVersion: '1',
    shellRuntimeVersion: '1',
    platform: 'linux',
    hostname: 'panel',
    dataDir: '/data',
    kiosk: policy.effective.kiosk.enabled,
    policy,
  }
}
