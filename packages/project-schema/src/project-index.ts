import type { Component } from './records/elements.ts'
import type { StringEntry } from './records/project.ts'
import type { Screen } from './records/screens.ts'
import type { Asset } from './records/styles-and-assets.ts'

/**
 * Finds the records of a project's lists by id. The map of a list is built once, on the first question, and lives as
 * long as the list; it cannot grow stale, since documents are never changed in place. Of two records with one id the
 * first is found.
 */
function finderById<Item extends { id: string }>() {
  const maps = new WeakMap<readonly Item[], Map<string, Item>>()
  return (list: readonly Item[] | undefined, id: string | undefined): Item | undefined => {
    if (!list || id === undefined) return undefined
    let map = maps.get(list)
    if (!map) {
      map = new Map()
      for (const item of list) if (!map.has(item.id)) map.set(item.id, item)
      maps.set(list, map)
    }
    return map.get(id)
  }
}

export const componentById = finderById<Component>()
export const screenById = finderById<Screen>()
export const assetById = finderById<Asset>()
export const stringById = finderById<StringEntry>()
