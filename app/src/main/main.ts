/*
 * Starts the desktop application: reads the command line, takes the single-instance lock, builds
 * the parts and connects them, then waits for the platform and opens the window. The parts refer
 * to each other through callbacks, some of which name constants declared further down, so they may
 * run only after those lines. The window is created last and is undefined until then, which is why
 * others reach it through functions. Policy changes flow from the engine to the policy, and from
 * there to the updater.
 */
import { existsSync } from 'node:fs'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type AppWindow, createPlatform, UpdateFeed } from '@zelmora/desktop'
import {
  devToolsAllowed,
  EngineHost,
  loadDataKey,
  quitGracefully,
  secretBoxFor,
  wireEnginePort,
} from '@zelmora/engine-keeper'
import { type RuntimePolicyResult, runtimeOsOf } from '@zelmora/project-schema'
import { version } from '../../package.json'
import { lastingArguments, readCommandLine, siteDirsFor } from './command-line.ts'
import { FileAnnouncer } from './file-announcer.ts'
import { FileDialogs } from './file-dialogs.ts'
import { Gates } from './gates.ts'
import { answerWindow } from './host-channels.ts'
import { filesFromArgv, IncomingSlot } from './incoming-files.ts'
import { kioskExportPath } from './kiosk-routes.ts'
import { createMainWindow } from './main-window.ts'
import { menuTemplate, PolicyInForce } from './policy-in-force.ts'
import { RemoteClient } from './remote/remote-client.ts'
import { RestoredNotice } from './restored-notice.ts'
import { SaveFiles } from './save-files.ts'
import { applyAutoStart, autoStartPlan, launchedAtLogin } from './start-at-login.ts'
import { UPDATE_KEYS } from './update-keys.ts'
import { Updater } from './updater.ts'

const APP_NAME = 'Zelmora Runtime'
const { argv, env } = process
const mainFolder = import.meta.dirname
const appFolder = join(mainFolder, '..')

// These steps start the application, in this order. Up to `whenReady` nothing waits, so that no event of the system is
// missed.

const cli = readCommandLine(argv, env)
const platform = createPlatform({
  // A build inside its source checkout is not installed.
  packaged: !existsSync(join(appFolder, '..', 'tools', 'build.mjs')),
  execPath: join(appFolder, 'zelmora-runtime'),
})
const { packaged, execPath } = platform.info

// One instance for each user-data folder.
if (cli.userData) platform.userDataDir = cli.userData
platform.setAppName(APP_NAME)
try {
  if (!platform.lockSingleInstance()) {
    // This process is not the first for its folder. The hand-over has to finish before the exit,
    // which would cut off anything still pending.
    await platform.flushHandOver()
    process.exit(0)
  }
} catch (error) {
  fail(error)
}

/**
 * Read after the user-data folder may have been replaced above, so the default follows a folder
 * given on the command line.
 */
const dataDir = cli.dataDir ?? join(platform.userDataDir, 'runtime-data')
/**
 * Assigned near the end of the start. Until then the optional calls on it do nothing, so a message
 * sent that early is dropped.
 */
let window: AppWindow | undefined

const engine = new EngineHost({
  platform,
  engineFolders: [
    join(appFolder, 'engine'),
    join(appFolder, 'out', 'engine'),
    join(mainFolder, '..', '..', '..', '..', 'packages', 'engine', 'dist'),
  ],
  dataDir,
  previewMode: false,
  station: hostname(),
  sitePath: cli.sitePath,
  siteDirs: siteDirsFor({
    platform: process.platform,
    packaged,
    execPath,
    portableDir: env.PORTABLE_EXECUTABLE_DIR,
    appImage: env.APPIMAGE,
  }),
  // A function, so the keychain is asked when the engine needs the key and not while the parts are
  // being built.
  dataKey: async () => loadDataKey(dataDir, await secretBoxFor(platform.keychain)),
  // Both names are constants declared below and would throw if this ran before them. The engine is
  // started only after all parts exist.
  onPolicyChanged() {
    void restoredNotice.projectLoaded()
    void policy.refresh()
  },
  onRestored: (change) => restoredNotice.restored(change),
  onLog(level, message) {
    if (level === 'error') console.error('[engine]', message)
  },
})

const policy = new PolicyInForce({
  dataDir,
  cli,
  platform,
  engine,
  // Passed as a function, because the window does not exist yet and its value now would stay
  // undefined.
  window: () => window,
  menu: () =>
    menuTemplate({
      platform: process.platform,
      appName: APP_NAME,
      devTools: devToolsAllowed(packaged, false),
      openConsole: () => window?.send('console:open'),
    }),
  startAtLogin,
  // The updater is declared further down, so no policy may be applied before that line has run.
  onApplied: ({ effective }) => updates.apply(effective),
})
const gates = new Gates(engine, policy)
/**
 * Bound, because it is handed on as a plain function and would otherwise lose the engine as its
 * this.
 */
