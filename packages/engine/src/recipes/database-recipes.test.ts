/*
 * Plays the plant's database with an in-memory SQLite table and runs the recipe calls against it,
 * while a second in-memory database holds the station's audit trail. Both are built anew before
 * each test, so no rows or audit entries carry over. Tests steer what the plant does by swapping
 * `exec`, `query` or `access` on shared variables, which the code under test looks up at call
 * time. Results are then checked from two sides: the rows in the plant table and the entries in
 * the audit log.
 */
import { isDeepStrictEqual } from 'node:util'
import type { DbCell } from '@zelmora/plugin-api'
import { type Database as ProjectDatabase, RecipeType } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { playedProcess } from '../../test-support/played-process.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { DbCallError } from '../base/errors.ts'
import { DatabaseRecipes } from './database-recipes.ts'
import type { RecipeDatabases } from './recipe-table.ts'
import { Recipes } from './station-recipes.ts'

/**
 * The name column is called `select`, an SQL keyword, so statements work only where column names
 * are quoted. Columns `w` and `s` differ from the field ids, so a mix-up of id and column shows up
 * too.
 */
const mix = RecipeType.parse({
  id: 'mix',
  name: 'Mix',
  fields: [
    { id: 'water', tag: 'Water', label: 'Water', max: 100 },
    { id: 'salt', tag: 'Salt', label: 'Salt' },
  ],
  verifyReadback: false,
  store: { databaseId: 'plant', table: 'recipes', nameColumn: 'select', columns: { water: 'w', salt: 's' } },
})

let plant: Database.Database
/**
 * Handed over through a function, so a test can replace single methods or set the whole to
 * undefined without building `recipes` again.
 */
let databases: RecipeDatabases | undefined
let access: ProjectDatabase['access']
let db: Database.Database
let audit: AuditLog
let logged: string[]
let station: Recipes
let recipes: DatabaseRecipes

beforeEach(() => {
  plant = new Database(':memory:')
  // `w` and `s` have no declared type, so SQLite keeps text, NULL and numbers as they were
  // inserted; the test of cells without a number needs that. The primary key allows one row per
  // name.
  plant.exec('CREATE TABLE recipes ("select" TEXT PRIMARY KEY, w, s)')
  access = 'readwrite'
  databases = {
    // Reads `access` when asked, so a test can turn the plant read-only halfway through.
    database: (id) => (id === 'plant' ? ({ id, kind: 'sqlite', access } as ProjectDatabase) : undefined),
    query: async (_id, text, values) => {
      // `raw()` gives rows as arrays in column order, not as objects keyed by column.
      const statement = plant.prepare(text).raw()
      const columns = statement.columns().map(({ name }) => name)
      return { columns, rows: statement.all(values) as DbCell[][], truncated: false, ms: 0 }
    },
    exec: async (_id, [first, second], options) => {
      // Runs the caller's own query once more and compares the rows: a difference means that
      // somebody wrote in between. The error makes the change loop read again and judge anew
      // instead of overwriting.
      const { query, rows } = options!.seen!
      const again = plant.prepare(query.text).raw().all(query.values)
      if (JSON.stringify(again) !== JSON.stringify(rows)) throw new DbCallError('busy', 'changed')
      let rowsAffected = plant.prepare(first!.text).run(first!.values).changes
      // With `upsert`, the second statement runs only where the first touched no row: an UPDATE
      // that finds nothing is followed by the INSERT.
      if (options!.upsert && rowsAffected === 0) {
        rowsAffected = plant.prepare(second!.text).run(second!.values).changes
      }
      return { rowsAffected: [rowsAffected], ms: 0 }
    },
  }
  db = openMemoryDb()
  audit = new AuditLog(db)
  station = new Recipes(db, audit)
  station.configure([mix])
  logged = []
  // Collects the log lines, so that a test can see what is told when the audit trail cannot be
  // written.
  const log = { log: (_level: string, line: string) => void logged.push(line) }
  recipes = new DatabaseRecipes(station, () => databases, { log, stores: { audit } })
})

