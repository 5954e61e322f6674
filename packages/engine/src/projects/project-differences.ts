/*
 * Counts for each list of a project how many items were added, removed or changed against the
 * digests of another one. The generators yield after single items, so whoever drives them can do
 * other work in between. Digests of a project are kept by object, so a second comparison with it
 * hashes nothing.
 */
import { stableHash } from '@zelmora/basics'
import type { ItemDifferences, ProjectDifferences } from '@zelmora/plugin-api'
import type { Project } from '@zelmora/project-schema'
import type { Steps } from '../base/slices.ts'

type ComparedList = keyof ProjectDifferences

/**
 * For each list of a project, its items' keys with a hash of each item's content. Two projects are compared by these
 * hashes.
 */
export type ProjectDigests = Record<ComparedList, [key: string, digest: string][]>

/**
 * Shared by all comparisons without a current project, so nothing may be pushed into its arrays.
 */
export const NO_ITEMS: ProjectDigests = { tags: [], screens: [], connections: [], scripts: [] }

const known = new WeakMap<Project, ProjectDigests>()

/** Remembers the hashes that were made when the project was opened, so that they are not made again. */
export function rememberDigests(project: Project, digests: ProjectDigests): void {
  known.set(project, digests)
}

export function* digestsOf(project: Project): Steps<ProjectDigests> {
  const remembered = known.get(project)
  if (remembered) return remembered
  const digests: ProjectDigests = { tags: [], screens: [], connections: [], scripts: [] }
  const { connections, screens, scripts, tags } = project
  // Tags go by name, the other lists by id: a renamed tag counts as one removed and one added.
  for (const tag of tags) yield void digests.tags.push([tag.name, digestOf(tag)])
  for (const [list, items] of Object.entries({ connections, screens, scripts })) {
    for (const item of items) yield void digests[list as ComparedList].push([item.id, digestOf(item)])
  }
  // Reached only after the last item, so an abandoned run leaves no half-filled entry.
  known.set(project, digests)
  return digests
}

function digestOf(item: object): string {
  return stableHash(JSON.stringify(item))
}

export function* differences(current: Project | undefined, next: ProjectDigests): Steps<ProjectDifferences> {
  const before = current ? yield* digestsOf(current) : NO_ITEMS
  return {
    tags: yield* itemDifferences(before.tags, next.tags),
    screens: yield* itemDifferences(before.screens, next.screens),
    connections: yield* itemDifferences(before.connections, next.connections),
    scripts: yield* itemDifferences(before.scripts, next.scripts),
  }
}

function* itemDifferences(
  current: ProjectDigests[ComparedList],
  next: ProjectDigests[ComparedList],
): Steps<ItemDifferences> {
  const before = new Map<string, string>()
  const after = new Map<string, string>()
  for (const [key, digest] of current) yield void before.set(key, digest)
  for (const [key, digest] of next) yield void after.set(key, digest)
  let kept = 0
  let changed = 0
  for (const [key, digest] of after) {
    const earlier = before.get(key)
    if (earlier === undefined) continue
    kept += 1
    if (earlier !== digest) changed += 1
    yield
  }
  // With a, b, c before and b, c, d after, where c differs, kept is 2 and changed 1, which gives 1
  // added and 1 removed.
  return { added: after.size - kept, removed: before.size - kept, changed }
}
