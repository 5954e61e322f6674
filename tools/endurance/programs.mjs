// Builds the programs that an endurance run needs: the product's engine, and the devices.
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildProduct } from '../build-product.mjs'
import { bundle } from '../bundle.mjs'

const here = import.meta.dirname

/** Builds below node_modules, so that the programs find the packages that are not bundled. */
export function buildPrograms() {
  const cache = join(here, '..', '..', 'node_modules', '.cache')
  mkdirSync(cache, { recursive: true })
  const folder = mkdtempSync(join(cache, 'endurance-'))
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  buildProduct(folder)
  const [device, neighbours] = ['device', 'neighbours-field'].map((name) => {
    const outfile = join(folder, `${name}.js`)
    bundle({ entryPoints: [join(here, `${name}.ts`)], outfile })
    return outfile
  })
  return {
    folder,
    programs: {
      engine: join(folder, 'engine', 'headless.js'),
      device,
      neighbours,
      clock: pathToFileURL(join(here, 'stepped-clock.mjs')).href,
      window: pathToFileURL(join(here, '..', '..', 'app', 'test', 'pages', 'operator-window.tsx')),
    },
  }
}
