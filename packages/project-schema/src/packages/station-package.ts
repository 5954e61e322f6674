import { isRecord } from '@zelmora/basics'
import { parseProject } from '../checks/parse-project.ts'
import { filesToProject } from '../folder/project-files.ts'
import type { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import { assetPath } from '../records/styles-and-assets.ts'
import { inflateNatively } from './native-inflate.ts'
import { isSignedBy, keyFingerprint, sha256, signerKey } from './signatures.ts'
import { CREDENTIALS_PATH, PackageCredentials } from './users-file.ts'
import { unpackZip } from './zip-reader.ts'

/** The newest package format that this build reads. */
export const PACKAGE_FORMAT = 3
/** The oldest package format that a station loads: the first one that always brings the station's users. */
const STATION_PACKAGE_FORMAT = 3

const MANIFEST_PATH = 'manifest.json'
const MIB = 2 ** 20

/**
 * The manifest as it stands in the package, where anybody may have written it. Members that are not named here are
 * signed, too, but not read.
 */
interface PackageManifest extends Record<string, unknown> {
  /** "zmproj" */
  format?: unknown
  formatVersion?: unknown
  /** From path to SHA-256, for every file but the manifest itself. */
  files?: unknown
  /** Ed25519, in base64. */
  signature?: unknown
  /** SPKI DER, in base64. */
  publicKey?: unknown
  projectName?: unknown
  created?: unknown
  createdWith?: unknown
}

export interface OpenedPackage {
  /** Present when the document could be read as a project, even one with errors. */
  project?: Project
  problems: ProjectProblem[]
  manifest?: PackageManifest
  /** Whether the files are those that the manifest lists. */
  integrity: 'ok' | 'mismatch' | 'no-manifest'
  signature: 'valid' | 'invalid' | 'unsigned'
  signerFingerprint?: string
  /** The hash of the whole package file. */
  hash: string
  credentials?: PackageCredentials
}

interface PackageFiles {
  texts: Map<string, string>
  assets: Map<string, Uint8Array>
}

function unzipPackage(bytes: Uint8Array): PackageFiles {
  const limits = { entryBytes: 256 * MIB, totalBytes: 512 * MIB, tooLarge: 'package is too large' }
  const files = unpackZip(bytes, limits, inflateNatively)
  const decoder = new TextDecoder()
  const texts = new Map<string, string>()
  const assets = new Map<string, Uint8Array>()
  for (const [path, content] of files) {
    if (path.startsWith('assets/')) assets.set(path, content)
    else texts.set(path, decoder.decode(content))
  }
  return { texts, assets }
}

/**
 * Reads a package and everything that speaks for or against loading it. Throws only for a file that is no package at
 * all: an unreadable archive, manifest or project folder.
 */
export function openPackage(bytes: Uint8Array): OpenedPackage {
  const hash = sha256(bytes)
  const files = unzipPackage(bytes)
  const manifestText = files.texts.get(MANIFEST_PATH)
  files.texts.delete(MANIFEST_PATH)
  const manifest = manifestText ? readManifest(manifestText) : undefined

  const refusal = manifest && manifestProblem(manifest)
  if (refusal) return { problems: [refusal], manifest, integrity: 'ok', signature: 'unsigned', hash }
  const verdicts = manifest
    ? { manifest, integrity: integrityOf(manifest, files), ...signatureOf(manifest) }
    : ({ integrity: 'no-manifest', signature: 'unsigned' } as const)

  const usersText = files.texts.get(CREDENTIALS_PATH)
  files.texts.delete(CREDENTIALS_PATH)
  const { project, problems } = parseProject(filesToProject(files.texts, files.assets))
  const users = readUsersFile(usersText, formatVersionOf(manifest))
  return {
    ...(project && { project }),
    problems: [...problems, ...(project ? assetIntegrity(project) : []), ...users.problems],
    ...verdicts,
    hash,
    ...(users.credentials && { credentials: users.credentials }),
  }
}

function readManifest(text: string): PackageManifest {
  const manifest: unknown = JSON.parse(text)
  if (!isRecord(manifest)) throw new Error('manifest.json is not a package manifest')
  return manifest
}

/** The format of a package. One without a version was built before there were other formats. */
function formatVersionOf(manifest: PackageManifest | undefined): unknown {
  return manifest?.formatVersion ?? 1
}

function manifestProblem({ format, formatVersion }: PackageManifest): ProjectProblem | undefined {
  const refused = (member: string, message: string): ProjectProblem => ({
    severity: 'error',
    path: `manifest.${member}`,
    message,
  })
  if (format !== undefined && format !== 'zmproj') {
    return refused('format', `Not a Zelmora package (format ${JSON.stringify(format)})`)
  }
  if (formatVersion === undefined) return undefined
  if (!Number.isInteger(formatVersion) || Number(formatVersion) < 1) {
    return refused('formatVersion', `Package format ${JSON.stringify(formatVersion)} is not valid`)
  }
  if (Number(formatVersion) > PACKAGE_FORMAT) {
    const message = `Package format ${formatVersion} is newer than this build supports (${PACKAGE_FORMAT}); update Zelmora`
    return refused('formatVersion', message)
  }
  return undefined
}

function integrityOf(manifest: PackageManifest, { texts, assets }: PackageFiles): 'ok' | 'mismatch' {
  if (manifest.files === undefined || manifest.files === null) throw new Error('manifest.json lists no files')
  const listed = new Map<string, unknown>(Object.entries(manifest.files))
  const contents = [...texts, ...assets]
  const isAsListed =
    contents.length === listed.size &&
    contents.every(([path, content]) => listed.get(path) === sha256(content))
  return isAsListed ? 'ok' : 'mismatch'
}

function signatureOf(manifest: PackageManifest): Pick<OpenedPackage, 'signature' | 'signerFingerprint'> {
  if (!manifest.signature || !manifest.publicKey) return { signature: 'unsigned' }
  const key = signerKey(manifest)
  return {
    signature: isSignedBy(key, manifest) ? 'valid' : 'invalid',
    signerFingerprint: keyFingerprint(key),
  }
}

function readUsersFile(
  text: string | undefined,
  formatVersion: unknown,
): { credentials?: PackageCredentials; problems: ProjectProblem[] } {
  const problem = (message: string) => ({
    problems: [{ severity: 'error' as const, path: CREDENTIALS_PATH, message }],
  })
  if (text === undefined) {
    return Number(formatVersion) >= 3 ? problem('The package has no users file') : { problems: [] }
  }
  try {
    return { credentials: PackageCredentials.parse(JSON.parse(text)), problems: [] }
  } catch {
    return problem('The package users file is not valid')
  }
}

/** The assets whose bytes are missing, or are not those that the asset's record describes. */
function assetIntegrity(project: Project): ProjectProblem[] {
  return (project.assets ?? []).flatMap((asset, index): ProjectProblem[] => {
    const path = `assets.${index}`
    const label = `Asset "${asset.name}"`
    if (asset.data === undefined) {
      return [{ severity: 'warning', path, message: `${label}: ${assetPath(asset)} is missing` }]
    }
    const bytes = Buffer.from(asset.data, 'base64')
    if (bytes.length === asset.bytes && sha256(bytes) === asset.sha256) return []
    const message = `${label}: bytes do not match its sha256 (tampered or corrupt)`
    return [{ severity: 'error', path, message }]
  })
}

/** Why a package is too old to be loaded on a station, or null. */
export function packageFormatProblem({ manifest }: OpenedPackage): ProjectProblem | null {
  const version = formatVersionOf(manifest)
  if (typeof version === 'number' && version >= STATION_PACKAGE_FORMAT) return null
  const message = `This package was built by an older Zelmora (format ${JSON.stringify(version)}). Build it again in Zelmora Studio.`
  return { severity: 'error', path: 'manifest.formatVersion', message }
}

/** Why a package was refused by its manifest alone, its files unread and its signature untested, or null. */
export function manifestRefusal({ project, problems }: OpenedPackage): ProjectProblem | null {
  return (!project && problems.find(({ path }) => path.startsWith('manifest.'))) || null
}

/** Why a package that was changed after it was built cannot be loaded, or null. Says nothing against an unsigned one. */
export function packageIntegrityProblem({ integrity, signature }: OpenedPackage): string | null {
  if (integrity === 'mismatch') return 'Package was modified after export (integrity check failed)'
  if (signature === 'invalid') return 'Package signature invalid (modified after export)'
  return null
}
