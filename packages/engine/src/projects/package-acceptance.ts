import {
  CREDENTIALS_PATH,
  engineerSignInProblem,
  NO_ENGINEER_CREDENTIAL,
  ownValue,
  type ProjectProblem,
} from '@zelmora/project-schema'
import { manifestRefusal, type OpenedPackage } from '@zelmora/project-schema/node'

/** Why a station does not trust a package, or null. Unlike a reader of packages, it runs none that is unsigned. */
export function packageTrustProblem(pkg: OpenedPackage): string | null {
  const refusal = manifestRefusal(pkg)
  // Nothing else of such a package was looked at, so that the verdicts below say nothing about it.
  if (refusal) return refusal.message
  if (pkg.integrity === 'no-manifest') {
    return 'Package has no manifest: it was not exported from Zelmora Studio'
  }
  if (pkg.integrity === 'mismatch') return 'Package was modified after export (integrity check failed)'
  if (pkg.signature === 'unsigned') return 'Package is not signed: export it from Zelmora Studio'
  return pkg.signature === 'valid' ? null : 'Package signature invalid (modified after export)'
}

/** A release without an engineer who can sign in would be the station's last one. */
export function credentialProblems({ project, credentials }: OpenedPackage): ProjectProblem[] {
  if (!project || !credentials) return []
  const hasPassword = (userName: string) => Boolean(ownValue(credentials.users, userName)?.password)
  const message = engineerSignInProblem(project, hasPassword)
  return message ? [{ severity: 'error', path: CREDENTIALS_PATH, message }] : []
}

/** The code of a refusal for this problem: clients help with the missing engineer. */
export function refusalCode({ path, message }: ProjectProblem): 'no_engineer_credential' | 'not_deployable' {
  const isNoEngineer = path === CREDENTIALS_PATH && message === NO_ENGINEER_CREDENTIAL
  return isNoEngineer ? 'no_engineer_credential' : 'not_deployable'
}
