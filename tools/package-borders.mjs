// Checks that no file reaches into another package by a path: each package is imported by its name.
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

const root = resolve(import.meta.dirname, '..')
const packages = new Map()

/**
 * Climbs to the nearest folder that holds a package.json, or to root, and stores the answer for
 * each folder on the way, so that later files there need no disk check.
 */
function packageOf(folder) {
  if (folder === root) return root
  if (!packages.has(folder)) {
    packages.set(folder, existsSync(join(folder, 'package.json')) ? folder : packageOf(dirname(folder)))
  }
  return packages.get(folder)
}

const listed = execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'packages', 'plugins', 'app'], {
  cwd: root,
  encoding: 'utf8',
})
const faults = []
for (const name of listed.split('\n').filter((line) => /\.(ts|tsx|mjs|css)$/.test(line))) {
  const file = join(root, name)
  // Git also lists tracked files that were deleted without staging the deletion; reading one would
  // throw.
  if (!existsSync(file)) continue
  for (const [, path] of readFileSync(file, 'utf8').matchAll(
    /(?:from|import|import\() ?['"](\.[^'"]+)['"]/g,
  )) {
    // From packages/a/src/x.ts, `../../b/y.ts` gives the folder packages/b, whose package is not
    // that of packages/a/src.
    const target = dirname(resolve(dirname(file), path))
    if (packageOf(target) !== packageOf(dirname(file))) faults.push(`${name}: ${path}`)
  }
}
for (const fault of faults) console.log(`Import another package by its name. ${fault}`)
process.exit(faults.length > 0 ? 1 : 0)