/**
 * Sorted by the first column, the name, so expectations do not depend on the order of insertion.
 */
const rows = () => plant.prepare('SELECT * FROM recipes ORDER BY 1').raw().all()
/**
 * The newest entry comes first.
 */
const actions = () => audit.query().map(({ action }) => action)

test('a save updates the row of its name or adds one', async () => {
  // Quotes and SQL inside a name have to arrive as a bound value. Were the name pasted into the
  // statement, the later look at the rows would fail or show another name.
  const name = `x'); DROP TABLE recipes; --`
  await recipes.save('mix', name, { water: 1, salt: 2 }, 'ann')
  // `other` is no field of the type and is dropped. `ts: 0` and the empty user show that the
  // answer was read back from the table: the fallback in `save` would carry the present time and
  // the user given.
  expect(await recipes.save('mix', name, { water: 3, salt: 4, other: 5 }, 'ann')).toEqual({
    typeId: 'mix',
    name,
    version: 1,
    values: { water: 3, salt: 4 },
    ts: 0,
    user: '',
  })
  expect(rows()).toEqual([[name, 3, 4]])
  expect(audit.query({ limit: 1 })).toMatchObject([
    {
      target: `mix/${name}`,
      newValue: '{"version":1,"values":{"water":3,"salt":4}}',
      meta: { store: 'database', databaseId: 'plant' },
    },
  ])
  expect(await recipes.versions('mix', name)).toHaveLength(1)
  expect(await recipes.versions('mix', 'other')).toEqual([])
})

test('a save does not put back what somebody else has changed', async () => {
  // `null` as the expected values means that no such recipe may exist yet.
  await recipes.save('mix', 'a', { water: 95, salt: 30 }, 'ann', null)
  // `removed` is no field of the type, and the save passes all the same: only known fields count
  // when the expected values are compared.
  await recipes.save('mix', 'a', { water: 72, salt: 30 }, 'bob', { water: 95, salt: 30, removed: 1 })
  // The row holds 72 and 30 by now. So expecting 95 fails, expecting no recipe fails, and
  // expecting values of `b`, which was never there, fails with a message of its own.
  for (const [name, expected, refusal] of [
    ['a', { water: 95, salt: 30 }, 'Somebody else has changed recipe a meanwhile'],
    ['a', null, 'Recipe a already exists'],
    ['b', { water: 95, salt: 30 }, 'Recipe b is no longer there'],
  ] as const) {
    const save = recipes.save('mix', name, { water: 95, salt: 20 }, 'ann', expected)
    await expect(save).rejects.toMatchObject({ code: 'changed', message: refusal })
  }
  expect(rows()).toEqual([['a', 72, 30]])
})

test('of two who do the same at one moment, one is told that the other was faster', async () => {
  await recipes.importCsv('mix', 'name,Water,Salt\na,1,1\nb,2,2', 'ann')
  const seen = { water: 1, salt: 1 }
  // The changes are under way before any is awaited. `allSettled` keeps the order in which they
  // were given, so the first outcome belongs to the first change.
  const faster = async (...changes: Promise<unknown>[]) => {
    const outcomes = await Promise.allSettled(changes)
    return outcomes.map((outcome) => (outcome.status === 'fulfilled' ? 'ok' : outcome.reason.message))
  }
  const copies = ['a', 'b'].map((name) => recipes.duplicate('mix', name, 'c', name))
  expect(await faster(...copies)).toEqual(['ok', 'Recipe c already exists'])
  // The first save turns water from 1 into 5. The second, waiting in the queue, is then judged
  // against 5, which is neither the 1 it expects nor the 6 it wants to write.
  const saves = [5, 6].map((water) => recipes.save('mix', 'a', { water, salt: 1 }, 'ann', seen))
  expect(await faster(...saves)).toEqual(['ok', 'Somebody else has changed recipe a meanwhile'])
  // Both find `a` at first, and `e` is free, so the second one passes its judge. Its UPDATE then
  // touches no row, and that is what gets reported as not found.
  const renames = ['d', 'e'].map((name) => recipes.rename('mix', 'a', name, 'ann'))
  expect(await faster(...renames)).toEqual(['ok', 'Recipe a not found'])
  const deletions = [recipes.delete('mix', 'd', 'ann'), recipes.delete('mix', 'd', 'bob')]
  expect(await faster(...deletions)).toEqual(['ok', 'Not found'])
  expect(rows()).toEqual([
    ['b', 2, 2],
    ['c', 1, 1],
  ])
})

