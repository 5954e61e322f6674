// Makes a fresh clone ready: the right Node, the locked npm packages and, for the tests or the window, system packages.
// Runs before any package is installed, so it uses nothing but Node itself.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hasBrowser, hasScreen } from './start-window.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const stampFile = join(root, 'node_modules', '.installed-lock')
const NPM_VERSION = '11.19.1'
const WAITING = 'Waiting for another installation to end ...'

/**
 * The system packages that the tests need, each with a check whether it is there, and with what is missing without it.
 */
const SYSTEM_PACKAGES = [
  {
    name: 'postgresql',
    present: () => existsSync('/usr/lib/postgresql') || onPath('initdb'),
    without: 'nothing is tried against a real PostgreSQL server',
  },
  {
    name: 'mariadb-server',
    present: () => existsSync('/usr/sbin/mariadbd'),
    without: 'nothing is tried against a real MariaDB server',
  },
  {
    name: 'freetds-bin',
    present: () => onPath('tsql'),
    without: 'no foreign client tries the SQL Server that the tests play',
  },
  { name: 'openssl', present: () => onPath('openssl'), without: 'no database is reached over TLS' },
  {
    name: 'python3-pymodbus',
    present: () => existsSync('/usr/lib/python3/dist-packages/pymodbus'),
    without: 'the Modbus driver meets no device that shares no code with it',
  },
  {
    name: 'python3-serial-asyncio',
    present: () => existsSync('/usr/lib/python3/dist-packages/serial_asyncio'),
    without: 'no Modbus device answers on a serial line',
  },
  { name: 'iproute2', present: () => onPath('ip'), without: 'nobody pulls the cable of a device' },
  { name: 'socat', present: () => onPath('socat'), without: 'there is no serial line to test on' },
  { name: 'chromium', present: () => onPath('chromium'), without: 'no screen is tested in a browser' },
  { name: 'xvfb', present: () => onPath('Xvfb'), without: 'no real window is tested' },
  { name: 'openbox', present: () => onPath('openbox'), without: 'no window has a frame or gets the keys' },
  { name: 'procps', present: () => onPath('pgrep'), without: 'nobody looks for processes that stay behind' },
  { name: 'xdotool', present: () => onPath('xdotool'), without: 'nobody presses a key on the real window' },
  { name: 'zenity', present: () => onPath('zenity'), without: 'no save dialog opens' },
  { name: 'zbar-tools', present: () => onPath('zbarimg'), without: 'no foreign reader tries the QR codes' },
]

/** The system packages that the window needs, where there is a screen. */
const WINDOW_PACKAGES = [
  { name: 'chromium', present: hasBrowser, without: 'the station runs without a window' },
  {
    name: 'chromium-sandbox',
    present: () => existsSync('/usr/lib/chromium/chrome-sandbox') || (hasBrowser() && !onPath('chromium')),
    without: 'the window opens only where the system lets every user isolate processes',
  },
  { name: 'zenity', present: () => onPath('zenity'), without: 'files are saved without asking where' },
  { name: 'xdg-utils', present: () => onPath('xdg-open'), without: 'no folder and no link can be opened' },
]

function onPath(command) {
  return spawnSync('sh', ['-c', `command -v ${command}`]).status === 0
}

function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const turn = waitForTurn()
  if (isInstalled(lock)) return
  console.log('Installing the npm packages (about 20 seconds) ...')
  rmSync(stampFile, { force: true })
  // This starts an npm within an npm. The settings of the outer one must not reach the inner one.
  const env = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !/^npm_(command|lifecycle|package)/.test(name)),
  )
  // The folder is always the same one, so that the next installation removes what an interrupted one has left.
  const folder = join(root, 'dist', 'npm')
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  // Only errors are shown: an older Node, which is only used to install, would print a warning for every package.
  const quiet = ['--no-audit', '--no-fund', '--loglevel=error']
  // The machine's own npm only fetches the npm that installs: older versions fail on this lock file, or leave out the
  // Node for this machine. It is not fetched by npx, which always uses the machine's npm after it was interrupted once.
  const fetched = spawnSync('npm', ['install', `npm@${NPM_VERSION}`, '--prefix=.', ...quiet], {
    cwd: folder,
    stdio: [turn, 'ignore', 'inherit'],
    shell: process.platform === 'win32',
    env,
  })
  if (fetched.status !== 0) fail(`npm ${NPM_VERSION} could not be fetched.`)
  const npm = join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js')
  const installed = spawnSync(process.execPath, [npm, 'ci', ...quiet], {
    cwd: root,
    stdio: [turn, 'inherit', 'inherit'],
    env,
  })
  rmSync(folder, { recursive: true, force: true })
  if (installed.status !== 0) fail('npm ci failed.')
  writeFileSync(stampFile, lock)
}

