import { execFileSync } from 'node:child_process'
import { closeSync, openSync, rmSync, writeSync } from 'node:fs'
import { join } from 'node:path'

const MEGABYTES = 400

/** A disk in memory that can be filled. Only an administrator can make one. */
export class SmallDisk {
  readonly #folder: string
  #isMounted = true

  private constructor(folder: string) {
    this.#folder = folder
    process.on('exit', () => this.unmount())
  }

  /** Makes such a disk; answers `undefined` where that is not possible. */
  static mount(folder: string): SmallDisk | undefined {
    try {
      const size = `size=${MEGABYTES}m,mode=0777`
      execFileSync('mount', ['-t', 'tmpfs', '-o', size, 'tmpfs', folder], { stdio: 'ignore' })
      return new SmallDisk(folder)
    } catch {
      return undefined
    }
  }

  get #filler(): string {
    return join(this.#folder, 'filler')
  }

  /** Fills the disk to its last byte. */
  fill(): void {
    const file = openSync(this.#filler, 'a')
    try {
      for (let size = 1 << 20; size >= 1; size = size >> 1) writeUntilFull(file, Buffer.alloc(size))
    } finally {
      closeSync(file)
    }
  }

  free(): void {
    rmSync(this.#filler, { force: true })
  }

  unmount(): void {
    if (this.#isMounted) execFileSync('umount', ['-l', this.#folder], { stdio: 'ignore' })
    this.#isMounted = false
  }
}

function writeUntilFull(file: number, data: Buffer): void {
  try {
    for (;;) writeSync(file, data)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error
  }
}