test('what the plant database took is done, and told later where the station has no room for it', async () => {
  // The station's own database refuses writes from here on, while the plant's, a separate one,
  // still takes them.
  db.pragma('query_only = 1')
  expect(await recipes.importCsv('mix', 'name,Water,Salt\na,1,1\nb,2,2', 'ann')).toBe(2)
  await recipes.duplicate('mix', 'a', 'c', 'ann')
  await recipes.rename('mix', 'c', 'd', 'ann')
  await recipes.delete('mix', 'd', 'ann')
  // `a` and `b` are left, since the copy was renamed and then deleted. The audit trail has nothing
  // yet.
  expect([rows().length, actions()]).toEqual([2, []])
  expect(logged.at(-1)).toContain('recipe.delete of mix/d by ann could not be written to the audit trail')
  db.pragma('query_only = 0')
  // Writes the entries that were held back, in the order in which they happened.
  audit.writeWaiting()
  // Two saves come from the import. The third belongs to the copy, which records a save and a
  // duplicate.
  const done = ['save', 'save', 'save', 'duplicate', 'rename', 'delete']
  expect(actions().reverse()).toEqual(done.map((action) => `recipe.${action}`))
})

test('a change is told as done also when the database is gone right after it', async () => {
  const { exec, query } = databases!
  databases!.exec = async (...given) => {
    const result = await exec(...given)
    // The change itself has gone through; only reading it back fails. That must not turn a
    // finished change into an error.
    databases!.query = () => Promise.reject(new DbCallError('unavailable', 'Not connected'))
    return result
  }
  const changes = [
    () => recipes.save('mix', 'a', { water: 1, salt: 2 }, 'ann'),
    () => recipes.rename('mix', 'a', 'b', 'ann'),
    () => recipes.teachIn('mix', 'a', 'ann', { read: () => 7 }),
  ]
  const answers: unknown[] = []
  for (const change of changes) {
    answers.push(await change())
    // Only `query` is put back. `exec` stays wrapped, so the next change loses its database in the
    // same way.
    databases!.query = query
  }
  // A save can answer from the values it was given, whereas rename and teach-in answer undefined
  // when the row cannot be read back.
  expect(answers).toMatchObject([{ name: 'a', values: { water: 1, salt: 2 } }, undefined, undefined])
  expect(rows()).toEqual([
    ['a', 7, 7],
    ['b', 1, 2],
  ])
})

/** The database gets one more change, or not even that, and is gone before it answers. Returns what brings it back. */
function loseAnswer(isMade = true): () => void {
  const { exec, query } = databases!
  const gone = () => Promise.reject(new DbCallError('unavailable', 'Connection terminated'))
  databases!.exec = async (...given) => {
    if (isMade) await exec(...given)
    // Both methods fail from now on, so a retry or a second look would meet the same dead
    // connection.
    Object.assign(databases!, { exec: gone, query: gone })
    return gone()
  }
  return () => Object.assign(databases!, { exec, query })
}

