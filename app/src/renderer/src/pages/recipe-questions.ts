import type { RecipeRecord } from '@zelmora/plugin-api'
import type { ConfirmOptions } from '@zelmora/ui'
import { fmtDateTime } from '../page-context.ts'

export const DISCARD_QUESTION: ConfirmOptions = {
  title: 'Discard the changed values?',
  message: 'The table holds values that are not saved.',
  confirmLabel: 'Discard',
  danger: true,
}

/** Asked before a save over values that the user has not seen. `isOpen`: the table was filled with that record. */
export function saveQuestion(
  name: string,
  stored: RecipeRecord | undefined,
  isOpen: boolean,
): ConfirmOptions {
  if (!stored) {
    return {
      title: `Save ${name} as a new record?`,
      message: 'Somebody else has deleted or renamed it meanwhile.',
      confirmLabel: 'Save as new',
    }
  }
  if (!isOpen) {
    return {
      title: `Replace ${name}?`,
      message: `There is a record of this name already (${recordFacts(stored)}). It gets all values of the table.`,
      confirmLabel: `Replace ${name}`,
      danger: true,
    }
  }
  return {
    title: `Save over newer values of ${name}?`,
    message: `Somebody else has saved it meanwhile (${recordFacts(stored)}). The table shows those values now, and over them what you typed.`,
    confirmLabel: 'Save',
  }
}

/** Asked before the process gets, or is compared with, other values than the table shows. */
export function storedQuestion(verb: 'Load' | 'Compare', stored: RecipeRecord): ConfirmOptions {
  const { name, version } = stored
  return {
    title: `${verb} version ${version} of ${name}?`,
    message: `The table shows other values than the stored record (${recordFacts(stored)}).`,
    confirmLabel: `${verb} version ${version}`,
  }
}

/** Databases do not tell who has saved a record, nor when. */
export function recordFacts({ version, user, ts }: RecipeRecord): string {
  return ts === 0 ? 'in the plant database' : `v${version} · ${user} · ${fmtDateTime(ts)}`
}
