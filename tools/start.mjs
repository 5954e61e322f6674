// Starts a station on the folder station-data/, with its window where there is a screen. An empty folder gets the demo
// project, and its devices run beside the station. Arguments go to the headless engine: `npm start -- --port 8000`.
import { fork } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import './build.mjs'
import { bundle } from './bundle.mjs'
import { deployOnce, reasonForNoWindow, startWindow } from './start-window.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const { argv } = process
const noWindow = argv.length > 2 ? 'the options are those of an engine without one' : reasonForNoWindow()
// In front, so that they do not become the value of a last option that lacks one.
const add = (...args) => argv.splice(2, 0, ...args)
if (!argv.includes('--data')) add('--data', join(root, 'station-data'))
const dataFolder = argv[argv.indexOf('--data') + 1]
const isStation = !argv.includes('--export-demo')
const isNewDemo = Boolean(dataFolder) && isStation && !argv.includes('--project') && !holdsProject()
if (isNewDemo) add('--project', await makeDemoPackage())
if (isStation) startDemoPlant()
stopWithNpm()
if (noWindow) {
  if (isStation) tell(`The station runs without a window: ${noWindow}.`)
  await import('../dist/engine/headless.js')
} else {
  if (argv.includes('--project')) await deployOnce(argv.slice(2))
  const { adoptEngineKey } = await importTypeScript(join('packages', 'shell', 'src', 'host-data-key.ts'))
  adoptEngineKey(dataFolder)
  await startWindow(dataFolder)
  tell(`The station runs in its window. Its data lies in ${dataFolder}.`)
}

function tell(whatRuns) {
  console.log(whatRuns)
  console.log(`Sign in with an account ${isNewDemo ? 'from the list above' : 'of the deployed project'}.`)
  console.log('Ctrl+C stops it.')
}

/** A signal to npm reaches the shell between the two, and no further. */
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

function holdsProject() {
  const deployments = join(dataFolder, 'deployments')
  return existsSync(deployments) && readdirSync(deployments).some((name) => name.endsWith('.zmproj'))
}

/** It ends with this process, which closes the channel between them. */
function startDemoPlant() {
  const outfile = join(root, 'node_modules', '.cache', 'demo-plant', 'plant.mjs')
  bundle({ entryPoints: [join(root, 'tools', 'demo', 'main.ts')], outfile })
  fork(outfile, [join(dirname(outfile), 'certificates')])
}

async function makeDemoPackage() {
  const { demoPackage } = await importTypeScript(join('tools', 'demo-package.ts'))
  const { accounts, bytes } = await demoPackage()
  const file = join(dataFolder, 'demo.zmproj')
  mkdirSync(dataFolder, { recursive: true })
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
