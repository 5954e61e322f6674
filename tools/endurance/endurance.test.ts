/*
 * Builds the programs into a folder that is removed when the test finishes, and lets `endure` run
 * a small plant through three rounds of faults. The logs are files, so no database server is
 * started.
 */
import { rmSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { endure } from './endure.ts'

test('a whole plant keeps its promises while parts of it die', { timeout: 600_000 }, async () => {
  const { buildPrograms } = await import(pathToFileURL(`${import.meta.dirname}/programs.mjs`).href)
  const { folder, programs } = buildPrograms()
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const lines: string[] = []
  const { broken, figures } = await endure({
    seed: 1,
    size: { tags: 500, shown: 100 },
    programs,
    databases: 'files',
    smallDisk: false,
    gateway: false,
    neighbours: false,
    report: (line) => lines.push(line),
    async happen(_station, round) {
      await round('the engine dies', 'a device falls silent')
      await round('a driver host dies', 'a database host dies', 'the engine hangs')
      await round('a network stands still')
    },
  })
  expect(broken, lines.join('\n')).toEqual([])
  // The first figure counts the faults, here 2 + 3 + 1 = 6. The record counts come next: a zero
  // there would break no promise, because nothing can be missing from nothing.
  for (const [what, figure] of figures.slice(0, 6)) expect(figure, what).toBeGreaterThan(0)
})
