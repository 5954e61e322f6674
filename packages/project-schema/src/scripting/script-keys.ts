/** What values a script may give a property. */
export type ScriptKeyDef =
  | { kind: 'bool' | 'color' | 'text' }
  | { kind: 'number'; min?: number; max?: number; int?: true }
  | { kind: 'select'; options: readonly string[] }

/**
 * Maps a key, as a script names it, to the values it takes.
 */
export type ScriptKeys = Readonly<Record<string, ScriptKeyDef>>

export const bool: ScriptKeyDef = { kind: 'bool' }
export const color: ScriptKeyDef = { kind: 'color' }
export const text: ScriptKeyDef = { kind: 'text' }
export const number: ScriptKeyDef = { kind: 'number' }
/**
 * With no `max` given, the check treats the upper bound as infinite.
 */
export const atLeast = (min: number): ScriptKeyDef => ({ kind: 'number', min })
export const between = (min: number, max: number): ScriptKeyDef => ({ kind: 'number', min, max })
/**
 * Both bounds are allowed values; `int` additionally refuses fractions, such as 450.5 between 100
 * and 900.
 */
export const wholeBetween = (min: number, max: number): ScriptKeyDef => ({
  kind: 'number',
  min,
  max,
  int: true,
})
/**
 * Options are texts, yet a finite number matches by its text: 24 fits '24'.
 */
export const oneOf = (...options: string[]): ScriptKeyDef => ({ kind: 'select', options })
