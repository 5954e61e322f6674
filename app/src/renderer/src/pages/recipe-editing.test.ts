/*
 * Runs RecipeEditing against an engine kept in memory and an operator whose answers are set
 * beforehand. Each test gets its own desk, with the record Storm already picked, and then types,
 * saves, loads or renames. Changing the stored array directly plays another user who was faster.
 * The tests then compare the editing state with the logs of requests, notices and questions. The
 * last test covers KeptEditing, which needs no engine.
 */
import type { RecipeRecord } from '@zelmora/plugin-api'
import { Project } from '@zelmora/project-schema'
import { EngineError } from '@zelmora/widgets'
import { expect, test, vi } from 'vitest'
import { KeptEditing } from './kept-editing.ts'
import { RecipeEditing } from './recipe-editing.ts'

const record = (name: string, version: number, values: Record<string, number>): RecipeRecord => ({
  typeId: 'pump',
  name,
  version,
  values,
  ts: 0,
  user: 'ann',
})

/** An engine that keeps records, and an operator who gives the wanted answer to every question. */
async function desk({
  confirms = true,
  text = null as string | null,
  whileAsked = (_stored: RecipeRecord[]) => {},
} = {}) {
  // The order matters: desk picks the first record, and the tests reach Storm as stored[0] and
  // Night as stored[1].
  const stored = [record('Storm', 3, { start: 40, stop: 15 }), record('Night', 1, { start: 70, stop: 30 })]
  // Four logs in order of events: requests to the engine, notices, titles of confirmation
  // questions, and contents of saved files.
  const sent: string[] = []
  const told: string[] = []
  const asked: string[] = []
  const saved: string[] = []
  // One loose type for the parameters of all methods; each answer reads only what its own method
  // is sent.
  interface Params extends RecipeRecord {
    newName: string
    expected: object
  }
  // The list is copied, so replacing an entry of stored stays unknown to the editing until it asks
  // again. The record objects themselves are shared.
  const answers: Record<string, (params: Params) => unknown> = {
    'recipes.list': () => [...stored],
    'recipes.load': () => ({ ok: true, verified: true, results: [], version: 0 }),
    'recipes.compare': ({ name }) => ({
      name,
      version: 3,
      ok: false,
      fields: [{ tag: 'T1', label: 'Start', ok: false, live: 39.8, delta: -0.2, error: 'delta -0.2' }],
    }),
    'recipes.save': ({ name, values, expected }) => {
      const at = stored.findIndex((one) => one.name === name)
      // A save passes only if the record still has the values the caller expects. If Storm now has
      // start 72 and the caller expects 40, it is refused. A name that is not stored compares as
      // null, so expecting null means expecting no such record.
      const isExpected = JSON.stringify(stored[at]?.values ?? null) === JSON.stringify(expected)
      if (!isExpected) throw new EngineError('changed', 'Somebody was faster')
      const saved = record(name, (stored[at]?.version ?? 0) + 1, values)
      // A known record is replaced in its place, which keeps the indexes the tests use; a new one
      // goes to the end with version 1.
      stored.splice(at < 0 ? stored.length : at, 1, saved)
      return saved
    },
    'recipes.exportCsv': () => 'name,start\nSüd,70\n',
    'recipes.importCsv': () => {
      // The text of the file is not read: an import makes this version 4 of Storm whatever was
      // sent.
      stored[0] = record('Storm', 4, { start: 45, stop: 15 })
      return 1
    },
    'recipes.rename': ({ newName }) => Object.assign(stored[0]!, { name: newName }),
    'recipes.delete': () => void stored.shift(),
    'recipes.duplicate': ({ newName }) => record(newName, 1, stored[0]!.values),
    'recipes.versions': () => stored,
    'recipes.teachIn': ({ name }) =>
      name === 'Live'
        ? record(name, 1, { start: 1, stop: 1 })
        : Promise.reject(new Error('Start (T1): missing; Stop (T2): missing')),
  }
  const client = { session: { user: 'ann' }, silences: 0, beginWork: () => 1 }
  // Changes the session in place, so the editing sees another user on the client it already has.
  const leave = () => {
    client.session.user = 'bob'
  }
  let held: Promise<void> | undefined
  /** Keeps the engine's next answers back until the returned function is called. */
  const hold = () => {
    // The function given to Promise runs at once, so answer is already the resolver when it is
    // returned. After the release the settled promise stays in held and delays later calls no
    // further.
    let answer = () => {}
    held = new Promise((resolve) => {
      answer = resolve
    })
    return answer
  }
  const call = async (method: string, params: never) => {
    // List requests are neither logged nor held back, so tests can count the other requests
    // exactly, and the list can refresh while an answer is outstanding.
    if (method !== 'recipes.list') {
      // Logged before the wait, so a test can tell that a request is on its way while its answer
      // is held.
      sent.push(`${method} ${JSON.stringify(params)}`)
      await held
    }
    // Worked out after the wait, so the answer reflects what is stored at the release.
    return answers[method]!(params)
  }
  const editing = new RecipeEditing('pump', '', {
    toast: (_kind, title, desc) => told.push([title, desc].filter(Boolean).join(': ')),
    // The question is logged before whileAsked runs, so that callback can count the questions so
    // far. What it stores is there before the operator answers.
    confirmDialog: async ({ title, message }) => {
      asked.push(title ?? message)
      whileAsked(stored)
      return confirms ? 'confirm' : 'cancel'
    },
    textDialog: async () => text,
    saveCsv: async (_name, content) => {
      saved.push(content)
      return null
    },
  })
  // Adds call to the same client object that leave changes; a copy with its own session would hide
  // the change of user.
  editing.connect(Object.assign(client, { call }) as never)
  // The list arrives asynchronously, so picking has to wait for it. After the pick the draft is
  // start 40 and stop 15.
  await vi.waitFor(() => expect(editing.state.records).toBeDefined())
  await editing.pick(stored[0]!)
  return { editing, stored, sent, told, asked, saved, leave, hold }
}

