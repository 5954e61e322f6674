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
    // CommonJS packages in the bundle load Node's own modules by this function.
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
 * Replaces a file in one step, and only where it differs: another start, or a running station, may be reading or
 * running the earlier one.
 */
export function replaceFile(path, contents, mode = 0o644) {
  if (existsSync(path) && readFileSync(path).equals(contents)) return
  mkdirSync(dirname(path), { recursive: true })
  const fresh = `${path}.${process.pid}`
  writeFileSync(fresh, contents, { mode })
  renameSync(fresh, path)
}

/** Bundles the script of a host process, which the engine starts for each device or database. */
export function bundleHost(packageName, outfile) {
  const packages = join(dirname(fileURLToPath(import.meta.url)), '..', 'packages')
  bundle({
    entryPoints: [join(packages, packageName, 'src', 'main.ts')],
    outfile,
    format: 'cjs',
    banner: {},
  })
}

/** Bundles the process in which the engine opens files from outside. It has to lie beside the engine's own script. */
export function bundleOpener(outdir) {
  const packages = join(dirname(fileURLToPath(import.meta.url)), '..', 'packages')
  bundle({
    entryPoints: [join(packages, 'engine', 'src', 'projects', 'opener', 'opener-process.ts')],
    outdir,
    outExtension: { '.js': '.mjs' },
  })
}
