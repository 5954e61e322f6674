import { closeSync, existsSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import { moveDurably } from './durable-files.ts'

/**
 * Replaces a file that only its owner may read. The content is on the disk before the new file takes the old one's
 * place, so that a power cut leaves either of them whole.
 */
export function writePrivateFile(file: string, content: string): void {
  const temporary = `${file}.tmp`
  // The temporary file must be new: one that was left over would keep its own access rights.
  rmSync(temporary, { force: true })
  const handle = openSync(temporary, 'wx', 0o600)
  try {
    writeFileSync(handle, content)
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
  moveDurably(temporary, file)
}

/** Moves a key file aside as "<file>.<time>.bak", since what it sealed may still be wanted. */
export function keepAsBackup(file: string, log: (message: string) => void): void {
  if (!existsSync(file)) return
  const kept = `${file}.${new Date().toISOString().replace(/[:.]/g, '-')}.bak`
  renameSync(file, kept)
  log(`kept ${basename(file)} as ${basename(kept)}`)
}
