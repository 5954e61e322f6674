/*
 * Registers the channels through which the window asks the main process for something, each with a
 * gate in front of its handler. A call passes the gate first, and what the gate returns reaches
 * the handler together with the payload. The handler turns loose payload fields into plain values,
 * hands the work to one of the given parts, and its result becomes the answer. No state is kept
 * here: remote, updates, policy and the incoming slot hold their own, and it is read anew for each
 * call.
 */
import { hostname } from 'node:os'
import { isRecord } from '@zelmora/basics'
import type { AppWindow, DesktopPlatform } from '@zelmora/desktop'
import { type EngineHost, resetDataKey, secretBoxFor } from '@zelmora/engine-keeper'
import type { AppInfo, SaveFileOptions, SavePdfOptions } from '../shared/host-api.ts'
import type { FileDialogs } from './file-dialogs.ts'
import type { Gates } from './gates.ts'
import { type IncomingSlot, readCsvFile, readKit, readPasswordsFile } from './incoming-files.ts'
import type { PolicyInForce } from './policy-in-force.ts'
import { pairLink, type RemoteClient } from './remote/remote-client.ts'
import type { SaveFiles } from './save-files.ts'
import type { Updater } from './updater.ts'

/**
 * Parts narrowed with Pick show which members the channels depend on. A handler that needs another
 * member has to have it added here first.
 */
interface HostParts {
  platform: Pick<DesktopPlatform, 'handle' | 'info' | 'keychain' | 'openExternal' | 'quit'>
  engine: Pick<EngineHost, 'call' | 'dataDir' | 'logLine'>
  gates: Gates
  policy: Pick<PolicyInForce, 'current' | 'kiosk'>
  incoming: IncomingSlot
  dialogs: Pick<FileDialogs, 'open'>
  files: Pick<SaveFiles, 'saveFile' | 'savePdf'>
  remote: Pick<
    RemoteClient,
    'cancelPairing' | 'installNow' | 'pairStart' | 'pairWithKey' | 'setServer' | 'state' | 'tick' | 'unpair'
  >
  updates: Pick<Updater, 'check' | 'download' | 'install' | 'state'>
  version: string
  sitePath: string | undefined
}

type Payload = Record<string, unknown>

