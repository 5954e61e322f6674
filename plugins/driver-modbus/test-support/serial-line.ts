import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { eventually } from './driven-connection.ts'

export const hasSerialLines = spawnSync('socat', ['-V']).status === 0

/** A pseudo-terminal in a folder of its own. `otherEnd` gets the folder, and tells where the terminal's bytes go. */
export async function serialLine(otherEnd: (folder: string) => string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'serial-line-'))
  const port = join(folder, 'master')
  const line = spawn('socat', [`PTY,link=${port},raw,echo=0`, otherEnd(folder)])
  onTestFinished(() => {
    line.kill()
    rmSync(folder, { recursive: true, force: true })
  })
  await eventually(() => {
    if (!existsSync(port)) throw new Error('no serial line')
  })
  return port
}
