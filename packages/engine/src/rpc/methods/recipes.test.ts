/*
 * Exercises the recipe methods on a station in memory, through its dispatcher, so that
 * permissions, areas, tag writes and audit rows all take part. One recipe type keeps its records
 * in the project and the other in a database whose calls are replaced by the tests. Time, slow
 * answers and the end of the engine are played by mocking the clock, holding back promises and
 * building new engine parts on the old stores. The station is rebuilt before each test, and some
 * tests place a project of their own on it.
 */
import type { RecipeLoadResult } from '@zelmora/plugin-api'
import { type Permission, tagMeaning } from '@zelmora/project-schema'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { memoryStation, placeProject, signedIn } from '../../../test-support/memory-station.ts'
import { memoryTag } from '../../../test-support/test-project.ts'
import { DbCallError, RpcError } from '../../base/errors.ts'
import { EngineParts } from '../../engine-parts.ts'
import type { Session } from '../../sessions/session.ts'
import { recipeMethods } from './recipes.ts'

const store = { databaseId: 'plant', table: 't', nameColumn: 'n', columns: { x: 'x' } }
/**
 * The second field belongs to a tag in the area 'north', so a caller without that area does not
 * cover the whole recipe type 'mix'.
 */
const fields = [
  { id: 'x', tag: 'Open', label: 'X' },
  { id: 'y', tag: 'North', label: 'Y' },
]
/**
 * The type 'mix' carries its record in the project, while 'plant' has a store and so reads its
 * records from the database.
 */
const document = {
  tags: [memoryTag('Open', { dataType: 'bool' }), memoryTag('North', { area: 'north' })],
  recipeTypes: [
    { id: 'mix', name: 'Mix', fields, records: [{ name: 'A', values: { x: 1, y: 2 } }] },
    { id: 'plant', name: 'Plant', fields: fields.slice(0, 1), store },
  ],
}

let station: EngineParts
let databaseFailure: DbCallError

beforeEach(() => {
  station = memoryStation({ scripts: false })
  placeProject(station, document)
  // Reads the variable when it is called, so a test can choose the failure after this setup has
  // run.
  const fail = () => Promise.reject(databaseFailure)
  const database = () => ({ kind: 'sqlite', access: 'readwrite' })
  // No database is opened: the description says there is a writable one, and queries and
  // statements both fail with the chosen error.
  Object.assign(station.databases, { database, query: fail, exec: fail })
})

/**
 * Leaves out 'operate' on purpose. Writing the switch Open needs it, so a load by this caller is
 * refused for Open but goes through for North.
 */
const session = (areas: string[], ...perms: Permission[]): Session =>
  signedIn(station, 'ann', ['view', 'setpoint', 'recipe.edit', 'recipe.load', ...perms], areas)

const call = (name: string, by: Session, params: Record<string, unknown>): Promise<unknown> =>
  station.dispatcher.call(by, name, params)

test.each(['recipes.save', 'recipes.load'])(
  '%s refuses values that were meant for other tags',
  async (name) => {
    // Without an argument this gives the definition that North has now. A test passes another text
    // to play a value that was entered before the tag changed.
    const meaning = (definition = tagMeaning(station.state.project!, 'North')!.definition) => ({
      North: { language: 'en', definition },
    })
    const request = { typeId: 'mix', name: 'A', values: { x: 0, y: 3 }, readbackDelayMs: 0 }
    const refused = call(name, session(['*']), { ...request, meanings: meaning('["bool"]') })
    await expect(refused).rejects.toThrow('North has changed since the value was entered')
    // The refusal comes before any write, so North still has its initial 0. The same request with
    // the present definition then goes through.
    expect(station.tags.get('North')?.v).toBe(0)
    await call(name, session(['*']), { ...request, meanings: meaning() })
  },
)

