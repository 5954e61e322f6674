import { migrate27to28 } from './alarm-lists.ts'
import { migrate20to21 } from './box-paints.ts'
import { migrate14to15, migrate16to17 } from './confirm-modes-and-passwords.ts'
import { migrate19to20 } from './driver-per-channel.ts'
import {
  addComponentsAndVariables,
  addScreenLayouts,
  addStylesAndGuides,
  itemsToElements,
} from './early-schemas.ts'
import { migrate25to26 } from './frames.ts'
import { migrate24to25 } from './lamps.ts'
import { migrate17to18 } from './level-widgets.ts'
import { migrate23to24 } from './pipes.ts'
import { migrate22to23 } from './polygons.ts'
import { migrate26to27 } from './recipe-fields.ts'
import { migrate21to22 } from './shapes.ts'
import { migrate13to14 } from './structured-appearance.ts'
import { migrate18to19 } from './structured-lists.ts'
import { migrate28to29 } from './tables.ts'
import type { JsonRecord } from './untyped-document.ts'
import { compareVersions, SCHEMA_VERSION } from './versions.ts'

/**
 * One step of a migration. It does not change its input, and leaves `schemaVersion` alone. It returns the very same
 * document where there is nothing to change.
 */
type Step = (project: JsonRecord) => JsonRecord

/** For schemas that only added members which older documents do not have. */
const nothingToRewrite: Step = (project) => project

export const MIGRATIONS = migrationTable([
  ['0.9.0', '1.0.0', itemsToElements],
  ['1.0.0', '1.1.0', addComponentsAndVariables],
  ['1.1.0', '1.2.0', addScreenLayouts],
  ['1.2.0', '1.3.0', addStylesAndGuides],
  ['1.3.0', '1.4.0', migrate13to14],
  ['1.4.0', '1.5.0', migrate14to15],
  ['1.5.0', '1.6.0', nothingToRewrite],
  ['1.6.0', '1.7.0', migrate16to17],
  ['1.7.0', '1.8.0', migrate17to18],
  ['1.8.0', '1.9.0', migrate18to19],
  ['1.9.0', '1.10.0', migrate19to20],
  ['1.10.0', '1.11.0', migrate20to21],
  ['1.11.0', '1.12.0', migrate21to22],
  ['1.12.0', '1.13.0', migrate22to23],
  ['1.13.0', '1.14.0', migrate23to24],
  ['1.14.0', '1.15.0', migrate24to25],
  ['1.15.0', '1.16.0', migrate25to26],
  ['1.16.0', '1.17.0', migrate26to27],
  ['1.17.0', '1.18.0', migrate27to28],
  ['1.18.0', '1.19.0', migrate28to29],
  ['1.19.0', '1.20.0', nothingToRewrite],
])

/**
 * The steps by the version that they start from. Fails for a gap or a step out of order, by which documents would be
 * loaded half migrated.
 */
export function migrationTable(steps: [from: string, to: string, up: Step][]) {
  for (const [index, [from, to]] of steps.entries()) {
    const next = steps[index + 1]?.[0] ?? SCHEMA_VERSION
    if (to !== next || compareVersions(from, to) >= 0) {
      throw new Error(`The migration from schema ${from} leads to ${to}, but the next one starts at ${next}`)
    }
  }
  return new Map(steps.map(([from, to, up]) => [from, { to, up }]))
}

/**
 * Brings a stored project document of any older schema to the current one. Throws when it is no such document, or was
 * saved by a build that this one does not know.
 */
export function migrateProject(raw: unknown): JsonRecord {
  if (typeof raw !== 'object' || raw === null) throw new Error('Project file is not a JSON object')
  let project: JsonRecord = { ...raw }
  const stored = project.schemaVersion
  if (typeof stored !== 'string') throw new Error('Missing schemaVersion')
  const [major] = SCHEMA_VERSION.split('.')
  if (stored.split('.')[0] !== major && !MIGRATIONS.has(stored)) {
    throw new Error(`Project schema ${stored} is not supported by this ${major}.x build`)
  }
  if (isNewer(stored)) {
    throw new Error(
      `Project was saved with newer schema ${stored}; this build supports up to ${SCHEMA_VERSION}`,
    )
  }
  for (let step = MIGRATIONS.get(stored); step; step = MIGRATIONS.get(step.to)) project = step.up(project)
  return { ...project, schemaVersion: SCHEMA_VERSION }
}

/** A version with a part that is no number does not count as newer. */
function isNewer(version: string): boolean {
  const parts = version.split('.').map(Number)
  for (const [index, current] of SCHEMA_VERSION.split('.').map(Number).entries()) {
    const difference = (parts[index] ?? 0) - current
    if (difference !== 0) return difference > 0
  }
  return false
}
