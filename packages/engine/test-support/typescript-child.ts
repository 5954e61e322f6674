import { type ChildProcess, fork } from 'node:child_process'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildSync } from 'esbuild'

const root = fileURLToPath(new URL('../../..', import.meta.url))

/** Bundles a TypeScript file into one that Node runs, and returns its path. */
export function bundleForNode(entry: string): string {
  // Below node_modules, so that what is not bundled is found.
  const outfile = join(
    root,
    'node_modules',
    '.cache',
    'test-children',
    `${basename(entry, '.ts')}-${process.pid}.mjs`,
  )
  buildSync({
    entryPoints: [entry],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    external: ['better-sqlite3', '@node-rs/argon2', '@jitl/*'],
    logLevel: 'warning',
  })
  return outfile
}

/** Starts a bundled file as a real process of its own, which a test may kill. */
export function startChild(file: string, ...args: string[]): ChildProcess {
  return fork(file, args, { execArgv: [] })
}
