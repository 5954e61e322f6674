import type { RecipeIo } from '../src/recipes/load-record.ts'

/** A process for recipes, without rounding and without delay. */
export const playedProcess = (io: Pick<RecipeIo, 'read' | 'write'>): RecipeIo => ({
  isSame: (_tag, a, b) => a === b,
  isBeforeWrite: () => false,
  valueProblem: () => undefined,
  ...io,
})