test.each([
  ['a tag that has got another unit', 'T2', 'm', /^Changed values dropped: T2 has changed/],
  [
    'another tag',
    'T3',
    'cm',
    /^Changed values dropped: The value was entered for T2, and the field is for T3 now/,
  ],
])('what was typed for %s is dropped, and nothing else', async (_, stopTag, stopUnits, message) => {
  const { editing, told } = await desk()
  // The last entry either replaces the unit of T2 or adds T3 beside it, depending on the name. The
  // field "stop" points at that tag in both cases.
  const show = (stopTag: string, stopUnits: string) => {
    const tags = Object.entries({ T1: 'cm', T2: 'cm', [stopTag]: stopUnits }).map(([name, units]) => ({
      name,
      units,
      dataType: 'int16',
      source: { type: 'memory' },
    }))
    editing.showTags(Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', tags }), [
      { id: 'start', tag: 'T1', label: 'Start' },
      { id: 'stop', tag: stopTag, label: 'Stop' },
    ])
  }
  // The tags must be shown before typing, so that the values are entered for T2 in cm and the
  // second call is a change.
  show('T2', 'cm')
  editing.setValue('start', 50)
  editing.setValue('stop', 20)
  show(stopTag, stopUnits)
  // Start keeps the typed 50, while stop falls back from 20 to the record's 15.
  expect(editing.state.draft).toEqual({ start: 50, stop: 15 })
  expect(told).toEqual([expect.stringMatching(message)])
})

test('what a comparison found is gone once the recipe is in the process', async () => {
  const { editing } = await desk()
  await editing.compare()
  // The live 39.8 is 0.2 below the recipe's 40.
  expect(editing.state.liveErrors).toEqual(['Start (T1): delta -0.2'])
  await editing.load()
  expect(editing.state.liveErrors).toEqual([])
})

test('an export comes back as it was, but not from a spreadsheet that saved it in another character set', async () => {
  const { editing, saved, sent, told } = await desk()
  await editing.exportCsv()
  expect(saved).toEqual(['name,start\nSüd,70\n'])
  // The byte order mark that spreadsheets put first must be gone from the text sent to the engine.
  await editing.importCsv(new Blob(['\uFEFF', ...saved]))
  expect(sent.at(-1)).toBe('recipes.importCsv {"typeId":"pump","csv":"name,start\\nSüd,70\\n"}')

  // The single byte 0xfc is "ü" in Latin-1 but invalid in UTF-8, so the file is refused before any
  // request. The two requests counted are the export and the first import.
  await editing.importCsv(new Blob(['name,start\nS', Uint8Array.of(0xfc), 'd,80\n']))
  expect(sent).toHaveLength(2)
  expect(told.at(-1)).toMatch(/^Import failed: The file is not in UTF-8/)
})

test('what the table shows is loaded without a question', async () => {
  const { editing, sent, told, asked } = await desk()
  await editing.load()
  expect([asked, told]).toEqual([[], ['Recipe Storm loaded and verified']])
  expect(sent).toEqual([
    'recipes.load {"typeId":"pump","name":"Storm","expected":{"start":40,"stop":15},"meanings":{}}',
  ])
})

test('a recipe is not loaded in the name of the next user', async () => {
  const { editing, sent, told, leave } = await desk()
  // The load is started but not awaited, so the user changes before it has sent anything.
  const loaded = editing.load()
  leave()
  await loaded
  expect([sent, told]).toEqual([[], [expect.stringContaining('Load failed: The user has changed')]])
})

