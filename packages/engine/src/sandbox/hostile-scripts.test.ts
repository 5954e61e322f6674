import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { countScriptTime } from '../../test-support/script-time.ts'
import { EXPR_CAPS, Sandbox, type SandboxOptions, SCRIPT_CAPS } from './sandbox.ts'

const LIMIT = 100

const boxes: Sandbox[] = []
let time: ReturnType<typeof countScriptTime>
beforeEach(() => {
  time = countScriptTime()
})
afterEach(() => {
  vi.useRealTimers()
  for (const box of boxes.splice(0)) box.dispose()
})

async function newBox(options: Partial<SandboxOptions> = {}) {
  const box = await Sandbox.create({ id: 'hostile', host: {}, memoryLimitMb: 16, ...options })
  box.jobTimeoutMs = LIMIT
  boxes.push(box)
  return box
}

test('loops without end are interrupted wherever they hide, and the next run works', async () => {
  const box = await newBox({ host: { read: () => undefined } })
  const loops = [
    'for (;;);',
    'for (;;) { try { for (;;); } catch {} finally { continue } }',
    '({ get x() { for (;;); } }).x',
    '({ toJSON() { for (;;); } })',
    '({ get x() { for (;;); } })',
    '/(a+)+b/.test("a".repeat(60))',
    'tags.read({ toString() { for (;;); } })',
    'log({ toJSON() { for (;;); } })',
    'db.query("main", "select 1", { get sql() { for (;;); } })',
    'throw { get message() { for (;;); } }',
    'new Proxy({}, { ownKeys() { for (;;); } })',
  ]
  for (const loop of loops) {
    expect(box.eval(loop, LIMIT), loop).toMatchObject({ ok: false, error: 'InternalError: interrupted' })
    expect(box.eval('1 + 1', LIMIT), loop).toMatchObject({ ok: true, value: 2 })
  }
})

test('the clock is looked at often, since the calls in a loop may take long', async () => {
  const read = vi.fn()
  const box = await newBox({ host: { read } })
  expect(box.eval('for (;;) tag("Level")', LIMIT)).toMatchObject({ error: 'InternalError: interrupted' })
  expect(read.mock.calls.length).toBeLessThan(200 * LIMIT)
})

test.each([
  ['between two calls', 'for (let i = 0; i < 100; i++);'],
  ['in the middle of a call that looks at no clock', 'JSON.parse(JSON.stringify(new Array(1e5).fill(0)));'],
])(
  'a limit that passes %s while the disk is slow keeps no script from ending what it began',
  async (_name, call) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const write = vi.fn(() => time.wait(3 * LIMIT))
    const box = await newBox({ host: { write } })
    const run = `tags.write("Valve", true); ${call} setTimeout(() => tags.write("Valve", false), 1000)`
    expect(box.eval(run, LIMIT)).toMatchObject({ ok: true })
    vi.advanceTimersByTime(1000)
    expect(write.mock.calls).toEqual([
      ['Valve', true, 'hostile'],
      ['Valve', false, 'hostile'],
    ])
  },
)

test('a script that waits without end is interrupted after some seconds', async () => {
  const write = vi.fn(() => time.wait(300))
  const box = await newBox({ host: { write } })
  expect(box.eval('for (;;) tags.write("Valve", true)', LIMIT)).toMatchObject({
    error: 'InternalError: interrupted',
  })
  expect(write.mock.calls.length).toBeLessThan(40)
})

test('a run can hand only so much to the engine, which would keep it', async () => {
  const box = await newBox({ caps: { ...SCRIPT_CAPS, write: 'dryrun' } })
  const endless = 'const text = "x".repeat(1e6); for (;;) tags.write("Name", text)'
  expect(box.eval(endless, 60_000).error).toBe('Error: too much data for one run (64 MB)')
  expect(box.dryWrites.length).toBeLessThan(100)
})

test.each([
  ['nav.goto("x".repeat(1e6))', 'Error: nav: a call takes at most 100000 characters'],
  ['nav.popup("s", { text: "x".repeat(1e6) })', 'Error: nav: a call takes at most 100000 characters'],
  ['for (;;) nav.home("main")', 'Error: nav: more than 100 calls in one run'],
])('%s does not fill the memory of the engine', async (code, error) => {
  const emitUi = vi.fn()
  const box = await newBox({ host: { emitUi } })
  expect(box.eval(code, 60_000).error).toBe(error)
  expect(emitUi.mock.calls.length).toBeLessThan(101)
  expect(box.eval('nav.goto("main")', LIMIT).uiActions).toEqual([{ type: 'navigate', screenId: 'main' }])
})

