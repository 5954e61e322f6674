// Runs the benchmarks one after the other: `npm run bench`, or `npm run bench -- project` for those whose file name
// holds "project". With `--try`, it only shows that each still runs.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundle, bundleHost, bundleOpener } from './bundle.mjs'

const HELPERS = ['make-project.ts', 'make-station.ts', 'measure.ts', 'measured-page.ts']

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const isTrial = process.argv.includes('--try')
const filter = process.argv.slice(2).find((argument) => argument !== '--try') ?? ''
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
async function runNext() {
  const name = files.shift()
  if (!name) return
  console.log(isTrial ? `Trying ${name}` : `\n${name}`)
  const benchmark = spawn(process.execPath, ['--expose-gc', join(outdir, name.replace(/\.ts$/, '.mjs'))], {
    stdio: ['inherit', isTrial ? 'ignore' : 'inherit', 'inherit'],
    env: { ...process.env, ...(isTrial && { BENCHMARKS: 'tried' }) },
  })
  const [status] = await once(benchmark, 'exit')
  if (status !== 0) {
    console.error(`${name} has failed.`)
    failed = true
  }
  await runNext()
}
// Benchmarks that are measured run one at a time, those that are only tried side by side.
await Promise.all(Array.from({ length: isTrial ? availableParallelism() : 1 }, runNext))
process.exit(failed ? 1 : 0)