test.each([true, false])(
  'unsaved or outdated values are told before a load (confirmed: %s)',
  async (confirms) => {
    const { editing, stored, sent, asked } = await desk({ confirms })
    // Somebody else saves version 4 while the page still shows version 3.
    stored[0] = record('Storm', 4, { start: 44, stop: 15 })
    editing.setValue('stop', 20)
    await editing.load()
    expect(asked).toEqual(['Load version 4 of Storm?'])
    expect(sent).toHaveLength(confirms ? 1 : 0)
    // After agreement start comes from version 4, while the typed stop stays in both cases. A load
    // does not save, so the edit still counts as unsaved afterwards.
    expect(editing.state.draft).toEqual({ start: confirms ? 44 : 40, stop: 20 })
    expect([editing.hasEdits, editing.state.busy]).toEqual([true, false])
  },
)

test('a version that is saved while the operator thinks about another is not loaded unseen', async () => {
  // The first question is about version 4, and version 5 arrives before its answer, so a second
  // question is due. The callback then stores the same values again, which calls for no third one.
  const { editing, stored, asked } = await desk({
    whileAsked: (stored) => {
      stored[0] = record('Storm', 5, { start: 90, stop: 15 })
    },
  })
  stored[0] = record('Storm', 4, { start: 44, stop: 15 })
  await editing.load()
  expect(asked).toEqual(['Load version 4 of Storm?', 'Load version 5 of Storm?'])
  expect(editing.state.draft.start).toBe(90)
})

test.each([
  ['changed', { start: 72, stop: 15 }, 'Save over newer values of Storm?', { start: 72, stop: 20 }],
  ['deleted', undefined, 'Save Storm as a new record?', { start: 40, stop: 20 }],
] as const)(
  'a save over a record that somebody else has %s is asked about, and brings only what was typed',
  async (_what, others, question, result) => {
    // Each answer gets a new desk, because the save changes the stored records.
    for (const confirms of [false, true]) {
      const { editing, stored, asked, told } = await desk({ confirms })
      if (others) stored[0] = record('Storm', 4, others)
      else stored.shift()
      editing.setValue('stop', 20)
      await editing.save()
      const storm = stored.find(({ name }) => name === 'Storm')
      // With start changed to 72 by somebody else, an agreed save writes 72 and the typed 20, not
      // the old 40. A refusal leaves their record, or its absence, as it was.
      expect([asked, storm?.values]).toEqual([[question], confirms ? result : others])
      expect([told.length, editing.hasEdits]).toEqual(confirms ? [1, false] : [0, true])
      // These are the values that a second save would write without a question.
      expect(editing.state.draft).toEqual(result)
    }
  },
)

test('one person alone is asked nothing: not after a second press, nor after an import', async () => {
  const { editing, stored, asked } = await desk()
  editing.setValue('stop', 20)
  // The second save and the pick start while the first save is under way. By the time Night opens,
  // the typed value is stored, so there is nothing to ask about.
  await Promise.all([editing.save(), editing.save(), editing.pick(stored[1]!)])
  expect([asked, stored[0], editing.state.selected]).toMatchObject([[], { values: { stop: 20 } }, 'Night'])

  await editing.pick(stored[0]!)
  editing.setValue('stop', 30)
  await editing.importCsv(new Blob(['name,start,stop\nStorm,45,15\n']))
  await editing.save()
  // Start 45 comes from the import and stop 30 from typing; the user's own import does not count
  // as somebody else's change.
  expect([asked, stored[0]!.values]).toEqual([[], { start: 45, stop: 30 }])
})

test('a record of another name is replaced only when the operator agrees, and only as it was when asked', async () => {
  // The callback uses asked from the result of this very call. That works because it runs only
  // when a question comes, and none comes while the desk is being set up.
  const { editing, stored, asked } = await desk({
    whileAsked: (stored) => {
      if (asked.length === 1) stored[1] = record('Night', 2, { start: 71, stop: 30 })
    },
  })
  editing.setName('Night')
  await editing.save()
  expect(asked).toEqual(['Replace Night?', 'Replace Night?'])
  // Agreement to replace version 1 does not cover version 2, which arrived during the first
  // question. The second agreement writes version 3 with the values of Storm.
  expect(stored[1]).toMatchObject({ version: 3, values: { start: 40, stop: 15 } })
})

test('typed values are dropped for another record only when the operator agrees', async () => {
  for (const confirms of [false, true]) {
    const { editing, stored, asked } = await desk({ confirms })
    editing.setValue('start', 41)
    await editing.pick(stored[1]!)
    expect([asked.length, editing.state.selected]).toEqual([1, confirms ? 'Night' : 'Storm'])
    // Agreement opens Night with its 70; a refusal stays at Storm with the typed 41.
    expect(editing.state.draft.start).toBe(confirms ? 70 : 41)
  }
})