test('continuations without end are interrupted', async () => {
  const loops = [
    'Promise.resolve().then(() => { for (;;); })',
    '(async () => { try { await 1; for (;;); } catch { for (;;); } })()',
    'function next() { Promise.resolve().then(next); for (let i = 0; i < 1e9; i++); } next()',
    '(() => { const next = () => { Promise.resolve().then(next) }; next() })()',
    '(async () => { for (;;) await 1 })()',
  ]
  for (const loop of loops) {
    const box = await newBox()
    const { ok, error, logs } = box.eval(loop, LIMIT)
    expect(ok ? logs : [`[error] continuation: ${error}`], loop).toEqual([
      '[error] continuation: InternalError: interrupted',
    ])
    expect(box.eval('1 + 1', LIMIT), loop).toMatchObject({ ok: true, value: 2 })
  }
})

test('a run that takes all memory fails, and the next one has it back', async () => {
  const box = await newBox()
  for (const greedy of [
    '(() => { const all = []; for (;;) all.push(new Array(1000).fill(1)) })()',
    '(() => { const all = []; for (;;) all.push("x".repeat(50000) + all.length) })()',
    '(() => { let text = "x"; for (;;) text = [text, text].join("-") })()',
    'new Uint8Array(1e9)',
  ]) {
    expect(box.eval(greedy, 5000), greedy).toMatchObject({ ok: false, error: 'InternalError: out of memory' })
    expect(box.eval('new Array(1000).fill(1).length', LIMIT)).toMatchObject({ ok: true, value: 1000 })
  }
  expect(box.eval('typeof SharedArrayBuffer', LIMIT).value).toBe('undefined')
})

test('what runs leave in reference cycles is freed in time', async () => {
  const now = vi.spyOn(performance, 'now')
  try {
    const box = await newBox()
    // A local function that calls itself keeps itself alive, and the rows with it.
    const run = `(() => {
      const rows = new Array(2000).fill(0.5)
      const sum = (i) => (i < 3 ? rows[i] + sum(i + 1) : 0)
      return sum(0)
    })()`
    for (let i = 0; i < 1500; i++) {
      now.mockReturnValue(1e6 + i * 100)
      expect(box.eval(run, LIMIT)).toMatchObject({ ok: true, value: 1.5 })
    }
  } finally {
    now.mockRestore()
  }
})

test('an endless recursion is an error like any other', async () => {
  const box = await newBox()
  box.eval('state.kept = 1', LIMIT)
  expect(box.eval('(function again() { again() })()', LIMIT)).toMatchObject({
    ok: false,
    error: 'RangeError: Maximum call stack size exceeded',
  })
  expect(box.eval('state.kept', LIMIT).value).toBe(1)
})

test('a sandbox that broke is built anew, prepared as before, and others never notice', async () => {
  const log = vi.fn()
  const box = await newBox({
    host: { log },
    prepare: (fresh) => void fresh.eval('globalThis.double = (x) => 2 * x', LIMIT),
  })
  const other = await newBox()
  other.eval('state.kept = 1', LIMIT)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  box.eval('state.kept = 1; setTimeout(() => { throw new Error("old timer") }, 0)', LIMIT)

  const nested = 'JSON.parse("[".repeat(200000))'
  expect(box.eval(`try { ${nested} } catch {} 1`, LIMIT)).toMatchObject({ ok: false })
  expect(log).toHaveBeenCalledWith('error', expect.stringContaining('built anew'), 'hostile')
  expect(box.eval('[double(4), state.kept]', LIMIT).value).toEqual([8, null])
  expect(other.eval('state.kept', LIMIT).value).toBe(1)

  vi.advanceTimersByTime(1000)
  expect(box.logs.join()).not.toContain('old timer')
})

test('a write is refused whole when the stack could end in the middle of it', async () => {
  const frames = (left: number): number => (left === 0 ? 0 : 1 + frames(left - 1))
  const write = vi.fn(() => void frames(500))
  const box = await newBox({ host: { write } })
  // At some of these depths the write has too little stack left. Where that begins depends on the machine.
  for (let depth = 3500; depth <= 6000; depth += 100) {
    const nested = `(() => {
      let value = { toJSON() { tags.write("Pump", 1) } }
      for (let i = 0; i < ${depth}; i++) value = [value]
      JSON.stringify(value)
    })()`
    if (!box.eval(nested, 1000).ok) break
  }
  expect(write).toHaveBeenCalled()
  expect(write.mock.results.filter(({ type }) => type !== 'return')).toEqual([])
})

