/*
 * Checks that straight pipes, elbows and tees turn into runs through points. The first tables fix
 * the geometry for default, odd and tiny boxes. The later tests follow the second element that a
 * tee yields: its id, its events, its frames in other layouts and its overrides. Overrides are
 * converted against the master child, because a change alone does not tell the box or the
 * unchanged properties.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride, deepFreeze } from '../../test-support/migration-steps.ts'
import { migrate23to24 } from './pipes.ts'

/**
 * Builds the expected props in full, so a leftover orientation, corner or thickness of the old
 * form fails the comparison.
 */
const run = (thickness: number, ...pairs: [number, number][]) => ({
  thickness,
  points: pairs.map(([x, y]) => ({ x, y })),
})

// Points lie half a thickness inside the box: 200 by 16 gives inset 8 and a run from 8 to 192. A
// stored orientation decides only for a square box, where both ends meet at 12,12. The text "20"
// is no number, so 16 applies. An elbow of 20 by 40 limits 30 to half its shorter side, 10, and
// one of 10 by 10 is raised from 5 to 6.
test.each([
  ['core.pipe', {}, run(16, [8, 8], [192, 8])],
  ['core.pipe', { props: { orientation: 'v' } }, run(16, [8, 8], [192, 8])],
  ['core.pipe', { w: 16, h: 120, props: { orientation: 'h' } }, run(16, [8, 8], [8, 112])],
  ['core.pipe', { w: 24, h: 24, props: { orientation: 'v' } }, run(24, [12, 12], [12, 12])],
  ['core.pipe', { w: 101, h: 33.333 }, run(33.33, [16.67, 16.67], [84.33, 16.67])],
  ['core.pipeElbow', {}, run(16, [8, 56], [56, 56], [56, 8])],
  ['core.pipeElbow', { props: { corner: 'tl', thickness: '20' } }, run(16, [56, 8], [8, 8], [8, 56])],
  ['core.pipeElbow', { props: { corner: 'tr' } }, run(16, [8, 8], [56, 8], [56, 56])],
  ['core.pipeElbow', { props: { corner: 'bl' } }, run(16, [56, 56], [8, 56], [8, 8])],
  ['core.pipeElbow', { w: 20, h: 40, props: { thickness: 30 } }, run(10, [5, 35], [15, 35], [15, 5])],
  ['core.pipeElbow', { w: 10, h: 10 }, run(6, [3, 7], [7, 7], [7, 3])],
])('%s %j', (type, pipe, props) => {
  expect(convert(migrate23to24, { type, ...pipe })).toEqual([{ ...pipe, type: 'core.pipeRun', props }])
})

// The branch starts at the middle of the box, 40,32, and ends at the side that the orientation
// names, or at the bottom without one. The thickness is rounded before the inset is taken, so
// 9.999 gives 10 and ends at 59.
test.each([
  [{}, run(16, [8, 32], [72, 32]), run(16, [40, 32], [40, 56])],
  [{ orientation: 'up' }, run(16, [8, 32], [72, 32]), run(16, [40, 32], [40, 8])],
  [{ orientation: 'left' }, run(16, [40, 8], [40, 56]), run(16, [40, 32], [8, 32])],
  [{ orientation: 'right' }, run(16, [40, 8], [40, 56]), run(16, [40, 32], [72, 32])],
  [{ thickness: 9.999 }, run(10, [5, 32], [75, 32]), run(10, [40, 32], [40, 59])],
])('a tee %j is two runs', (props, main, branch) => {
  expect(convert(migrate23to24, { id: 't1', type: 'core.pipeTee', props })).toEqual([
    { id: 't1', type: 'core.pipeRun', props: main },
    { id: 't1-branch', type: 'core.pipeRun', props: branch },
  ])
})

test('the branch follows its tee in the same list, under an id of its own', () => {
  const tee = { id: 't1', name: 'Header', type: 'core.pipeTee', style: { opacity: 1 }, children: [] }
  const group = { type: 'core.group', children: [tee, { id: 'last' }] }
  // The extra element already holds "t1-branch", which forces the branch to take a numbered id.
  const [converted] = convert(migrate23to24, group, { id: 't1-branch' })
  expect(converted).toMatchObject({ children: [{ id: 't1' }, { id: 't1-branch2' }, { id: 'last' }] })
  const branch = (converted as typeof group).children[1]
  expect(branch).toMatchObject({ name: 'Header branch', style: { opacity: 1 } })
  expect(branch).not.toHaveProperty('children')
  expect(convert(migrate23to24, { type: 'core.pipeTee' })).toMatchObject([{}, { id: 'tee-branch' }])
  // The stem is cut to 118 characters and "-branch" adds 7, which makes 125 and leaves room for a
  // number within 128.
  const [, longest] = convert(migrate23to24, { id: 't'.repeat(128), type: 'core.pipeTee' }) as {
    id: string
  }[]
  expect(longest!.id.length).toBeLessThanOrEqual(128)
})

// A value change would otherwise toggle twice, once for each half of the tee, so only the main run
// keeps that event.
test('only what people do to the branch happens there too', () => {
  const events = { click: [{ type: 'toggle' }], press: [], release: [], valueChange: [{ type: 'toggle' }] }
  const { valueChange: _, ...pointer } = events
  expect(convert(migrate23to24, { type: 'core.pipeTee', events })).toMatchObject([{ events }, {}])
  expect(convert(migrate23to24, { type: 'core.pipeTee', events })[1]).toHaveProperty('events', pointer)
})

test('in a layout for another display the branch lies where its tee does', () => {
  const frame = { x: 5, y: 6, w: 40, h: 32, hidden: false }
  const project = deepFreeze({
    screens: [
      {
        elements: [{ id: 't1', type: 'core.pipeTee' }],
        layouts: [{ frames: { t1: frame } }, { frames: {} }],
      },
    ],
  })
  // A layout without a frame for the tee gets none for the branch either.
  expect(migrate23to24(project)).toHaveProperty('screens.0.layouts', [
    { frames: { t1: frame, 't1-branch': frame } },
    { frames: {} },
  ])
})

test('changes to a tee reach its branch', () => {
  const tee = { type: 'core.pipeTee' }
  // The orientation reshapes the tee, so both halves get new points; the other changes are
  // repeated on both.
  const turned = { props: { orientation: 'up', flowColor: 'red', label: 'x' }, hidden: true }
  expect(convertOverride(migrate23to24, tee, turned)).toEqual({
    child: { props: { ...run(16, [8, 32], [72, 32]), flowColor: 'red', label: 'x' }, hidden: true },
    'child-branch': {
      props: { ...run(16, [40, 32], [40, 8]), flowColor: 'red', label: 'x' },
      hidden: true,
    },
  })
  // None of these touches a property that shapes the tee, so no points or thickness may be written
  // into the overrides.
  for (const change of [
    { props: { pipeColor: 'red' } },
    { hidden: true },
    { bindings: { flow: { tag: 'Pump2' } } },
  ]) {
    expect(convertOverride(migrate23to24, tee, change)).toEqual({ child: change, 'child-branch': change })
  }
})

test('a changed elbow keeps the thickness and the box of the master', () => {
  const elbow = { type: 'core.pipeElbow', w: 100, h: 100, props: { thickness: 20, corner: 'tr' } }
  // The master's thickness of 20 gives an inset of 10 in its box of 100. Reading the override
  // alone would fall back to 16 and the default box.
  expect(convertOverride(migrate23to24, elbow, { props: { corner: 'tl' } })).toEqual({
    child: { props: run(20, [90, 10], [10, 10], [10, 90]) },
  })
})
