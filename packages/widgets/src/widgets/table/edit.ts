import type { TagValue } from '@zelmora/plugin-api'
import { parseFormattedNumber, ungrouped, withUnits } from '@zelmora/project-schema'
import { doubtText, settledNumber, toast } from '@zelmora/ui'
import { tagStates } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { switchedValue, UNKNOWN_TOGGLE } from '../../writes/write-intents.ts'
import { ctxWriteRefusal, NOT_PERMITTED } from '../../writes/write-refusals.ts'
import { isAllowed, NO_DECIMALS } from '../shared/numbers.ts'
import { editorOf, ON_OFF, type TableEdit, type TableEntry } from './rows.ts'

/** What an operator's entry in a table means, or why it is not written. */

export const TABLE_STRING_MAX = 256

type TableEntered = { value: TagValue } | EntryRefusal

interface EntryRefusal {
  title: string
  /** Absent where nothing needs to be said. */
  error?: string
}

const ON_TEXTS = ['true', '1', 'on', 'ON', 'On']

/** The value of an entry. `exact` is the value itself where the text is only its display. */
export function enteredValue(
  ctx: WidgetCtx,
  edit: TableEdit,
  entry: TableEntry,
  text: string,
  exact?: TagValue,
): TableEntered {
  const { name } = entry
  const isSetpoints = edit === 'setpoints'
  if (edit === 'none') return { title: 'Not editable', error: 'This table is read-only.' }
  const editor = editorOf(entry)
  if (!editor) {
    const row = isSetpoints ? 'a setpoint row' : 'a writable tag'
    return { title: 'Not editable', error: `${name} is not ${row}.` }
  }
  if (ctx.mode !== 'live' || !ctx.canOperate) {
    const changed = isSetpoints ? 'setpoints' : 'values'
    return { title: NOT_PERMITTED, error: `Log in with an operator account to change ${changed}.` }
  }
  const refusal = ctxWriteRefusal(ctx, name)
  if (refusal) return refusal
  if (editor === 'bool') {
    if (typeof exact === 'boolean' || typeof exact === 'number') return { value: Boolean(exact) }
    return { value: ON_TEXTS.includes(text.trim()) }
  }
  if (editor === 'string') {
    if (text.length <= TABLE_STRING_MAX) return { value: text }
    return { title: 'Too long', error: `${name}: enter at most ${TABLE_STRING_MAX} characters.` }
  }
  return enteredNumber(entry, editor === 'states', text, exact, ctx.locale)
}

function enteredNumber(
  entry: TableEntry,
  isState: boolean,
  text: string,
  exact: TagValue | undefined,
  locale: string | undefined,
): TableEntered {
  const { name, tag } = entry
  const typed = text.trim()
  const settled = settledNumber(typed, ungrouped('.', locale), (text) =>
    isAllowed(parseFormattedNumber(text, locale) ?? Number.NaN, entry),
  )
  const value = typeof exact === 'number' ? exact : parseFormattedNumber(settled.text, locale)
  const doubt = exact === undefined && settled.doubt
  if (doubt) return { title: 'Not clear', error: `${name}: ${doubtText(doubt)}` }
  const withRange = (error: string) => [error, rangeText(entry, locale)].filter(Boolean).join(' ')
  if (value === undefined) {
    if (typed === '') return { title: 'Empty' }
    return { title: 'Not a number', error: withRange(`${name}: "${typed}" is not a number.`) }
  }
  if (isState && !tagStates(tag).some((state) => state.value === value)) {
    return { title: 'Not a state', error: `${name}: ${ungrouped(value, locale)} is not one of its states.` }
  }
  if (isAllowed(value, entry)) return { value }
  if (entry.isWhole && !Number.isInteger(value)) {
    return {
      title: NO_DECIMALS,
      error: withRange(`${name}: ${ungrouped(value, locale)} is not a whole number.`),
    }
  }
  return { title: 'Out of range', error: withRange(`${name}: ${ungrouped(value, locale)} is out of range.`) }
}

export function rangeText(
  { min, max, units }: Pick<TableEntry, 'min' | 'max' | 'units'>,
  locale: string | undefined,
): string {
  const shown = (limit: number) => withUnits(ungrouped(limit, locale), units)
  if (min !== undefined && max !== undefined)
    return `Enter a value from ${ungrouped(min, locale)} to ${shown(max)}.`
  if (min !== undefined) return `Enter a value of at least ${shown(min)}.`
  return max === undefined ? '' : `Enter a value of at most ${shown(max)}.`
}

/** The texts in the fields of a table that are not written yet, and the functions of its controls. */
export class TableEditing {
  /** By tag name, so that each row keeps its text wherever it is drawn. */
  readonly drafts = new Map<string, { text: string; begun: WidgetCtx }>()
  #ctx: WidgetCtx
  #edit: TableEdit
  readonly #changed: () => void

  constructor(ctx: WidgetCtx, edit: TableEdit, changed: () => void) {
    this.#ctx = ctx
    this.#edit = edit
    this.#changed = changed
  }

  follow(ctx: WidgetCtx, edit: TableEdit): void {
    this.#ctx = ctx
    this.#edit = edit
    for (const [name, { begun }] of this.drafts) if (begun.user !== ctx.user) this.drafts.delete(name)
  }

  type(entry: TableEntry, text: string): void {
    const { begun } = this.drafts.get(entry.name) ?? { begun: this.#ctx }
    this.drafts.set(entry.name, { text, begun })
    this.#changed()
  }

  drop(entry: TableEntry): void {
    if (this.drafts.delete(entry.name)) this.#changed()
  }

  /**
   * Writes the text of a field. `shown` is the text of the present value: when the field still holds it, that value
   * itself is meant, and not its rounded text.
   */
  async commit(entry: TableEntry, text: string, shown: string): Promise<void> {
    const current = this.#ctx.client?.values.get(entry.name)?.v
    const begun = this.drafts.get(entry.name)?.begun
    await this.#write(entry, text, text === shown ? current : undefined, begun)
    // A text that was typed meanwhile stays.
    if (this.drafts.get(entry.name)?.text === text) this.drop(entry)
  }

  async toggle(entry: TableEntry): Promise<void> {
    const next = switchedValue(this.#ctx.client, entry.name)
    if (next === undefined) toast('warn', 'Value unknown', UNKNOWN_TOGGLE)
    else await this.#write(entry, String(next), next)
  }

  async choose(entry: TableEntry, value: number): Promise<void> {
    await this.#write(entry, String(value), value)
  }

  openKeypad({ name, min, max, isWhole }: TableEntry): void {
    this.#ctx.openKeypad(name, { min, max, isWhole })
  }

  async #write(entry: TableEntry, text: string, exact?: TagValue, begun = this.#ctx): Promise<void> {
    const entered = enteredValue(this.#ctx, this.#edit, entry, text, exact)
    if ('value' in entered) {
      // A text may read "true".
      const choices = typeof entered.value === 'boolean' ? ON_OFF : undefined
      await begun.write(entry.name, entered.value, choices)
    } else if (entered.error) toast('warn', entered.title, entered.error)
  }
}
