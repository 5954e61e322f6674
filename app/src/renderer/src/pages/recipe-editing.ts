import { ownValue } from '@zelmora/basics'
import type { EngineCall, RecipeRecord, RequestOptions } from '@zelmora/plugin-api'
import type { Project, RecipeField, TagMeaning } from '@zelmora/project-schema'
import { confirmDialog, toast } from '@zelmora/ui'
import { BegunWork, changedMeaning, type EngineClient, failureOf } from '@zelmora/widgets'
import { saveCsv } from '../csv-export.ts'
import { comparedFault, type FieldTag, fieldTag, type RecipeResult, type Values } from './recipe-fields.ts'
import { DISCARD_QUESTION, saveQuestion, storedQuestion } from './recipe-questions.ts'
import { textDialog } from './text-dialog.tsx'

/** By tag. */
type Meanings = Readonly<Record<string, TagMeaning>>

interface RecipeState {
  /** `undefined` until the engine has told them. */
  records?: readonly RecipeRecord[]
  selected?: string | undefined
  /** In the name box. */
  name: string
  /** What the table was filled with. */
  base: Values
  /** What the table shows. */
  draft: Values
  result?: RecipeResult | undefined
  /** Of the selected record, the newest first. */
  versions?: readonly RecipeRecord[] | undefined
  /** The process is being read or written. */
  busy: boolean
  saving?: Promise<void> | undefined
  liveErrors: readonly string[]
}

type RecipesClient = Pick<EngineClient, 'beginWork' | 'call' | 'session' | 'silences'>

const DROPPED = 'Changed values dropped'

/** How the page reaches people. */
const PEOPLE = { toast, confirmDialog, textDialog, saveCsv }

/** One user's work on the records of one recipe type. */
export class RecipeEditing {
  readonly typeId: string
  state: RecipeState
  readonly #people: typeof PEOPLE
  readonly #subscribers = new Set<() => void>()
  #project: Project | undefined
  /** The tags of the fields as the page shows them, by field id. */
  #tags: Readonly<Record<string, FieldTag>> = {}
  #client: RecipesClient | undefined

  constructor(typeId: string, name = '', people = PEOPLE) {
    this.typeId = typeId
    this.#people = people
    this.state = { name, base: {}, draft: {}, busy: false, liveErrors: [] }
  }

  readonly subscribe = (changed: () => void) => {
    this.#subscribers.add(changed)
    return () => {
      this.#subscribers.delete(changed)
    }
  }

  /** Called for each new connection to the engine. */
  connect(client: RecipesClient): void {
    this.#client = client
    void this.#reload()
  }

  get #call(): EngineCall {
    if (!this.#client) throw new Error('No engine connection')
    return this.#client.call
  }

