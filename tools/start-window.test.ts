/*
 * Plays a running window by holding the instance lock in this process, then checks that
 * showRunningWindow reaches it and answers whether it stays.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { SingleInstance } from '../packages/desktop/src/system/single-instance.ts'

test.each([
  ['runs on', false],
  ['is about to end', true],
])('a start beside a window that %s', async (_what, ends) => {
  const { showRunningWindow } = await import(
    pathToFileURL(join(import.meta.dirname, 'start-window.mjs')).href
  )
  const folder = mkdtempSync(join(tmpdir(), 'window-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const window = new SingleInstance(join(folder, 'desktop'))
  const shown = new Promise<void>((resolve) => {
    window.lock(() => resolve())
  })
  // The release comes 300 ms after the handover, within the 3000 ms for which showRunningWindow
  // retries the lock, so it answers false.
  if (ends) void shown.then(() => setTimeout(() => window.release(), 300))
  const runs = await showRunningWindow(folder, async () => ({ SingleInstance }))
  await shown
  expect(runs).toBe(!ends)
  if (!ends) window.release()
})
