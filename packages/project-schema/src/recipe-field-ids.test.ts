/*
 * Pins the exact ids that repeated calls with equal inputs give as the set of taken ids grows.
 */
import { expect, test } from 'vitest'
import { allocRecipeFieldId } from './recipe-field-ids.ts'

test('a field id is stable, and numbered when it is taken', () => {
  const used = new Set<string>()
  for (const id of ['rf-88d3d4f2dd33', 'rf-88d3d4f2dd33-2', 'rf-88d3d4f2dd33-3']) {
    expect(allocRecipeFieldId('mix', 0, 'Tank1.Level', used)).toBe(id)
    // Without this, each round would return the unsuffixed id again.
    used.add(id)
  }
  expect(allocRecipeFieldId(undefined, 0, undefined, new Set())).toBe(
    allocRecipeFieldId('', 0, '', new Set()),
  )
})
