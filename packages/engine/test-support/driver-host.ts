import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('../../..', import.meta.url))

/** Builds the script of the driver processes as the product has it, and returns its path. */
export async function buildDriverHost(): Promise<string> {
  const { bundleHost } = await import(pathToFileURL(join(root, 'tools', 'bundle.mjs')).href)
  // Below node_modules, so that what is not bundled is found.
  const outfile = join(root, 'node_modules', '.cache', 'test-children', `driver-host-${process.pid}.cjs`)
  bundleHost('driver-host', outfile)
  return outfile
}
