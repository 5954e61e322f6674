/*
 * Pins the sample values that tags get on the editor's canvas, and how an element's design state
 * overrides them. The numbers depend on the hash of the name "Tank.Level", so a change to the hash
 * or to the range of fractions changes them.
 */
import { Tag } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { designPreview, designSample } from './preview.ts'

const tag = (fields: object) =>
  Tag.parse({ name: 'Tank.Level', dataType: 'float32', source: { type: 'memory' }, ...fields })

test.each([
  [{}, 37.9],
  [{ dataType: 'int16' }, 38],
  [{ scaling: { rawMin: 0, rawMax: 1, euMin: 0, euMax: 10 } }, 3.8],
  [{ source: { type: 'memory', initial: 12 } }, 12],
  [{ dataType: 'bool', source: { type: 'memory', initial: true } }, true],
  [{ dataType: 'string' }, 'Tank.Level'],
])('a tag with %o samples %s', (fields, sample) => {
  expect(designSample(tag(fields))).toBe(sample)
})

// A null value keeps the sample, but an object as value clears it.
test.each([
  [{ value: null }, { value: 37.9, explicit: false }],
  [
    { value: 5, quality: 'bad', fault: 1 },
    { value: 5, explicit: true, quality: 'bad', fault: true },
  ],
  [{ value: {} }, { value: undefined, valueSet: false }],
  ['fault', { value: 37.9, fault: true, explicit: false }],
])('the design state %o', (designState, preview) => {
  // Holds just the parts of the context that designPreview reads.
  const ctx = { el: { props: { designState } }, bTag: { value: 'Tank.Level' }, tag: () => tag({}) }
  expect(designPreview(ctx as never, 'value')).toMatchObject(preview)
})
