import { recordsByName } from '../records/project-index.ts'
import type { Tag } from '../records/tags.ts'

const TAG_READ = /\btags?(?:\.(?:read|quality))?\(\s*['"]([^'"]+)['"]\s*\)/g

/** The tags that an expression reads by a literal name, each once, in order of first appearance. */
export function tagReads(code: string): string[] {
  return [...new Set(Array.from(code.matchAll(TAG_READ), (match) => match[1]!))]
}

/** The connections that a tag's value comes from: its own, or those of all tags from which it is calculated. */
export function connectionsOf(tag: string, tags: readonly Pick<Tag, 'name' | 'source'>[]): Set<string> {
  const connections = new Set<string>()
  // The set grows during this loop, which then also visits the added names.
  const names = new Set([tag])
  for (const name of names) {
    const source = recordsByName(tags).get(name)?.source
    if (source?.type === 'device') connections.add(source.connectionId)
    if (source?.type === 'expression') for (const read of tagReads(source.expr)) names.add(read)
  }
  return connections
}