test('a script that replaces built-ins deceives only itself', async () => {
  const host = { setVar: vi.fn(), getVar: () => ({ list: [1, 2] }), log: vi.fn() }
  const box = await newBox({ host })
  box.eval(
    `JSON.stringify = JSON.parse = String = () => { throw new Error("mine") }
     Object.defineProperty(Object.prototype, "injected", { get() { return "mine" }, set() {} })
     Array.prototype.map = Array.prototype.push = null
     WeakSet.prototype.has = () => true`,
    LIMIT,
  )
  expect(box.eval('runtime.set("a", { b: [1] }); runtime.get("x")', LIMIT)).toMatchObject({
    ok: true,
    value: { list: [1, 2] },
  })
  expect(host.setVar).toHaveBeenCalledWith('a', { b: [1] }, 'hostile')
  expect(box.eval('Promise.reject(5).then(() => 1); 0', LIMIT).logs).toEqual([
    '[error] Uncaught (in promise) 5',
  ])

  for (const reach of [
    'tags.read.constructor("return typeof process + typeof require")()',
    'log.constructor.constructor("return typeof process + typeof require")()',
  ]) {
    expect(box.eval(reach, LIMIT).value).toBe('undefinedundefined')
  }
  box.eval('const o = JSON.parse(\'{"__proto__":{"polluted":1}}\'); runtime.set("o", o); log(o)', LIMIT)
  expect(Object.hasOwn(Object.prototype, 'polluted')).toBe(false)
})

test.each([
  [32, 60_000],
  [1000, 900_000],
])('at most %d timers of %d ms wait', async (max, ms) => {
  const box = await newBox()
  const error = `Error: setTimeout: too many pending timers (max ${max})`
  const set = (count: number) =>
    box.eval(`for (let i = 0; i < ${count}; i++) setTimeout(() => {}, ${ms})`, LIMIT)
  expect(set(max)).toMatchObject({ ok: true })
  expect(set(1)).toMatchObject({ ok: false, error })
})

test('thousands of failures in one run are reported by the first hundred', async () => {
  const box = await newBox()
  box.onAsyncError = vi.fn()
  box.eval('for (let i = 0; i < 5000; i++) Promise.reject(i).then(() => 1)', 5000)
  expect(box.onAsyncError).toHaveBeenCalledTimes(100)
})

test('an expression cannot fill the memory with promises, nor keep the others waiting', async () => {
  const box = await newBox({ caps: EXPR_CAPS, prepare: (fresh) => fresh.harden() })
  for (let i = 0; i < 3000; i++) {
    expect(box.eval('Promise.resolve(new Array(2000).fill(1)).then((list) => list); 1', 5000).ok).toBe(true)
  }
  const endless = '(() => { const next = () => { Promise.resolve().then(next) }; next(); return 7 })()'
  expect(box.eval(endless, LIMIT)).toMatchObject({ ok: true, value: 7 })
})

test.each([
  ['a sum over a list with a billion gaps', 'const l = []; l[1.7e9] = 1; return l.reduce((a, b) => a + b)'],
  ['a search in such a list', 'const l = []; l[1.7e9] = 1; return l.indexOf(2)'],
  [
    'a list made of nothing but a length',
    'return Array.prototype.lastIndexOf.call({ length: 2 ** 53 - 1 }, 1)',
  ],
  ['a text that is nearly found everywhere', 'return "a".repeat(4e6).indexOf("a".repeat(2e6) + "b")'],
  ['products of huge numbers', 'let n = 3n ** 300000n; for (let i = 0; i < 99; i++) n = (n * n) >> 475000n'],
])('%s ends at the limit, and the next run works', async (_name, code) => {
  const box = await newBox()
  const { ok, error } = box.eval(`(() => { ${code} })()`, LIMIT)
  expect([ok, error]).toEqual([false, expect.stringContaining('interrupted')])
  expect(box.eval('1 + 1', LIMIT)).toMatchObject({ ok: true, value: 2 })
})

test.each([
  ['the run itself', (jobs: string) => `${jobs}; for (;;);`],
  ['one of its continuations', (jobs: string) => `Promise.resolve().then(() => { for (;;); }); ${jobs}`],
])('what %s leaves undone at the limit is never done', async (_name, run) => {
  const write = vi.fn()
  const box = await newBox({ host: { write } })
  const job = '(async () => { await 1; state.done = true; tags.write("Pump", 1) })()'
  box.eval(run(`for (let i = 0; i < 40; i++) ${job}`), LIMIT)
  expect(box.eval('state.done', LIMIT)).toMatchObject({ ok: true, value: undefined })
  expect(write).not.toHaveBeenCalled()
  box.eval('Promise.resolve(7).then((value) => tags.write("Pump", value))', LIMIT)
  expect(write).toHaveBeenCalledExactlyOnceWith('Pump', 7, 'hostile')
})

test('a script that changes how its lists are written does not keep its run from an outcome', async () => {
  const write = vi.fn()
  const box = await newBox({ host: { write } })
  const code = 'Array.prototype.toJSON = () => 5; Promise.reject(1).then(); tags.write("Level", 7)'
  expect(box.eval(code, LIMIT)).toMatchObject({ ok: true, logs: ['[error] Uncaught (in promise) 1'] })
  expect(write).toHaveBeenCalled()
})
