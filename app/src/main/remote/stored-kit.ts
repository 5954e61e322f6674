import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { EngineHost } from '@zelmora/engine-keeper'
import type { StoredRelease } from './remote-record.ts'

const PART_BYTES = 8 * 2 ** 20

export interface Kit {
  bytes: Buffer
  /** The text of the kit's passwords file. */
  secrets: string | undefined
}

/** The one downloaded kit that waits for its installation. */
export class StoredKit {
  readonly #folder: string
  /** Ends when the folder is as it was last asked for: a kit that is being stored is removed afterwards. */
  #changed: Promise<unknown> = Promise.resolve()

  constructor(dataDir: string) {
    this.#folder = join(dataDir, 'remote-kits')
  }

  has(release: StoredRelease): boolean {
    return existsSync(this.#file(release, 'zmdeploy'))
  }

  /** Stores a kit in place of any other. When that fails, as on a full disk, nothing of the kit stays. */
  store(release: StoredRelease, { bytes, secrets }: Kit): Promise<void> {
    return this.#change(async () => {
      await this.#clear()
      try {
        await mkdir(this.#folder, { recursive: true })
        if (secrets !== undefined) await writeFile(this.#file(release, 'zmsecrets'), secrets, { mode: 0o600 })
        await writeFile(this.#file(release, 'zmdeploy'), bytes, { mode: 0o600 })
      } catch (error) {
        await this.#clear()
        throw error
      }
    })
  }

  /**
   * Reads the stored kit. Answers `undefined` when it is missing or was changed since it was verified; then it is
   * downloaded again.
   */
  async read(release: StoredRelease): Promise<Kit | undefined> {
    const bytes = await readIfThere(this.#file(release, 'zmdeploy'))
    if (!bytes || (await sha256Of(bytes)) !== release.sha256) {
      await this.remove()
      return undefined
    }
    const secrets = await readIfThere(this.#file(release, 'zmsecrets'))
    return { bytes, secrets: secrets?.toString('utf8') }
  }

  remove(): Promise<void> {
    return this.#change(() => this.#clear())
  }

  /** Removes a kit that nobody needs any more. A locked file changes nothing of what has happened. */
  async clearUp(log: EngineHost['logLine']): Promise<void> {
    try {
      await this.remove()
    } catch (error) {
      log('warn', `remote publish: a kit could not be removed (${(error as Error).message})`)
    }
  }

  #change(change: () => Promise<void>): Promise<void> {
    const changed = this.#changed.then(change)
    this.#changed = changed.catch(() => {})
    return changed
  }

  #clear(): Promise<void> {
    return rm(this.#folder, { recursive: true, force: true })
  }

  #file({ releaseId }: StoredRelease, extension: string): string {
    return join(this.#folder, `${releaseId.replace(/[^\w-]/g, '')}.${extension}`)
  }
}

/** Hashes in parts, so that the main thread can answer the window in between. */
export async function sha256Of(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  for (let start = 0; start < bytes.length; start += PART_BYTES) {
    hash.update(bytes.subarray(start, start + PART_BYTES))
    await setImmediate()
  }
  return hash.digest('hex')
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
  try {
    return await readFile(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
