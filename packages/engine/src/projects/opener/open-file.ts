import { readFileSync } from 'node:fs'
import { messageOf } from '@zelmora/basics'
import { writeDurably } from '@zelmora/basics/node'
import type { Inspect, KitStation } from '@zelmora/plugin-api'
import {
  type PackageCredentials,
  type Project,
  type ProjectProblem,
  packageUsers,
  rolePermissions,
} from '@zelmora/project-schema'
import {
  type AcceptedDeployKit,
  isDeployKit,
  type OpenedDeployKit,
  type OpenedPackage,
  openDeployKit,
  openPackage,
  packageFormatProblem,
  parseProject,
  type ReleaseManifest,
  sha256,
} from '@zelmora/project-schema/node'
import { RpcError } from '../../base/errors.ts'
import { atOnce } from '../../base/slices.ts'
import {
  credentialProblems,
  deployRefusal,
  packageTrustProblem,
  type Refusal,
  resumeRefusal,
  rollbackRefusal,
} from '../package-acceptance.ts'
import { digestsOf, NO_ITEMS, type ProjectDigests } from '../project-differences.ts'
import { type SiteValues, siteValuesOf } from '../site-changes.ts'

/** A file of the kind "any" is opened as a kit when it holds a release, and else as a package. */
export type FileKind = 'package' | 'kit' | 'any'

export type OpenRequest =
  | { for: 'inspection'; kind: FileKind }
  /** A package that can be accepted is written to the path `received`. `station` chooses a kit's site file. */
  | { for: 'deploy'; kind: FileKind; received: string; station?: string | undefined }
  /** A stored package, which the opening process reads itself, in `timeMs` at the most. */
  | { for: 'rollback' | 'resume'; path: string; timeMs: number }
  /** The text of a project document. */
  | { for: 'preview' }

/**
 * Whether the station has run the package before. Such a package is no stranger's file: its project must come back,
 * however much memory and time that takes.
 */
export function isOwnPackage(
  request: OpenRequest,
): request is Extract<OpenRequest, { for: 'rollback' | 'resume' }> {
  return request.for === 'resume' || request.for === 'rollback'
}

/** A stored package could not be read, which says nothing of what it holds. */
export class PackageUnread extends RpcError {
  constructor(message: string) {
    super('not_deployable', message)
  }
}

function readStored(path: string): Uint8Array {
  try {
    return readFileSync(path)
  } catch (error) {
    throw new PackageUnread(`The package could not be read this time: ${messageOf(error)}. Try again.`)
  }
}

export interface OpenedFile {
  /** What an inspection tells of the file on any station. */
  facts: Omit<Inspect, 'diff' | 'kit' | 'replaces' | 'sameAsCurrent'>
  /** For the comparison with the running project; absent where there is nothing to compare. */
  digests?: ProjectDigests
  /** Why no station runs the package. */
  refusal?: Refusal | undefined
  kit?: OpenedKit
  /** This and the project are present only for a package that is to run. */
  credentials?: PackageCredentials | undefined
  project?: Project | undefined
  /** Why the package could not be written to its place. */
  stagingError?: string
}

export interface OpenedKit {
  /** Why the kit is refused. */
  reason?: string | undefined
  release?: ReleaseManifest | undefined
  stations: OpenedStation[]
  /** The text of the chosen station's site file; absent when the kit has none. */
  site?: { text: string } | { refusal: Refusal } | undefined
  secretsText?: string | undefined
}

interface OpenedStation extends Omit<KitStation, 'changes' | 'undoesCorrection'> {
  values: SiteValues
}

export interface OpenedDocument {
  problems: ProjectProblem[]
  hash: string
  project?: Project | undefined
}

export function openFile(request: OpenRequest, bytes: Uint8Array): OpenedFile | OpenedDocument {
  switch (request.for) {
    case 'preview': {
      const text = new TextDecoder().decode(bytes)
      return { ...parseProject(JSON.parse(text)), hash: sha256(text) }
    }
    case 'rollback':
    case 'resume': {
      const pkg = openPackage(readStored(request.path))
      const refusal = request.for === 'resume' ? resumeRefusal(pkg) : rollbackRefusal(pkg)
      return { facts: factsOf(pkg), refusal, ...(!refusal && runnable(pkg)) }
    }
    case 'inspection':
    case 'deploy':
      return isKit(request.kind, bytes) ? openKit(request, bytes) : openPlain(request, bytes)
  }
}

function isKit(kind: FileKind, bytes: Uint8Array): boolean {
  return kind === 'any' ? isDeployKit(bytes) : kind === 'kit'
}

