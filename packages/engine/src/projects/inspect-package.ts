import type {
  Inspect,
  ItemDifferences,
  KitInspection,
  ProjectDifferences,
  SecretsVerdict,
} from '@zelmora/plugin-api'
import { type Project, packageUsers, rolePermissions, SecretsError } from '@zelmora/project-schema'
import {
  inspectSecrets,
  type OpenedDeployKit,
  type OpenedPackage,
  openDeployKit,
  openPackage,
  packageFormatProblem,
  type ReleaseManifest,
  sha256,
} from '@zelmora/project-schema/node'
import { messageOf } from '../base/errors.ts'
import { KEYCHAIN_UNAVAILABLE } from '../keys/data-key.ts'
import type { StationKeys } from '../keys/station-keys.ts'
import { credentialProblems, packageTrustProblem } from './package-acceptance.ts'
import type { ProjectState } from './project-state.ts'

export interface InspectionParts {
  state: Pick<ProjectState, 'project' | 'hash'>
  keys: Pick<StationKeys, 'sealKey' | 'secrets'>
}

/** What a deploy of the package would do here. */
export function inspectOpenedPackage({ state }: Pick<InspectionParts, 'state'>, pkg: OpenedPackage): Inspect {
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
    diff: differences(state.project, project),
    sameAsCurrent: hash === state.hash,
  }
}

export function inspectPlainPackage(parts: InspectionParts, bytes: Uint8Array): Inspect {
  return inspectOpenedPackage(parts, openPackage(bytes))
}

/** A passwords file given beside the kit goes before the kit's own. */
export function inspectKit(parts: InspectionParts, bytes: Uint8Array, passwordsFile?: string): Inspect {
  const opened = openKit(bytes)
  const { release } = opened
  const secretsText = passwordsFile ?? (opened.ok ? opened.secretsText : undefined)
  const kit: KitInspection = {
    ok: opened.ok,
    reason: opened.ok ? undefined : opened.reason,
    releaseId: release?.releaseId,
    version: release?.projectVersion,
    notes: release?.notes,
    created: release?.created,
    stations: opened.sites.map(({ config, path, site }) => ({
      path,
      site,
      errors: config.issues.filter(({ severity }) => severity === 'error').length,
    })),
    secrets: secretsText === undefined ? null : inspectSecretsFor(parts, release, secretsText),
    secretsSource: secretsText === undefined ? null : passwordsFile === undefined ? 'kit' : 'file',
  }
  if (opened.ok) return { ...inspectOpenedPackage(parts, opened.pkg), kit }
  return {
    name: release?.projectName,
    id: release?.projectId,
    hash: sha256(bytes),
    integrity: 'mismatch',
    signature: 'invalid',
    created: release?.created,
    problems: [{ severity: 'error', path: 'kit', message: opened.reason }],
    deployable: false,
    accounts: { total: 0, canSignIn: 0, engineers: 0 },
    diff: differences(undefined, undefined),
    sameAsCurrent: false,
    kit,
  }
}

/** Opens a kit; one whose package is no package at all is refused like any other. */
export function openKit(bytes: Uint8Array): OpenedDeployKit {
  try {
    return openDeployKit(bytes)
  } catch (error) {
    return { ok: false, reason: messageOf(error), sites: [] }
  }
}

function inspectSecretsFor(
  { keys }: Pick<InspectionParts, 'keys'>,
  release: ReleaseManifest | undefined,
  text: string,
): SecretsVerdict {
  try {
    const { projectId, refs, releaseId, unlock } = inspectSecrets(text, {
      fingerprint: keys.sealKey?.fingerprint,
    })
    const refused = (code: SecretsVerdict['code'], reason: string) => ({
      ok: false,
      code,
      reason,
      refs,
      unlock,
    })
    if (release && (projectId !== release.projectId || releaseId !== release.releaseId)) {
      const { code, message } = new SecretsError('secrets_mismatch')
      return refused(code, message)
    }
    if (!keys.secrets.available) return refused('secrets_unavailable', KEYCHAIN_UNAVAILABLE)
    if (unlock === 'locked') {
      const { code, message } = new SecretsError('secrets_locked')
      return refused(code, message)
    }
    return { ok: true, refs, unlock }
  } catch (error) {
    const { code, message } = error instanceof SecretsError ? error : new SecretsError('secrets_invalid')
    return { ok: false, code, reason: message, refs: [], unlock: 'locked' }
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

function differences(current: Project | undefined, next: Project | undefined): ProjectDifferences {
  const byId = ({ id }: { id: string }) => id
  return {
    tags: itemDifferences(current?.tags, next?.tags, ({ name }) => name),
    screens: itemDifferences(current?.screens, next?.screens, byId),
    connections: itemDifferences(current?.connections, next?.connections, byId),
    scripts: itemDifferences(current?.scripts, next?.scripts, byId),
  }
}

function itemDifferences<Item>(
  current: readonly Item[] = [],
  next: readonly Item[] = [],
  keyOf: (item: Item) => string,
): ItemDifferences {
  const before = new Map(current.map((item) => [keyOf(item), item]))
  const after = new Map(next.map((item) => [keyOf(item), item]))
  const kept = [...after].filter(([key]) => before.has(key))
  return {
    added: after.size - kept.length,
    removed: before.size - kept.length,
    changed: kept.filter(([key, item]) => JSON.stringify(before.get(key)) !== JSON.stringify(item)).length,
  }
}

function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}
