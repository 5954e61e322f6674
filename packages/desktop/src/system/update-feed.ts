import { createHash, createPublicKey, randomUUID, verify } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import {
  chmod,
  copyFile,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  statfs,
  writeFile,
} from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fetchFromOrigin } from './origin-fetch.ts'

export interface UpdateFeedOptions {
  currentVersion: string
  /** PEM texts. Where there are any, one of them must have signed every feed. */
  publicKeys: readonly string[]
  /** Where a download waits for its installation. */
  folder: string
  /** The program file that an update replaces; only an AppImage is one. */
  program: string | undefined
  fetch?: typeof fetch
}

interface FeedAddress {
  url: string
  /** Headers that are sent to the feed's own origin alone. */
  headers?: Record<string, string> | undefined
}

export interface Update {
  version: string
  file: string
  /** In base64. */
  sha512: string
  /** In bytes. */
  size: number
  /** When the version was released, in ISO 8601. */
  made?: string | undefined
  /** Whether the version was installed here before, and somebody went back to the program before it. */
  takenBack: boolean
}

/** So much of the disk a download leaves free for the station. */
const ROOM_KEPT_BYTES = 100 * 2 ** 20
/** The file with the version that was installed last. */
const INSTALLED_FILE = 'installed-version'

const NO_PROGRAM = 'Not running from an installed AppImage (updates apply to installed builds)'
const MAX_MANIFEST_BYTES = 64 * 1024

/**
 * Finds, loads and installs new versions of the application. A feed is a folder of static files on a web server: a
 * manifest, beside it "<manifest>.sig" with a base64 Ed25519 signature over its exact bytes, and the programs.
 */
export class UpdateFeed {
  readonly #options: UpdateFeedOptions
  readonly #fetch: typeof fetch
  #feed: FeedAddress | undefined

  constructor(options: UpdateFeedOptions) {
    this.#options = options
    this.#fetch = options.fetch ?? fetch
  }

  setFeed(feed: FeedAddress): void {
    this.#feed = { ...feed, url: feed.url.replace(/\/*$/, '/') }
  }

