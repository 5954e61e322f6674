import { isRecord, stableHash } from '@zelmora/basics'
import { type JsonRecord, mapRecords, recordsOf, textOf, withChanges } from './untyped-document.ts'

/** To 1.17: recipe fields have ids of their own, and records hold their values by field, no longer by tag. */
export function migrate26to27(project: JsonRecord): JsonRecord {
  return withChanges(project, { recipeTypes: mapRecords(project.recipeTypes, normalizeRecipeType) })
}

function normalizeRecipeType(recipeType: JsonRecord): JsonRecord {
  const stored = recipeType.fields
  if (!Array.isArray(stored)) return recipeType
  const typeId = textOf(recipeType.id)
  const used = new Set(
    recordsOf(stored)
      .map(({ id }) => id)
      .filter(isId),
  )
  const fields = mapRecords(stored, (field, index) => {
    if (isId(field.id)) return field
    const id = allocRecipeFieldId(typeId, index, textOf(field.tag), used)
    used.add(id)
    return withChanges(field, { id })
  })
  const records = mapRecords(recipeType.records, (record) =>
    isRecord(record.values)
      ? withChanges(record, { values: rekeyRecipeValues(fields, record.values) })
      : record,
  )
  return withChanges(recipeType, { fields, records })
}

/**
 * The id of a recipe field that has none: the same type, position and tag always give the same id, so that a document
 * migrated twice keeps its recipes. `used` holds the ids already taken in the type; the caller adds the new one.
 */
export function allocRecipeFieldId(
  typeId: string | undefined,
  index: number,
  tag: string | undefined,
  used: ReadonlySet<string>,
): string {
  const base = `rf-${stableHash(`${typeId ?? ''}\0${index}\0${tag ?? ''}`).slice(0, 12)}`
  if (!used.has(base)) return base
  let copy = 2
  while (used.has(`${base}-${copy}`)) copy += 1
  return `${base}-${copy}`
}

function isId(id: unknown): id is string {
  return typeof id === 'string' && id !== ''
}

/** The values under their fields' ids; the very same record when they already are. */
function rekeyRecipeValues(fields: unknown, values: JsonRecord): JsonRecord {
  const renamed = recordsOf(fields).flatMap(({ id, tag }) =>
    typeof id === 'string' && typeof tag === 'string' ? [{ id, tag }] : [],
  )
  const ids = new Set(renamed.map(({ id }) => id))
  const rekeyed = new Map(Object.entries(values))
  let isChanged = false
  for (const { id, tag } of renamed) {
    if (id === tag || rekeyed.has(id) || !Object.hasOwn(values, tag)) continue
    rekeyed.set(id, values[tag])
    isChanged = true
  }
  for (const { id, tag } of renamed) {
    // A key that is also the id of a field belongs to that field.
    if (!ids.has(tag) && rekeyed.has(id) && rekeyed.delete(tag)) isChanged = true
  }
  return isChanged ? Object.fromEntries(rekeyed) : values
}
