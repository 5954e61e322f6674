// Bundles TypeScript entries for Node, each into one file.
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildSync } from 'esbuild'

export function bundle(options) {
  write({
    bundle: true,
    platform: 'node',
    target: 'node22',
    format: 'esm',
    // Packages with binary parts must be loaded from where they are installed.
    external: [
      'better-sqlite3',
      '@node-rs/argon2',
      'serialport',
      'node-opcua-*',
      'esbuild',
      'playwright-core',
    ],
    // CommonJS packages in the bundle ask for Node's own modules with it.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
    logLevel: 'warning',
    ...options,
  })
}

export function write(options) {
  for (const { path, contents } of buildSync({ ...options, write: false }).outputFiles)
    replaceFile(path, contents)
}

/**
 * Another start, or a station that runs, may be reading the earlier file or running it: a new one takes its place at
 * once, and only where it differs.
 */
export function replaceFile(path, contents, mode = 0o644) {
  if (existsSync(path) && readFileSync(path).equals(contents)) return
  mkdirSync(dirname(path), { recursive: true })
  const fresh = `${path}.${process.pid}`
  writeFileSync(fresh, contents, { mode })
  renameSync(fresh, path)
}

/** The script of a host process, which the engine starts for each device or database. */
export function bundleHost(packageName, outfile) {
  const packages = join(dirname(fileURLToPath(import.meta.url)), '..', 'packages')
  bundle({
    entryPoints: [join(packages, packageName, 'src', 'main.ts')],
    outfile,
    format: 'cjs',
    banner: {},
  })
}

/** The process in which the engine opens files from outside. It lies beside the engine's own. */
export function bundleOpener(outdir) {
  const packages = join(dirname(fileURLToPath(import.meta.url)), '..', 'packages')
  bundle({
    entryPoints: [join(packages, 'engine', 'src', 'projects', 'opener', 'opener-process.ts')],
    outdir,
    outExtension: { '.js': '.mjs' },
  })
}
