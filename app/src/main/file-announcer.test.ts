/*
 * Follows one file through the announcer, with a real file on disk and a fake window: held back
 * while the page loads, announced afterwards, and dropped once it is gone from the disk.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppWindow } from '@zelmora/desktop'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FileAnnouncer } from './file-announcer.ts'
import { IncomingSlot } from './incoming-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'announcer-test-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('the window hears of a file once its page is there, and nothing of one that is gone', async () => {
  const window = { loading: true, destroyed: false, focus: vi.fn(), send: vi.fn() }
  const slot = new IncomingSlot()
  const announcer = new FileAnnouncer(
    slot,
    () => window as unknown as AppWindow,
    () => {},
  )
  const file = join(folder, 'plant.zmproj')
  writeFileSync(file, 'package')
  announcer.receive(file)
  // `receive` has already started an announcement of its own without waiting for it. Both end
  // early because the page is loading, and the file stays in the slot.
  await announcer.announce()
  expect(window.send).not.toHaveBeenCalled()

  window.loading = false
  await announcer.announce()
  expect(window.send.mock.calls).toEqual([['pkg:incoming', { name: 'plant.zmproj', size: 7 }]])
  expect(window.focus).toHaveBeenCalled()

  // Announcing does not empty the slot, so the next call looks at the same file again, fails to
  // read its size and removes it.
  rmSync(file)
  await announcer.announce()
  expect([window.send.mock.calls.length, slot.peek()]).toEqual([1, undefined])
})
