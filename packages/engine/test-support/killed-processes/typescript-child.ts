import { type ChildProcess, fork } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildSync } from 'esbuild'

const root = fileURLToPath(new URL('../../../..', import.meta.url))

/** Bundles a TypeScript file beside this one into one that Node runs, and returns its path. */
export function bundleForNode(name: string): string {
  // Built below node_modules, so that the packages that are not bundled are found.
  const outfile = join(root, 'node_modules', '.cache', 'test-children', `${name}-${process.pid}.mjs`)
  buildSync({
    entryPoints: [fileURLToPath(new URL(`${name}.ts`, import.meta.url))],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node22',
    format: 'esm',
    // In this folder, the engine looks for the process that opens files.
    define: { 'import.meta.dirname': JSON.stringify(join(root, 'packages/engine/src/projects/opener')) },
    external: ['better-sqlite3', '@node-rs/argon2', '@jitl/*'],
    logLevel: 'warning',
  })
  return outfile
}

/** Starts a bundled file as a real process of its own, which a test may kill. */
export function startChild(file: string, ...args: string[]): ChildProcess {
  return fork(file, args, { execArgv: [] })
}