const log = engine.logLine.bind(engine)
const send = (channel: string, payload: unknown) => window?.send(channel, payload)
const restoredNotice = new RestoredNotice(dataDir, engine, (notice) => send('runtime:lasting-notice', notice))

const incoming = new IncomingSlot()
const announcer = new FileAnnouncer(
  incoming,
  () => window,
  (message) => log('info', message),
)
platform.on('open-file', (file) => announcer.receive(file))
// Files from this launch take the same way as those from the system and from later launches.
for (const file of filesFromArgv(argv, process.cwd())) announcer.receive(file)
platform.on('second-launch', (args, cwd) => {
  // Relative names are resolved against the folder of the second launch, not that of this process.
  for (const file of filesFromArgv(args, cwd)) announcer.receive(file)
  window?.focus()
})

const updates = new Updater({
  platform,
  feed: new UpdateFeed({
    currentVersion: version,
    publicKeys: UPDATE_KEYS,
    folder: join(platform.userDataDir, 'updates'),
    program: env.APPIMAGE,
  }),
  log,
  send,
  isBusy: () => gates.stationBusy(),
  args: lastingArguments(argv.slice(2)),
  platformUrl: cli.platform.url,
  headers: cli.platform.headers,
  checkEveryMs: cli.platform.updateCheckMs,
})
const remote = new RemoteClient({
  dataDir,
  engine,
  keychain: platform.keychain,
  // Asked through functions, so the client sees the station and the policy as they are at the time
  // of use.
  stationFresh: () => gates.stationFresh(),
  policy: () => policy.current.effective,
  log,
  onChange: (state) => send('remote:state', state),
  appVersion: version,
  os: runtimeOsOf(process.platform),
  hostname: hostname(),
  serverUrl: cli.platform.url,
  headers: cli.platform.headers,
  pollMs: cli.platform.remotePollMs,
})
/**
 * One instance serves both the open channels and the saving of files.
 */
const dialogs = new FileDialogs(platform, gates)
// The channels are registered before the window is created, so its first request already finds a
// handler.
answerWindow({
  platform,
  engine,
  gates,
  policy,
  incoming,
  dialogs,
  files: new SaveFiles({ platform, dialogs, dataDir, log }),
  remote,
  updates,
  version,
  sitePath: cli.sitePath,
})

platform.on('before-quit', () => remote.stop())
// The last of the hooks that run before the end: it keeps the application running until the engine has stopped.
quitGracefully(engine, platform)

try {
  await platform.whenReady()
} catch (error) {
  fail(error)
}
// Applied before the delay and before the window is created.
policy.applyKiosk(policy.kiosk)
const { delaySec } = policy.current.effective.autoStart
// Only a start at login is delayed, not one by hand. With delaySec at 30 the pause is 30,000 ms.
if (delaySec > 0 && launchedAtLogin(argv, platform.loginItem.openedAtLogin())) await pause(delaySec * 1000)

// From here on nothing waits, so that everything is there before the window's first message.
engine.start()
/**
 * Has to come before the window, which takes the result as its booted option.
 */
const booted = wireEnginePort(platform, engine, gates.mayLeaveApplication)
window = createMainWindow({
  appName: APP_NAME,
  version,
  platform,
  engine,
  bridgeFile: join(mainFolder, 'bridge.js'),
  pageFolder: join(appFolder, 'window'),
  devAddress: packaged ? undefined : cli.devAddress,
  booted,
  // A function, so the window follows a policy that switches the kiosk on or off later.
  isKiosk: () => policy.kiosk,
  kioskExportPath: (name) => kioskExportPath(dataDir, name),
  mayOpenLink: gates.mayLeaveApplication,
})
// Notices and waiting files are passed on only now, when there is a page to receive them.
window.on('load-end', () => {
  void announcer.announce()
  restoredNotice.pageLoaded()
})
// The second handler also keeps a failed start from becoming an unhandled rejection, and the
// policy is then not refreshed here.
engine.ready.then(
  () => policy.refresh(),
  () => {
    // The window shows why the engine did not start.
  },
)
// Gives the updater the policy that is already in force; later changes reach it through onApplied.
updates.apply(policy.current.effective)
remote.start()

/** Ends with one plain line: whoever reads it can mend what is wrong with the machine. */
function fail(error: unknown): never {
  // A function declaration is hoisted, so the steps above can call it. Its never type tells the
  // compiler that nothing follows a call.
  console.error((error as Error).message)
  process.exit(1)
}

/**
 * Called by the policy with its result. The source of the setting goes into the plan beside its
 * value, and the plan is then applied to the platform's login item.
 */
function startAtLogin({ effective, sources }: RuntimePolicyResult) {
  const plan = autoStartPlan({
    os: effective.os,
    enabled: effective.autoStart.enabled,
    source: sources['autoStart.enabled'],
    packaged,
    execPath,
    appImage: env.APPIMAGE,
    home: homedir(),
    xdgConfigHome: env.XDG_CONFIG_HOME,
    testDir: env.ZM_AUTOSTART_DIR,
  })
  return applyAutoStart(plan, platform.loginItem)
}
