/*
 * Starts a small program inside a terminal made by `script`, kills that terminal, and checks by
 * the files the program writes that its end handler ran to completion.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'

/** A program that prints more than one line after its terminal was closed. */
const PROGRAM = `
import { writeFileSync } from 'node:fs'
import { onEndSignal } from '${join(import.meta.dirname, 'host-process.ts')}'
onEndSignal(() => {
  const lines = setInterval(() => console.log('ending'), 20)
  setTimeout(() => {
    clearInterval(lines)
    writeFileSync('ended', 'in order')
    process.exit()
  }, 200)
})
setInterval(() => writeFileSync('started', ''), 20)
`

test('a process whose terminal is closed ends in order, whatever it still writes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'terminal-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'program.mjs'), PROGRAM)
  const terminal = spawn('script', ['-qc', `${process.execPath} program.mjs`, '/dev/null'], { cwd: folder })
  // The program writes "started" only after onEndSignal has run, so the handler is in place before
  // the terminal goes.
  await vi.waitUntil(() => existsSync(join(folder, 'started')), { timeout: 10_000 })
  // SIGKILL leaves `script` no chance to end its child: the program learns of it only by the
  // closed terminal.
  terminal.kill('SIGKILL')
  await expect
    .poll(() => existsSync(join(folder, 'ended')) && readFileSync(join(folder, 'ended'), 'utf8'))
    .toBe('in order')
})