/** Everything that the window can ask of the main process, besides its engine: channel, gate, answer. */
export function answerWindow(parts: HostParts): void {
  const { dialogs, files, gates, incoming, platform, policy, remote, updates } = parts

  // Passed is inferred from the gate, so a handler sees the gate's result with its type, such as
  // the route for saving. A gate that throws or rejects ends the call before the handler runs.
  function answer<Passed>(
    channel: string,
    gate: (window: AppWindow) => Passed | Promise<Passed>,
    handler: (payload: Payload, passed: Passed, window: AppWindow) => unknown,
  ): void {
    platform.handle(channel, async (window, payload) => {
      const passed = await gate(window)
      // A payload that is no record, such as undefined from a call without arguments, becomes an
      // empty object, so that handlers can destructure it without a check.
      return handler(isRecord(payload) ? payload : {}, passed, window)
    })
  }

  /** Carries out an operation of remote publishing, and answers the state after it. */
  const remotely =
    <Passed>(operation: (payload: Payload, passed: Passed) => unknown) =>
    async (payload: Payload, passed: Passed) => {
      // The operation has to end before the state is read, or the window would get the old one.
      // Its own result is dropped, but a rejection reaches the window in place of the state.
      await operation(payload, passed)
      return remote.state
    }
  // A missing, empty or non-text name becomes undefined, so the remote client never gets an empty
  // name from here.
  const nameIn = ({ name }: Payload) => textOf(name) || undefined

  answer('remote:state', gates.anyone, () => remote.state)
  answer(
    'remote:pair-start',
    gates.engineerOrFresh,
    remotely((payload) => remote.pairStart(nameIn(payload))),
  )
  answer(
    'remote:pair-cancel',
    gates.engineerOrFresh,
    remotely(() => remote.cancelPairing()),
  )
  answer(
    'remote:pair-key',
    gates.engineerOrFresh,
    remotely((payload) => remote.pairWithKey(textOf(payload.key), nameIn(payload))),
  )
  answer(
    'remote:unpair',
    gates.engineer,
    remotely(() => remote.unpair()),
  )
  answer(
    'remote:set-server',
    gates.engineer,
    remotely(({ url }) => remote.setServer(textOf(url))),
  )
  answer(
    'remote:check',
    gates.engineer,
    remotely(() => remote.tick()),
  )
  // The gate's result is handed on, so installNow learns whom the gate let through.
  answer(
    'remote:install',
    gates.engineerOrFresh,
    remotely((_, who) => remote.installNow(who)),
  )
  // The payload is ignored: the link is derived from the remote state at this moment, so the
  // window cannot name an address of its own.
  answer('remote:open-pair-link', gates.pairingLink, () => {
    const link = pairLink(remote.state)
    if (!link) throw new Error('No pairing link to open')
    return platform.openExternal(link)
  })
  answer('seal:reset', gates.engineer, () => resetSealKey(parts))

  answer('pkg:open', gates.openDialog, async (_, _passed, window) => {
    // A passwords file can be picked here too, but readKit refuses it with a message that asks for
    // the kit. It finds the matching passwords file by itself.
    const extensions = ['zmdeploy', 'zmproj', 'zmsecrets']
    const file = await dialogs.open(window, {
      title: 'Open Zelmora package or deploy kit',
      filters: [{ name: 'Zelmora deploy kit or package', extensions }],
    })
    return file === null ? null : readKit(file)
  })
  answer('pkg:open-secrets', gates.openDialog, async (_, _passed, window) => {
    const file = await dialogs.open(window, {
      title: 'Add a passwords file',
      filters: [{ name: 'Zelmora passwords file', extensions: ['zmsecrets'] }],
    })
    return file === null ? null : readPasswordsFile(file)
  })
  answer('file:open-csv', gates.openDialog, async (_, _passed, window) => {
    const filters = [{ name: 'CSV', extensions: ['csv'] }]
    const file = await dialogs.open(window, { title: 'Import CSV', filters })
    return file === null ? null : readCsvFile(file)
  })
  // The gate is asked only where a file waits: without one there is nothing to refuse.
  answer('pkg:take-incoming', gates.anyone, async (_, _passed, window) => {
    // Peeking drops a file whose time is over, but leaves a waiting one in place. If the gate then
    // refuses, the file is still there for another try.
    if (!incoming.peek()) return null
    await gates.incomingFile(window)
    // The slot can have changed while the gate was awaited: the file may have expired, been taken
    // by another call or been replaced by a newer one. So the result is checked again, and the
    // newest file wins.
    const file = incoming.take()
    return file === undefined ? null : readKit(file)
  })
  // The gate has already chosen the route for this window, and the same choice is handed on with
  // the request.
  answer('file:save', gates.saveDialog, ({ name, content, base64, filters }, route, window) => {
    // Just a literal true marks the content as base64; a text such as 'true' counts as false.
    const options = { name: textOf(name), content: textOf(content), base64: base64 === true, filters }
    return files.saveFile(window, route, options as SaveFileOptions)
  })
  answer('report:pdf', gates.saveDialog, ({ name, html }, route, window) => {
    return files.savePdf(window, route, { name: textOf(name), html: textOf(html) } satisfies SavePdfOptions)
  })

  answer('app:info', gates.anyone, () => appInfo(parts))
  answer('app:policy', gates.anyone, () => policy.current)
  answer('app:quit', gates.quit, () => platform.quit())

  answer('update:state', gates.anyone, () => updates.state)
  // The check is awaited, so the state in the answer already includes its outcome.
  answer('update:check', gates.engineer, async () => {
    await updates.check()
    return updates.state
  })
  // Not awaited: the window gets an empty answer at once while the download goes on.
  answer('update:download', gates.engineer, () => void updates.download())
  answer('update:install', gates.engineer, () => updates.install())
}

/**
 * Makes new keys, for which this is the only way. The connection passwords of the station then have to be entered or
 * deployed again.
 */
async function resetSealKey({ engine, platform, remote }: HostParts): Promise<unknown> {
  // A pairing whose token the keychain does not give now ends, too.
  if (remote.state.stationId !== undefined) await remote.unpair()
  // Makes sure that the engine runs before anything is replaced: one that is just restarting would read a key that does
  // not fit its files.
  await engine.call('stationIdentity')
  // The callback gives the engine four fields of the new key while resetDataKey is under way, and
  // the engine's reply is typed through it.
  const box = await secretBoxFor(platform.keychain)
  const identity = await resetDataKey(engine.dataDir, box, ({ state, key, storage, warning }) => {
    const dataKey = { state, key, storage, warning }
    return engine.call('resetSealKey', { actor: 'engineer (station)', dataKey })
  })
  // Reached only when the reset has succeeded, since a failure in an earlier step rejects the call
  // before this line.
  engine.logLine('warn', 'seal key reset by an engineer; the old keys are kept as .bak files')
  return identity
}

/**
 * Built anew on each request, so kiosk and policy are the values in force when the window asks.
 */
function appInfo({ engine, platform, policy, sitePath, version }: HostParts): AppInfo {
  return {
    version,
    shellVersion: platform.info.shellVersion,
    shellRuntimeVersion: platform.info.runtimeVersion,
    platform: process.platform,
    hostname: hostname(),
    dataDir: engine.dataDir,
    kiosk: policy.kiosk,
    sitePath,
    policy: policy.current,
  }
}

/** The value if it is a text, else an empty one. */
function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
