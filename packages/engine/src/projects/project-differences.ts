import type { ItemDifferences, ProjectDifferences } from '@zelmora/plugin-api'
import { type Project, stableHash } from '@zelmora/project-schema'
import type { Steps } from '../base/slices.ts'

/** Of one list: from an item's key to a hash of all that it says. */
type Digests = [key: string, digest: string][]

/** Stands for a project where two are compared. */
export type ProjectDigests = Record<keyof ProjectDifferences, Digests>

export function digestsOf(project: Project | undefined): ProjectDigests {
  const byId = (items: readonly { id: string }[] = []): Digests =>
    items.map((item) => [item.id, digestOf(item)])
  return {
    tags: project?.tags.map((tag) => [tag.name, digestOf(tag)]) ?? [],
    screens: byId(project?.screens),
    connections: byId(project?.connections),
    scripts: byId(project?.scripts),
  }
}

function digestOf(item: object): string {
  return stableHash(JSON.stringify(item))
}

export function* differences(current: Project | undefined, next: ProjectDigests): Steps<ProjectDifferences> {
  const byId = ({ id }: { id: string }) => id
  return {
    tags: yield* itemDifferences(current?.tags, next.tags, ({ name }) => name),
    screens: yield* itemDifferences(current?.screens, next.screens, byId),
    connections: yield* itemDifferences(current?.connections, next.connections, byId),
    scripts: yield* itemDifferences(current?.scripts, next.scripts, byId),
  }
}

function* itemDifferences<Item extends object>(
  current: readonly Item[] = [],
  next: Digests,
  keyOf: (item: Item) => string,
): Steps<ItemDifferences> {
  const before = new Map<string, Item>()
  const after = new Map<string, string>()
  for (const item of current) yield void before.set(keyOf(item), item)
  for (const [key, digest] of next) yield void after.set(key, digest)
  let kept = 0
  let changed = 0
  for (const [key, digest] of after) {
    const item = before.get(key)
    if (!item) continue
    kept += 1
    if (digestOf(item) !== digest) changed += 1
    yield
  }
  return { added: after.size - kept, removed: before.size - kept, changed }
}
