/** The schema of this model. Older documents are brought up to it when they are loaded. */
export const SCHEMA_VERSION = '1.20.0'

/** The contract version of this runtime, compared with a project's `minRuntime`. */
const RUNTIME_VERSION = '1.1.0'

/** The lowest `minRuntime` that the migration to schema 1.4 leaves in a document. */
export const RUNTIME_1_4 = '1.0.0'

/** Negative, zero or positive as `a` is lower than, equal to or higher than `b`. */
export function compareVersions(a: string, b: string): number {
  const left = versionNumbers(a)
  const right = versionNumbers(b)
  for (let index = 0; index < 3; index += 1) {
    const difference = left[index]! - right[index]!
    if (difference !== 0) return difference
  }
  return 0
}

/** Why this runtime is too old for the project, or `undefined`. */
export function minRuntimeProblem(
  minRuntime: string | undefined,
  runtime = RUNTIME_VERSION,
): string | undefined {
  if (!minRuntime || compareVersions(minRuntime, runtime) <= 0) return undefined
  return `Project needs Runtime ≥ ${minRuntime} (this Runtime is ${runtime}); update the Runtime first`
}

function versionNumbers(version: string): [number, number, number] {
  const pieces = version.split(/[-+]/, 1)[0]!.split('.')
  const numberAt = (index: number) => Number(/^\d+/.exec(pieces[index] ?? '')?.[0] ?? 0)
  return [numberAt(0), numberAt(1), numberAt(2)]
}
