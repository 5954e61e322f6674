/*
 * Checks with files in a temporary folder which site file is chosen, and what comes back when it
 * is missing, malformed or too large. Every test gets its own data folder, while the shared
 * project requires one variable, so that a missing value shows up as an issue.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseSiteConfig } from '@zelmora/project-schema'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testProject } from '../../test-support/test-project.ts'
import { readSite } from './site-file.ts'

const project = testProject({ variables: [{ name: 'PLC_IP', required: true }] })
const site = (address: string) => JSON.stringify({ variables: { PLC_IP: address } })

let dataDir: string
beforeEach(() => {
  dataDir = temporaryFolder()
})

test('the first site file that exists counts, the data folder being the last place', () => {
  const [first, second] = [join(dataDir, 'a'), join(dataDir, 'b')]
  const places = { dataDir, siteDirs: [first, second] }
  writeFileSync(join(dataDir, 'site.json'), site('10.0.0.1'))
  // A folder of that name is no site file.
  mkdirSync(join(first, 'site.json'), { recursive: true })
  // One folder holds only a directory of that name and the other does not exist yet, so the search
  // falls through to the data folder.
  expect(readSite(places, project).values).toEqual({ PLC_IP: '10.0.0.1' })

  mkdirSync(second)
  writeFileSync(join(second, 'site.json'), `\uFEFF${site('10.0.0.2')}`)
  expect(readSite(places, project)).toEqual({
    source: join(second, 'site.json'),
    values: { PLC_IP: '10.0.0.2' },
    issues: [],
  })
})

test('a site file that was asked for and is not there is the first issue', () => {
  writeFileSync(join(dataDir, 'site.json'), site('10.0.0.1'))
  // A given path replaces the whole search, so the valid file in the data folder must not be used
  // instead.
  const { issues, source, values } = readSite({ dataDir, sitePath: join(dataDir, 'other.json') }, project)
  expect({ source, values }).toEqual({ source: undefined, values: {} })
  expect(issues.map(({ message }) => message)).toEqual([
    `Site file not found: ${join(dataDir, 'other.json')}. Project defaults are used.`,
    'PLC_IP is required but no site.json was found',
  ])
})

test('a site file that says nothing is told from one that sets nothing', () => {
  const unreadable = (text: string) => {
    writeFileSync(join(dataDir, 'site.json'), text)
    return readSite({ dataDir }, project).unreadable === true
  }
  // The last text is what a power cut leaves.
  expect(['{}', '{"site": 5}', '[]', '{"runtime": {', ''].map(unreadable)).toEqual([
    false,
    false,
    true,
    true,
    true,
  ])
})

test('a site file too large to be one gives no values, neither here nor in a kit', () => {
  // Trailing spaces keep the text valid JSON, so only its size can be the reason for the refusal.
  const text = `${site('10.0.0.1')}${' '.repeat(2 ** 20)}`
  writeFileSync(join(dataDir, 'site.json'), text)
  expect(readSite({ dataDir }, project)).toMatchObject({ values: {}, issues: [{ severity: 'error' }] })
  expect(parseSiteConfig(text, project, 'sites/1.json')).toMatchObject({
    values: {},
    issues: [{ severity: 'error' }],
  })
})
