import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectPackageFiles, zipFiles } from '@zelmora/project-schema/test-support'
import { describe, expect, test } from 'vitest'
import { openFilesHere } from '../../../test-support/open-files-here.ts'
import { temporaryFolder } from '../../../test-support/temporary-folder.ts'
import { engineer, memoryTag, packageOf } from '../../../test-support/test-project.ts'
import { ProjectOpener } from './project-opener.ts'

const inspection = { for: 'inspection', kind: 'any' } as const
const lines: string[] = []
const opener = (limits: { memoryMb?: number; timeMs?: number; ownTimeMs?: number } = {}) =>
  new ProjectOpener(
    { log: { sink: (_level, line) => lines.push(line) } },
    {
      memoryMb: 200,
      timeMs: 60_000,
      ownTimeMs: 60_000,
      longestOwnTimeMs: 60_000,
      patienceMs: 60_000,
      ...limits,
    },
  )

test('files that are opened at the same time come out whole, and nothing is said of them', async () => {
  // More than one message holds.
  const tags = Array.from({ length: 3000 }, (_, index) => memoryTag(`Tag${index}`, { description: 'Level' }))
  const bytes = packageOf({ tags })
  const request = { for: 'deploy', kind: 'any', received: '/nowhere/received' } as const
  const files = opener()
  const opened = await Promise.all([1, 2, 3].map(() => files.open(request, bytes)))
  const expected = await openFilesHere.open(request, bytes)
  expect(expected.project?.tags).toHaveLength(3000)
  for (const file of opened) expect(file).toEqual(expected)
  expect(lines).toEqual([])
})

describe('a small file that fills the memory of whoever reads it is refused', () => {
  const files = projectPackageFiles({ id: 'plant', name: 'Plant' }, [engineer])
  const objects = `[${'{},'.repeat(8_000_000)}0]`
  const project = `{"id":"plant","unknown":${objects}}`
  test.each([
    ['a package', zipFiles([...files, ['project.json', project]])],
    ['a kit, before its signature is looked at', zipFiles([['release.json', objects]])],
  ])('%s', async (_name, bytes) => {
    expect(bytes.length).toBeLessThan(100_000)
    await expect(opener().open(inspection, bytes)).rejects.toMatchObject({ code: 'not_deployable' })
  })
})

test('a file that takes too long is refused, but a slow machine gets its own project back', async () => {
  const impatient = opener({ timeMs: 1, ownTimeMs: 10 })
  await expect(impatient.open(inspection, packageOf())).rejects.toMatchObject({ code: 'not_deployable' })
  const path = join(temporaryFolder(), 'stored.zmproj')
  writeFileSync(path, packageOf())
  await expect(impatient.open({ for: 'resume', path })).resolves.toMatchObject({ project: { name: 'Plant' } })
})

test.each([
  ['dies', 'SIGKILL'],
  ['hangs', 'SIGSTOP'],
] as const)('a process that %s costs the station no project of its own', async (_what, signal) => {
  const path = join(temporaryFolder(), 'stored.zmproj')
  writeFileSync(path, packageOf())
  const opening = opener({ ownTimeMs: 5000 }).open({ for: 'resume', path })
  const pid = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find(
      ([, parent, ...args]) => Number(parent) === process.pid && args.join().includes('opener-process'),
    )?.[0]
  process.kill(Number(pid), signal)
  await expect(opening).resolves.toMatchObject({ project: { name: 'Plant' } })
  expect(lines.at(-1)).toMatch(/^a file could not be opened: its process (ended with SIGKILL|took longer)/)
})

test('nor does a system that starts no process for a moment', async () => {
  const path = join(temporaryFolder(), 'stored.zmproj')
  writeFileSync(path, packageOf())
  const { execPath } = process
  process.execPath = '/dev/null/node'
  const opening = opener().open({ for: 'resume', path })
  process.execPath = execPath
  await expect(opening).resolves.toMatchObject({ project: { name: 'Plant' } })
})

test('an engine that stops waits for no file', async () => {
  const stopped = opener()
  const opening = stopped.open(inspection, packageOf())
  stopped.stop()
  await expect(opening).rejects.toThrow('the engine stops')
})