type FromOutside = Extract<OpenRequest, { for: 'inspection' | 'deploy' }>

function openPlain(request: FromOutside, bytes: Uint8Array, pkg = openPackage(bytes)): OpenedFile {
  const facts = factsOf(pkg)
  const opened: OpenedFile = { facts, digests: pkg.project ? atOnce(digestsOf(pkg.project)) : NO_ITEMS }
  if (request.for === 'inspection') return opened
  const refusal = deployRefusal(pkg, facts)
  if (refusal) return { ...opened, refusal }
  try {
    writeDurably(request.received, bytes)
  } catch (error) {
    opened.stagingError = messageOf(error)
  }
  return { ...opened, ...runnable(pkg) }
}

function openKit(request: FromOutside, bytes: Uint8Array): OpenedFile {
  const kit = verifiedKit(bytes)
  const { release } = kit
  const opened: OpenedKit = {
    release,
    stations: kit.sites.map(({ config, path, site }) => ({
      path,
      site,
      errors: config.issues.filter(({ severity }) => severity === 'error').length,
      values: siteValuesOf((kit.ok && kit.pkg.project) || { variables: [] }, config),
    })),
  }
  if (kit.ok) {
    const site = request.for === 'deploy' ? siteFileFor(kit, request.station) : undefined
    return {
      ...openPlain(request, kit.packageBytes, kit.pkg),
      kit: { ...opened, site, secretsText: kit.secretsText },
    }
  }
  const facts: OpenedFile['facts'] = {
    name: release?.projectName,
    id: release?.projectId,
    hash: sha256(bytes),
    integrity: 'mismatch',
    signature: 'invalid',
    created: release?.created,
    problems: [{ severity: 'error', path: 'kit', message: kit.reason }],
    deployable: false,
    accounts: { total: 0, canSignIn: 0, engineers: 0 },
  }
  return { facts, kit: { ...opened, reason: kit.reason } }
}

/** Opens a kit. A kit whose package is no package at all is refused like any other. */
function verifiedKit(bytes: Uint8Array): OpenedDeployKit {
  try {
    return openDeployKit(bytes)
  } catch (error) {
    return { ok: false, reason: messageOf(error), sites: [] }
  }
}

/** The site file for a station, which is named by its file in the kit or by its label. */
function siteFileFor({ sites }: AcceptedDeployKit, station: string | undefined): OpenedKit['site'] {
  if (sites.length === 0) return undefined
  const chosen = sites.find(({ path }) => path === station) ?? sites.find(({ site }) => site === station)
  if (!chosen) {
    const message = station
      ? `Station ${station} is not in this deploy kit`
      : 'Choose the station this Runtime is'
    return { refusal: { code: 'invalid', message } }
  }
  const error = chosen.config.issues.find(({ severity }) => severity === 'error')
  if (!error) return { text: chosen.json }
  const message = `site.json for ${chosen.site} has errors: ${error.message}`
  return { refusal: { code: 'not_deployable', message } }
}

function runnable({ credentials, project }: OpenedPackage): Pick<OpenedFile, 'credentials' | 'project'> {
  return { credentials, project }
}

function factsOf(pkg: OpenedPackage): OpenedFile['facts'] {
  const { hash, integrity, manifest, project, signature, signerFingerprint } = pkg
  const tooOld = packageFormatProblem(pkg)
  const problems = [...pkg.problems, ...(tooOld ? [tooOld] : []), ...credentialProblems(pkg)]
  const hasErrors = problems.some(({ severity }) => severity === 'error')
  return {
    name: project?.name ?? textOrNone(manifest?.projectName),
    id: project?.id,
    hash,
    integrity,
    signature,
    signerFingerprint,
    created: textOrNone(manifest?.created),
    createdWith: textOrNone(manifest?.createdWith),
    problems,
    deployable: project !== undefined && packageTrustProblem(pkg) === null && !hasErrors,
    accounts: accountCounts(pkg),
  }
}

function accountCounts(pkg: OpenedPackage): Inspect['accounts'] {
  const { credentials, project } = pkg
  if (!project) return { total: 0, canSignIn: 0, engineers: 0 }
  const credentialOf = new Map(Object.entries(credentials?.users ?? {}))
  const users = packageUsers(project)
  const canSignIn = users.filter(({ username }) => {
    const credential = credentialOf.get(username)
    return credential?.password || credential?.pin
  })
  const engineers = users.filter(
    ({ roles, username }) =>
      credentialOf.get(username)?.password && rolePermissions(project, roles).includes('engineer'),
  )
  return { total: users.length, canSignIn: canSignIn.length, engineers: engineers.length }
}

function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}
