import {
  closeSync,
  copyFileSync,
  fdatasyncSync,
  fsyncSync,
  openSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'

/**
 * Files that are whole after a power cut: what was written is on the disk before anything builds on it. With "r+" a file
 * keeps its room, and so takes as much as before on a full disk.
 */
export function writeDurably(file: string, content: string | Uint8Array, flag: 'w' | 'r+' = 'w'): void {
  const handle = openSync(file, flag)
  try {
    writeFileSync(handle, content)
    // Its time of change would cost another write.
    fdatasyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** The file holds the old content or the new one, whatever happens. */
export function replaceDurably(file: string, content: string | Uint8Array): void {
  writeDurably(`${file}.tmp`, content)
  moveDurably(`${file}.tmp`, file)
}

export function copyDurably(file: string, copy: string): void {
  copyFileSync(file, copy)
  flushFile(copy)
}

/** Waits until the disk has what the system may hold back. */
function flushFile(file: string): void {
  // Only Windows wants to be able to write for it, which a copy of a read-only file does not allow.
  const handle = openSync(file, process.platform === 'win32' ? 'r+' : 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

export function moveDurably(from: string, to: string): void {
  renameSync(from, to)
  syncFolder(dirname(to))
}

/** Flushes the names in a folder. Not every file system can, so that failures do not count. */
export function syncFolder(folder: string): void {
  if (process.platform === 'win32') return
  try {
    const handle = openSync(folder, 'r')
    try {
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
  } catch {
    // See above.
  }
}
