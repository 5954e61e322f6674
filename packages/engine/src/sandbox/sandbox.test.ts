/*
 * Runs short scripts in a sandbox and compares what comes back: values, errors, log lines, screen
 * actions and the calls that reach the host. The host is a plain object with just the functions a
 * test needs, often mocks, so one test sees both sides of the boundary. Sandboxes come from one
 * helper, which notes them in a shared list that is emptied after each test. Timers run on a fake
 * clock, so a delayed callback fires only when a test advances the time.
 */
import type { TagValue, Vqt } from '@zelmora/plugin-api'
import { expressionTagError } from '@zelmora/project-schema/node'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { countScriptTime } from '../../test-support/script-time.ts'
import type { ScriptHostApi } from './host-operations.ts'
import { EXPR_CAPS, Sandbox, type SandboxCaps, SCRIPT_CAPS } from './sandbox.ts'

/**
 * The spread has to come first, so that "write" replaces the value from the script capabilities
 * while the others stay as they are.
 */
const DRY_RUN: SandboxCaps = { ...SCRIPT_CAPS, write: 'dryrun' }
const LIMIT = 1000

const boxes: Sandbox[] = []
beforeEach(() => {
  countScriptTime()
  // Only these two are faked. Promises and dates keep running as usual, so tests can still await
  // the creation of a sandbox.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
  // "splice(0)" empties the list as it hands over the boxes, so none is carried into the next
  // test. A test may have disposed of its box already, so a second dispose has to be harmless.
  for (const box of boxes.splice(0)) box.dispose()
})

/**
 * Boxes made here are disposed of after the test, even if it fails. The id "level" comes back as
 * the last argument of the host's "log", which several tests expect.
 */
async function newBox(host: ScriptHostApi = {}, caps = SCRIPT_CAPS) {
  const box = await Sandbox.create({ id: 'level', host, caps, memoryLimitMb: 16 })
  boxes.push(box)
  return box
}

/**
 * A host whose tags live in a map, all with good quality and time 0. A name that is not in it
 * reads as undefined, which the sandbox turns into null with quality "bad".
 */
function tagStore(values: Record<string, TagValue>): ScriptHostApi {
  const tags = new Map(
    Object.entries(values).map(([name, v]): [string, Vqt] => [name, { v, q: 'good', ts: 0 }]),
  )
  return {
    read: (name) => tags.get(name),
    write: (name, value) => void tags.set(name, { v: value as TagValue, q: 'good', ts: 0 }),
  }
}

// Values cross as JSON would write them, with exceptions at the top level: 0 / 0 alone stays NaN,
// but inside an object it becomes null. An object that contains itself has no JSON, so its text
// "[object Object]" is the answer. The tag name holds a NUL and a surrogate pair to show that
// strings are neither cut nor altered.
test('a run answers its value as plain data', async () => {
  const box = await newBox(tagStore({ Level: 4.5, Name: 'tank\0 1 \ud83d\ude00', Off: false }))
  const cases: [string, unknown][] = [
    ['tag("Level") + tags.read("Level")', 9],
    ['tag("Name")', 'tank\0 1 \ud83d\ude00'],
    ['tag("Off")', false],
    ['[tag("none"), tags.quality("none"), tags.quality("Level")]', [null, 'bad', 'good']],
    ['0 / 0', Number.NaN],
    ['({ a: 0 / 0, b: undefined, when: new Date(0) })', { a: null, when: '1970-01-01T00:00:00.000Z' }],
    ['undefined', undefined],
    ['new TypeError("x")', { name: 'TypeError', message: 'x' }],
    ['(() => { const a = {}; a.a = a; return a })()', '[object Object]'],
    [
      'typeof fetch + typeof performance + typeof queueMicrotask + typeof state',
      'functionundefinedundefinedobject',
    ],
  ]
  for (const [code, value] of cases) expect(box.eval(code, LIMIT), code).toMatchObject({ ok: true, value })
})

