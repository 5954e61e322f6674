/*
 * Runs the derivation of drivers from animations and bindings, both through migrateDrivers, which
 * also reports the conflicts, and through migrate19to20, which returns the project alone.
 */
import { expect, test } from 'vitest'
import { convert, deepFreeze } from '../../test-support/migration-steps.ts'
import { migrate19to20, migrateDrivers } from './driver-per-channel.ts'

const visibility = (id: string | undefined, tag: string) => ({ id, kind: 'visibility', input: { tag } })

test('the last animation wins its channel and the binding that it replaces is recorded, once', () => {
  const element = {
    bindings: { visible: { tag: 'Run', note: 'x' }, enabled: { expr: 'a > 1' } },
    animations: [visibility('vis-a', 'A'), visibility('vis-b', 'B')],
  }
  // The dropped binding is recorded as its bare input, without the stored `note`, and under the id
  // of the later animation.
  const conflict = { channel: 'visible', dropped: { tag: 'Run' }, animationId: 'vis-b' }
  const { project, conflicts } = migrateDrivers(deepFreeze({ screens: [{ elements: [element] }] }))
  expect(project.screens).toEqual([
    {
      elements: [
        {
          bindings: { enabled: { expr: 'a > 1' } },
          animations: element.animations,
          drivers: { visible: { kind: 'tag', tag: 'B' }, enabled: { kind: 'expression', expr: 'a > 1' } },
          driverConflicts: [conflict],
        },
      ],
    },
  ])
  expect(conflicts).toEqual([{ path: 'screens.0.elements.0.bindings.visible', ...conflict }])
  // The replaced binding is gone after the first run, so a second run finds no conflict to add and
  // returns the same object.
  expect(migrate19to20(project)).toBe(project)
})

test('an animation without an id is named by its kind, one without an input drives nothing', () => {
  const bindings = { visible: { tag: 'Run' } }
  const [unnamed, unusable] = convert(
    migrate19to20,
    { bindings, animations: [visibility(undefined, 'A')] },
    { bindings, animations: [visibility('a', 'A'), visibility('b', '')] },
  )
  expect(unnamed).toHaveProperty('driverConflicts.0.animationId', 'anim-visibility')
  expect(unusable).toHaveProperty('drivers', { visible: { kind: 'tag', tag: 'Run' } })
  // The last animation has an empty tag and gives no driver. The earlier one does not step in for
  // it; the binding drives the channel and therefore stays.
  expect(unusable).toHaveProperty('bindings', bindings)
})
