import * as z from 'zod'
import { listZip } from './zip-reader.ts'

/** The largest passwords file that a kit holds, or that is picked up beside one. */
export const KIT_SECRETS_MAX_BYTES = 65_536

export const RELEASE_ENTRY = 'release.json'
const RELEASE_MAX_BYTES = 1_048_576

const MANIFEST_ENTRY = 'manifest.json'
const PROJECT_ENTRY = 'project.json'
/** The largest file that is looked into. A manifest lists every file of the package. */
const PEEKED_MAX_BYTES = 16 * 2 ** 20

/** Which release a kit or passwords file says it belongs to. */
export const ReleaseHeader = z.object({
  format: z.literal('zmrelease'),
  v: z.number(),
  releaseId: z.string(),
  projectId: z.string(),
  projectName: z.string(),
  projectVersion: z.string(),
})
type KitRelease = Omit<z.infer<typeof ReleaseHeader>, 'format'>

const SecretsHeader = z.object({
  format: z.literal('zmsecrets'),
  projectId: z.string(),
  releaseId: z.string(),
})

/** The release that a kit names, by which its passwords file is found. Nothing is verified. */
export function peekKitRelease(bytes: Uint8Array): KitRelease | null {
  try {
    const entry = listZip(bytes).findLast(({ name }) => name === RELEASE_ENTRY)
    if (!entry || entry.size > RELEASE_MAX_BYTES) return null
    const { format: _format, ...release } = ReleaseHeader.parse(
      JSON.parse(new TextDecoder().decode(entry.read())),
    )
    return release
  } catch {
    return null
  }
}

/** Which release a passwords file says it belongs to. Nothing is verified or decrypted. */
export function peekSecretsRelease(text: string): { projectId: string; releaseId: string } | null {
  if (text.length > KIT_SECRETS_MAX_BYTES) return null
  try {
    const { projectId, releaseId } = SecretsHeader.parse(JSON.parse(text))
    return { projectId, releaseId }
  } catch {
    return null
  }
}

/** The project's name as a package's manifest gives it. Nothing is verified. */
export function peekPackageName(bytes: Uint8Array): string | null {
  return peekText(bytes, MANIFEST_ENTRY, 'projectName')
}

/** The version that the author gave the project in a package. Nothing is verified. */
export function peekPackageVersion(bytes: Uint8Array): string | null {
  return peekText(bytes, PROJECT_ENTRY, 'version')
}

function peekText(bytes: Uint8Array, file: string, member: string): string | null {
  try {
    const entry = listZip(bytes).findLast(({ name }) => name === file)
    if (!entry || entry.size > PEEKED_MAX_BYTES) return null
    const text = JSON.parse(new TextDecoder().decode(entry.read()))[member]
    return typeof text === 'string' ? text : null
  } catch {
    return null
  }
}
