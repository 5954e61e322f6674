/*
 * Tests how files reach the application: by command line, by reading from disk and through the
 * slot that holds the latest one. Each test works on real files in a temporary folder of its own,
 * because the reader depends on file kinds, sizes and modification times. Small builders make kits
 * and passwords files that differ in little but their release id. The slot is tested with a clock
 * that the test sets by hand.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import { zipFiles } from '@zelmora/project-schema/test-support'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { filesFromArgv, IncomingSlot, readKit, readPasswordsFile } from './incoming-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'incoming-test-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Returns the full path. Writing the same name again replaces the content, which the test of the
 * size limit uses.
 */
const put = (name: string, content: string | Uint8Array = '') => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}
const kitOf = (releaseId: string) => {
  const ids = { releaseId, projectId: 'p', projectName: 'Pumps', projectVersion: '1' }
  return zipFiles([['release.json', JSON.stringify({ format: 'zmrelease', v: 1, ...ids })]])
}
/**
 * The extra text pads the JSON, to push a file over the size limit without changing its release.
 */
const passwordsOf = (releaseId: string, more = '') =>
  JSON.stringify({ format: 'zmsecrets', projectId: 'p', releaseId, more })

describe('a command line names', () => {
  test('kits and packages that exist, each once', () => {
    const kit = put('a kit.zmdeploy')
    const project = put('plant.ZMPROJ')
    put('site.zmproj')
    put('notes.txt')
    mkdirSync(join(folder, 'folder.zmproj'))
    // The name after --site is skipped although site.zmproj exists, and --site=... falls out by
    // its leading dash.
    const switches = ['--no-sandbox', '-psn_0_12345', `--site=${kit}`, '--site', 'site.zmproj']
    // The relative plant.ZMPROJ resolves to the path of project, and its capitals do not matter.
    // The kit is named twice but listed once.
    const files = [kit, 'plant.ZMPROJ', 'missing.zmdeploy', 'notes.txt', 'folder.zmproj', '', kit]
    expect(filesFromArgv(['/opt/runtime', ...switches, ...files], folder)).toEqual([kit, project])
  })

  test('files by the rules of its system', () => {
    const tested: string[] = []
    // push returns the new length, which is above 0, so each path is recorded and accepted without
    // touching the disk.
    const isFile = (file: string) => tested.push(file) > 0
    const argv = ['C:\\Runtime\\app.exe', '--allow-file-access-from-files', 'b.zmproj']
    filesFromArgv(argv, 'D:\\kits', { resolve: win32.resolve, isFile })
    expect(tested).toEqual(['D:\\kits\\b.zmproj'])
  })
})

describe('a kit', () => {
  test('comes with the passwords file of its release, whatever that is called', async () => {
    const bytes = kitOf('A')
    const kit = put('Pumps-1.2.zmdeploy', bytes)
    put('Pumps-1.1.zmsecrets', passwordsOf('B'))
    put('notes.zmsecrets', 'no JSON')
    // It names the right release, but the padding alone is 65,536 bytes, so the JSON around it
    // exceeds the limit and the file is passed over.
    put('huge.zmsecrets', passwordsOf('A', 'x'.repeat(65_536)))
    expect(await readKit(kit)).toEqual({ name: 'Pumps-1.2.zmdeploy', data: Buffer.from(bytes) })

    // Dated 1,000 seconds after the epoch, so the copy written next is newer and wins.
    utimesSync(put('Pumps-1.2 (1).zmsecrets', passwordsOf('A')), 1000, 1000)
    put('Pumps-1.2 (2).zmsecrets', passwordsOf('A'))
    expect((await readKit(kit)).secrets?.name).toBe('Pumps-1.2 (2).zmsecrets')
    // As old as the first copy, yet it wins: bearing the kit's name, in whatever case, counts
    // before the date.
    utimesSync(put('pumps-1.2.zmsecrets', passwordsOf('A')), 1000, 1000)
    expect((await readKit(kit)).secrets).toEqual({ name: 'pumps-1.2.zmsecrets', text: passwordsOf('A') })
  })

  test('is none of these', async () => {
    const notAPackage = 'Open a Zelmora deploy kit (.zmdeploy) or package (.zmproj).'
    mkdirSync(join(folder, 'folder.zmproj'))
    // Nobody writes to this pipe, so a blocking open would hang the test instead of giving the
    // refusal.
    execFileSync('mkfifo', [join(folder, 'pipe.zmproj')])
    // Stretches an empty file to one byte over 256 MiB without writing that much content.
    truncateSync(put('huge.zmdeploy'), 256 * 2 ** 20 + 1)
    for (const [name, refusal] of [
      ['a.zmsecrets', 'Open the deploy kit (.zmdeploy).'],
      ['a.zip', notAPackage],
      ['folder.zmproj', notAPackage],
      ['pipe.zmproj', notAPackage],
      ['huge.zmdeploy', 'That file is too large to be a Zelmora package or deploy kit.'],
      ['missing.zmproj', 'ENOENT'],
    ]) {
      await expect(readKit(join(folder, name!))).rejects.toThrow(refusal)
    }
  })
})

test('a passwords file has a limit', async () => {
  const file = put('a.zmsecrets', 'x'.repeat(65_536))
  expect((await readPasswordsFile(file)).text).toHaveLength(65_536)
  put('a.zmsecrets', 'x'.repeat(65_537))
  await expect(readPasswordsFile(file)).rejects.toThrow('That passwords file is too large.')
})

test('the newest file waits ten minutes', () => {
  let now = 0
  const slot = new IncomingSlot(() => now)
  slot.put('/a.zmdeploy')
  slot.put('/b.zmdeploy')
  // Exactly ten minutes is still in time, as only a greater age expires.
  now = 600_000
  expect([slot.peek(), slot.take(), slot.take()]).toEqual(['/b.zmdeploy', '/b.zmdeploy', undefined])
  slot.put('/a.zmdeploy')
  now += 600_001
  expect(slot.peek()).toBeUndefined()
})
