const maps = new WeakMap<object, ReadonlyMap<string, unknown>>()

/**
 * A project's tags by name; of two tags with one name the first. Built once for a list, whoever asks: a list is never
 * changed in place.
 */
export function tagsByName<Tag extends { name: string }>(tags: readonly Tag[]): ReadonlyMap<string, Tag> {
  let map = maps.get(tags) as ReadonlyMap<string, Tag> | undefined
  if (!map) {
    map = new Map(tags.toReversed().map((tag) => [tag.name, tag]))
    maps.set(tags, map)
  }
  return map
}