// A thrown object without name or message gets "Error" and its own JSON, so { code: 5 } reads as
// Error: {"code":5}. Strings and null are told as bare text, without a name in front.
test('a run that throws answers name and message', async () => {
  const box = await newBox(tagStore({}))
  const cases = [
    ['missing.x', 'ReferenceError: missing is not defined'],
    ['throw "text"', 'text'],
    ['throw null', 'null'],
    ['throw { code: 5 }', 'Error: {"code":5}'],
    ['throw Object.assign(new Error("full"), { name: "Tank" })', 'Tank: full'],
    [
      'fetch("http://x")',
      'Error: fetch is not available in the script sandbox (no network I/O). Use drivers or an external service.',
    ],
    ['tags.read({ toString() { throw new TypeError("no name") } })', 'TypeError: no name'],
  ]
  for (const [code, error] of cases) expect(box.eval(code!, LIMIT)).toMatchObject({ ok: false, error })
})

// Each snippet goes to both the sandbox and the project check, and the two must agree. If the
// check accepted syntax that the engine rejects, a project would pass it and then fail when run.
test('the checks of a project know what language its scripts are run in', async () => {
  const box = await newBox()
  const cases: [string, boolean][] = [
    ['/(?<=a)(?<b>b)/.test("ab")', true],
    ['/\\p{Script=Greek}/u.test("β")', true],
    ['new (class { #x; static { this.y = 1 } has(o) { return #x in o } })().has({})', true],
    ['/(?i:a)b/.test("Ab")', false],
    ['/[\\p{L}--[a-z]]/v.test("A")', false],
    ['/(?<y>..)|(?<y>.)/.test("a")', false],
    ['(() => { using x = null })()', false],
  ]
  for (const [code, runs] of cases) {
    expect(box.eval(code, LIMIT).ok, code).toBe(runs)
    expect(expressionTagError(code, []) === null, code).toBe(runs)
  }
})

test('host values keep a "__proto__" key as data', async () => {
  // JSON.parse makes "__proto__" an own key, whereas an object literal would set the prototype.
  // Were it to become the prototype on the way in, row.admin would be true and the keys just "n".
  const row = JSON.parse('{"__proto__": {"admin": true}, "n": 1}')
  const box = await newBox({ getVar: () => row })
  const code = '(() => { const row = runtime.get("row"); return [row.admin, Object.keys(row)] })()'
  expect(box.eval(code, LIMIT).value).toEqual([null, ['__proto__', 'n']])
})

test('state lives on between runs; the engine’s own globals cannot be replaced', async () => {
  const box = await newBox(tagStore({ Level: 1 }))
  // This code is not strict, so the assignments and the delete fail without an error and the run
  // goes on. The strict run at the end shows the TypeError.
  box.eval('state.count = 1; tags = 5; tags.read = null; delete globalThis.db', LIMIT)
  expect(box.eval('state.count += 1; [state.count, typeof tags.read, typeof db]', LIMIT).value).toEqual([
    2,
    'function',
    'object',
  ])
  expect(box.eval('"use strict"; tags = 5', LIMIT).error).toContain('TypeError')
})

test('a run answers the lines it logged, as far as the log holds them', async () => {
  const log = vi.fn()
  const box = await newBox({ log })
  expect(box.eval('log("level", 5, { a: [1] }); console.warn("high")', LIMIT).logs).toEqual([
    '[info] level 5 {"a":[1]}',
    '[warn] high',
  ])
  expect(log.mock.calls).toEqual([
    ['info', 'level 5 {"a":[1]}', 'level'],
    ['warn', 'high', 'level'],
  ])
  // Of 250 lines the last 200 are kept, so the first one left is 250 - 200 = 50. The next run
  // starts with an empty log.
  const { logs } = box.eval('for (let i = 0; i < 250; i++) log(i)', LIMIT)
  expect([logs.length, logs[0], logs.at(-1)]).toEqual([200, '[info] 50', '[info] 249'])
  expect(box.eval('log("one")', LIMIT).logs).toEqual(['[info] one'])
})

