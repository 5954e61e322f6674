import type { TagValue } from '@zelmora/plugin-api'
import { RecipeType } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import { beforeEach, describe, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { playedProcess } from '../../test-support/played-process.ts'
import { AuditLog } from '../audit/audit-log.ts'
import type { RecipeIo } from './load-record.ts'
import { Recipes } from './station-recipes.ts'

const mix = RecipeType.parse({
  id: 'mix',
  name: 'Mix',
  fields: [
    { id: 'water', tag: 'Tank.Water', label: 'Water', min: 0, max: 100 },
    { id: 'constructor', tag: 'Tank.Salt', label: 'Salt' },
  ],
  records: [
    {
      name: 'Brine',
      values: { water: 80, constructor: 20 },
    },
  ],
})
const values = (water: number, salt: number) => ({ water, constructor: salt })

let db: Database
let audit: AuditLog
let recipes: Recipes
let process: Map<string, TagValue>
let refused: string[]
let io: RecipeIo

beforeEach(() => {
  db = openMemoryDb()
  audit = new AuditLog(db)
  recipes = new Recipes(db, audit, () => 1000)
  recipes.configure([mix])
  process = new Map([
    ['Tank.Water', 10],
    ['Tank.Salt', 1],
  ])
  refused = []
  io = playedProcess({
    read: (tag) => process.get(tag),
    write: async (tag, value) => {
      if (refused.includes(tag)) return { ok: false, error: 'device offline', correlationId: 'c' }
      process.set(tag, value)
      return { ok: true, correlationId: 'c' }
    },
  })
})

/** Oldest first. */
const audited = () => audit.query().reverse()
const actions = () => audited().map(({ action, target }) => `${action} ${target}`)

describe('versions', () => {
  test('count every change of a name, over its deletion too', () => {
    recipes.save('mix', 'A', values(1, 1), 'ann')
    recipes.save('mix', 'A', values(2, 2), 'ann')
    recipes.delete('mix', 'A', 'bob')
    expect(recipes.list('mix').map(({ name }) => name)).toEqual(['Brine'])
    expect(recipes.versions('mix', 'A').map(({ version, values }) => [version, values.water])).toEqual([
      [3, 2],
      [2, 2],
      [1, 1],
    ])
    expect(recipes.save('mix', 'A', values(3, 3), 'ann')).toEqual({
      typeId: 'mix',
      name: 'A',
      version: 4,
      values: values(3, 3),
      ts: 1000,
      user: 'ann',
    })
  })

  test("a project's records come once and never again over what the station made of them", () => {
    expect(recipes.get('mix', 'Brine')).toMatchObject({ version: 1, user: 'project', values: values(80, 20) })
    recipes.delete('mix', 'Brine', 'ann')
    recipes.configure([mix])
    expect(recipes.list('mix')).toEqual([])
  })
})

test.each([
  [' ', values(1, 1), 'Recipe name required'],
  ['A', {}, 'Water: missing value; Salt: missing value'],
  ['A', values(100.5, Number.NaN), 'Water: 100.5 > max 100; Salt: missing value'],
  ['A', { ...values(-1, 1), water: -1e-7 }, 'Water: -1e-7 < min 0'],
])('refuses to save %j as %j', (name, given, problem) => {
  expect(() => recipes.save('mix', name, given, 'ann')).toThrow(new Error(problem))
  expect(recipes.list('mix')).toHaveLength(1)
  expect(audited()).toEqual([])
})

test('a save does not put back what somebody else has changed', () => {
  const seen = values(80, 20)
  recipes.save('mix', 'Brine', values(72, 20), 'bob', seen)
  for (const [name, expected, refusal] of [
    ['Brine', seen, 'Somebody else has changed recipe Brine meanwhile'],
    ['Brine', null, 'Recipe Brine already exists'],
    ['A', seen, 'Recipe A is no longer there'],
  ] as const) {
    const save = () => recipes.save('mix', name, values(80, 10), 'ann', expected)
    expect(save).toThrow(expect.objectContaining({ code: 'changed', message: refusal }))
  }
  expect(recipes.list('mix')).toMatchObject([{ name: 'Brine', version: 2, values: values(72, 20) }])
  expect(recipes.save('mix', 'A', values(1, 1), 'ann', null).version).toBe(1)
})

test('names have a length, and longer ones of older versions stay out of the list', () => {
  const long = 'x'.repeat(201)
  const refusal = 'ecipe name is longer than 200 characters'
  expect(() => recipes.save('mix', long, values(1, 1), 'ann')).toThrow(refusal)
  expect(() => recipes.teachIn('mix', long, 'ann', io)).toThrow(refusal)
  expect(() => recipes.duplicate('mix', 'Brine', long, 'ann')).toThrow(refusal)
  expect(() => recipes.rename('mix', 'Brine', long, 'ann')).toThrow(refusal)
  db.prepare("INSERT INTO recipes VALUES ('mix', ?, 1, '{}', 5, 'ann', 0)").run('x'.repeat(1e6))
  expect(recipes.list('mix').map(({ name }) => name)).toEqual(['Brine'])
})

test('teach-in takes the live values, all or none', () => {
  expect(recipes.teachIn('mix', 'Live', 'ann', io).values).toEqual(values(10, 1))
  process.set('Tank.Salt', true)
  process.delete('Tank.Water')
  expect(() => recipes.teachIn('mix', 'Live', 'ann', io)).toThrow(
    'Water (Tank.Water): missing or non-numeric live value; Salt (Tank.Salt): missing or non-numeric live value',
  )
  expect(recipes.versions('mix', 'Live')).toHaveLength(1)
  expect(actions()).toEqual(['recipe.teachIn mix/Live'])
})

test('rename moves the values and leaves its trail', () => {
  recipes.save('mix', 'A', values(1, 1), 'ann')
  expect(() => recipes.rename('mix', 'A', 'Brine', 'ann')).toThrow('Recipe Brine already exists')
  expect(recipes.rename('mix', 'A', 'A', 'ann').version).toBe(1)
  expect(actions()).toEqual(['recipe.save mix/A'])

  recipes.rename('mix', 'A', 'B', 'ann')
  expect(recipes.get('mix', 'A')).toBeUndefined()
  expect(recipes.get('mix', 'B')).toMatchObject({ version: 1, values: values(1, 1) })
  expect(actions().slice(1)).toEqual(['recipe.save mix/B', 'recipe.delete mix/A', 'recipe.rename mix/B'])
})

test('duplicate keeps the source and checks the copy against the limits of today', () => {
  recipes.duplicate('mix', 'Brine', 'Copy', 'ann')
  expect(recipes.list('mix').map(({ name }) => name)).toEqual(['Brine', 'Copy'])
  expect(audited()[1]).toMatchObject({
    action: 'recipe.duplicate',
    oldValue: '{"from":"Brine","version":1}',
    newValue: '{"version":1,"values":{"water":80,"constructor":20}}',
  })
  recipes.configure([{ ...mix, fields: [{ ...mix.fields[0]!, max: 50 }] }])
  expect(() => recipes.duplicate('mix', 'Brine', 'Other', 'ann')).toThrow('Water: 80 > max 50')
})

test.each([
  [0, 0, true],
  [0, 0.0009, false],
  [0, null, false],
])('compares a recipe value %d with a live value %d', (wanted, live, ok) => {
  recipes.save('mix', 'A', values(wanted, 1), 'ann')
  process.set('Tank.Water', live)
  expect(recipes.compare('mix', 'A', io)).toMatchObject({
    ok,
    fields: [{ ok, recipe: wanted }, { ok: true }],
  })
})

describe('load', () => {
  test('writes every field and reads it back', async () => {
    expect(await recipes.load('mix', 'Brine', 'ann', io, 0)).toEqual({
      ok: true,
      verified: true,
      version: 1,
      results: [
        { tag: 'Tank.Water', ok: true, correlationId: 'c', readback: 80 },
        { tag: 'Tank.Salt', ok: true, correlationId: 'c', readback: 20 },
      ],
    })
  })

  test('goes on after a refused write and names what failed', async () => {
    refused = ['Tank.Water']
    const load = recipes.load('mix', 'Brine', 'ann', io, 0, { meta: { cid: 'c' }, station: 'panel 2' })
    expect(await load).toMatchObject({ ok: false, verified: false, results: [{ ok: false }, { ok: true }] })
    expect(process.get('Tank.Salt')).toBe(20)
    expect(audited()).toMatchObject([
      {
        action: 'recipe.load',
        comment: 'Tank.Water: device offline',
        newValue: '{"version":1,"ok":false,"verified":false}',
        station: 'panel 2',
        meta: { cid: 'c' },
      },
    ])
  })

  test.each([
    [
      true,
      { ok: false, verified: false, results: [{ ok: false, error: 'read-back 10 != 80' }, { ok: true }] },
    ],
    [false, { ok: true, verified: true, results: [{ ok: true }, { ok: true }] }],
  ])(
    'a device that keeps its old value shows only when the values are read back (%s)',
    async (verify, result) => {
      recipes.configure([{ ...mix, verifyReadback: verify }])
      const { write } = io
      io.write = async (tag, value, user) => (tag === 'Tank.Water' ? { ok: true } : write(tag, value, user))
      expect(await recipes.load('mix', 'Brine', 'ann', io, 0)).toMatchObject(result)
    },
  )

  test('writes nothing when the record no longer fits its type', async () => {
    recipes.configure([{ ...mix, fields: [...mix.fields, { id: 'new', tag: 'Tank.New', label: 'New' }] }])
    await expect(recipes.load('mix', 'Brine', 'ann', io, 0)).rejects.toThrow('New: missing value')
    expect(process.get('Tank.Water')).toBe(10)
  })

  test('tells what it did although its audit row cannot be written', async () => {
    const lines: string[] = []
    audit.log = () => {
      throw new Error('disk full')
    }
    const log = (_level: string, message: string) => lines.push(message)
    expect(await recipes.load('mix', 'Brine', 'ann', io, 0, { log })).toMatchObject({ ok: true })
    expect(lines).toEqual(['recipe load mix/Brine has no audit row: disk full'])
  })
})

describe('CSV', () => {
  test('gives back every name and value that it was given', async () => {
    recipes.save('mix', 'a "b", c', values(0.1 + 0.2, 1e21), 'ann')
    const csv = recipes.exportCsv('mix')
    expect(csv).toBe('name,Tank.Water,Tank.Salt\nBrine,80,20\n"a ""b"", c",0.30000000000000004,1e+21\n')
    const before = recipes.list('mix').map(({ name, values }) => ({ name, values }))
    expect(await recipes.importCsv('mix', `\ufeff${csv.replaceAll('\n', '\r\n')}`, 'ann')).toBe(2)
    expect(recipes.list('mix')).toMatchObject(before)
  })

  test('finds columns by tag or field id and ignores others', async () => {
    await recipes.importCsv('mix', 'name,note,constructor,Tank.Water\n A ,x, 5 ,.5\n', 'ann')
    expect(recipes.get('mix', ' A ')!.values).toEqual(values(0.5, 5))
  })

  test.each(['name', '"name"'])('with semicolons after %s has decimal commas', async (name) => {
    const csv = `${name};note;Tank.Water;Tank.Salt\r\n"A; b, c";1.5;19,5;-1,234E+3\r\n`
    expect(await recipes.importCsv('mix', csv, 'ann')).toBe(1)
    expect(recipes.get('mix', 'A; b, c')!.values).toEqual(values(19.5, -1234))
  })

  test.each([
    ['', 'CSV must start with a "name" column', 0],
    ['Name,Tank.Water,Tank.Salt\nA,1,1', 'CSV must start with a "name" column', 0],
    ['name,Tank.Water,Tank.Salt\nA,1,1\n\nB,1,1', 'Row 3: Recipe name required', 1],
    ['name;Tank.Water;Tank.Salt\nA;1;1\n;;\n', 'Row 3: Recipe name required', 1],
    // If an empty cell were read as 0, the next load would write that to the process.
    ['name,Tank.Water,Tank.Salt\nA,1,', 'Row 2: Salt: missing value', 0],
    ['name,Tank.Water,Tank.Salt\nA,"1,5",0x10', 'Row 2: Water: missing value; Salt: missing value', 0],
    ['name;Tank.Water;Tank.Salt\nA;1,2,3;', 'Row 2: Water: missing value; Salt: missing value', 0],
    [
      'name;Tank.Water;Tank.Salt\nA;1;1\nB;1;1.234',
      'Row 3: The point in "1.234" may stand for thousands or for decimals. Write numbers without points, and decimals after a comma',
      0,
    ],
  ])('refuses %j and keeps the lines before', async (csv, problem, saved) => {
    await expect(recipes.importCsv('mix', csv, 'ann')).rejects.toThrow(new Error(problem))
    expect(recipes.list('mix')).toHaveLength(1 + saved)
  })
})

test('an import gives way to others, and one that is too large is refused', async () => {
  const csv = (count: number) => `name,water,constructor${'\nA,1,1'.repeat(count)}`
  let finished = false
  const imported = recipes.importCsv('mix', csv(10_000), 'ann').finally(() => {
    finished = true
  })
  await new Promise((resolve) => setImmediate(resolve))
  expect([finished, recipes.list('mix').length]).toEqual([false, 2])
  expect(await imported).toBe(10_000)

  await expect(recipes.importCsv('mix', csv(10_001), 'ann')).rejects.toThrow('at most 10000 are')
  await expect(recipes.importCsv('mix', ','.repeat(2_000_001), 'ann')).rejects.toThrow('at most 2000000 are')
  expect(recipes.get('mix', 'A')!.version).toBe(10_000)
})

test('no change is made that the audit trail cannot tell of', () => {
  recipes.save('mix', 'Soup', values(10, 1), 'ann')
  const before = [audit.query(), recipes.list('mix')]
  // The last row of each change is refused.
  db.exec(`
    CREATE TRIGGER full BEFORE INSERT ON audit WHEN NEW.target = 'mix/Soup' OR NEW.action <> 'recipe.save'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  for (const change of [
    () => recipes.save('mix', 'Soup', values(20, 2), 'ann'),
    () => recipes.teachIn('mix', 'Soup', 'ann', io),
    () => recipes.duplicate('mix', 'Soup', 'Stew', 'ann'),
    () => recipes.rename('mix', 'Soup', 'Stew', 'ann'),
    () => recipes.delete('mix', 'Soup', 'ann'),
  ]) {
    expect(change).toThrow('disk full')
    expect([audit.query(), recipes.list('mix')]).toEqual(before)
  }
})
