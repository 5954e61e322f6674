// Builds the product into a folder: one below it for each side, in that one file for each process. The processes of the
// engine find each other by their folder.
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundle, bundleHost, bundleOpener, replaceFile, write } from './bundle.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')

const LAUNCHER = `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/node" "$folder/main/main.js" "$@"
`

/**
 * Builds everything, with the Node that the product was tested with: a station runs on that, whatever its system has.
 */
export function buildProduct(dist) {
  buildPrograms(dist)
  replaceFile(join(dist, 'node'), readFileSync(process.execPath), 0o755)
  replaceFile(join(dist, 'zelmora-runtime'), Buffer.from(LAUNCHER), 0o755)
}

/** Builds all programs that run on a Node which is already there. */
export function buildPrograms(dist) {
  buildEngine(join(dist, 'engine'))
  buildApplication(dist)
}

function buildEngine(folder) {
  const engine = join(root, 'packages', 'engine')
  bundle({
    entryPoints: [
      join(engine, 'src', 'host', 'headless.ts'),
      join(engine, 'src', 'host', 'engine-utility.ts'),
    ],
    outdir: folder,
  })
  bundleHost('driver-host', join(folder, 'driver-host.cjs'))
  bundleHost('db-host', join(folder, 'db-host.cjs'))
  bundleOpener(folder)
  const scriptEngine = createRequire(join(engine, 'package.json')).resolve(
    '@jitl/quickjs-ng-wasmfile-release-sync/wasm',
  )
  replaceFile(join(folder, 'emscripten-module.wasm'), readFileSync(scriptEngine))
}

/** Builds the application: its main process, the bridge between that and the page, and the page. */
function buildApplication(dist) {
  const source = join(root, 'app', 'src')
  bundle({
    entryPoints: [join(source, 'main', 'main.ts')],
    outdir: join(dist, 'main'),
    external: ['better-sqlite3', '@napi-rs/keyring'],
  })
  const page = { bundle: true, target: 'chrome120', minify: true, logLevel: 'warning' }
  write({
    ...page,
    entryPoints: [join(source, 'bridge', 'bridge.ts')],
    outfile: join(dist, 'main', 'bridge.js'),
    format: 'iife',
  })
  write({
    ...page,
    entryPoints: ['main.tsx', 'first-paint.ts'].map((file) => join(source, 'renderer', 'src', file)),
    outdir: join(dist, 'window'),
    format: 'esm',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    loader: { '.woff2': 'file', '.svg': 'file', '.png': 'file' },
  })
  replaceFile(join(dist, 'window', 'index.html'), readFileSync(join(source, 'renderer', 'index.html')))
}