test('a dry run records what it would change', async () => {
  const write = vi.fn()
  const host = {
    write,
    setVar: vi.fn(),
    loadRecipe: vi.fn(),
    log: vi.fn(),
    // Spreading a bare string would give its letters, so a single key has to arrive here in a
    // list.
    ackAlarms: (keys: 'all' | string[]) => [...keys],
  }
  const box = await newBox(host, DRY_RUN)
  const { value, logs } = box.eval(
    'tags.write("Pump", 5); runtime.set("mode", "auto"); [recipes.load("beer", "ale"), alarms.ack("Pump:hi")]',
    LIMIT,
  )
  expect(value).toEqual([{ ok: false, error: 'recipes.load not available' }, ['Pump:hi']])
  expect(logs).toEqual([
    '[dry-run] tags.write Pump = 5 (not written)',
    '[dry-run] runtime.set mode = "auto"',
    '[warn] recipes.load: not available',
  ])
  expect(box.dryWrites).toEqual([{ tag: 'Pump', value: 5 }])
  // Even the host's log stays untouched: the lines of a dry run are found only in its result.
  for (const never of [write, host.setVar, host.loadRecipe, host.log]) expect(never).not.toHaveBeenCalled()
})

test('navigation goes to the host and into the run’s result', async () => {
  // The host fails on each action, yet the run succeeds: all three actions remain in the result,
  // and each failure adds one warning.
  const emitUi = vi.fn(() => {
    throw new Error('no panel')
  })
  const box = await newBox({ emitUi })
  const { uiActions, logs } = box.eval('nav.goto("tank", ""); nav.popup("pump"); nav.home("left")', LIMIT)
  expect(uiActions).toEqual([
    { type: 'navigate', screenId: 'tank' },
    { type: 'openPopup', screenId: 'pump', params: {} },
    { type: 'home', target: 'left' },
  ])
  expect(logs).toEqual(Array(3).fill('[warn] nav: no panel'))
  expect(box.eval('1', LIMIT)).not.toHaveProperty('uiActions')
})

test('a hardened expression sandbox can neither act nor be changed', async () => {
  const host = { ...tagStore({ Level: 2 }), listAlarms: vi.fn(), projectInfo: vi.fn() }
  const box = await newBox(host, EXPR_CAPS)
  box.harden()
  // Globals are looked up on globalThis because a bare name that does not exist would throw a
  // ReferenceError instead of giving undefined.
  const missing = [
    'tags.write',
    'runtime.set',
    ...['log', 'console', 'setTimeout', 'db', 'ui', 'state'].map((name) => `globalThis.${name}`),
  ]
  expect(box.eval(`[${missing}].every((x) => x === undefined)`, LIMIT).value).toBe(true)
  expect(box.eval('[alarms.list(), alarms.ack("all"), project.info(), nav.home()]', LIMIT).value).toEqual([
    [],
    [],
    null,
    null,
  ])
  for (const change of [
    'Math.extra = 1',
    'Array.prototype.map = 1',
    'tags.read.extra = 1',
    'globalThis.x = 1',
  ]) {
    // Without strict mode, a write to a frozen object would be ignored silently and there would be
    // no error to check.
    expect(box.eval(`"use strict"; ${change}`, LIMIT).error, change).toContain('TypeError')
  }
  const result = box.compile('(() => tag("Level") * 2)', LIMIT)
  if ('error' in result) throw new Error(result.error)
  expect(box.call(result.compiled, LIMIT)).toMatchObject({ ok: true, value: 4 })
  // The caller owns the compiled function and releases it before the sandbox itself goes.
  result.compiled.dispose()
  expect(box.compile('(() => 1 +)', LIMIT)).toMatchObject({ error: expect.stringContaining('SyntaxError') })
})