test('a renamed record keeps what was typed, and a saved one has nothing unsaved', async () => {
  const { editing, sent } = await desk({ text: ' Storm 2 ' })
  editing.setValue('start', 41)
  await editing.rename()
  // The name is trimmed, and renaming does not save: the typed 41 is still only in the draft.
  expect([editing.state.selected, editing.state.draft.start, editing.hasEdits]).toEqual(['Storm 2', 41, true])
  await editing.save()
  expect(sent.at(-1)).toContain('"name":"Storm 2","values":{"start":41,"stop":15}')
  expect(editing.hasEdits).toBe(false)
})

test.each(['load', 'compare', 'teachIn', 'duplicate', 'rename', 'delete', 'showVersions'] as const)(
  'the answer to %s changes nothing beside a record that was opened meanwhile',
  async (work) => {
    const { editing, stored, sent, hold } = await desk({ text: 'Storm 2' })
    // The engine here teaches in only under the name Live and rejects any other.
    if (work === 'teachIn') editing.setName('Live')
    const answer = hold()
    const done = editing[work]()
    // Without this wait the other record could be opened before the request was sent, and no late
    // answer would be tested.
    await vi.waitFor(() => expect(sent).toHaveLength(1))
    await editing.pick(stored[1]!)
    editing.setValue('start', 71)
    // The list and the busy mark may change when the answer comes, so they are left out; the rest
    // of the state must stay as it was.
    const { records: _, busy: __, ...before } = editing.state
    answer()
    await done
    expect(editing.state).toMatchObject({ ...before, result: undefined, liveErrors: [] })
    expect(editing.state.versions).toBeUndefined()
    expect(editing.state).toMatchObject({ selected: 'Night', draft: { start: 71, stop: 30 } })
  },
)

test('an answer is compared with the values that were loaded, and teaching in keeps what is typed meanwhile', async () => {
  const { editing, sent, hold } = await desk()
  editing.setName('Live')
  const answers = [hold()]
  const loaded = editing.load()
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  // Typed after the load was sent, so the result must still name the 40 that went to the process
  // and not this 41.
  editing.setValue('start', 41)
  answers[0]!()
  await loaded
  expect(editing.state.result?.values).toEqual({ start: 40, stop: 15 })

  answers.push(hold())
  const taught = editing.teachIn()
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  editing.setValue('stop', 16)
  answers[1]!()
  await taught
  // The taught record has 1 for both fields. What was typed wins, and Storm stays selected.
  expect(editing.state).toMatchObject({ selected: 'Storm', draft: { start: 41, stop: 16 } })
})

test('a name that stays the same, or none, renames nothing', async () => {
  // The first text is the old name once trimmed, the second is empty once trimmed, and null is a
  // cancelled dialog.
  for (const text of [' Storm ', '  ', null]) {
    const { editing, sent } = await desk({ text })
    await editing.rename()
    expect(sent).toEqual([])
  }
})

test('each fault of the live tags has a line, in the language of the page', async () => {
  const { editing, told } = await desk()
  const german = { schemaVersion: '1.20.0', id: 'p', name: 'P', settings: { locale: 'de' } }
  editing.showTags(Project.parse(german), [])
  await editing.compare()
  // The German locale turns the engine's "-0.2" into "-0,2", on the page and in the notice.
  expect([editing.state.liveErrors, told]).toEqual([
    ['Start (T1): delta -0,2'],
    ['Process differs from recipe Storm: Start (T1): delta -0,2'],
  ])
  await editing.teachIn()
  // The engine rejects Storm with one message, and its parts between semicolons become separate
  // lines that replace those of the comparison.
  expect(editing.state.liveErrors).toEqual(['Start (T1): missing', 'Stop (T2): missing'])
})

test('a deleted record can be saved again', async () => {
  const { editing, sent, asked } = await desk()
  await editing.delete()
  expect([asked, editing.state.selected]).toEqual([['Delete Storm?'], undefined])
  // Deleting clears the selection but leaves name and values in the draft, which is enough to
  // store the record again.
  await editing.save()
  expect(sent.at(-1)).toContain('"name":"Storm","values":{"start":40,"stop":15}')
})

test('unsaved values are back for their user and type, and for nobody else', () => {
  const kept = new KeptEditing()
  kept.open('ann', 'pump').setValue('f', 1)
  kept.open('ann', 'wash')
  // Wash was opened later but has no edits, so pump is still the type with unsaved values.
  expect([kept.unsavedType('ann'), kept.unsavedType('bob')]).toEqual(['pump', undefined])
  // Opening pump again returns the object with the typed value, while bob gets an empty one of his
  // own for the same type.
  const values = [kept.open('ann', 'pump'), kept.open('ann', 'wash'), kept.open('bob', 'pump')]
  expect(values.map(({ state }) => state.draft)).toEqual([{ f: 1 }, {}, {}])
})
