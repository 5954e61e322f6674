import { recordOf } from '@zelmora/basics'
import {
  asInput,
  conflictsOf,
  type DriverConflict,
  driverFromAnimation,
  driverFromBinding,
  SPEC,
  winningAnim,
} from '../elements/channel-drivers.ts'
import type { DriverConflictRecord } from '../records/animations.ts'
import { convertElements } from './rewrite-elements.ts'
import { type JsonRecord, textOf, withChanges } from './untyped-document.ts'

/** To 1.10: each behaviour channel of an element has at most one driver. */
export function migrate19to20(project: JsonRecord): JsonRecord {
  return migrateDrivers(project).project
}

/** The document with its drivers, and every binding that it lists as dropped. */
export function migrateDrivers(project: JsonRecord): { project: JsonRecord; conflicts: DriverConflict[] } {
  const migrated = convertElements(project, mapEl)
  return { project: migrated, conflicts: conflictsOf(migrated) }
}

/**
 * Derives the drivers of one element from its animations and bindings. An animation wins over a binding of the same
 * channel, which is removed and recorded as dropped, so that it can be reported rather than lost.
 */
function mapEl(element: JsonRecord): JsonRecord {
  let { bindings, drivers, driverConflicts } = element
  for (const { channel, bindKey, animationKind } of SPEC) {
    const animation = winningAnim(element as { animations?: JsonRecord[] }, animationKind)
    const animated = driverFromAnimation(animation)
    const bound = asInput(recordOf(bindings)[bindKey])
    if (animated && bound) {
      const animationId = textOf(animation?.id) || `anim-${animationKind}`
      bindings = withChanges(recordOf(bindings), { [bindKey]: undefined })
      driverConflicts = withConflict(driverConflicts, { channel, dropped: bound, animationId })
    }
    const driver = animated ?? (bound && driverFromBinding(bound))
    if (driver && !same(recordOf(drivers)[channel], driver)) {
      drivers = withChanges(recordOf(drivers), { [channel]: driver })
    }
  }
  return withChanges(element, { bindings, drivers, driverConflicts })
}

function withConflict(stored: unknown, conflict: DriverConflictRecord): unknown[] {
  const conflicts: unknown[] = Array.isArray(stored) ? stored : []
  const { channel, dropped, animationId } = conflict
  const known = conflicts
    .map(recordOf)
    .some(
      (entry) =>
        entry.channel === channel && entry.animationId === animationId && same(entry.dropped, dropped),
    )
  return known ? conflicts : [...conflicts, conflict]
}

function same(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}
