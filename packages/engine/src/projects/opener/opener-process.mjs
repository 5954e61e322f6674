// Takes the place of the built opener process where the engine runs from its sources, which Node cannot read. It builds
// the real one whenever a source is newer.
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('../../../../..', import.meta.url))
const folder = join(root, 'node_modules', '.cache', 'opener')
const built = join(folder, 'opener-process.mjs')

const sources = ['engine', 'plugin-api', 'project-schema'].flatMap((name) => {
  const source = join(root, 'packages', name, 'src')
  return readdirSync(source, { recursive: true }).map((path) => join(source, path))
})
const newest = Math.max(...sources.map((path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0))

if (!existsSync(built) || statSync(built).mtimeMs < newest) {
  const { bundleOpener } = await import(pathToFileURL(join(root, 'tools', 'bundle.mjs')).href)
  // Several tests may build at once.
  const own = join(folder, String(process.pid))
  mkdirSync(own, { recursive: true })
  bundleOpener(own)
  const file = join(own, 'opener-process.mjs')
  // The built file gets the time of the newest source, so that a source which changes meanwhile is newer. It is rounded
  // up, since some file systems cut times short.
  const seconds = Math.ceil(newest) / 1000
  utimesSync(file, seconds, seconds)
  renameSync(file, built)
  rmSync(own, { recursive: true })
}
await import(pathToFileURL(built).href)
