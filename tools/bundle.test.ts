import { closeSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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
  expect(readFileSync(reader, 'utf8')).toContain('earlier')
  expect(readFileSync(outfile, 'utf8')).toContain('later')
})
