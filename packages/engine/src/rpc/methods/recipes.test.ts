import type { RecipeLoadResult, TagValue } from '@zelmora/plugin-api'
import { type Permission, RecipeType, Tag } from '@zelmora/project-schema'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../../test-support/memory-db.ts'
import { AuditLog } from '../../audit/audit-log.ts'
import { DbCallError, RpcError } from '../../base/errors.ts'
import { RecipeLoads } from '../../recipes/recipe-load.ts'
import { RecipeService } from '../../recipes/recipe-service.ts'
import { Recipes } from '../../recipes/station-recipes.ts'
import type { Session } from '../../sessions/session.ts'
import type { WriteRequest, WriteResult } from '../../writes/write-request.ts'
import type { Method } from '../method-table.ts'
import type { Params } from '../params.ts'
import { recipeMethods } from './recipes.ts'

const store = { databaseId: 'plant', table: 't', nameColumn: 'n', columns: { x: 'x' } }
const fields = [
  { id: 'x', tag: 'Open', label: 'X' },
  { id: 'y', tag: 'North', label: 'Y' },
]
const recipeTypes = [
  RecipeType.parse({ id: 'mix', name: 'Mix', fields, records: [{ name: 'A', values: { x: 1, y: 2 } }] }),
  RecipeType.parse({ id: 'plant', name: 'Plant', fields: fields.slice(0, 1), store }),
]

const tagDefinitions = new Map(
  [{ name: 'Open' }, { name: 'North', area: 'north' }].map((tag) => [
    tag.name,
    Tag.parse({ dataType: 'float64', source: { type: 'memory' }, ...tag }),
  ]),
)

let values: Map<string, TagValue>
let writes: WriteRequest[]
let audit: AuditLog
let databaseFailure: DbCallError
let methods: Record<string, Method>

beforeEach(() => {
  const db = openMemoryDb()
  audit = new AuditLog(db)
  databaseFailure = new DbCallError('timeout', 'No answer from 10.0.0.5 within 10 s')
  const fail = () => Promise.reject(databaseFailure)
  const databases = { database: () => ({ kind: 'sqlite', access: 'readwrite' }), query: fail, exec: fail }
  const recipes = new RecipeService(new Recipes(db, audit), () => databases as never, audit)
  recipes.configure(recipeTypes)

  values = new Map()
  writes = []
  const writeTag = async (request: WriteRequest): Promise<WriteResult> => {
    writes.push(request)
    if (request.tag === 'Open')
      throw new RpcError('forbidden', 'Permission "setpoint" required to write Open')
    values.set(request.tag, request.value as TagValue)
    return { ok: true, correlationId: request.correlationId }
  }
  const parts = {
    stores: { recipes },
    state: { project: { recipeTypes } },
    tags: {
      definition: (name: string) => tagDefinitions.get(name),
      get: (name: string) => ({ v: values.get(name) ?? null, q: 'bad', ts: 0 }),
    },
    writes: { writeTag },
    log: { log: () => {} },
    sessions: {
      sessionUser: ({ user }: Session) => user,
      sessionActor: ({ id, user }: Session) => ({ user, sessionId: id, station: 'panel 2' }),
    },
  }
  methods = recipeMethods({ ...parts, recipeLoads: new RecipeLoads(parts as never) } as never)
})

function session(areas: string[], ...perms: Permission[]): Session {
  return { id: 7, user: 'ann', areas: new Set(areas), perms: new Set(perms) } as unknown as Session
}

const call = async (name: string, by: Session, params: Params): Promise<unknown> =>
  methods[name]!.run(by, params)

test('loads as the caller, through the checks of every write, under one correlation id', async () => {
  const request = { typeId: 'mix', name: 'A', readbackDelayMs: 0 }
  const result = (await call('recipes.load', session(['*']), request)) as RecipeLoadResult
  expect(result).toMatchObject({
    ok: false,
    results: [
      { tag: 'Open', ok: false, error: 'Permission "setpoint" required to write Open' },
      { tag: 'North', ok: true, readback: 2 },
    ],
  })
  const cid = result.results[1]!.correlationId!
  const source = { kind: 'recipe', recipe: 'mix/A' }
  const actor = { user: 'ann', sessionId: 7, station: 'panel 2', onBehalfOf: 'ann' }
  expect(writes).toMatchObject([
    { tag: 'Open', value: 1, actor, source, correlationId: cid },
    { tag: 'North', value: 2, actor, source, correlationId: cid },
  ])
  expect(audit.query()).toMatchObject([
    {
      action: 'recipe.load',
      user: 'ann',
      station: 'panel 2',
      meta: { cid, source, sessionId: 7, onBehalfOf: 'ann' },
    },
  ])
})

test.each(['teachIn', 'duplicate', 'rename', 'compare', 'load'])(
  'recipes.%s needs the areas of every field',
  async (name) => {
    const params = { typeId: 'mix', name: 'A', newName: 'B' }
    await expect(call(`recipes.${name}`, session(['south']), params)).rejects.toMatchObject({
      code: 'forbidden',
      message: 'Area "north" is not assigned to your role (North)',
    })
    expect(writes).toEqual([])
    expect(audit.query()).toEqual([])
  },
)

test('records can be edited from any area', async () => {
  const south = session(['south'])
  await call('recipes.save', south, { typeId: 'mix', name: 'B', values: { x: 1, y: 1 } })
  await call('recipes.delete', south, { typeId: 'mix', name: 'A' })
  expect(await call('recipes.exportCsv', south, { typeId: 'mix' })).toBe('name,Open,North\nB,1,1\n')
})

test.each([
  ['timeout', 'The recipe database could not do this (timeout)'],
  ['unavailable', 'The recipe database cannot be reached now (unavailable)'],
] as const)('only engineers read what a database says (%s)', async (code, text) => {
  databaseFailure = new DbCallError(code, 'No answer from 10.0.0.5')
  const request = { typeId: 'plant' }
  await expect(call('recipes.list', session([]), request)).rejects.toEqual(new RpcError(code, text))
  await expect(call('recipes.list', session([], 'engineer'), request)).rejects.toEqual(
    new RpcError(code, 'No answer from 10.0.0.5'),
  )
})

test('only engineers read how a database keeps recipes', async () => {
  const layout = { databaseId: 'plant', table: '', nameColumn: '', columns: {} }
  expect(await call('recipes.types', session([]), {})).toMatchObject([{ id: 'mix' }, { store: layout }])
  expect(await call('recipes.types', session([], 'engineer'), {})).toEqual(recipeTypes)
})

test.each([{}, { typeId: 5, name: {}, values: 'x', csv: [] }])('refuses %j without harm', async (params) => {
  for (const name of Object.keys(methods).filter((name) => name !== 'recipes.types')) {
    await expect(call(name, session(['*'], 'engineer'), params), name).rejects.toThrow('Unknown recipe type')
  }
})
