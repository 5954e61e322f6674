import { readFileSync } from 'node:fs'

/**
 * Whether the main thread of a process waits for a disk. Nobody can end such a process before the disk has answered.
 * Only Linux tells this.
 */
export function waitsForDisk(pid: number | undefined): boolean {
  try {
    // The state follows the process's name, which may hold any characters.
    return /\) D [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}
