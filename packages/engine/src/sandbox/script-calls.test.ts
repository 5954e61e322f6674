import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { countScriptTime } from '../../test-support/script-time.ts'
import { DbCallError } from '../base/errors.ts'
import type { ScriptDbRequest } from '../project-databases/script-request.ts'
import type { ScriptHostApi, ScriptUiRequest } from './host-operations.ts'
import { Sandbox, SCRIPT_CAPS } from './sandbox.ts'

const LIMIT = 1000
const DRY_RUN = { ...SCRIPT_CAPS, write: 'dryrun' } as const

const boxes: Sandbox[] = []
beforeEach(countScriptTime)
afterEach(() => {
  for (const box of boxes.splice(0)) box.dispose()
})

async function newBox(host: ScriptHostApi, caps: Sandbox['caps'] = SCRIPT_CAPS) {
  const box = await Sandbox.create({ id: 'orders', host, caps, memoryLimitMb: 16 })
  boxes.push(box)
  return box
}

async function answered(box: Sandbox) {
  await Promise.all(box.pendingDb.values())
}

test('a database answer reaches the script as rows, on behalf of its run', async () => {
  const run = { cid: 'run-1' }
  const contexts: unknown[] = []
  const rows = [JSON.parse('{"id": 7, "__proto__": "odd"}')]
  const box = await newBox({
    dbCall: async () => ({ columns: ['id', '__proto__'], rows, truncated: false }),
    captureContext: () => run,
    runInContext: (context, callback) => {
      contexts.push(context)
      callback()
    },
  })
  box.eval('(async () => { state.rows = (await db.query("main", "select *")).rows })()', LIMIT)
  expect(box.pendingDb.size).toBe(1)
  await answered(box)
  expect(box.pendingDb.size).toBe(0)
  expect(box.eval('[state.rows[0].id, Object.keys(state.rows[0])]', LIMIT).value).toEqual([
    7,
    ['id', '__proto__'],
  ])
  expect(contexts).toEqual([run])
})

test('database arguments keep what the engine must be able to refuse', async () => {
  const requests: ScriptDbRequest[] = []
  const box = await newBox({
    dbCall: async (request) => {
      requests.push(request)
    },
  })
  const { error } = box.eval(
    `db.query("main", "select ?", [NaN, undefined, null, () => 1, "a\\0b", -Infinity, [[1]]], { maxRows: 5, other: 1 })
     db.batch("main", [{ sql: "delete", params: [1] }])
     db.query("main", new Array(5000).fill(0))
     db.execute()`,
    LIMIT,
  )
  expect(error).toBeUndefined()
  expect(requests[0]).toEqual({
    fn: 'query',
    databaseId: 'main',
    sql: 'select ?',
    params: [
      Number.NaN,
      undefined,
      null,
      { __zmNotScalar: 'function' },
      'a\0b',
      Number.NEGATIVE_INFINITY,
      [[1]],
    ],
    opts: { sql: undefined, params: undefined, maxRows: 5, timeoutMs: undefined },
  })
  expect(requests[1]).toEqual({
    fn: 'batch',
    databaseId: 'main',
    statements: [{ sql: 'delete', params: [1], maxRows: undefined, timeoutMs: undefined }],
  })
  expect(requests[2]?.sql).toHaveLength(1001)
  expect(requests[3]).toEqual({ fn: 'execute', databaseId: '', sql: undefined, params: undefined })
})

test('an unhandled database failure is logged by its code alone', async () => {
  const box = await newBox({
    dbCall: async () => {
      throw new DbCallError('timeout', 'server 10.0.0.5 said no')
    },
  })
  box.eval('db.query("main", "select 1").then((x) => x)', LIMIT)
  await answered(box)
  expect(box.logs).toEqual(['[warn] db: timeout', '[error] Uncaught (in promise) DbError: timeout'])

  box.eval(
    'db.query("main", "").catch((error) => { state.seen = [error.name, error.code, error.message] })',
    LIMIT,
  )
  await answered(box)
  expect(box.eval('state.seen', LIMIT).value).toEqual([
    'DbError',
    'timeout',
    'timeout: server 10.0.0.5 said no',
  ])
})

test('a ninth waiting call is refused at once, a write with its audit row', async () => {
  const dbRefused = vi.fn()
  const box = await newBox({ dbCall: () => new Promise(() => {}), dbRefused })
  box.eval('for (let i = 0; i < 8; i++) db.query("main", "select 1")', LIMIT)
  box.eval('state.codes = []; const note = (error) => state.codes.push(error.code)', LIMIT)
  box.eval('db.query("main", "select 1").catch(note); db.execute("main", "delete").catch(note)', LIMIT)
  expect(box.eval('state.codes', LIMIT).value).toEqual(['busy', 'busy'])
  expect(dbRefused.mock.calls.map(([request, id, code]) => [request.fn, id, code])).toEqual([
    ['execute', 'orders', 'busy'],
  ])
})

test('an answer for a disposed sandbox is dropped', async () => {
  let answer = (_value: unknown) => {}
  const write = vi.fn()
  const box = await newBox({ write, dbCall: () => new Promise((resolve) => (answer = resolve)) })
  box.eval('db.query("main", "select 1").then(() => tags.write("Pump", 1))', LIMIT)
  const pending = [...box.pendingDb.values()]
  box.dispose()
  answer({})
  await Promise.all(pending)
  expect(write).not.toHaveBeenCalled()
})

