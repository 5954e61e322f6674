import { ownValue } from '@zelmora/basics'
import type { CompareField, CompareResult, RecipeLoadResult } from '@zelmora/plugin-api'
import {
  fullNumber,
  type Project,
  type RecipeField,
  type RecipeType,
  type TagMeaning,
  tagLimits,
  tagMeaning,
  tighterLimits,
  ungrouped,
} from '@zelmora/project-schema'

/** By field id. */
export type Values = Readonly<Record<string, number>>

/** The tag that a field writes to, and what the tag means. */
export interface FieldTag {
  tag: string
  meaning: TagMeaning | undefined
}

export function fieldTag(project: Project, { tag }: Pick<RecipeField, 'tag'>): FieldTag {
  return { tag, meaning: tagMeaning(project, tag) }
}

/** A field takes only what its tag takes, too. */
export function withTagLimits(type: RecipeType, project: Project): RecipeType {
  const tags = new Map(project.tags.map((tag) => [tag.name, tag]))
  const fields = type.fields.map((field) => {
    const tag = tags.get(field.tag)
    return tag ? { ...field, ...tighterLimits(field, tagLimits(tag)) } : field
  })
  return { ...type, fields }
}

/** What the process answered, and the values of the record that it speaks of. */
export type RecipeResult = { values: Values } & (
  | { kind: 'load'; answer: RecipeLoadResult }
  | { kind: 'compare'; answer: CompareResult }
)

export function fieldBad({ id, min, max }: RecipeField, draft: Values): boolean {
  const value = ownValue(draft, id)
  if (value === undefined) return false
  return (min !== undefined && value < min) || (max !== undefined && value > max)
}

/** What the process answered for a field. */
export function fieldOutcome(
  { tag }: RecipeField,
  { kind, answer }: RecipeResult,
  locale?: string,
): { ok: boolean; text: string } {
  const text = (value: unknown) =>
    typeof value === 'number' ? fullNumber(value, locale) : String(value ?? '')
  if (kind === 'load') {
    const entry = answer.results.find((result) => result.tag === tag)
    if (!entry?.ok) return { ok: false, text: entry?.error ?? '' }
    return { ok: true, text: `verified ${text(entry.readback)}` }
  }
  const entry = answer.fields.find((field) => field.tag === tag)
  if (!entry) return { ok: false, text: '' }
  const { ok, live } = entry
  return { ok, text: ok ? `live ${text(live)}` : comparedFault(entry, locale) }
}

/** The engine writes numbers with a decimal point in every language. */
export function comparedFault({ delta, error = '' }: CompareField, locale: string | undefined): string {
  return error.replace(String(delta), ungrouped(String(delta), locale))
}
