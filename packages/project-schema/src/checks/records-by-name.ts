const maps = new WeakMap<object, ReadonlyMap<string, unknown>>()

/**
 * The tags or variables of a list by name; of two with one name the first. Built once for a list, whoever asks: a list is
 * never changed in place.
 */
export function recordsByName<Item extends { name: string }>(
  list: readonly Item[],
): ReadonlyMap<string, Item> {
  let map = maps.get(list) as ReadonlyMap<string, Item> | undefined
  if (!map) {
    map = new Map(list.toReversed().map((item) => [item.name, item]))
    maps.set(list, map)
  }
  return map
}
