import type { Component } from './elements.ts'
import type { StringEntry } from './project.ts'
import type { Screen } from './screens.ts'
import type { Asset } from './styles-and-assets.ts'

/**
 * Finds the records of a project's lists by id or by name. The map of a list is built at the first question, and lives
 * as long as the list. It cannot go stale, since documents are never changed in place. Of two records with one key, the
 * first is found.
 */
function indexedBy<Key extends 'id' | 'name'>(key: Key) {
  const maps = new WeakMap<object, ReadonlyMap<string, unknown>>()
  return <Item extends Record<Key, string>>(list: readonly Item[]): ReadonlyMap<string, Item> => {
    let map = maps.get(list) as ReadonlyMap<string, Item> | undefined
    if (!map) {
      map = new Map(list.toReversed().map((item) => [item[key], item]))
      maps.set(list, map)
    }
    return map
  }
}

const recordsById = indexedBy('id')
/** Tags, variables or style tokens. */
export const recordsByName = indexedBy('name')

function findById<Item extends { id: string }>(
  list: readonly Item[] | undefined,
  id: string | undefined,
): Item | undefined {
  return list && id !== undefined ? recordsById(list).get(id) : undefined
}

export const componentById = findById<Component>
export const screenById = findById<Screen>
export const assetById = findById<Asset>
export const stringById = findById<StringEntry>