test('a dry run reads databases but does not write them', async () => {
  const dbCall = vi.fn(async () => 'rows')
  const box = await newBox({ dbCall }, DRY_RUN)
  box.eval(
    `const keep = (name) => (answer) => { state[name] = answer }
     db.execute("main", "delete", [1, 2]).then(keep("execute"))
     db.batch("main", [{}, {}, {}]).then(keep("batch"))
     db.query("main", "select 1").then(keep("query"))`,
    LIMIT,
  )
  await answered(box)
  expect(box.eval('state', LIMIT).value).toEqual({
    execute: { rowsAffected: 0, dryRun: true },
    batch: { rowsAffected: [0, 0, 0], dryRun: true },
    query: 'rows',
  })
  expect(dbCall).toHaveBeenCalledTimes(1)
  expect(box.logs).toEqual([
    '[dry-run] db.execute main (2 params) not run',
    '[dry-run] db.batch main (3 statement(s)) not run',
  ])
})

test('the status of a database answers at once', async () => {
  const box = await newBox({
    dbStatus: (id) => {
      if (id === 'main') return 'connected'
      throw new Error(`no database "${id}"`)
    },
  })
  expect(box.eval('db.status("main")', LIMIT).value).toBe('connected')
  expect(box.eval('db.status()', LIMIT).error).toBe('Error: no database ""')
  expect((await newBox({})).eval('db.status("main")', LIMIT).value).toBe('unavailable')
})

test('each widget call becomes one request', async () => {
  const requests: ScriptUiRequest[] = []
  const box = await newBox({
    ui: (request) => {
      requests.push(request)
      return request.op === 'get' ? 'red' : null
    },
  })
  const { value, error } = box.eval(
    `const pump = ui.session.element("plant", "pump")
     pump.set({ visible: true, x: NaN, bad: null }).blink().move(1, 2).text("on").style({ fill: "red" }).reset("x").reset()
     ui.reset()
     ui.reset("plant")
     pump.get("style.fill")`,
    LIMIT,
  )
  expect([value, error]).toEqual(['red', undefined])
  const target = { scope: 'session', screenId: 'plant', elementId: 'pump' }
  expect(requests).toEqual([
    { op: 'element', ...target },
    {
      op: 'set',
      ...target,
      values: [
        ['visible', true],
        ['x', Number.NaN],
        ['bad', { __zmNotScalar: 'object' }],
      ],
    },
    { op: 'set', ...target, values: [['blink', true]] },
    {
      op: 'set',
      ...target,
      values: [
        ['x', 1],
        ['y', 2],
      ],
    },
    { op: 'text', ...target, value: 'on' },
    { op: 'style', ...target, values: [['fill', 'red']] },
    { op: 'reset', ...target, key: 'x' },
    { op: 'reset', ...target, key: undefined },
    { op: 'resetAll', scope: 'global', screenId: undefined },
    { op: 'resetAll', scope: 'global', screenId: 'plant' },
    { op: 'get', ...target, key: 'style.fill' },
  ])
})

test('widget calls that make no sense are refused', async () => {
  const box = await newBox({
    ui: (request) => {
      if (request.op === 'element') return null
      throw new Error('ui: refused')
    },
  })
  const many = 'Object.fromEntries(Array.from({ length: 65 }, (_, i) => ["k" + i, i]))'
  const pump = 'ui.element("plant", "pump")'
  const cases = [
    ['ui.element("plant")', 'TypeError: ui: element(screenId, elementId) takes two strings'],
    [`${pump}.set([1])`, 'TypeError: ui: set() takes an object of key: value'],
    [`${pump}.style("red")`, 'TypeError: ui: style() takes an object of key: value'],
    [`${pump}.set(${many})`, 'Error: ui_limit: at most 64 keys in one set'],
    [`${pump}.show()`, 'Error: ui: refused'],
  ]
  for (const [code, error] of cases) expect(box.eval(code!, LIMIT)).toMatchObject({ ok: false, error })
  expect((await newBox({})).eval(pump, LIMIT).error).toBe('Error: ui: not available here')
})

test('500 widget calls fit in one run', async () => {
  const box = await newBox({ ui: () => null })
  const calls = (count: number) => `for (let i = 0; i < ${count}; i++) ui.reset()`
  expect(box.eval(calls(500), LIMIT).ok).toBe(true)
  expect(box.eval(calls(501), LIMIT).error).toBe('Error: ui_limit: more than 500 ui operations in one run')
})

test('a dry run logs the widget changes it would make', async () => {
  const modes: string[] = []
  const box = await newBox(
    {
      ui: (request, _id, mode) => {
        modes.push(mode)
        return request.op === 'set' ? { values: new Map([['text', '5']]) } : { cleared: 0 }
      },
    },
    DRY_RUN,
  )
  const { logs } = box.eval(
    'ui.session.element("plant", "pump").set("text", 5).reset("x").reset(); ui.reset("plant"); ui.reset()',
    LIMIT,
  )
  expect(logs).toEqual([
    '[dry-run] ui.session.set plant/pump text = "5" (not applied)',
    '[dry-run] ui.session.reset plant/pump x (not applied)',
    '[dry-run] ui.session.reset plant/pump (not applied)',
    '[dry-run] ui.reset plant (not applied)',
    '[dry-run] ui.reset (not applied)',
  ])
  expect(new Set(modes)).toEqual(new Set(['dryrun']))
})