test('loads as the caller, through the checks of every write, under one correlation id', async () => {
  const request = { typeId: 'mix', name: 'A', readbackDelayMs: 0 }
  const result = (await call('recipes.load', session(['*']), request)) as RecipeLoadResult
  // One refused field does not stop the others: Open fails for want of a permission, North is
  // still written and reads back as 2, and the load as a whole counts as not ok.
  expect(result).toMatchObject({
    ok: false,
    results: [
      { tag: 'Open', ok: false, error: 'Permission "operate" required to write Open' },
      { tag: 'North', ok: true, readback: 2 },
    ],
  })
  // The id is taken from one result and then expected in all three rows, which ties the load to
  // its single writes.
  const cid = result.results[1]!.correlationId!
  const source = { kind: 'recipe', recipe: 'mix/A' }
  const meta = { cid, source, sessionId: 1, onBehalfOf: 'ann' }
  const row = { user: 'ann', station: 'panel1', meta }
  expect(station.stores.audit.query()).toMatchObject([
    { ...row, action: 'recipe.load', target: 'mix/A' },
    { ...row, action: 'tag.write', target: 'North', newValue: '2' },
    { ...row, action: 'tag.write_refused', target: 'Open' },
  ])
})

test('values that the caller has not seen are not loaded', async () => {
  // The caller saw y as 3 but the record holds 2, so nothing is written.
  const request = { typeId: 'mix', name: 'A', expected: { x: 1, y: 3 } }
  await expect(call('recipes.load', session(['*']), request)).rejects.toMatchObject({ code: 'changed' })
  expect(station.tags.get('North')?.v).toBe(0)
})

// The columns are the time when the recipe was read and the panel's last confirmation, both in ms
// after the request at 0. Without a confirmation, 5001 is just past the limit of 5 s. At 14,000 a
// confirmation 1 s old still carries the load, while at 9000 one that is 6 s old does not. Past 15
// s even a confirmation from 1 ms ago no longer helps.
test.each([
  ['is not loaded for a panel that confirms nothing', 5001, undefined, false],
  ['is loaded while the panel shows that', 14_000, 13_000, true],
  ['is not loaded once the panel is out of touch', 9000, 3000, false],
  ['is not loaded a quarter of a minute later', 15_001, 15_000, false],
])('a recipe that took long to read or to note %s', async (_what, readAt, takenAt, isLoaded) => {
  const ann = session(['*'])
  if (takenAt !== undefined) ann.takenAt = takenAt
  // The value given once is used first, whatever the order of the two calls. The first reading is
  // thus 0, and all later ones give readAt.
  const now = vi.spyOn(station.clock, 'monotonic').mockReturnValue(readAt).mockReturnValueOnce(0)
  onTestFinished(() => now.mockRestore())
  const load = call('recipes.load', ann, { typeId: 'mix', name: 'A', readbackDelayMs: 0 })
  if (isLoaded) await load
  else {
    await expect(load).rejects.toMatchObject({
      code: 'too_late',
      message: 'Recipe A: the command is more than 5 s old and was not carried out',
    })
  }
  expect(station.tags.get('North')?.v).toBe(isLoaded ? 2 : 0)
})

test('of two recipes that a slow database reads, the one that was asked for last and is there is loaded', async () => {
  placeProject(station, { tags: [memoryTag('Open')], recipeTypes: document.recipeTypes })
  // Holds one resolver for each query in the order of asking, so the test decides when and in
  // which order the database answers.
  const answers: (() => void)[] = []
  // The record A sets x to 1 and any other to 2, so the value of Open tells which one was loaded.
  // 'Gone' yields no rows.
  station.databases.query = (_id, _text, [name]) =>
    new Promise((resolve) => {
      answers.push(() =>
        resolve({
          columns: [],
          rows: name === 'Gone' ? [] : [[name as string, name === 'A' ? 1 : 2]],
          truncated: false,
          ms: 0,
        }),
      )
    })
  const load = (name: string) =>
    call('recipes.load', session(['*']), { typeId: 'plant', name, readbackDelayMs: 0 })
  const first = load('A')
  const second = load('B')
  // The answers come in the wrong order. B was asked for last and is loaded. When A arrives
  // afterwards it is too late, and Open keeps the 2 from B.
  answers[1]!()
  expect(await second).toMatchObject({ ok: true })
  answers[0]!()
  await expect(first).rejects.toMatchObject({ code: 'too_late' })
  expect(station.tags.get('Open')?.v).toBe(2)

  // Here the later request finds no recipe. It must not displace the earlier one, so A is still
  // loaded although 'Gone' was asked for after it.
  const third = load('A')
  const failed = load('Gone')
  answers[3]!()
  await expect(failed).rejects.toThrow('Recipe Gone not found')
  answers[2]!()
  expect(await third).toMatchObject({ ok: true })
})

