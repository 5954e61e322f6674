import { constants, statSync } from 'node:fs'
import { type FileHandle, open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { KIT_SECRETS_MAX_BYTES, peekKitRelease, peekSecretsRelease } from '@zelmora/project-schema'
import type { SecretsFile } from '../shared/host-api.ts'
import {
  isKit,
  isKitOrPackage,
  isPasswordsFile,
  KIT_MAX_BYTES,
  OPEN_THE_KIT,
  TOO_LARGE,
} from '../shared/package-files.ts'

/** Packages, kits and tables from the system's file manager, the command line and the open dialog. */

const INCOMING_TTL_MS = 600_000
const CSV_MAX_BYTES = 64 * 2 ** 20

const NOT_A_PACKAGE = 'Open a Zelmora deploy kit (.zmdeploy) or package (.zmproj).'
const PASSWORDS_TOO_LARGE = 'That passwords file is too large.'
const CSV_TOO_LARGE = 'That CSV file is too large.'

/** The packages and kits that a command line names, each once. */
export function filesFromArgv(
  argv: readonly string[],
  cwd: string,
  { resolve = path.resolve, isFile = isRegularFile } = {},
): string[] {
  const files = new Set<string>()
  argv.forEach((argument, index) => {
    if (!isFileArgument(argument, index, argv)) return
    const file = resolve(cwd, argument)
    if (isFile(file)) files.add(file)
  })
  return [...files]
}

export function isFileArgument(argument: string, index: number, argv: readonly string[]): boolean {
  return !argument.startsWith('-') && argv[index - 1] !== '--site' && isKitOrPackage(argument)
}

function isRegularFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() === true
}

/** A file as it goes to the window, which gets the bytes as base64 text. */
interface ReadFile {
  name: string
  data: Uint8Array
  secrets?: SecretsFile
}

/** Reads a package, or a kit with the passwords file of its release. Nothing is verified: the engine does that. */
export async function readKit(file: string): Promise<ReadFile> {
  const name = path.basename(file)
  if (isPasswordsFile(name)) throw new Error(OPEN_THE_KIT)
  if (!isKitOrPackage(name)) throw new Error(NOT_A_PACKAGE)
  const data = await readLimited(file, KIT_MAX_BYTES, { otherKind: NOT_A_PACKAGE, tooLarge: TOO_LARGE })
  const release = isKit(name) ? peekKitRelease(data) : null
  const secrets = release && (await findSecretsFor(file, release.releaseId))
  return { name, data, ...(secrets && { secrets }) }
}

export async function readPasswordsFile(file: string): Promise<SecretsFile> {
  const refusals = { otherKind: 'That is not a file.', tooLarge: PASSWORDS_TOO_LARGE }
  const content = await readLimited(file, KIT_SECRETS_MAX_BYTES, refusals)
  return { name: path.basename(file), text: content.toString('utf8') }
}

/** Reads a table as bytes, since the window knows what to say of a character set that it cannot read. */
export async function readCsvFile(file: string): Promise<ReadFile> {
  const refusals = { otherKind: 'That is not a file.', tooLarge: CSV_TOO_LARGE }
  return { name: path.basename(file), data: await readLimited(file, CSV_MAX_BYTES, refusals) }
}

/** Finds the passwords file beside a kit by the release that it names, since browsers rename the files they save. */
async function findSecretsFor(kitFile: string, releaseId: string): Promise<SecretsFile | undefined> {
  if (!releaseId) return undefined
  const folder = path.dirname(kitFile)
  const names = await readdir(folder).catch(() => [])
  const found: { file: SecretsFile; modified: number }[] = []
  for (const name of names.filter(isPasswordsFile)) {
    try {
      const file = await readPasswordsFile(path.join(folder, name))
      if (peekSecretsRelease(file.text)?.releaseId !== releaseId) continue
      found.push({ file, modified: (await stat(path.join(folder, name))).mtimeMs })
    } catch {
      // A file that cannot be read is not the one that is looked for.
    }
  }
  const namedAsKit = `${path.parse(kitFile).name}.zmsecrets`.toLowerCase()
  const isNamedAsKit = ({ name }: SecretsFile) => name.toLowerCase() === namedAsKit
  found.sort((a, b) => Number(isNamedAsKit(b.file)) - Number(isNamedAsKit(a.file)) || b.modified - a.modified)
  return found[0]?.file
}

/**
 * Reads a file within its limits. It is opened only once, so that nobody can exchange it between the check and the
 * reading.
 */
async function readLimited(
  file: string,
  limit: number,
  refusals: { otherKind: string; tooLarge: string },
): Promise<Buffer> {
  // Opening a pipe would otherwise wait for its other end.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const info = await handle.stat()
    if (!info.isFile()) throw new Error(refusals.otherKind)
    if (info.size > limit) throw new Error(refusals.tooLarge)
    return await readBytes(handle, info.size)
  } finally {
    await handle.close()
  }
}

async function readBytes(handle: FileHandle, size: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(size)
  let length = 0
  while (length < size) {
    const { bytesRead } = await handle.read(bytes, length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return bytes.subarray(0, length)
}

/** The one file that the system handed over last, until the window takes it or its time is over. */
export class IncomingSlot {
  readonly #now: () => number
  #pending: { file: string; since: number } | undefined

  constructor(now: () => number = Date.now) {
    this.#now = now
  }

  put(file: string): void {
    this.#pending = { file, since: this.#now() }
  }

  peek(): string | undefined {
    if (this.#pending && this.#now() - this.#pending.since > INCOMING_TTL_MS) this.#pending = undefined
    return this.#pending?.file
  }

  take(): string | undefined {
    const file = this.peek()
    this.#pending = undefined
    return file
  }
}
