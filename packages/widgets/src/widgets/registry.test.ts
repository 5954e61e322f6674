/*
 * Keeps the widget lists and the project schema's element types in step, including their order.
 */
import { ELEMENT_TYPES } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { STRUCTURAL_WIDGETS, WIDGET_MAP, WIDGETS } from './registry.ts'

test('every type of the project document has its widget, in the order of the palette', () => {
  const types = [...WIDGETS, ...STRUCTURAL_WIDGETS].map(({ type }) => type)
  expect(types).toEqual(Object.keys(ELEMENT_TYPES))
  // A type defined twice would leave the map shorter than the list.
  expect([...WIDGET_MAP.keys()]).toEqual(types)
})