test('a switch is 0 or 1 in a recipe, when it is taught in, loaded and compared', async () => {
  const heat = { id: 'h', tag: 'Heat', label: 'Heat' }
  placeProject(station, {
    tags: [memoryTag('Heat', { dataType: 'bool', source: { type: 'memory', initial: true } })],
    recipeTypes: [{ id: 'mix', name: 'Mix', verifyReadback: true, fields: [heat] }],
  })
  // Adds 'operate', without which the switch could not be written.
  const ann = session(['*'], 'operate')
  const warm = { typeId: 'mix', name: 'Warm', readbackDelayMs: 0 }
  // The live value true is stored as 1. After the switch is set to false, the comparison shows 0
  // against that 1, and the load turns the 1 back into true.
  expect(await call('recipes.teachIn', ann, warm)).toMatchObject({ values: { h: 1 } })
  station.tags.set('Heat', { v: false, q: 'good', ts: 0 })
  expect(await call('recipes.compare', ann, warm)).toMatchObject({ ok: false, fields: [{ live: 0 }] })
  expect(await call('recipes.load', ann, warm)).toMatchObject({ ok: true, results: [{ readback: 1 }] })
  expect(station.tags.get('Heat')?.v).toBe(true)
})

test('a load that the end of the engine cuts short is reported by the next one', async () => {
  // Takes the engine as an argument, because the station is replaced during the test.
  const alarm = ({ stores }: EngineParts) =>
    stores.alarms.active().find(({ tag }) => tag === '$System.RecipeInterrupted')
  const both = [memoryTag('Open'), memoryTag('North')]
  placeProject(station, { ...document, tags: both })
  const write = station.writes.writeTag.bind(station.writes)
  const hang = vi.fn(() => new Promise<never>(() => {}))
  // Open is written as usual, but the write of North never settles. The load is thereby held
  // between its first and second value, which is where the engine is to end.
  station.writes.writeTag = (request) => (request.tag === 'North' ? hang() : write(request))
  void call('recipes.load', session(['*']), { typeId: 'mix', name: 'A' })
  await vi.waitFor(() => expect(hang).toHaveBeenCalled())

  const startNext = (options = station.options) => {
    // A new engine on the same stores plays the restart: what was in memory is gone, and what was
    // stored remains. Later checks read the variable and so look at the new engine.
    station = new EngineParts({ ...station, stores: station.stores, options })
    placeProject(station, { ...document, tags: both })
    station.recipeLoads.reportInterrupted()
  }
  const { db } = station.stores
  // Copied before the next start, because it is put back further down to play a restored backup.
  const note = db.prepare("SELECT k, v FROM meta WHERE k LIKE 'recipe load %'").get() as object
  startNext()
  const rows = () => station.stores.audit.query({ action: 'recipe.load' })
  // The row is built from what the note held: Open was written with 1, North is not known to be,
  // hence "at least 1 of 2".
  expect(rows()).toMatchObject([
    {
      user: 'ann',
      station: 'panel1',
      target: 'mix/A',
      newValue: '{"version":1,"ok":false,"verified":false,"written":{"Open":1}}',
      comment: 'interrupted: the engine ended when at least 1 of 2 values were written',
    },
  ])
  expect(station.tags.get('$System.RecipeInterrupted')).toMatchObject({ v: true, sub: 'mix/A' })
  expect(alarm(station)).toMatchObject({ active: true })

  // After another start the alarm still stands, but there is no second row.
  startNext()
  expect(alarm(station)).toMatchObject({ active: true })
  expect(rows()).toHaveLength(1)

  // A complete load of the recipe ends the alarm and adds the second row. The start after it finds
  // nothing interrupted and adds none.
  await call('recipes.load', session(['*']), { typeId: 'mix', name: 'A', readbackDelayMs: 0 })
  expect(alarm(station)).toMatchObject({ active: false })
  startNext()
  expect(rows()).toHaveLength(2)

  // A backup that was made during a load does not tell how the load ended.
  db.prepare('INSERT INTO meta (k, v) VALUES (@k, @v)').run(note)
  // The note is back in the store, but the engine is told that it runs on a restored backup. It
  // therefore adds no row and raises no alarm.
  startNext({ ...station.options, restored: { backup: 'runtime.db' } as never })
  expect(rows()).toHaveLength(2)
  expect(station.tags.get('$System.RecipeInterrupted')).toMatchObject({ v: false })
})

