// Builds the product into dist/: one file for each process, side by side, since they find each other by their folder.
import { copyFileSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundle } from './bundle.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const dist = join(root, 'dist')
const engine = join(root, 'packages', 'engine')

bundle({
  entryPoints: [join(engine, 'src', 'headless.ts'), join(engine, 'src', 'engine-utility.ts')],
  outdir: dist,
})
mkdirSync(dist, { recursive: true })
const scriptEngine = createRequire(join(engine, 'package.json')).resolve(
  '@jitl/quickjs-ng-wasmfile-release-sync/wasm',
)
copyFileSync(scriptEngine, join(dist, 'emscripten-module.wasm'))
