import { createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { unzipSync, zipSync } from 'fflate'
import type * as z from 'zod'
import { projectAssetFiles, projectToFiles } from '../src/folder/project-files.ts'
import { SCHEMA_VERSION } from '../src/migrations/versions.ts'
import { DEPLOY_KIT_FORMAT, KIT_SECRETS_ENTRY } from '../src/packages/deploy-kit.ts'
import { canonical, sha256 } from '../src/packages/signatures.ts'
import { PACKAGE_FORMAT } from '../src/packages/station-package.ts'
import { CREDENTIALS_PATH, type PackageCredentials } from '../src/packages/users-file.ts'
import { Project } from '../src/records/project.ts'
import type { SeedUser } from '../src/records/station-settings.ts'

/** A project as its author writes it: whatever has a default may be left out, the schema version too. */
export type ProjectDocument = Omit<z.input<typeof Project>, 'schemaVersion'> & { schemaVersion?: string }

/** A user of a project. Packages take Argon2id hashes in place of the password and PIN: see `hashUsers`. */
export interface PackedUser extends SeedUser {
  password?: string
  pin?: string
}

export type FileContent = string | Uint8Array

/** An Ed25519 key to sign packages and kits with. */
export function newSigner(): KeyObject {
  return generateKeyPairSync('ed25519').privateKey
}

/** Replaces the users' passwords and PINs by their hashes. */
export function hashUsers(
  users: readonly PackedUser[],
  hash: (secret: string) => Promise<string>,
): Promise<PackedUser[]> {
  return Promise.all(
    users.map(async ({ password, pin, ...user }) => ({
      ...user,
      ...(password && { password: await hash(password) }),
      ...(pin && { pin: await hash(pin) }),
    })),
  )
}

/** A signed package of the project, whose station accounts are the given users. */
export function packProject(
  document: ProjectDocument,
  users: readonly PackedUser[],
  signer: KeyObject,
): Uint8Array {
  return packFiles(projectPackageFiles(document, users), signer, { projectName: document.name })
}

/** The files of a package by path, all but its manifest. */
export function projectPackageFiles(
  document: ProjectDocument,
  users: readonly PackedUser[],
): Map<string, FileContent> {
  const seedUsers = users.map(({ password: _password, pin: _pin, ...user }) => user)
  const settings = { ...document.settings, seedUsers }
  const project = Project.parse({ schemaVersion: SCHEMA_VERSION, ...document, settings })
  const credentials: PackageCredentials = {
    format: 'zmcredentials',
    v: 1,
    users: Object.fromEntries(users.map(({ username, password, pin }) => [username, { password, pin }])),
  }
  return new Map<string, FileContent>([
    ...projectToFiles(project),
    ...projectAssetFiles(project),
    [CREDENTIALS_PATH, JSON.stringify(credentials)],
  ])
}

/** A package of these files. `members` are added to the manifest, or replace its own. */
export function packFiles(
  files: ReadonlyMap<string, FileContent>,
  signer: KeyObject | null,
  members: Record<string, unknown> = {},
): Uint8Array {
  const manifest = { format: 'zmproj', formatVersion: PACKAGE_FORMAT, files: hashesOf(files), ...members }
  const signed = signer ? signedBy(signer, manifest) : manifest
  return zipFiles([['manifest.json', JSON.stringify(signed)], ...files])
}

export interface KitContents {
  packageBytes: Uint8Array
  signer: KeyObject
  releaseId?: string
  /** The stations, each with its label and the content of its site file. */
  sites?: readonly { site: string; config: unknown }[]
  /** The text of the release's passwords file. */
  secretsText?: string
  /** Members that are added to the release, or take the place of its own. */
  members?: Record<string, unknown>
}

/** A signed deploy kit. The site file of its first station is "sites/1.json", of the second "sites/2.json". */
export function packKit(contents: KitContents): Uint8Array {
  const { packageBytes, signer, releaseId = 'release-1', sites = [], secretsText, members } = contents
  const { id, name, version = '1' } = projectIn(packageBytes)
  const siteFiles = sites.map(
    ({ config }, index) => [`sites/${index + 1}.json`, JSON.stringify(config)] as const,
  )
  const files = new Map<string, FileContent>([['project.zmproj', packageBytes], ...siteFiles])
  const release = {
    format: 'zmrelease',
    v: DEPLOY_KIT_FORMAT,
    releaseId,
    projectId: id,
    projectName: name,
    projectVersion: version,
    files: hashesOf(files),
    package: { path: 'project.zmproj', sha256: sha256(packageBytes) },
    stations: siteFiles.map(([path, text], index) => ({
      site: sites[index]!.site,
      path,
      sha256: sha256(text),
    })),
    ...members,
  }
  return zipFiles([
    ['release.json', JSON.stringify(signedBy(signer, release))],
    ...files,
    ...(secretsText === undefined ? [] : [[KIT_SECRETS_ENTRY, secretsText] as const]),
  ])
}

function projectIn(packageBytes: Uint8Array): Project {
  return JSON.parse(new TextDecoder().decode(unzipSync(packageBytes)['project.json']))
}

/** Adds the signature and the key to check it with. */
export function signedBy(signer: KeyObject, document: Record<string, unknown>): Record<string, unknown> {
  const signature = sign(null, Buffer.from(canonical(document)), signer).toString('base64')
  const publicKey = createPublicKey(signer).export({ format: 'der', type: 'spki' }).toString('base64')
  return { ...document, signature, publicKey }
}

function hashesOf(files: Iterable<readonly [string, FileContent]>): Record<string, string> {
  return Object.fromEntries(Array.from(files, ([path, content]) => [path, sha256(content)]))
}

/** The same files always give the same archive. */
export function zipFiles(files: Iterable<readonly [string, FileContent]>): Uint8Array {
  const entries = Array.from(files, ([path, content]) => [path, Buffer.from(content as string)])
  return zipSync(Object.fromEntries(entries), { mtime: new Date(2025, 0, 1) })
}
