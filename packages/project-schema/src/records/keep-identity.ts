/**
 * Changed copies of records, which are shared and never changed in place. Where nothing changes, the very same record
 * comes back, since the window uses its identity to remember what it has drawn.
 */

export function mapList<Item>(list: Item[], change: (item: Item, index: number) => Item): Item[] {
  let changed: Item[] | undefined
  for (let index = 0; index < list.length; index++) {
    const item = list[index]!
    const next = change(item, index)
    if (next === item) continue
    changed ??= list.slice()
    changed[index] = next
  }
  return changed ?? list
}

export function mapValues<Value>(
  record: Record<string, Value>,
  change: (value: Value, key: string) => Value,
): Record<string, Value> {
  let anyChanged = false
  const entries: [string, Value][] = []
  for (const key of Object.keys(record)) {
    const value = record[key]!
    const next = change(value, key)
    anyChanged ||= next !== value
    entries.push([key, next])
  }
  return anyChanged ? Object.fromEntries(entries) : record
}

/** The record with some fields set. */
export function withFields<Fields extends object>(record: Fields, fields: Partial<Fields>): Fields {
  for (const key in fields) {
    if (fields[key] !== record[key]) return { ...record, ...fields }
  }
  return record
}