  /** Called for each new project. Drops what was typed for another tag, or for one that means something else now. */
  showTags(project: Project, fields: readonly RecipeField[]): void {
    const before = this.#tags
    this.#project = project
    this.#tags = Object.fromEntries(fields.map((field) => [field.id, fieldTag(project, field)]))

    const edited: Record<string, number> = { ...this.#edits() }
    const problems = Object.keys(edited).flatMap((id) => {
      const problem = this.#changeOf(id, ownValue(before, id))
      if (!problem) return []
      delete edited[id]
      return [problem]
    })
    if (problems.length === 0) return
    this.#set({ draft: { ...this.state.base, ...edited } })
    this.#people.toast('warn', DROPPED, problems.join('\n'))
  }

  /** Why the field no longer takes a value that was typed for the tag as it was `then`. */
  #changeOf(id: string, then: FieldTag | undefined): string | undefined {
    const now = ownValue(this.#tags, id)
    if (!this.#project || !now || !then?.meaning) return undefined
    if (now.tag === then.tag) return changedMeaning(this.#project, now.tag, then.meaning)
    return `The value was entered for ${then.tag}, and the field is for ${now.tag} now. Enter it again.`
  }

  /** Drops what the process has answered, which may be an hour old when the user comes back. */
  forgetAnswers(): void {
    this.#set({ result: undefined, versions: undefined, liveErrors: [] })
  }

  get #meanings(): Meanings {
    return Object.fromEntries(
      Object.values(this.#tags).flatMap(({ tag, meaning }) => (meaning ? [[tag, meaning]] : [])),
    )
  }

  get hasEdits(): boolean {
    return Object.keys(this.#edits()).length > 0
  }

  setName(name: string): void {
    this.#set({ name })
  }

  /** `then` is the field's tag as it was when the user began to type. */
  setValue(field: string, value: number, then?: FieldTag): void {
    const problem = this.#changeOf(field, then)
    if (problem) {
      this.#people.toast('warn', DROPPED, problem)
      return
    }
    this.#set({ draft: { ...this.state.draft, [field]: value }, liveErrors: [] })
  }

  clearErrors(): void {
    this.#set({ liveErrors: [] })
  }

  closeVersions(): void {
    this.#set({ versions: undefined })
  }

  async pick(record: RecipeRecord): Promise<void> {
    if (await this.#mayDropEdits()) this.#show(record)
  }

  /** One save at a time: the second would take the values of the first for somebody else's. */
  async save(): Promise<void> {
    if (this.state.saving) return
    const saving = this.#save()
    this.#set({ saving })
    await saving
    this.#set({ saving: undefined })
  }

  /** The table may be days old: of its values, only the typed ones replace what others have saved since. */
  async #save(): Promise<void> {
    const { name, selected, base } = this.state
    const meanings = this.#meanings
    this.clearErrors()
    const isOpen = name === selected
    await this.#attempt('Save failed', async () => {
      let isSaved = await this.#saveOver(name, isOpen ? base : null, meanings)
      while (!isSaved) {
        const stored = await this.#storedRecord(name)
        if (stored && isOpen) this.#rebase(stored.values)
        const choice = await this.#people.confirmDialog(saveQuestion(name, stored, isOpen))
        if (choice !== 'confirm') return
        isSaved = await this.#saveOver(name, stored?.values ?? null, meanings)
      }
      this.#people.toast('ok', `Saved ${name}`)
      await this.#reload()
    })
  }

  /** Answers whether the record was still as expected. */
  async #saveOver(name: string, expected: Values | null, meanings: Meanings): Promise<boolean> {
    const { draft } = this.state
    const request = { typeId: this.typeId, name, values: draft, expected, meanings }
    try {
      const { values } = await this.#call('recipes.save', request)
      // Databases round values, and the user may have typed on.
      this.#set({ selected: name, base: values, draft: { ...values, ...edits(draft, this.state.draft) } })
      return true
    } catch (failure) {
      if (failureOf(failure).code !== 'changed') throw failure
      return false
    }
  }

  async teachIn(): Promise<void> {
    const name = this.state.name.trim()
    if (this.state.busy || !(await this.#mayDropEdits())) return
    const { selected, draft } = this.state
    const isOpen = () => this.state.selected === selected
    this.#set({ busy: true, liveErrors: [], result: undefined })
    try {
      const record = await this.#call('recipes.teachIn', { typeId: this.typeId, name })
      const typed = edits(draft, this.state.draft)
      const isFree = name === selected || Object.keys(typed).length === 0
      if (record && isOpen() && isFree) this.#show(record, typed)
      const version = record ? `v${record.version} from live tags` : undefined
      this.#people.toast('ok', `Taught-in ${record?.name ?? name}`, version)
      await this.#reload()
    } catch (failure) {
      const { message } = failureOf(failure)
      const liveErrors = message.split(';').map((line) => line.trim())
      if (isOpen()) this.#set({ liveErrors: liveErrors.filter(Boolean) })
      this.#people.toast('err', 'Teach-in failed', message)
    } finally {
      this.#set({ busy: false })
    }
  }

  async load(): Promise<void> {
    const meanings = this.#meanings
    await this.#withProcess('Load', async (name, values, options) => {
      const request = { typeId: this.typeId, name, expected: values, meanings }
      const answer = await this.#call('recipes.load', request, options)
      // What an earlier comparison found is in the process no more.
      this.#setFor(name, { result: { kind: 'load', answer, values }, ...(answer.ok && { liveErrors: [] }) })
      if (answer.ok) this.#people.toast('ok', `Recipe ${name} loaded and verified`)
      else this.#people.toast('err', `Recipe ${name} failed`)
    })
  }

  async compare(): Promise<void> {
    await this.#withProcess('Compare', async (name, values, options) => {
      const answer = await this.#call('recipes.compare', { typeId: this.typeId, name }, options)
      const locale = this.#project?.settings.locale
      const liveErrors = answer.fields.flatMap((field) =>
        field.error ? [`${field.label} (${field.tag}): ${comparedFault(field, locale)}`] : [],
      )
      this.#setFor(name, { result: { kind: 'compare', answer, values }, liveErrors })
      if (answer.ok) this.#people.toast('ok', `Process matches recipe ${name}`)
      else this.#people.toast('warn', `Process differs from recipe ${name}`, liveErrors[0])
    })
  }

  async duplicate(): Promise<void> {
    const name = this.state.selected
    if (name === undefined) return
    const newName = (await this.#people.textDialog({ title: 'Duplicate as', value: `${name} copy` }))?.trim()
    if (!newName) return
    await this.#attempt('Duplicate failed', async () => {
      const copy = await this.#call('recipes.duplicate', { typeId: this.typeId, name, newName })
      this.#people.toast('ok', `Duplicated as ${copy.name}`)
      await this.#reload()
      this.#showInstead(name, copy)
    })
  }

  async rename(): Promise<void> {
    const name = this.state.selected
    if (name === undefined) return
    const newName = (await this.#people.textDialog({ title: 'Rename to', value: name }))?.trim()
    if (!newName || newName === name) return
    await this.#attempt('Rename failed', async () => {
      const renamed = await this.#call('recipes.rename', { typeId: this.typeId, name, newName })
      this.#people.toast('ok', `Renamed to ${renamed?.name ?? newName}`)
      await this.#reload()
      if (renamed) this.#showInstead(name, renamed)
    })
  }

  async delete(): Promise<void> {
    const name = this.state.selected
    if (name === undefined) return
    const choice = await this.#people.confirmDialog({
      message: `Delete ${name}?`,
      confirmLabel: 'Delete',
      danger: true,
    })
    if (choice !== 'confirm') return
    await this.#attempt('Delete failed', async () => {
      await this.#call('recipes.delete', { typeId: this.typeId, name })
      this.#setFor(name, { selected: undefined, liveErrors: [] })
      await this.#reload()
    })
  }

  async showVersions(): Promise<void> {
    const name = this.state.selected
    if (name === undefined) return
    await this.#attempt('Versions failed', async () => {
      this.#setFor(name, { versions: await this.#call('recipes.versions', { typeId: this.typeId, name }) })
    })
  }

  async importCsv(file: Blob): Promise<void> {
    await this.#attempt('Import failed', async () => {
      const csv = readableText(await file.arrayBuffer())
      if (csv === '') return
      const count = await this.#call('recipes.importCsv', { typeId: this.typeId, csv })
      this.#people.toast('ok', `Imported ${count} record(s)`)
    })
    // Also after a refused file, whose lines before the fault are saved.
    await this.#reload()
    const { records, selected } = this.state
    const open = records?.find(({ name }) => name === selected)
    if (open) this.#rebase(open.values)
  }

  async exportCsv(): Promise<void> {
    await this.#attempt('Export failed', async () => {
      const csv = await this.#call('recipes.exportCsv', { typeId: this.typeId })
      await this.#people.saveCsv(`${this.typeId}.csv`, csv)
    })
  }

  /** Load and compare work on what is stored, which may be newer than the table, or older than what was typed. */
  async #withProcess(
    verb: 'Load' | 'Compare',
    work: (name: string, agreed: Values, options: RequestOptions) => Promise<void>,
  ): Promise<void> {
    const { selected: name, busy, result } = this.state
    if (name === undefined || busy || !this.#client) return
    const begun = new BegunWork(this.#client)
    this.#set({ busy: true, result: verb === 'Compare' && result?.kind === 'compare' ? result : undefined })
    await this.#attempt(`${verb} failed`, async () => {
      let agreed = this.state.draft
      let stored = await this.#storedRecord(name, begun.options)
      while (stored && !sameValues(stored.values, agreed)) {
        const choice = await this.#people.confirmDialog(storedQuestion(verb, stored))
        if (choice !== 'confirm') return
        begun.confirmed()
        agreed = stored.values
        if (this.state.selected === name) this.#rebase(agreed)
        // Another panel may have saved a newer version while the question stood open.
        stored = await this.#storedRecord(name, begun.options)
      }
      if (begun.end) throw new Error(begun.end)
      await work(name, agreed, begun.options)
    })
    this.#set({ busy: false })
  }

  async #storedRecord(name: string, options?: RequestOptions): Promise<RecipeRecord | undefined> {
    const records = await this.#call('recipes.list', { typeId: this.typeId }, options)
    this.#set({ records })
    return records.find((record) => record.name === name)
  }

  async #mayDropEdits(): Promise<boolean> {
    await this.state.saving
    if (!this.hasEdits) return true
    const choice = await this.#people.confirmDialog(DISCARD_QUESTION)
    return choice === 'confirm'
  }

  #edits(): Values {
    return edits(this.state.base, this.state.draft)
  }

  /** Shows these values, with what was typed over them. */
  #rebase(values: Values): void {
    this.#set({ base: values, draft: { ...values, ...this.#edits() } })
  }

  #show({ name, values }: RecipeRecord, typed: Values = {}): void {
    const draft = { ...values, ...typed }
    this.#set({ selected: name, name, base: values, draft, result: undefined, liveErrors: [] })
  }

  /** Shows what has become of a record with what was typed, unless the user has opened another one meanwhile. */
  #showInstead(name: string, record: RecipeRecord): void {
    if (this.state.selected === name) this.#show(record, this.#edits())
  }

  async #reload(): Promise<void> {
    await this.#attempt('Records not read', async () => {
      this.#set({ records: await this.#call('recipes.list', { typeId: this.typeId }) })
    })
  }

  async #attempt(failed: string, work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch (failure) {
      this.#people.toast('err', failed, failureOf(failure).message)
    }
  }

  /** Takes an answer that speaks of a record, unless the user has opened another one meanwhile. */
  #setFor(name: string, change: Partial<RecipeState>): void {
    if (this.state.selected === name) this.#set(change)
  }

  #set(change: Partial<RecipeState>): void {
    this.state = { ...this.state, ...change }
    for (const changed of [...this.#subscribers]) changed()
  }
}

/** Other character sets would change the letters of a name, and the recipe would come in as a new one. */
function readableText(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw new Error('The file is not in UTF-8. In the spreadsheet, save it as "CSV UTF-8" and import that.')
  }
}

function edits(base: Values, draft: Values): Values {
  return Object.fromEntries(Object.entries(draft).filter(([id, value]) => value !== ownValue(base, id)))
}

function sameValues(a: Values, b: Values): boolean {
  return Object.keys({ ...a, ...b }).every((id) => ownValue(a, id) === ownValue(b, id))
}
