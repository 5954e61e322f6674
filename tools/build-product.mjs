// Builds the product into a folder: one below it for each side, in that one file for each process. The processes of the
// engine find each other by their folder.
import { chmodSync, copyFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundle, bundleHost, bundleOpener, write } from './bundle.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')

const LAUNCHER = `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/node" "$folder/main/main.js" "$@"
`

export function buildProduct(dist) {
  buildEngine(join(dist, 'engine'))
  buildApplication(dist)
  bringNode(dist)
}

/** A station runs on the Node that it was built and tested with, whatever its system has. */
function bringNode(dist) {
  const node = join(dist, 'node')
  // A station that still runs on the earlier one keeps it.
  rmSync(node, { force: true })
  copyFileSync(process.execPath, node)
  writeFileSync(join(dist, 'zelmora-runtime'), LAUNCHER)
  chmodSync(join(dist, 'zelmora-runtime'), 0o755)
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
  copyFileSync(scriptEngine, join(folder, 'emscripten-module.wasm'))
}

/** Its main process, the bridge between that and the page, and the page. */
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
  mkdirSync(join(dist, 'window'), { recursive: true })
  copyFileSync(join(source, 'renderer', 'index.html'), join(dist, 'window', 'index.html'))
}
