import { ownValue } from '@zelmora/basics'
import {
  CREDENTIALS_PATH,
  engineerSignInProblem,
  NO_ENGINEER_CREDENTIAL,
  type ProjectProblem,
} from '@zelmora/project-schema'
import { manifestRefusal, type OpenedPackage, packageFormatProblem } from '@zelmora/project-schema/node'

/**
 * Why a station does not trust a package, or `null`. Other readers of packages accept unsigned ones, a station does
 * not.
 */
export function packageTrustProblem(pkg: OpenedPackage): string | null {
  const refusal = manifestRefusal(pkg)
  // Nothing else of a refused package was looked at, so that the checks below would tell nothing.
  if (refusal) return refusal.message
  if (pkg.integrity === 'no-manifest') {
    return 'Package has no manifest: it was not exported from Zelmora Studio'
  }
  if (pkg.integrity === 'mismatch') return 'Package was modified after export (integrity check failed)'
  if (pkg.signature === 'unsigned') return 'Package is not signed: export it from Zelmora Studio'
  return pkg.signature === 'valid' ? null : 'Package signature invalid (modified after export)'
}

/** Refuses a package without an engineer who can sign in: nobody could deploy another one after it. */
export function credentialProblems({ project, credentials }: OpenedPackage): ProjectProblem[] {
  if (!project || !credentials) return []
  const hasPassword = (userName: string) => Boolean(ownValue(credentials.users, userName)?.password)
  const message = engineerSignInProblem(project, hasPassword)
  return message ? [{ severity: 'error', path: CREDENTIALS_PATH, message }] : []
}

/** The code and text that a client gets. */
export interface Refusal {
  code: 'invalid' | 'no_engineer_credential' | 'not_deployable'
  message: string
}

/** The missing engineer has a code of his own, since clients help to add one. */
function refusalFor({ path, message }: ProjectProblem, text = message): Refusal {
  const isNoEngineer = path === CREDENTIALS_PATH && message === NO_ENGINEER_CREDENTIAL
  return { code: isNoEngineer ? 'no_engineer_credential' : 'not_deployable', message: text }
}

/** Why a package is not deployed. Any error in its project is a reason. */
export function deployRefusal(
  pkg: OpenedPackage,
  { deployable, problems }: { deployable: boolean; problems: readonly ProjectProblem[] },
): Refusal | undefined {
  if (deployable) return undefined
  const distrust = packageTrustProblem(pkg)
  if (distrust !== null) return { code: 'not_deployable', message: `Refused: ${distrust}` }
  const [first, ...others] = problems.filter(({ severity }) => severity === 'error')
  if (!first) return { code: 'not_deployable', message: 'Project has errors' }
  const more = others.length > 0 ? ` (+${others.length} more error${others.length > 1 ? 's' : ''})` : ''
  return refusalFor(first, first.message + more)
}

/** Why the station does not go back to a stored package. It ran before, so errors in its project do not count. */
export function rollbackRefusal(pkg: OpenedPackage): Refusal | undefined {
  if (!pkg.project && !manifestRefusal(pkg)) return { code: 'invalid', message: 'package invalid' }
  const distrust = packageTrustProblem(pkg)
  if (distrust !== null) return { code: 'not_deployable', message: `Refused: ${distrust}` }
  const problem =
    packageFormatProblem(pkg) ??
    pkg.problems.find(({ path }) => path === CREDENTIALS_PATH) ??
    credentialProblems(pkg)[0]
  return problem && refusalFor(problem, `Refused: ${problem.message}`)
}

/** Why the station does not start with the package that it ran before. */
export function resumeRefusal(pkg: OpenedPackage): Refusal | undefined {
  const distrust = packageTrustProblem(pkg)
  if (distrust !== null) return { code: 'not_deployable', message: distrust }
  const problem = packageFormatProblem(pkg) ?? credentialProblems(pkg)[0]
  return problem && refusalFor(problem)
}
