import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@zelmora/basics'
import { keepAsBackup, writePrivateFile } from '@zelmora/basics/node'
import type { SecretBoxKind } from '@zelmora/engine-keeper'
import type { RemoteRelease } from '../../shared/host-api.ts'

export interface StoredRelease extends RemoteRelease {
  /** The SHA-256 of the kit, in hexadecimal. */
  sha256: string
  /** When the kit was made, in ISO 8601. */
  created?: string | undefined
  /**
   * How many installations of this very kit have failed in a row, or have ended the engine as it inspected the kit. One
   * that runs counts, too, until it has succeeded.
   */
  failedInstalls?: number | undefined
  /** What the platform knew to run here when it offered the release. Over anything else, it does not install by itself. */
  replaces?: string | null | undefined
  /** What ran when the release was last looked at. Whoever installs it by hand has seen what it changes of that. */
  comparedWith?: string | null | undefined
}

/** How far a release is, for the platform to display. */
export interface Report {
  state: string
  message: string
  appliedReleaseId: string
}

/** What the station keeps of its pairing and of the release that it last heard of. */
interface RemoteData {
  serverUrl?: string | undefined
  /** Headers that somebody has written here by hand, and that are sent with every request. */
  headers?: Record<string, string> | undefined
  stationId?: string | undefined
  name?: string | undefined
  /** The station's token, encrypted in the way that `tokenKind` tells. */
  token?: string | undefined
  tokenKind?: SecretBoxKind | undefined
  etag?: string | undefined
  release?: StoredRelease | undefined
  installedReleaseId?: string | undefined
  installedSite?: string | undefined
  /** The deployment that ran when the platform was last reached; `null`: none. */
  seen?: string | null | undefined
  /** The last report, where the platform did not get it. */
  unreported?: Report | undefined
}

const FILE = 'remote.json'
export const INTERRUPTED = 'The install was interrupted'

export class RemoteRecord {
  readonly #dataDir: string
  readonly #log: (message: string) => void
  readonly #onChange: () => void
  #data: RemoteData
  #isWritten = true
  /** The file was there and could not be read: the pairing in it must not be overwritten. */
  readonly #isUnread: boolean

  constructor(dataDir: string, log: (message: string) => void, onChange: () => void) {
    this.#dataDir = dataDir
    this.#log = log
    this.#onChange = onChange
    const data = readRecord(join(dataDir, FILE), log)
    this.#isUnread = data === undefined
    this.#data = afterInterruption(data ?? {})
  }

  get data(): Readonly<RemoteData> {
    return this.#data
  }

  change(change: RemoteData): void {
    this.#write({ ...this.#data, ...change })
  }

  /** Takes over what has happened already, and cannot be undone by a file that is locked or a disk that is full. */
  note(change: RemoteData): void {
    this.#data = { ...this.#data, ...change }
    this.#isWritten = false
    this.#onChange()
    this.writeNoted()
  }

  /** Writes what could not be written when it was noted. */
  writeNoted(): void {
    if (this.#isWritten) return
    try {
      this.#write(this.#data)
    } catch (error) {
      this.#log(`remote publish: ${FILE} cannot be written (${(error as Error).message})`)
    }
  }

  /** Ends the present pairing, and begins another one where it is given. */
  startOver(
    pairing: Pick<RemoteData, 'serverUrl' | 'stationId' | 'name' | 'token' | 'tokenKind'> = {},
  ): void {
    const { serverUrl, headers, installedReleaseId, installedSite } = this.#data
    this.#write({ serverUrl, headers, installedReleaseId, installedSite, ...pairing })
  }

  #write(data: RemoteData): void {
    if (this.#isUnread) throw new Error(`${FILE} cannot be read. Make it readable, and start Zelmora again.`)
    mkdirSync(this.#dataDir, { recursive: true })
    writePrivateFile(join(this.#dataDir, FILE), JSON.stringify(data, null, 2))
    this.#data = data
    this.#isWritten = true
    this.#onChange()
  }
}

/** Answers `undefined` for a file that is there and cannot be read, which says nothing of what it holds. */
function readRecord(file: string, log: (message: string) => void): RemoteData | undefined {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    log(`remote publish: ${FILE} cannot be read (${(error as Error).message})`)
    return undefined
  }
  try {
    const data: unknown = JSON.parse(text)
    if (isRecord(data)) return data
    throw new Error('not a record')
  } catch (error) {
    log(`remote publish: ${FILE} is damaged (${(error as Error).message})`)
  }
  try {
    // The damaged file may still hold the pairing, which the next change would overwrite.
    keepAsBackup(file, log)
  } catch (error) {
    log(`remote publish: ${FILE} cannot be moved aside (${(error as Error).message})`)
  }
  return {}
}

/**
 * The record after a start: a download or an installation that the end of the application has interrupted has to begin
 * again. Where failures are counted, the engine may have had the kit.
 */
function afterInterruption(data: RemoteData): RemoteData {
  const { release } = data
  if (release?.state === 'downloading' && !release.failedInstalls) return { ...data, etag: undefined }
  if (release?.state !== 'downloading' && release?.state !== 'installing') return data
  return {
    ...data,
    etag: undefined,
    release: { ...release, state: 'failed', message: INTERRUPTED },
    unreported: { state: 'failed', message: INTERRUPTED, appliedReleaseId: release.releaseId },
  }
}
