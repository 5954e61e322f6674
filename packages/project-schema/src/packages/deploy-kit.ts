import { isRecord } from '@zelmora/basics'
import * as z from 'zod'
import type { Project } from '../records/project.ts'
import { parseSiteConfig, type SiteConfig } from '../site/site-file.ts'
import { inflateNatively } from './native-inflate.ts'
import { KIT_SECRETS_MAX_BYTES, RELEASE_ENTRY, ReleaseHeader } from './release-peek.ts'
import { isSignedBy, sha256, signerKey } from './signatures.ts'
import {
  manifestRefusal,
  type OpenedPackage,
  openPackage,
  packageFormatProblem,
  packageIntegrityProblem,
} from './station-package.ts'
import { listZip, unpackZip } from './zip-reader.ts'

/** The newest and the oldest kit format that a station takes. */
export const DEPLOY_KIT_FORMAT = 2

/** The passwords file of the release: encrypted for its stations, and so outside the signature. */
export const KIT_SECRETS_ENTRY = 'secrets.zmsecrets'
const CHECKSUMS_ENTRY = 'SHA256SUMS'

const MAX_ENTRY = 256 * 2 ** 20

export const ReleaseManifest = ReleaseHeader.extend({
  notes: z.string().optional().catch(undefined),
  created: z.string().optional().catch(undefined),
})
export type ReleaseManifest = z.infer<typeof ReleaseManifest>

interface SiteFile {
  /** The path of the file in the kit. */
  path: string
  /** The file's text. */
  json: string
  config: SiteConfig
}

/** A station that the release was built for, with its site file. */
interface KitSite extends SiteFile {
  /** The station's label. */
  site: string
}

export interface AcceptedDeployKit {
  ok: true
  release: ReleaseManifest
  pkg: OpenedPackage
  packageBytes: Uint8Array
  sites: KitSite[]
  /** The passwords file of the release, unread. */
  secretsText?: string
}

interface RefusedDeployKit {
  ok: false
  reason: string
  /** Present as far as the kit could be read. */
  release?: ReleaseManifest
  pkg?: OpenedPackage
  sites: []
}

export type OpenedDeployKit = AcceptedDeployKit | RefusedDeployKit

type KitFiles = ReadonlyMap<string, Uint8Array>
type Document = Record<string, unknown>

/** Whether a file is a deploy kit and not a package. Nothing is unpacked. */
export function isDeployKit(bytes: Uint8Array): boolean {
  try {
    return listZip(bytes).some(({ name }) => name === RELEASE_ENTRY)
  } catch {
    return false
  }
}

/** Verifies a kit whole. Throws only when the package inside is no package at all. */
export function openDeployKit(bytes: Uint8Array): OpenedDeployKit {
  let files: KitFiles
  try {
    const limits = { entryBytes: MAX_ENTRY, totalBytes: MAX_ENTRY, tooLarge: 'kit is too large' }
    files = unpackZip(bytes, limits, inflateNatively)
  } catch (error) {
    return refused(`Not a Zelmora deploy kit (${(error as Error).message})`)
  }
  const releaseFile = files.get(RELEASE_ENTRY)
  if (!releaseFile) return refused('Not a Zelmora deploy kit (release.json missing)')
  let document: unknown
  try {
    document = JSON.parse(textOf(releaseFile))
  } catch {
    return refused('release.json is not valid JSON')
  }
  if (!isRecord(document) || document.format !== 'zmrelease') return refused(NOT_A_RELEASE)
  const formatReason = formatProblem(document.v)
  if (formatReason) return refused(formatReason)
  const parsed = ReleaseManifest.safeParse(document)
  if (!parsed.success) return refused(NOT_A_RELEASE)

  const release = parsed.data
  const listed = new Map(isRecord(document.files) ? Object.entries(document.files) : [])
  const filesReason = signatureProblem(document) ?? filesProblem(files, listed)
  if (filesReason) return refused(filesReason, { release })
  const packagePath = listedPath(document.package, listed)
  if (packagePath === null) return refused('release.json package hash mismatch', { release })

  const packageBytes = files.get(packagePath)!
  const pkg = openPackage(packageBytes)
  const packageReason =
    manifestRefusal(pkg)?.message ?? packageFormatProblem(pkg)?.message ?? packageIntegrityProblem(pkg)
  if (packageReason) return refused(packageReason, { release, pkg })
  if (pkg.manifest?.publicKey !== document.publicKey) {
    return refused('Package and release are signed by different keys', { release })
  }
  const { project } = pkg
  if (!project) return refused('Package does not contain a valid project', { release, pkg })

  if (!Array.isArray(document.stations)) return refused('release.json has no station list', { release })
  const sites: KitSite[] = []
  for (const station of document.stations as unknown[]) {
    const path = listedPath(station, listed)
    if (!isRecord(station) || typeof station.site !== 'string' || !path?.startsWith('sites/')) {
      const shown = JSON.stringify(isRecord(station) ? station.path : undefined)
      return refused(`Station entry ${shown} does not match the kit`, { release })
    }
    sites.push({ site: station.site, ...readSiteFile(path, files, project) })
  }
  const secrets = files.get(KIT_SECRETS_ENTRY)
  return { ok: true, release, pkg, packageBytes, sites, ...(secrets && { secretsText: textOf(secrets) }) }
}

