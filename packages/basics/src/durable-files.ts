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
 * Writes a file that is whole after a power cut: its content is on the disk when this returns. With "r+" the file keeps
 * the room that it has, so that the content fits even on a full disk.
 */
export function writeDurably(file: string, content: string | Uint8Array, flag: 'w' | 'r+' = 'w'): void {
  const handle = openSync(file, flag)
  try {
    writeFileSync(handle, content)
    // Flushing the file's time of change as well would cost another write.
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

/** Waits until the disk has the content that the system may still hold back. */
function flushFile(file: string): void {
  // Windows flushes only files that were opened for writing. Elsewhere that would fail for the copy of a read-only
  // file.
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
    // Not every file system can do this.
  }
}
