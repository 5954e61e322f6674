/*
 * Collects the faults in a project's TypeDefs and TypeInstances: repeated ids and prefixes,
 * instances that name an unknown TypeDef, and faulty fields. Each TypeDef's fields go through
 * fieldProblems, which calls itself for the children of a struct. The path grows by one step per
 * level, so a fault in a nested field is reported at a place such as typeDefs.0.fields.2.fields.1.
 */
import type { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { TypeDefField } from '../records/type-definitions.ts'
import { duplicateProblems, error } from './problems.ts'

/**
 * A project without typeDefs or typeInstances counts as one with empty lists.
 */
export function typeDefinitionProblems({ typeDefs = [], typeInstances = [] }: Project): ProjectProblem[] {
  const typeIds = typeDefs.map(({ id }) => id)
  const instanceIds = typeInstances.map(({ id }) => id)
  const prefixes = typeInstances.map(({ prefix }) => prefix)
  const known = new Set(typeIds)
  return [
    ...duplicateProblems(typeIds, 'typeDefs', 'TypeDef id'),
    ...typeDefs.flatMap(({ name, fields }, index) => fieldProblems(fields, `typeDefs.${index}.fields`, name)),
    ...duplicateProblems(instanceIds, 'typeInstances', 'TypeInstance id'),
    ...duplicateProblems(prefixes, 'typeInstances', 'TypeInstance prefix'),
    ...typeInstances.flatMap(({ prefix, typeDefId }, index) => {
      if (known.has(typeDefId)) return []
      const fault = `Instance "${prefix}" references unknown TypeDef "${typeDefId}"`
      return [error(`typeInstances.${index}.typeDefId`, fault)]
    }),
  ]
}

function fieldProblems(
  fields: readonly TypeDefField[],
  listPath: string,
  typeName: string,
): ProjectProblem[] {
  // Each call has its own set, so a name must be unique among siblings but may recur at another
  // depth or in another struct.
  const names = new Set<string>()
  return fields.flatMap(({ name, kind, fields: children = [], enumValues = [] }, index) => {
    const path = `${listPath}.${index}`
    const problems: ProjectProblem[] = []
    const report = (text: string) => problems.push(error(path, `TypeDef ${typeName}: ${text}`))
    if (names.has(name)) report(`duplicate field "${name}"`)
    names.add(name)
    if (kind === 'struct' && children.length === 0) report(`struct "${name}" needs child fields`)
    if (kind === 'enum' && enumValues.length === 0) report(`enum "${name}" needs enumValues`)
    // A struct's own problems come before those of its children.
    return kind === 'struct'
      ? [...problems, ...fieldProblems(children, `${path}.fields`, typeName)]
      : problems
  })
}