test('a load that was only to be read back when the engine ended leaves a row, but no alarm', async () => {
  placeProject(station, { ...document, tags: [memoryTag('Open'), memoryTag('North')] })
  // No delay is given here, so the load waits before it reads back, and the engine can be replaced
  // in that time.
  void call('recipes.load', session(['*']), { typeId: 'mix', name: 'A' })
  await vi.waitFor(() => expect(station.tags.get('North')?.v).toBe(2))
  // Lets the load go on for one turn after the last value has appeared, before the engine is
  // replaced.
  await Promise.resolve()
  station = new EngineParts({ ...station, stores: station.stores })
  placeProject(station, document)
  station.recipeLoads.reportInterrupted()
  expect(station.stores.audit.query({ action: 'recipe.load' })).toMatchObject([
    { comment: 'written: the engine ended before the values were read back' },
  ])
  expect(station.tags.get('$System.RecipeInterrupted')).toMatchObject({ v: false })
})

test.each(['teachIn', 'duplicate', 'rename', 'compare', 'load'])(
  'recipes.%s needs the areas of every field',
  async (name) => {
    // One set of parameters serves all five methods. The new name matters just for duplicating and
    // renaming.
    const params = { typeId: 'mix', name: 'A', newName: 'B' }
    await expect(call(`recipes.${name}`, session(['south']), params)).rejects.toMatchObject({
      code: 'forbidden',
      message: 'Area "north" is not assigned to your role (North)',
    })
    // The area is checked before the work begins, so a refused call leaves no trace in the audit
    // log.
    expect(station.stores.audit.query()).toEqual([])
  },
)

test('records can be edited from any area', async () => {
  const south = session(['south'])
  const save = { typeId: 'mix', name: 'B', values: { x: 1, y: 1 } }
  await call('recipes.save', south, save)
  // An expected null says that no such record should exist yet. B was saved just before, so the
  // second save is refused.
  await expect(call('recipes.save', south, { ...save, expected: null })).rejects.toMatchObject({
    code: 'changed',
  })
  await call('recipes.delete', south, { typeId: 'mix', name: 'A' })
  expect(await call('recipes.exportCsv', south, { typeId: 'mix' })).toBe('name,Open,North\nB,1,1\n')
})

test.each([
  ['timeout', 'The recipe database could not do this (timeout)'],
  ['unavailable', 'The recipe database cannot be reached now (unavailable)'],
] as const)('only engineers read what a database says (%s)', async (code, text) => {
  databaseFailure = new DbCallError(code, 'No answer from 10.0.0.5')
  const request = { typeId: 'plant' }
  // The code is the same for both callers. The address in the database's own text is kept from
  // those who are not engineers.
  await expect(call('recipes.list', session([]), request)).rejects.toEqual(new RpcError(code, text))
  await expect(call('recipes.list', session([], 'engineer'), request)).rejects.toEqual(
    new RpcError(code, 'No answer from 10.0.0.5'),
  )
})

test('only engineers read how a database keeps recipes', async () => {
  // The id of the database stays, while table and columns are blanked but keep their types, so
  // that clients can read the layout as usual.
  const layout = { databaseId: 'plant', table: '', nameColumn: '', columns: {} }
  expect(await call('recipes.types', session([]), {})).toMatchObject([{ id: 'mix' }, { store: layout }])
  expect(await call('recipes.types', session([], 'engineer'), {})).toEqual(station.state.project!.recipeTypes)
})

// The second case sends a wrong type for each parameter. Both cases end as an unknown recipe type
// instead of a type error.
test.each([{}, { typeId: 5, name: {}, values: 'x', csv: [] }])('refuses %j without harm', async (params) => {
  // The names are taken from the method table, so a method added later is tested as well.
  // 'recipes.types' is left out because it takes no type id.
  for (const name of Object.keys(recipeMethods(station)).filter((name) => name !== 'recipes.types')) {
    await expect(call(name, session(['*'], 'engineer'), params), name).rejects.toThrow('Unknown recipe type')
  }
})
