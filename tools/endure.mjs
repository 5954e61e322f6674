// Runs a whole plant for so long and lets everything go wrong: `npm run endure -- --minutes 20 --seed 7`.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundle } from './bundle.mjs'
import { buildPrograms } from './endurance/programs.mjs'

const { folder, programs } = buildPrograms()
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
const outfile = join(folder, 'endurance.js')
bundle({ entryPoints: [join(import.meta.dirname, 'endurance', 'main.ts')], outfile })
const { run } = await import(pathToFileURL(outfile).href)
await run(programs)
