/*
 * Checks, with real files in temporary folders, how build output replaces what is already there.
 * One test holds a bundle open while a newer one takes its name, the other builds the whole
 * product twice and compares the files. Both import the build scripts at run time by their file
 * URL.
 */
import {
  closeSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'

test('whoever is reading a bundle gets it whole while the next one is written', async () => {
  const { bundle } = await import(pathToFileURL(join(import.meta.dirname, 'bundle.mjs')).href)
  const folder = mkdtempSync(join(tmpdir(), 'bundle-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [source, outfile] = [join(folder, 'source.ts'), join(folder, 'out', 'program.mjs')]
  const write = (text: string) => {
    writeFileSync(source, `console.log('${text}')`)
    bundle({ entryPoints: [source], outfile })
  }
  write('earlier')
  const reader = openSync(outfile, 'r')
  onTestFinished(() => closeSync(reader))
  write('later')
  // The descriptor belongs to the first file, which lives on after the rename. Writing into that
  // file in place would show the later text here.
  expect(readFileSync(reader, 'utf8')).toContain('earlier')
  expect(readFileSync(outfile, 'utf8')).toContain('later')
})

test('a build leaves every file alone that stays the same, since a station may be running on it', async () => {
  const { buildProduct } = await import(pathToFileURL(join(import.meta.dirname, 'build-product.mjs')).href)
  const dist = mkdtempSync(join(tmpdir(), 'dist-'))
  onTestFinished(() => rmSync(dist, { recursive: true }))
  // A replaced file gets a new inode even if its contents are equal. Subfolders are listed too,
  // and a temporary file in one would change its mtime.
  const files = () => {
    const names = readdirSync(dist, { recursive: true, encoding: 'utf8' }).sort()
    return names.map((name) => [name, statSync(join(dist, name)).ino, statSync(join(dist, name)).mtimeMs])
  }
  buildProduct(dist)
  const before = files()
  // Two empty lists would also be equal, so this makes sure that something was built.
  expect(before.length).toBeGreaterThan(10)
  buildProduct(dist)
  expect(files()).toEqual(before)
})
