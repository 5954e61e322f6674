// Builds the desktop application: its main process, the bridge between that and the page, and the page.
import { chmodSync, copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { bundle } from './bundle.mjs'

/**
 * readlink -f follows a link to the script, so main.js is looked for beside the real file. The
 * node that runs it comes from the PATH.
 */
const LAUNCHER = `#!/bin/sh
exec node "$(dirname "$(readlink -f "$0")")/main/main.js" "$@"
`

export function buildWindow(root) {
  const source = join(root, 'app', 'src')
  const dist = join(root, 'dist')
  // bundle spreads these options over its defaults, so this external list replaces the one there
  // and does not add to it.
  bundle({
    entryPoints: [join(source, 'main', 'main.ts')],
    outdir: join(dist, 'main'),
    external: ['better-sqlite3', '@napi-rs/keyring'],
  })
  const page = { bundle: true, target: 'chrome120', minify: true, logLevel: 'warning' }
  buildSync({
    ...page,
    entryPoints: [join(source, 'bridge', 'bridge.ts')],
    outfile: join(dist, 'main', 'bridge.js'),
    format: 'iife',
  })
  buildSync({
    ...page,
    entryPoints: [join(source, 'renderer', 'src', 'main.tsx')],
    outdir: join(dist, 'window'),
    format: 'esm',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    loader: { '.woff2': 'file', '.svg': 'file', '.png': 'file' },
  })
  // With recursive set, a folder that the page's bundle has already made is no error.
  mkdirSync(join(dist, 'window'), { recursive: true })
  copyFileSync(join(source, 'renderer', 'index.html'), join(dist, 'window', 'index.html'))
  writeFileSync(join(dist, 'zelmora-runtime'), LAUNCHER)
  // A newly written file has no execute permission, and without it the launcher could not be
  // started by its name.
  chmodSync(join(dist, 'zelmora-runtime'), 0o755)
}