const unanswered = 'The database has not answered: it may or may not have made this change'
// The last column lists the audit actions newest first, which is why the copy has `duplicate`
// before `save`.
test.each([
  ['a new recipe', () => recipes.save('mix', 'c', { water: 1, salt: 2 }, 'ann', null), ['save']],
  ['a save', () => recipes.save('mix', 'a', { water: 1, salt: 2 }, 'ann', { water: 9, salt: 9 }), ['save']],
  ['a teach-in', () => recipes.teachIn('mix', 'a', 'ann', { read: () => 7 }), ['teachIn']],
  ['a copy', () => recipes.duplicate('mix', 'a', 'c', 'ann'), ['duplicate', 'save']],
  ['a new name', () => recipes.rename('mix', 'a', 'c', 'ann'), ['rename']],
  ['a deletion', () => recipes.delete('mix', 'a', 'ann'), ['delete']],
])('%s whose answer is lost is told and recorded as that', async (_what, change, sent) => {
  plant.exec(`INSERT INTO recipes VALUES ('a', 9, 9)`)
  const before = rows()
  // The attempt that changes nothing has to come first: it leaves the rows as they were, so the
  // second one starts from the same state and can be compared with the same `before`.
  for (const [index, isMade] of [false, true].entries()) {
    const comeBack = loseAnswer(isMade)
    await expect(change()).rejects.toMatchObject({ code: 'unavailable', message: unanswered })
    comeBack()
    expect(isDeepStrictEqual(rows(), before)).toBe(!isMade)
    const recorded = audit.query().slice(0, sent.length)
    expect(recorded.map(({ action }) => action)).toEqual(sent.map((action) => `recipe.${action}`))
    for (const row of recorded) expect(row).toMatchObject({ user: 'ann', comment: unanswered })
    // Entries add up over both attempts. A copy leaves two the first time and four after the
    // second.
    expect(audit.query()).toHaveLength((index + 1) * sent.length)
  }
})

test('who saves once more after a lost answer is not told of somebody else', async () => {
  const old = { water: 9, salt: 9 }
  plant.exec(`INSERT INTO recipes VALUES ('a', 9, 9)`)
  const comeBack = loseAnswer()
  await expect(recipes.save('mix', 'a', { water: 1, salt: 2 }, 'ann', old)).rejects.toThrow(unanswered)
  comeBack()
  // The row already holds 1 and 2 from the lost attempt, not the expected 9 and 9. It passes
  // because those are the very values being saved. The next save wants 3 and 2, matches neither,
  // and is refused.
  const { values } = await recipes.save('mix', 'a', { water: 1, salt: 2 }, 'ann', old)
  expect(values).toEqual({ water: 1, salt: 2 })
  await expect(recipes.save('mix', 'a', { water: 3, salt: 2 }, 'bob', old)).rejects.toThrow('Somebody else')
})

test('cells without a number leave their field out, and such a record does not load', async () => {
  // Text with blanks around a number still counts as 12.5. NULL, an empty cell and `n/a` leave the
  // field out rather than becoming 0.
  plant.exec(`INSERT INTO recipes VALUES ('a', ' 12.50 ', NULL), ('b', '', 'n/a')`)
  expect((await recipes.list('mix')).map(({ values }) => values)).toEqual([{ water: 12.5 }, {}])
  expect(await recipes.exportCsv('mix')).toBe('name,Water,Salt\na,12.5,\nb,,\n')
  // A write would reject with its own message, so the expected error also proves that the process
  // was not touched.
  const io = playedProcess({ read: () => 1, write: () => Promise.reject(new Error('must not write')) })
  await expect(recipes.load('mix', 'a', 'ann', io)).rejects.toThrow('Salt: missing value')
})

test('rename changes the name in place', async () => {
  await recipes.importCsv('mix', 'name,Water,Salt\na,1,1\nb,2,2', 'ann')
  await expect(recipes.rename('mix', 'a', 'b', 'ann')).rejects.toThrow('Recipe b already exists')
  // A rename to the same name returns early, so the list of actions below holds one rename, not
  // two.
  await recipes.rename('mix', 'a', 'a', 'ann')
  expect(await recipes.rename('mix', 'a', 'c', 'ann')).toMatchObject({ name: 'c', values: { water: 1 } })
  await recipes.delete('mix', 'b', 'ann')
  expect(rows()).toEqual([['c', 1, 1]])
  expect(actions()).toEqual(['recipe.delete', 'recipe.rename', 'recipe.save', 'recipe.save'])
})

