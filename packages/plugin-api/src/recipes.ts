import type { TagValue } from './values.ts'

/** A recipe as it is kept, by the station or in a project database. */
export interface RecipeRecord {
  typeId: string
  name: string
  /** Counts the saves of the name; always 1 in a database. */
  version: number
  /** By field id. */
  values: Record<string, number>
  /** Milliseconds since 1970; 0 in a database. */
  ts: number
  /** Who saved the recipe: "project" when it came with the project, and empty in a database. */
  user: string
}

/** One field of a recipe beside the process. */
export interface CompareField {
  tag: string
  label: string
  /** Absent when the record has no value for the field. */
  recipe?: number | undefined
  /** Absent when the tag holds no number. */
  live?: number | undefined
  /** Live minus recipe. */
  delta?: number | undefined
  ok: boolean
  error?: string | undefined
}

export interface CompareResult {
  name: string
  version: number
  /** Every field matches. */
  ok: boolean
  fields: CompareField[]
}

/** How the load of one field went. */
export interface RecipeLoadField {
  tag: string
  ok: boolean
  error?: string | undefined
  /** Ties the field's audit row to the load. */
  correlationId?: string | undefined
  /** What the tag held after the load; absent when the type does not ask for the check. */
  readback?: TagValue | undefined
}

export interface RecipeLoadResult {
  /** Every field was written and, where the type asks for it, read back. */
  ok: boolean
  /** False when a field was not found at its value afterwards. */
  verified: boolean
  results: RecipeLoadField[]
  version: number
}
