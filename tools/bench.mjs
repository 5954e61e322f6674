// Runs the benchmarks one after the other: `npm run bench`, or `npm run bench -- project` for those whose file name
// holds "project".
import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundle, bundleHost, bundleOpener } from './bundle.mjs'

const HELPERS = ['make-project.ts', 'make-station.ts', 'measure.ts', 'measured-page.ts']

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const filter = process.argv[2] ?? ''
const files = readdirSync(join(root, 'benchmarks'))
  .filter((name) => name.endsWith('.ts') && !HELPERS.includes(name) && name.includes(filter))
  .sort()
if (files.length === 0) {
  console.error(`No benchmark is named like "${filter}".`)
  process.exit(1)
}

const outdir = join(root, 'node_modules', '.cache', 'benchmarks')
mkdirSync(outdir, { recursive: true })
bundle({
  entryPoints: files.map((name) => join(root, 'benchmarks', name)),
  outdir,
  outExtension: { '.js': '.mjs' },
})

bundleHost('driver-host', join(outdir, 'driver-host.cjs'))
bundleHost('db-host', join(outdir, 'db-host.cjs'))
bundleOpener(outdir)

let failed = false
for (const name of files) {
  console.log(`\n${name}`)
  const result = spawnSync(process.execPath, ['--expose-gc', join(outdir, name.replace(/\.ts$/, '.mjs'))], {
    stdio: 'inherit',
  })
  if (result.status !== 0) failed = true
}
process.exit(failed ? 1 : 0)
