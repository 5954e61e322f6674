import type { Element } from '../records/elements.ts'
import { mapList } from '../records/keep-identity.ts'
import type { Project } from '../records/project.ts'
import { resolveString } from '../texts/localized-strings.ts'

/** One element that had to give up its id. */
interface ElementIdRepair {
  /** The path of the element in the document. */
  path: string
  /** "screen <name>" or "component <name>". */
  where: string
  from: string
  to: string
}

/**
 * Gives elements with a repeated id an id of their own. Elements are addressed by id within their screen or component
 * master, so that only the first of two with one id could ever be written or overridden. Layout frames and overrides
 * keep addressing the first.
 */
export function repairDuplicateElementIds(project: Project): {
  project: Project
  repairs: ElementIdRepair[]
} {
  const repairs: ElementIdRepair[] = []
  const repairOwners = <Owner extends { name: string; elements: Element[] }>(
    owners: Owner[],
    list: 'screens' | 'components',
    noun: string,
  ): Owner[] =>
    mapList(owners, (owner, index) => {
      if (!hasDuplicates(owner.elements)) return owner
      const where = `${noun} ${resolveString(project, owner.name)}`
      const elements = repairTree(owner.elements, `${list}.${index}`, where, repairs)
      return { ...owner, elements }
    })
  const screens = repairOwners(project.screens, 'screens', 'screen')
  const components = repairOwners(project.components, 'components', 'component')
  return { project: repairs.length > 0 ? { ...project, screens, components } : project, repairs }
}

/** The longest id has 128 characters: this leaves room for a dash and seven digits. */
const STEM_LENGTH = 120

/** Appends its repairs to `out`. `base` is the path of the screen or component that holds the elements. */
function repairTree(elements: Element[], base: string, where: string, out: ElementIdRepair[]): Element[] {
  const taken = new Set<string>()
  walkIds(elements, (id) => taken.add(id))
  const lastNumbers = new Map<string, number>()
  const freshId = (id: string): string => {
    const stem = id.slice(0, STEM_LENGTH)
    let number = lastNumbers.get(stem) ?? 1
    do number += 1
    while (taken.has(`${stem}-${number}`))
    lastNumbers.set(stem, number)
    taken.add(`${stem}-${number}`)
    return `${stem}-${number}`
  }

  const seen = new Set<string>()
  const repairList = (list: Element[], listPath: string): Element[] =>
    list.map((element, index) => {
      const path = `${listPath}.${index}`
      const id = seen.has(element.id) ? freshId(element.id) : element.id
      if (id !== element.id) out.push({ path, where, from: element.id, to: id })
      seen.add(id)
      const { children } = element
      return { ...element, id, ...(children && { children: repairList(children, `${path}.children`) }) }
    })
  return repairList(elements, `${base}.elements`)
}

/** Visits the id of every element, before those of its children. */
function walkIds(elements: readonly Element[], visit: (id: string) => void): void {
  for (const { id, children } of elements) {
    visit(id)
    if (children) walkIds(children, visit)
  }
}

export function hasDuplicates(elements: readonly Element[]): boolean {
  const ids = new Set<string>()
  let count = 0
  walkIds(elements, (id) => {
    ids.add(id)
    count += 1
  })
  return ids.size < count
}