  /** Answers a newer version, or `undefined`. */
  async check(signal?: AbortSignal): Promise<Update | undefined> {
    const { currentVersion, publicKeys } = this.#options
    const manifest = manifestName()
    const [content, signature] = await Promise.all([
      this.#read(manifest, signal),
      publicKeys.length > 0 ? this.#read(`${manifest}.sig`, signal) : undefined,
    ])
    if (signature && !isSigned(content, signature, publicKeys)) {
      throw new Error('The update feed is not signed by the maker of this application')
    }
    const update = parseManifest(content.toString('utf8'))
    if (!isNewer(update.version, currentVersion)) return undefined
    const installed = await readFile(join(this.#options.folder, INSTALLED_FILE), 'utf8').catch(
      () => undefined,
    )
    return { ...update, takenBack: installed === update.version }
  }

  async download(update: Update, onProgress: (percent: number) => void, signal?: AbortSignal): Promise<void> {
    if (!this.#options.program) throw new Error(NO_PROGRAM)
    const file = this.#downloadedFile(update)
    if (existsSync(file) && (await sha512Of(file)) === update.sha512) return
    await this.#forgetOthers()
    // Room for two copies, since the installation makes another one.
    await requireRoom(this.#options.folder, update.size * 2)
    const response = await this.#request(update.file, signal)
    // Each attempt has a file of its own: a download that was given up may still write to its file.
    const part = `${file}.${randomUUID()}.part`
    const handle = await open(part, 'wx', 0o600)
    try {
      let received = 0
      for await (const bytes of response.body ?? []) {
        received += bytes.length
        if (received > update.size) throw new Error('The update is larger than its feed says')
        await handle.write(bytes)
        onProgress((received / update.size) * 100)
      }
      await handle.sync()
    } finally {
      await handle.close()
    }
    await this.#requireContent(part, update)
    await rename(part, file)
  }

  /**
   * Puts the downloaded program in the place of the running one, which goes on until it ends. The old program stays
   * beside it as "<program>.previous", in place of any earlier one, in case that the new one does not start.
   */
  async install(update: Update): Promise<string> {
    const { program } = this.#options
    if (!program) throw new Error(NO_PROGRAM)
    const beside = `${program}.new`
    const previous = `${program}.previous`
    const kept = `${previous}.new`
    try {
      await requireRoom(dirname(program), update.size)
      await copyFile(this.#downloadedFile(update), beside)
      await chmod(beside, 0o755)
      // Checks the copy that will run, since the download may have lain there for days.
      await this.#requireContent(beside, update)
      const handle = await open(beside, 'r+')
      await handle.sync().finally(() => handle.close())
      // Keeps the old program under a second name, which takes no room. So its own name is never missing.
      await rm(kept, { force: true })
      // Where the file system has no second names, the program is copied.
      await link(program, kept).catch(() => copyFile(program, kept))
      await rename(kept, previous)
      await writeFile(join(this.#options.folder, INSTALLED_FILE), update.version)
      await rename(beside, program)
    } finally {
      await rm(beside, { force: true })
      // This may be half a copy on a full disk, or a second name of the same file.
      await rm(kept, { force: true })
    }
    await this.#forgetOthers()
    return program
  }

  #downloadedFile({ version }: Update): string {
    return join(this.#options.folder, `update-${version}`)
  }

  async #forgetOthers(): Promise<void> {
    const { folder } = this.#options
    await mkdir(folder, { recursive: true, mode: 0o700 })
    for (const name of await readdir(folder)) {
      if (name.startsWith('update-')) await rm(join(folder, name), { force: true })
    }
  }

  async #requireContent(file: string, { sha512 }: Update): Promise<void> {
    if ((await sha512Of(file)) === sha512) return
    await rm(file, { force: true })
    throw new Error('The update is not what its feed describes')
  }

  async #read(name: string, signal?: AbortSignal): Promise<Buffer> {
    const response = await this.#request(name, signal)
    const parts: Uint8Array[] = []
    let length = 0
    for await (const bytes of response.body ?? []) {
      length += bytes.length
      if (length > MAX_MANIFEST_BYTES) throw new Error('The update feed is damaged')
      parts.push(bytes)
    }
    return Buffer.concat(parts)
  }

  async #request(name: string, signal?: AbortSignal): Promise<Response> {
    if (!this.#feed) throw new Error('No update feed is set')
    const feed = new URL(this.#feed.url)
    const url = new URL(name, feed)
    const headers = url.origin === feed.origin ? (this.#feed.headers ?? {}) : {}
    const request = { headers, ...(signal && { signal }) }
    const response = await fetchFromOrigin(this.#fetch, url, request, ({ protocol }) => {
      if (this.#options.publicKeys.length === 0 && protocol !== 'https:') {
        throw new Error('Without an update key, updates come over https only')
      }
    })
    if (response.ok) return response
    await response.body?.cancel()
    throw new Error(`HTTP ${response.status}`)
  }
}

async function requireRoom(folder: string, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize - bytes < ROOM_KEPT_BYTES) throw new Error('The disk has no room for the update')
}

function manifestName(): string {
  if (process.platform === 'win32') return 'latest.yml'
  if (process.platform === 'darwin') return 'latest-mac.yml'
  return process.arch === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml'
}

function isSigned(content: Buffer, signature: Buffer, publicKeys: readonly string[]): boolean {
  const bytes = Buffer.from(signature.toString('utf8').trim(), 'base64')
  return publicKeys.some((key) => verify(null, content, createPublicKey(key), bytes))
}

/** Reads the few lines that matter of a manifest in YAML: the version and the list of files. */
function parseManifest(text: string): Omit<Update, 'takenBack'> {
  const version = /^version: *['"]?([^\s'"]+)/m.exec(text)?.[1]
  const list = /^files:[^\n]*\n((?:[ -][^\n]*(?:\n|$))*)/m.exec(text)?.[1] ?? ''
  const files = list.split(/^ *- /m).map((entry) => {
    const value = (name: string) =>
      new RegExp(`^ *${name}: *(.+?) *$`, 'm').exec(entry)?.[1]?.replace(/^(['"])(.*)\1$/, '$2')
    return { file: value('url'), sha512: value('sha512'), size: Number(value('size')) }
  })
  const found = files.find(({ file }) => file && (process.platform !== 'linux' || file.endsWith('.AppImage')))
  if (!version || !/^[\w.+-]+$/.test(version) || !found?.file || !found.sha512 || !(found.size > 0)) {
    throw new Error('The update feed is damaged')
  }
  const made = /^releaseDate: *['"]?([^\s'"]+)/m.exec(text)?.[1]
  return { version, file: found.file, sha512: found.sha512, size: found.size, made }
}

/** Whether a version is newer. One with a suffix is a trial, which no station takes by itself. */
export function isNewer(version: string, current: string): boolean {
  if (!/^\d+\.\d+\.\d+$/.test(version)) return false
  const numbers = (text: string) => text.split(/[.+-]/, 3).map(Number)
  const [offered, running] = [numbers(version), numbers(current)]
  const index = offered.findIndex((number, position) => number !== running[position])
  // The numbers are the same: a trial comes before the version that it tries out.
  return index < 0 ? current.includes('-') : offered[index]! > running[index]!
}

async function sha512Of(file: string): Promise<string> {
  const hash = createHash('sha512')
  for await (const bytes of createReadStream(file)) hash.update(bytes)
  return hash.digest('base64')
}
