import { stableHash } from './basics/stable-hash.ts'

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
