// Starts a station on the folder station-data/, with its window where there is a screen. An empty folder gets the demo
// project, whose devices run beside the station. Arguments go to the headless engine: `npm start -- --port 8000`.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { buildPrograms } from './build-product.mjs'
import { bundle } from './bundle.mjs'
import { deployOnce, reasonForNoWindow, showRunningWindow, startWindow } from './start-window.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const { argv, env } = process
// The engine would say so too late here: the build needs the first threads.
env.UV_THREADPOOL_SIZE ??= '16'
const noWindow = argv.length > 2 ? 'the options are those of an engine without one' : reasonForNoWindow()
await checkOptions()
// Added in front of the others, so that they cannot become the value of a last option that lacks one.
const add = (...args) => argv.splice(2, 0, ...args)
const optionValue = (option) => (argv.includes(option) ? argv[argv.indexOf(option) + 1] : undefined)
if (!argv.includes('--data')) add('--data', resolve(env.ZM_DATA_DIR || join(root, 'station-data')))
const dataFolder = optionValue('--data')
const isStation = Boolean(dataFolder) && !argv.includes('--export-demo')
stopWithNpm()
let isNewDemo = false
if (isStation) await prepareStation()
// Built only now: a station that already runs keeps the files that it was built with.
buildPrograms(join(root, 'dist'))
if (noWindow) {
  if (isStation) tell(`The station runs without a window: ${noWindow}.`)
  await import('../dist/engine/headless.js')
} else {
  if (argv.includes('--project')) await deployOnce(argv.slice(2))
  const { adoptEngineKey } = await importTypeScript(
    join('packages', 'engine-keeper', 'src', 'host-data-key.ts'),
  )
  adoptEngineKey(dataFolder)
  await startWindow(dataFolder)
  tell(`The station runs in its window. Its data lies in ${dataFolder}.`)
}

/** Checks the options before the start changes anything. */
async function checkOptions() {
  const { CommandLine } = await importTypeScript(join('packages', 'engine', 'src', 'host', 'command-line.ts'))
  try {
    new CommandLine(argv.slice(2))
  } catch ({ message }) {
    console.error(message)
    process.exit(1)
  }
}

function tell(whatRuns) {
  console.log(whatRuns)
  console.log(`Sign in with an account ${isNewDemo ? 'from the list above' : 'of the deployed project'}.`)
  console.log('Ctrl+C stops it.')
}

/** Ends this process with npm: a signal to npm reaches the shell between the two, and goes no further. */
function stopWithNpm() {
  if (process.env.npm_lifecycle_event !== 'start') return
  const shell = process.ppid
  const look = setInterval(() => {
    if (process.ppid === shell) return
    clearInterval(look)
    process.kill(process.pid, 'SIGTERM')
  }, 200)
  look.unref()
}

/** Makes everything that has to be there before an engine runs. */
async function prepareStation() {
  if (!noWindow && (await showRunningWindow(dataFolder, importTypeScript))) {
    console.log('The station already runs. Its window comes to the front.')
    process.exit(0)
  }
  // This lock is held until the end, since two first starts at once would each make a demo. The listener also keeps it
  // from being collected as garbage.
  process.once('exit', await enterAlone(join(dataFolder, 'start')))
  const leaveToEngine = await enterAlone(dataFolder)
  isNewDemo = !argv.includes('--project') && !holdsProject()
  const { newPlantPorts, plantPortsOf } = await importTypeScript(join('tools', 'demo', 'plant-ports.ts'))
  const ports = isNewDemo ? newPlantPorts() : plantPortsOf(dataFolder, optionValue('--project'))
  if (ports) await runDemoPlant(ports)
  if (isNewDemo) add('--project', await makeDemoPackage(ports))
  leaveToEngine()
}

/** Locks a folder; waits for a station that is about to end. */
async function enterAlone(folder) {
  const { lockFolder, lockFolderSoon } = await importTypeScript(
    join('packages', 'basics', 'src', 'folder-lock.ts'),
  )
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const leave = lockFolder(folder)
  if (leave) return leave
  console.log(`A station already runs on the data folder ${dataFolder}. Waiting for its end.`)
  return lockFolderSoon(folder).catch(() => {
    console.error(
      'It runs on, so this one does not start. To run a second station, name its folder with --data.',
    )
    process.exit(1)
  })
}

function holdsProject() {
  const deployments = join(dataFolder, 'deployments')
  return existsSync(deployments) && readdirSync(deployments).some((name) => name.endsWith('.zmproj'))
}

/**
 * Runs the demo's devices, which end with this process. The demo cannot run without them: other programs may have taken
 * their ports, and it would switch the outputs of those.
 */
async function runDemoPlant({ modbusPort, opcuaPort }, giveUp = () => process.exit(1)) {
  const outfile = join(root, 'node_modules', '.cache', 'demo-plant', 'plant.mjs')
  bundle({ entryPoints: [join(root, 'tools', 'demo', 'main.ts')], outfile })
  const plant = fork(outfile, [join(dataFolder, 'start', 'demo-plant'), modbusPort, opcuaPort])
  const isReady = await Promise.race([once(plant, 'message'), once(plant, 'exit').then(() => false)])
  if (!isReady) return giveUp()
  plant.once('exit', () =>
    runDemoPlant({ modbusPort, opcuaPort }, () => process.kill(process.pid, 'SIGTERM')),
  )
}

async function makeDemoPackage(ports) {
  const { demoPackage } = await importTypeScript(join('tools', 'demo-package.ts'))
  const { accounts, bytes } = await demoPackage(ports)
  const file = join(dataFolder, 'demo.zmproj')
  writeFileSync(file, bytes)
  console.log('Accounts of the demo. Keep the passwords: the station stores only their hashes.')
  for (const { username, password } of accounts) console.log(`  ${username.padEnd(12)}${password}`)
  return file
}

async function importTypeScript(file) {
  const outfile = join(root, 'node_modules', '.cache', `${basename(file, '.ts')}.mjs`)
  bundle({ entryPoints: [join(root, file)], outfile })
  return import(pathToFileURL(outfile))
}
