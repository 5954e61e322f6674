import { bytesToBase64 } from '@zelmora/basics'
import type { KitInspection } from '@zelmora/plugin-api'
import { KIT_SECRETS_MAX_BYTES, peekKitRelease, peekSecretsRelease, slugify } from '@zelmora/project-schema'
import type { IncomingFile, SecretsFile } from '../../../shared/host-api.ts'
import {
  isKit,
  isKitOrPackage,
  isPasswordsFile,
  KIT_MAX_BYTES,
  OPEN_THE_KIT,
  TOO_LARGE,
} from '../../../shared/package-files.ts'

/** A package or kit for the deploy dialog, wherever it came from. */
export type OpenedFile = IncomingFile

export type DroppedFile = Pick<File, 'name' | 'size' | 'arrayBuffer' | 'text'>

/** The one package or kit among the files, with the passwords file of its release. Fails with the text to show. */
export async function readDropped(files: readonly DroppedFile[]): Promise<OpenedFile> {
  const [file, ...others] = files.filter(({ name }) => isKitOrPackage(name))
  if (!file) {
    throw new Error(
      files.some(({ name }) => isPasswordsFile(name))
        ? OPEN_THE_KIT
        : 'Drop a Zelmora deploy kit (.zmdeploy) or package (.zmproj).',
    )
  }
  if (others.length > 0) throw new Error('Drop one deploy kit at a time.')
  if (file.size > KIT_MAX_BYTES) {
    throw new Error(TOO_LARGE)
  }
  const bytes = new Uint8Array(await file.arrayBuffer())
  const releaseId = isKit(file.name) ? peekKitRelease(bytes)?.releaseId : undefined
  const secrets = releaseId ? await findSecrets(files, releaseId) : undefined
  return { name: file.name, data: bytesToBase64(bytes), ...(secrets && { secrets }) }
}

/** Finds the passwords file by the release that it names, since browsers rename copies. */
async function findSecrets(
  files: readonly DroppedFile[],
  releaseId: string,
): Promise<SecretsFile | undefined> {
  for (const file of files) {
    if (!isPasswordsFile(file.name) || file.size > KIT_SECRETS_MAX_BYTES) continue
    const text = await file.text().catch(() => '')
    if (peekSecretsRelease(text)?.releaseId === releaseId) return { name: file.name, text }
  }
  return undefined
}

/**
 * The path of the row in the kit that this station most likely is; empty when the engineer has to choose. A station
 * with a label gets only the row of that label: with the row of another station, it would write to that one's machines.
 */
export function preselectStation(
  { ownSite, stations }: Pick<KitInspection, 'ownSite' | 'stations'>,
  hostname: string | undefined,
): string {
  if (ownSite) return stations.find(({ site }) => site === ownSite)?.path ?? ''
  const host = hostname?.trim() ?? ''
  const names = [host, host.split('.')[0]!].filter(isTelling).map(slugOf)
  const named = stations.find(({ site }) => isTelling(site) && names.includes(slugOf(site)))
  if (named) return named.path
  return ownSite === undefined && stations.length === 1 ? stations[0]!.path : ''
}

/** Whether a slug tells this name from others. All names without such characters have the same slug. */
const isTelling = (name: string) => /[a-z\d]/i.test(name)
const slugOf = (name: string) => slugify(name).toLowerCase()
