/*
 * Checks the conversion of whole elements, where the clip flag is always filled in, against that
 * of overrides, where it depends on the master's child.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate25to26 } from './frames.ts'

test('panels become frames, and every frame says whether it clips', () => {
  // A stored false survives, while 'yes' is not a boolean and is replaced by true.
  expect(
    convert(
      migrate25to26,
      { type: 'core.panel' },
      { type: 'core.panel', style: { clip: false, fills: [] } },
      { type: 'core.frame', style: { clip: 'yes' } },
    ),
  ).toEqual([
    { type: 'core.frame', style: { clip: true } },
    { type: 'core.frame', style: { clip: false, fills: [] } },
    { type: 'core.frame', style: { clip: true } },
  ])
})

test('an override states the clipping only where it has a style', () => {
  const panel = { type: 'core.panel' }
  expect(convertOverride(migrate25to26, panel, { style: { fills: [] } })).toEqual({
    child: { style: { fills: [], clip: true } },
  })
  // The added flag follows the master's child, so an instance of an open panel does not start to
  // clip.
  const open = { ...panel, style: { clip: false } }
  expect(convertOverride(migrate25to26, open, { style: { fills: [] } })).toEqual({
    child: { style: { fills: [], clip: false } },
  })
  expect(convertOverride(migrate25to26, panel, { props: {} })).toEqual({ child: { props: {} } })
})