/**
 * Waits until no other installation runs. An interrupted npm goes on for a while, and empties node_modules. So the lock
 * is on an open file that every npm gets as its input: the system keeps the lock until the last npm has ended, in
 * whatever way.
 */
function waitForTurn() {
  const turn = openSync(root, 'r')
  const flock = (...options) => spawnSync('flock', [...options, '0'], { stdio: [turn, 'ignore', 'inherit'] })
  if (flock('-n').status === 1) {
    console.log(WAITING)
    flock()
  }
  return turn
}

function isInstalled(lock) {
  const list = join(root, 'node_modules', '.package-lock.json')
  if (!existsSync(stampFile) || readFileSync(stampFile, 'utf8') !== lock || !existsSync(list)) return false
  const folders = Object.keys(JSON.parse(readFileSync(list, 'utf8')).packages)
  return folders.every((folder) => existsSync(join(root, folder, 'package.json')))
}

/**
 * Makes sure of a Node that is new enough. The packages bring their own: npm uses it in place of the system's for the
 * script that follows. Where none of them fits the machine, the system's own Node is used.
 */
function checkNode() {
  const own = join(root, 'node_modules', '.bin', 'node')
  if (spawnSync(own, ['--version'], { shell: process.platform === 'win32' }).status === 0) return
  rmSync(own, { force: true })
  // The ready-made build of SQLite crashes on older versions.
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 22 || (major === 22 && minor >= 14)) return
  fail(`Node 22.14 or newer is needed on this machine; this is ${process.versions.node}.`)
}

function installSystemPackages(packages) {
  const missing = packages.filter((item) => !item.present())
  if (missing.length === 0) return
  const names = missing.map((item) => item.name)
  const prefix = process.getuid?.() === 0 ? [] : ['sudo', '-n']
  const mayInstall =
    onPath('apt-get') && (prefix.length === 0 || spawnSync('sudo', ['-n', 'true']).status === 0)
  if (mayInstall) {
    console.log(`Installing system packages: ${names.join(', ')}`)
    const isInstalled =
      aptGet(prefix, 'update', '-q') && aptGet(prefix, 'install', '-qy', '--no-install-recommends', ...names)
    if (!isInstalled) console.error('The system packages could not be installed.')
  }
  const absent = missing.filter((item) => !item.present())
  for (const item of absent) console.log(`Missing: ${item.name}. Without it ${item.without}.`)
  if (packages === SYSTEM_PACKAGES && absent.length > 0 && process.env.CI === 'true')
    fail('In CI every test must run.')
}

/**
 * Runs apt-get, and waits for other installations: a machine often updates itself for some minutes after its start. By
 * itself, apt-get can wait for only one of its three locks.
 */
function aptGet(prefix, ...args) {
  const settings = ['LC_ALL=C', 'DEBIAN_FRONTEND=noninteractive']
  const [command, ...rest] = [...prefix, 'env', ...settings, 'apt-get', ...args]
  const run = () => spawnSync(command, rest, { stdio: ['ignore', 'ignore', 'pipe'], encoding: 'utf8' })
  let result = run()
  // Somebody has to end an installation that never ends by itself, and needs to know which one it is.
  const holder = /held by (process .+)/.exec(result.stderr)?.[1]
  if (isLocked(result)) console.log(holder ? `${WAITING} (${holder})` : WAITING)
  while (isLocked(result)) {
    spawnSync('sleep', ['2'])
    result = run()
  }
  process.stderr.write(result.stderr)
  return result.status === 0
}

function isLocked({ status, stderr }) {
  return status !== 0 && stderr.includes('Could not get lock')
}

function fail(message) {
  console.error(message)
  process.exit(1)
}

if (process.argv.includes('--for-tests')) installSystemPackages(SYSTEM_PACKAGES)
if (process.argv.includes('--for-window') && hasScreen()) installSystemPackages(WINDOW_PACKAGES)
installPackages()
checkNode()
