/*
 * Drives `ProjectOpener` with real child processes and checks what the caller gets when opening
 * succeeds, fails, hangs or is stopped. Files handed in as bytes are judged by the opener's
 * limits, while stored packages carry their own time and get errors that allow another try. Every
 * opener made here logs into one shared array that is never emptied, so the test that expects no
 * lines must run before those that provoke failures.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectPackageFiles, zipFiles } from '@zelmora/project-schema/test-support'
import { describe, expect, test } from 'vitest'
import { openFilesHere } from '../../../test-support/open-files-here.ts'
import { temporaryFolder } from '../../../test-support/temporary-folder.ts'
import { engineer, memoryTag, packageOf } from '../../../test-support/test-project.ts'
import { PackageUnread } from './open-file.ts'
import { OpenerEnded, ProjectOpener } from './project-opener.ts'

const inspection = { for: 'inspection', kind: 'any' } as const
const lines: string[] = []
const opener = (limits: { memoryMb?: number; timeMs?: number } = {}) =>
  new ProjectOpener(
    { log: { sink: (_level, line) => lines.push(line) } },
    { memoryMb: 200, timeMs: 60_000, ...limits },
  )

/** A request for a package that the station has stored itself. */
function storedPackage(timeMs = 60_000) {
  const path = join(temporaryFolder(), 'stored.zmproj')
  writeFileSync(path, packageOf())
  return { for: 'resume', path, timeMs } as const
}

test('files that are opened at the same time come out whole, and nothing is said of them', async () => {
  // The project is longer than one message.
  const tags = Array.from({ length: 3000 }, (_, index) => memoryTag(`Tag${index}`, { description: 'Level' }))
  // Each process receives its own copy of these bytes. A failed write to `received` ends up in
  // `stagingError` without rejecting, so the project still comes back.
  const bytes = packageOf({ tags })
  const request = { for: 'deploy', kind: 'any', received: '/nowhere/received' } as const
  const files = opener()
  const opened = await Promise.all([1, 2, 3].map(() => files.open(request, bytes)))
  const expected = await openFilesHere.open(request, bytes)
  // Without this check, results cut short in the same way on both sides would pass as equal.
  expect(expected.project?.tags).toHaveLength(3000)
  for (const file of opened) expect(file).toEqual(expected)
  expect(lines).toEqual([])
})

describe('a small file that fills the memory of whoever reads it is refused', () => {
  const files = projectPackageFiles({ id: 'plant', name: 'Plant' }, [engineer])
  // 8,000,000 times three characters plus three makes 24,000,003 characters of valid JSON; the
  // final 0 follows the last comma.
  const objects = `[${'{},'.repeat(8_000_000)}0]`
  const project = `{"id":"plant","unknown":${objects}}`
  test.each([
    ['a package', zipFiles([...files, ['project.json', project]])],
    ['a kit, before its signature is looked at', zipFiles([['release.json', objects]])],
  ])('%s', async (_name, bytes) => {
    expect(bytes.length).toBeLessThan(100_000)
    // An ordinary parse failure arrives as a plain `Error` without a code, so the code shows that
    // the process itself was ended.
    await expect(opener().open(inspection, bytes)).rejects.toMatchObject({ code: 'not_deployable' })
  })
})

test('a file that takes too long is refused, but a package of the station has its own time', async () => {
  const impatient = opener({ timeMs: 1 })
  await expect(impatient.open(inspection, packageOf())).rejects.toMatchObject({ code: 'not_deployable' })
  await expect(impatient.open(storedPackage())).resolves.toMatchObject({ project: { name: 'Plant' } })
})

test.each([
  ['dies', 'SIGKILL', false, 'ended with SIGKILL'],
  ['hangs', 'SIGSTOP', true, 'took longer than 3 s'],
] as const)('a process that %s says nothing against a package of the station', async (...how) => {
  const [, signal, hung, reason] = how
  // `open` forks before its first wait, so the process already exists for `ps`. Nothing yields
  // until the signal is sent, so the request has not gone out yet.
  const opening = opener().open(storedPackage(3000))
  const pid = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find(
      ([, parent, ...args]) => Number(parent) === process.pid && args.join().includes('opener-process'),
    )?.[0]
  process.kill(Number(pid), signal)
  const message = `The package could not be opened this time: the process that read it ${reason}. Try again.`
  await expect(opening).rejects.toEqual(new OpenerEnded(message, hung))
  expect(lines.at(-1)).toBe(`a file could not be opened: its process ${reason}`)
})

test('nor does a system that starts no process for a moment', async () => {
  const { execPath } = process
  // `fork` reads `execPath` synchronously inside `open`, which is why it can be restored on the
  // next line.
  process.execPath = '/dev/null/node'
  const opening = opener().open(storedPackage())
  process.execPath = execPath
  await expect(opening).rejects.toBeInstanceOf(OpenerEnded)
})

test('nor does a disk that does not give the package', async () => {
  // Reading a folder as a file fails in the child; the class of the error is rebuilt here from the
  // `unread` flag.
  const opening = opener().open({ for: 'resume', path: temporaryFolder(), timeMs: 60_000 })
  await expect(opening).rejects.toBeInstanceOf(PackageUnread)
})

test('an engine that stops waits for no file', async () => {
  const stopped = opener()
  const opening = stopped.open(inspection, packageOf())
  // The child is already registered as running, so `stop` kills it and its exit is reported as the
  // engine stopping.
  stopped.stop()
  await expect(opening).rejects.toThrow('the engine stops')
})
