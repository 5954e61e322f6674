// Builds the product into dist/: a folder for each side, in it one file for each process. The processes of the engine
// find each other by their folder.
import { copyFileSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildWindow } from './build-window.mjs'
import { bundle, bundleHost } from './bundle.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const engine = join(root, 'packages', 'engine')
const engineFolder = join(root, 'dist', 'engine')

bundle({
  entryPoints: [join(engine, 'src', 'host', 'headless.ts'), join(engine, 'src', 'host', 'engine-utility.ts')],
  outdir: engineFolder,
})
bundleHost('driver-host', join(engineFolder, 'driver-host.cjs'))
mkdirSync(engineFolder, { recursive: true })
const scriptEngine = createRequire(join(engine, 'package.json')).resolve(
  '@jitl/quickjs-ng-wasmfile-release-sync/wasm',
)
copyFileSync(scriptEngine, join(engineFolder, 'emscripten-module.wasm'))
buildWindow(root)