test('only rejections that nothing handles are reported', async () => {
  const box = await newBox()
  const reported: string[] = []
  box.onAsyncError = (message) => reported.push(message)
  // The rejection passes through "then" because the promise that it returns is watched. Its
  // callback never runs, so the reason is handed on unchanged.
  const failing = 'Promise.reject(new TypeError("lost")).then(() => 1)'
  for (const handled of [
    `${failing}.catch(() => 1)`,
    `${failing}.then(() => 1, () => 2)`,
    `(async () => { const p = ${failing}; try { await p } catch {} })()`,
    'Promise.resolve(1).then(() => 2).finally(() => 3)',
    `Promise.all([${failing}]).catch(() => 1)`,
  ]) {
    box.eval(handled, LIMIT)
    expect(reported, handled).toEqual([])
  }
  // "finally" passes the rejection on to a new promise. The earlier ones count as handled, so the
  // chain is reported once, for its last promise.
  expect(box.eval(`${failing}.finally(() => 1)`, LIMIT).logs).toEqual([
    '[error] Uncaught (in promise) TypeError: lost',
  ])
  expect(reported).toEqual(['Uncaught (in promise) TypeError: lost'])
})

test('timers fire once, after their delay, on behalf of their run', async () => {
  const contexts: unknown[] = []
  const run = { cid: 'run-1' }
  const box = await newBox({
    captureContext: () => run,
    runInContext: (context, callback) => {
      contexts.push(context)
      callback()
    },
  })
  box.eval(
    'state.fired = []; const later = (name, ms) => setTimeout(() => state.fired.push(name), ms)',
    LIMIT,
  )
  // A negative delay fires as soon as the clock moves. The ids count up from 1, so clearTimeout(3)
  // below stops "off"; unknown ids and text are ignored.
  const { value } = box.eval('[later("late", 120000), later("soon", -5), later("off", 10)]', LIMIT)
  expect(value).toEqual([1, 2, 3])
  box.eval('clearTimeout(3); clearTimeout(99); clearTimeout("x")', LIMIT)
  vi.advanceTimersByTime(119_999)
  expect(box.eval('state.fired', LIMIT).value).toEqual(['soon'])
  vi.advanceTimersByTime(1)
  expect(box.eval('state.fired', LIMIT).value).toEqual(['soon', 'late'])
  // Two entries, one for each timer that fired. Both carry the context captured from the host,
  // though the callbacks ran after their run had ended.
  expect(contexts).toEqual([run, run])
})

// An async callback does not throw but rejects, hence the "Uncaught (in promise)" prefix in place
// of "setTimeout". A thrown string has no stack, so no line is given.
test.each([
  ['setTimeout(() => {\n  null.x\n}, 1)', "setTimeout: TypeError: cannot read property 'x' of null (line 1)"],
  [
    'setTimeout(async () => {\n\n  null.x\n}, 1)',
    "Uncaught (in promise) TypeError: cannot read property 'x' of null (line 2)",
  ],
  ['setTimeout(() => { throw "dry" }, 1)', 'setTimeout: dry'],
])('what fails in a timer is told like all else: %s', async (code, message) => {
  const host = { log: vi.fn() }
  const box = await newBox(host)
  box.onAsyncError = vi.fn()
  box.eval(code, LIMIT)
  vi.advanceTimersByTime(1)
  expect(host.log).toHaveBeenCalledExactlyOnceWith('error', message, 'level')
  expect(box.onAsyncError).toHaveBeenCalledExactlyOnceWith(message)
})

test('a disposed sandbox stays silent', async () => {
  const host = { write: vi.fn() }
  const box = await newBox(host)
  box.eval('setTimeout(() => tags.write("Pump", 1), 1)', LIMIT)
  box.dispose()
  vi.advanceTimersByTime(10)
  expect(host.write).not.toHaveBeenCalled()
  // A run after disposal answers with a failed result and does not throw.
  expect(box.eval('1', LIMIT).ok).toBe(false)
})
