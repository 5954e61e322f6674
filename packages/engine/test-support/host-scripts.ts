import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('../../..', import.meta.url))

export const buildDriverHost = () => buildHost('driver-host')

/** Builds the script of host processes as the product has it, and returns its path. */
export async function buildHost(name: 'driver-host' | 'db-host'): Promise<string> {
  const { bundleHost } = await import(pathToFileURL(join(root, 'tools', 'bundle.mjs')).href)
  // Built below node_modules, so that the packages that are not bundled are found.
  const outfile = join(root, 'node_modules', '.cache', 'test-children', `${name}-${process.pid}.cjs`)
  bundleHost(name, outfile)
  return outfile
}
