/*
 * Checks that recipe fields without an id get a derived one and that record values move from the
 * tag to that id, along with collisions, odd tags and input that needs no change.
 */
import { expect, test } from 'vitest'
import { deepFreeze } from '../../test-support/migration-steps.ts'
import { allocRecipeFieldId, migrate26to27 } from './recipe-fields.ts'

/**
 * The type id `a` is part of what is hashed, so the ids expected below hold only for it.
 */
function migrateType(recipeType: object) {
  return (
    migrate26to27(deepFreeze({ recipeTypes: [{ id: 'a', ...recipeType }] })).recipeTypes as unknown[]
  )[0]
}

test('values move from the tag to the field that now has an id', () => {
  const records = [{ name: 'r', values: { b: 5, other: 1 } }]
  expect(migrateType({ fields: [{ tag: 'b' }], records })).toEqual({
    id: 'a',
    fields: [{ id: 'rf-23c2c8425bb1', tag: 'b' }],
    records: [{ name: 'r', values: { 'rf-23c2c8425bb1': 5, other: 1 } }],
  })
})

test('a derived id never takes that of a later field', () => {
  // Stored ids are collected before the first one is derived, so the earlier field has to give
  // way.
  expect(migrateType({ fields: [{ tag: 'b' }, { id: 'rf-23c2c8425bb1', tag: 'c' }] })).toHaveProperty(
    'fields.0.id',
    'rf-23c2c8425bb1-2',
  )
})

test.each([
  ['a value under the id stays', [{ id: 'f', tag: 'b' }], { f: 1, b: 2 }, { f: 1 }],
  [
    'two fields of one tag both get its value',
    [
      { id: 'f', tag: 'b' },
      { id: 'g', tag: 'b' },
    ],
    { b: 2 },
    { f: 2, g: 2 },
  ],
  [
    'a tag that names another field keeps its value',
    [
      { id: 'f', tag: 'b' },
      { id: 'b', tag: 'c' },
    ],
    { b: 2 },
    { f: 2, b: 2 },
  ],
  ['a tag may have any name', [{ id: 'f', tag: 'constructor' }], {}, {}],
])('%s', (_, fields, values, after) => {
  // The `constructor` row fails if inherited keys count as values, since every plain object
  // inherits that name.
  expect(migrateType({ fields, records: [{ values }] })).toHaveProperty('records.0.values', after)
})

test('recipe types that are up to date are the same values', () => {
  const project = {
    recipeTypes: [{ fields: [{ id: 'f', tag: 'f' }], records: [{ values: { f: 1 } }] }, null],
  }
  // `toBe` demands the same object, not merely an equal one.
  expect(migrate26to27(project)).toBe(project)
})

test('a field id is stable, and numbered when it is taken', () => {
  const used = new Set<string>()
  // The inputs stay the same while `used` grows, so only the suffix moves.
  for (const id of ['rf-88d3d4f2dd33', 'rf-88d3d4f2dd33-2', 'rf-88d3d4f2dd33-3']) {
    expect(allocRecipeFieldId('mix', 0, 'Tank1.Level', used)).toBe(id)
    used.add(id)
  }
  // A missing type id or tag hashes like an empty one.
  expect(allocRecipeFieldId(undefined, 0, undefined, new Set())).toBe(
    allocRecipeFieldId('', 0, '', new Set()),
  )
})