test('a recipe is told from those that the database takes for it', async () => {
  // With NOCASE the database finds the row `sud` when asked for `Sud`. Without a primary key it
  // also takes both spellings as separate rows, which the second half needs.
  plant.exec('DROP TABLE recipes; CREATE TABLE recipes ("select" TEXT COLLATE NOCASE, w, s)')
  plant.exec(`INSERT INTO recipes VALUES ('sud', 50, 1)`)
  const io = playedProcess({ read: () => 70, write: () => Promise.reject(new Error('must not write')) })
  await expect(recipes.load('mix', 'Sud', 'ann', io)).rejects.toThrow('Recipe Sud not found')
  const refused = 'The database cannot tell "Sud" from "sud"'
  await expect(recipes.save('mix', 'Sud', { water: 70, salt: 1 }, 'ann')).rejects.toThrow(refused)
  await expect(recipes.teachIn('mix', 'Sud', 'ann', io)).rejects.toThrow(refused)
  await expect(recipes.duplicate('mix', 'sud', 'Sud', 'ann')).rejects.toThrow(refused)
  // Here the judge speaks first: no record has exactly this name, so the answer is the plain one
  // and the row `sud` stays.
  await expect(recipes.delete('mix', 'Sud', 'ann')).rejects.toThrow('Not found')
  expect(rows()).toEqual([['sud', 50, 1]])

  // Allowed although the database takes both names for one: the only row found is the one being
  // renamed.
  expect(await recipes.rename('mix', 'sud', 'Sud', 'ann')).toMatchObject({ name: 'Sud' })
  plant.exec(`INSERT INTO recipes VALUES ('sud', 90, 1)`)
  expect(await recipes.get('mix', 'sud')).toMatchObject({ values: { water: 90 } })
  // Now `Sud` and `sud` both exist, and a statement meant for one would reach the other as well.
  await expect(recipes.delete('mix', 'Sud', 'ann')).rejects.toThrow(refused)
  await expect(recipes.rename('mix', 'Sud', 'Nord', 'ann')).rejects.toThrow(refused)
  expect(rows()).toHaveLength(2)
})

test('a load says in its audit row where the recipe came from', async () => {
  await recipes.teachIn('mix', 'a', 'ann', { read: () => 7 })
  const io = playedProcess({ read: () => 7, write: async () => ({ ok: true }) })
  // Loading only reads the table, so it has to work without write access.
  access = 'read'
  expect(await recipes.load('mix', 'a', 'ann', io, 0, { meta: { cid: 'c' } })).toMatchObject({ ok: true })
  expect(audit.query({ limit: 1 })).toMatchObject([
    { action: 'recipe.load', meta: { cid: 'c', store: 'database', databaseId: 'plant' } },
  ])
})

test('tells a read-only database before anything else, a missing one too', async () => {
  access = 'read'
  // Access is looked at before name and values, so the read-only message comes whatever else was
  // passed.
  await expect(recipes.save('mix', '', {}, 'ann')).rejects.toMatchObject({
    code: 'read_only',
    message: 'Recipes of Mix are kept in a read-only database: they load but cannot be changed',
  })
  station.configure([{ ...mix, store: { ...mix.store!, databaseId: 'gone' } }])
  await expect(recipes.list('mix')).rejects.toMatchObject({ code: 'not_found' })
  // No databases at all is told apart from an unknown id: `unavailable` here, `not_found` above.
  databases = undefined
  await expect(recipes.list('mix')).rejects.toMatchObject({ code: 'unavailable' })
  expect(() => station.type('other')).toThrow('Unknown recipe type other')
})