const NOT_A_RELEASE = 'release.json is not a Zelmora release'

function refused(reason: string, known: Pick<RefusedDeployKit, 'release' | 'pkg'> = {}): RefusedDeployKit {
  return { ok: false, reason, ...known, sites: [] }
}

function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes)
}

function formatProblem(version: unknown): string | null {
  const shown = JSON.stringify(version)
  if (typeof version !== 'number' || version > DEPLOY_KIT_FORMAT) {
    return `Deploy kit format ${shown} is newer than this Runtime supports; update Zelmora Runtime`
  }
  if (version < DEPLOY_KIT_FORMAT) {
    return `This deploy kit was built by an older Zelmora (format ${shown}). Build it again in Zelmora Studio.`
  }
  return null
}

function signatureProblem(document: Document): string | null {
  if (!document.signature || !document.publicKey) return 'Deploy kit is not signed'
  try {
    if (isSignedBy(signerKey(document), document)) return null
  } catch {
    // An unreadable key counts as an invalid signature.
  }
  return 'Deploy kit signature invalid (release.json was modified)'
}

/** Why the files of a kit are not exactly those that the signed release lists, or `null`. */
function filesProblem(files: KitFiles, listed: ReadonlyMap<string, unknown>): string | null {
  if (listed.has(KIT_SECRETS_ENTRY)) return 'Deploy kit lists its passwords file; build it again'
  for (const [name, content] of files) {
    if (name === RELEASE_ENTRY || name === CHECKSUMS_ENTRY) continue
    if (name === KIT_SECRETS_ENTRY) {
      if (content.length > KIT_SECRETS_MAX_BYTES) return 'The passwords file in the kit is too large'
    } else if (!listed.has(name)) {
      return `Unexpected file in the kit: ${name}`
    }
  }
  for (const [name, hash] of listed) {
    const content = files.get(name)
    if (!content) return `File missing from the kit: ${name}`
    if (sha256(content) !== hash) return `File modified after export: ${name}`
  }
  return null
}

/** Reads a site file. Its faults do not refuse the kit: they stay in its `config`. */
function readSiteFile(path: string, files: KitFiles, project: Project): SiteFile {
  const json = textOf(files.get(path)!)
  return { path, json, config: parseSiteConfig(json, project, path) }
}

/** The path of an entry {path, sha256} when the kit lists that file with that hash, else null. */
function listedPath(entry: unknown, listed: ReadonlyMap<string, unknown>): string | null {
  if (!isRecord(entry) || typeof entry.path !== 'string' || !listed.has(entry.path)) return null
  return listed.get(entry.path) === entry.sha256 ? entry.path : null
}
