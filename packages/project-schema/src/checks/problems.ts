import type { ProjectProblem } from '../records/project-problem.ts'

export function error(path: string, message: string): ProjectProblem {
  return { severity: 'error', path, message }
}

export function warning(path: string, message: string): ProjectProblem {
  return { severity: 'warning', path, message }
}

/** An error at every key that an earlier item of the list has, too. Items without a key are passed over. */
export function duplicateProblems(
  keys: readonly (string | undefined)[],
  list: string,
  label: string,
): ProjectProblem[] {
  const problems: ProjectProblem[] = []
  const known = new Set<string>()
  for (const [index, key] of keys.entries()) {
    if (key === undefined) continue
    const count = known.size
    if (known.add(key).size === count) {
      problems.push(error(`${list}.${index}`, `Duplicate ${label} "${key}"`))
    }
  }
  return problems
}

/** An error at every key whose file would be that of an earlier key on a system where letter case does not count. */
export function letterCaseProblems(keys: readonly string[], list: string, label: string): ProjectProblem[] {
  const problems: ProjectProblem[] = []
  const firsts = new Map<string, string>()
  for (const [index, key] of keys.entries()) {
    const folded = key.toLowerCase()
    const first = firsts.get(folded) ?? key
    firsts.set(folded, first)
    if (first === key) continue
    const clash = `${label} "${key}" differs from "${first}" only in letter case`
    problems.push(error(`${list}.${index}`, `${clash}; they would overwrite each other on Windows/macOS`))
  }
  return problems
}
