import { ELEMENT_TYPES } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { STRUCTURAL_WIDGETS, WIDGET_MAP, WIDGETS } from './registry.ts'

test('every widget draws another type of the project document', () => {
  expect(WIDGET_MAP.size).toBe(WIDGETS.length + STRUCTURAL_WIDGETS.length)
  const unknown = [...WIDGET_MAP.keys()].filter((type) => !Object.hasOwn(ELEMENT_TYPES, type))
  expect(unknown).toEqual([])
})
