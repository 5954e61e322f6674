import { readFileSync } from 'node:fs'

/**
 * Whether the main thread of a process waits for a disk: it goes on when that has answered, and nobody could end it
 * before. Only Linux tells.
 */
export function waitsForDisk(pid: number | undefined): boolean {
  try {
    // The state follows the name, which may hold anything.
    return /\) D [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}
