/*
 * Turns the raw message bridge into the frozen API that a page sees as `window.zm`. Loading the
 * module installs the API if there is a bridge; otherwise it just exports `hostApi`. Most members
 * are built by two small factories, one for requests without a payload and one for subscriptions.
 * Incoming files are the exception: the last announcement is kept here, so that it reaches late
 * subscribers until the file has been taken.
 */
import { openPageBridge, type PageBridge } from '@zelmora/desktop/page'
import {
  ENGINE_PORT_MESSAGE,
  type HostApi,
  type IncomingAnnouncement,
  type IncomingFile,
} from '../shared/host-api.ts'

/** Runs in every page before the page's own scripts and gives it `window.zm`. It decides nothing: the main process does. */

const bridge = openPageBridge()
if (bridge) {
  // The port is transferred to the page's own scripts, which receive it in a `message` event. That
  // event is the answer to `requestEnginePort`, which itself returns no promise.
  bridge.onPort('engine:port', (port) => postMessage(ENGINE_PORT_MESSAGE, '*', [port]))
  // A property defined this way is neither writable nor configurable, so page scripts cannot
  // replace or delete it.
  Object.defineProperty(window, 'zm', { value: hostApi(bridge), enumerable: true })
}

export function hostApi({ invoke, send, on }: PageBridge): HostApi {
  // The returned function takes no arguments, so whatever a page passes is dropped. `Answer` is a
  // cast and is not checked at run time.
  const request =
    <Answer>(channel: string) =>
    () =>
      invoke(channel) as Promise<Answer>
  const subscription =
    <Payload>(channel: string) =>
    (callback: (payload: Payload) => void) =>
      on(channel, callback as (payload: unknown) => void)

  // Holds one announcement: a newer file replaces an older one.
  let announced: IncomingAnnouncement | undefined
  const announceTo = new Set<(announcement: IncomingAnnouncement) => void>()
  on('pkg:incoming', (payload) => {
    announced = payload as IncomingAnnouncement
    // Loops over a copy, since a callback may subscribe another one. That one is called at once by
    // `onIncoming`, and a loop over the live set would call it a second time.
    for (const callback of [...announceTo]) callback(announced)
  })

  return Object.freeze<HostApi>({
    app: 'runtime',
    requestEnginePort: () => send('engine:port'),
    booted: () => send('app:booted'),
    engine: Object.freeze<HostApi['engine']>({
      status: request('engine:status'),
      recover: (action) => invoke('engine:recover', action) as ReturnType<HostApi['engine']['recover']>,
      onFatal: subscription('engine:fatal'),
    }),
    openPackage: request('pkg:open'),
    openSecrets: request('pkg:open-secrets'),
    openCsv: request('file:open-csv'),
    onIncoming(callback) {
      announceTo.add(callback)
      // The page may subscribe long after the file was announced.
      if (announced) callback(announced)
      return () => announceTo.delete(callback)
    },
    takeIncoming() {
      const taken = invoke('pkg:take-incoming') as Promise<IncomingFile | null>
      taken.then(
        (file) => {
          // A `null` answer keeps the announcement. So does a rejection, which the handler below
          // absorbs for this branch while `taken` still rejects for the caller.
          if (file) announced = undefined
        },
        () => {
          // The caller is told of the failure, and the file still waits.
        },
      )
      return taken
    },
    onOpenConsole: subscription('console:open'),
    resetSealKey: request('seal:reset'),
    saveFile: (options) => invoke('file:save', options) as Promise<string | null>,
    savePdf: (options) => invoke('report:pdf', options) as Promise<string | null>,
    info: request('app:info'),
    policy: request('app:policy'),
    onPolicy: subscription('runtime:policy'),
    quit: request('app:quit'),
    onEngineRestarted: subscription('engine:restarted'),
    onNotice: subscription('runtime:notice'),
    onLastingNotice: subscription('runtime:lasting-notice'),
    onUpdate: subscription('update:available'),
    onUpdateDownloaded: subscription('update:downloaded'),
    downloadUpdate: request('update:download'),
    installUpdate: request('update:install'),
    updateState: request('update:state'),
    checkUpdate: request('update:check'),
    onUpdateState: subscription('update:state'),
    remote: Object.freeze<HostApi['remote']>({
      openPairLink: request('remote:open-pair-link'),
      state: request('remote:state'),
      // The payload is an object even when `name` is undefined. `Promise<never>` fits whatever
      // promise type `HostApi` declares.
      pairStart: (name) => invoke('remote:pair-start', { name }) as Promise<never>,
      pairCancel: request('remote:pair-cancel'),
      pairKey: (key, name) => invoke('remote:pair-key', { key, name }) as Promise<never>,
      unpair: request('remote:unpair'),
      setServer: (url) => invoke('remote:set-server', { url }) as Promise<never>,
      check: request('remote:check'),
      install: request('remote:install'),
      onState: subscription('remote:state'),
    }),
  })
}
