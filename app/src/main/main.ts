import { existsSync } from 'node:fs'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type AppWindow, createPlatform } from '@zelmora/desktop'
import type { RuntimePolicyResult } from '@zelmora/project-schema'
import {
  devToolsAllowed,
  EngineHost,
  loadDataKey,
  quitGracefully,
  secretBoxFor,
  wireEnginePort,
} from '@zelmora/shell'
import { version } from '../../package.json'
import { readCommandLine, siteDirsFor } from './command-line.ts'
import { createMainWindow } from './main-window.ts'
import { menuTemplate, PolicyInForce } from './policy-in-force.ts'
import { applyAutoStart, autoStartPlan, launchedAtLogin } from './start-at-login.ts'

const APP_NAME = 'Zelmora Runtime'
const { argv, env } = process
const mainFolder = import.meta.dirname
const appFolder = join(mainFolder, '..')

// The start, in this order. Up to `whenReady` nothing waits, so that no event of the system is missed.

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
if (!platform.lockSingleInstance()) {
  await platform.flushHandOver()
  process.exit(0)
}

const dataDir = cli.dataDir ?? join(platform.userDataDir, 'runtime-data')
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
  dataKey: async () => loadDataKey(dataDir, await secretBoxFor(platform.keychain)),
  onPolicyChanged: () => void policy.refresh(),
  onLog(level, message) {
    if (level === 'error') console.error('[engine]', message)
  },
})

const policy = new PolicyInForce({
  dataDir,
  cli,
  platform,
  engine,
  window: () => window,
  menu: () =>
    menuTemplate({
      platform: process.platform,
      appName: APP_NAME,
      devTools: devToolsAllowed(packaged, false),
      openConsole: () => window?.send('console:open'),
    }),
  startAtLogin,
  onApplied: () => {},
})

/** On a kiosk, only an engineer gets to anything outside the application. */
const mayLeaveKiosk = (from: AppWindow) => !policy.kiosk || engine.sessionHas(from.id, 'engineer')

platform.on('second-launch', () => window?.focus())
// The last of the hooks before the end: it holds the end until the engine has stopped.
quitGracefully(engine, platform)

try {
  await platform.whenReady()
} catch (error) {
  console.error((error as Error).message)
  process.exit(1)
}
policy.applyKiosk(policy.kiosk)
const { delaySec } = policy.current.effective.autoStart
if (delaySec > 0 && launchedAtLogin(argv, platform.loginItem.openedAtLogin())) await pause(delaySec * 1000)

// From here to the end nothing waits, so that all is there before the window's first message.
engine.start()
const booted = wireEnginePort(platform, engine, mayLeaveKiosk)
window = createMainWindow({
  appName: APP_NAME,
  version,
  platform,
  engine,
  bridgeFile: join(mainFolder, 'bridge.js'),
  pageFolder: join(appFolder, 'window'),
  devAddress: packaged ? undefined : cli.devAddress,
  booted,
  isKiosk: () => policy.kiosk,
  kioskExportPath: (name) => join(dataDir, 'exports', name),
  mayOpenLink: mayLeaveKiosk,
})
engine.ready.then(
  () => policy.refresh(),
  () => {
    // The window shows why.
  },
)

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
