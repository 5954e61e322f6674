import { afterEach, beforeEach, expect, test } from 'vitest'
import { action, screenWith, script, scriptStation } from '../../test-support/script-station.ts'
import { newCaller } from '../scripts/run-writes.ts'
import type { Session } from '../sessions/session.ts'

let station: Awaited<ReturnType<typeof scriptStation>>
let operator: Session

const calls = {
  looks: `const button = ui.element("main", "button")
    button.style({ fill: "#fff", opacity: 0.5 }).text(5).move(1, 2)
    return [button.get("label"), button.get("w"), button.get("blink")]`,
  own: 'ui.session.element("main", "button").hide()',
  everywhere: 'ui.element("main", "button").hide(); ui.element("north", "button").hide()',
  reset: 'ui.reset()',
}

beforeEach(async () => {
  station = await scriptStation({
    screens: [screenWith('main', []), screenWith('north', [], { area: 'north' })],
    scripts: Object.entries(calls).map(([id, code]) => script(id, action, code)),
  })
  operator = station.signIn('eva', ['view', 'operate'], ['south'])
})
afterEach(() => station.scripts.dispose())

const shown = (session: Session) =>
  station.overrides.snapshot(session).set.map(([screen, , key, value]) => [screen, key, value])
const runFor = ({ id: sessionId, user }: Session, id: string) =>
  station.scripts.run(id, { type: 'action' }, { caller: newCaller({ user: user!, sessionId, station: 'p' }) })

test('a script changes the looks of an element, for all or for its own panel', () => {
  expect(station.scripts.run('looks', { type: 'action' })).toMatchObject({ ok: true, value: ['5', 10, null] })
  const forAll = [
    ['main', 'style.fill', '#fff'],
    ['main', 'opacity', 0.5],
    ['main', 'label', '5'],
    ['main', 'x', 1],
    ['main', 'y', 2],
  ]
  const other = station.signIn('max', ['view'])
  expect(runFor(operator, 'own').ok).toBe(true)
  expect(shown(operator)).toEqual([...forAll, ['main', 'visible', false]])
  expect(shown(other)).toEqual(forAll)
  expect(shown(station.signIn('none', []))).toEqual([])

  expect(station.scripts.run('own', { type: 'action' }).error).toContain('this run has no calling session')
  operator.user = 'ida'
  expect(runFor({ ...operator, user: 'eva' }, 'own').error).toBe(
    'Error: ui: eva is no longer signed in on this session (line 1)',
  )
})

test('an operator reaches no screen of a foreign area', () => {
  const engineer = station.signIn('max', ['view', 'engineer'])
  expect(runFor(operator, 'everywhere').error).toBe(
    'Error: ui: screen north is in area "north", which the role of eva does not cover (line 1)',
  )
  station.scripts.run('everywhere', { type: 'action' })
  expect(shown(operator)).toEqual([['main', 'visible', false]])
  expect(shown(engineer)).toHaveLength(2)
  runFor(operator, 'reset')
  expect(shown(engineer)).toEqual([['north', 'visible', false]])
  station.scripts.run('reset', { type: 'action' })
  expect(shown(engineer)).toEqual([])
})

test('a call that is refused says why and changes nothing', async () => {
  const refused: [call: string, text: string][] = [
    ['ui.element("none", "button")', "unknown screen 'none'"],
    [
      'ui.element("main", "none")',
      "screen main has no element 'none' (a group or component child is 'parent/child'; an element hidden in Studio is not drawn)",
    ],
    ['button.get()', 'get(key) needs a key'],
    ['button.get("bindings")', "core.button has no scriptable property 'bindings'"],
    ['button.reset("constructor")', "core.button has no property 'constructor'"],
    ['button.set({ x: 1, tag: "A" })', "core.button has no property 'tag'"],
    ['button.set({})', 'set() needs a key and a value'],
    [
      'button.style({ constructor: 1 })',
      "style() takes fill, stroke, strokeWidth, radius, opacity (got 'constructor')",
    ],
    ['button.set("x", [1])', 'core.button x must be a number (got object)'],
    ['button.text("é".repeat(2049))', 'ui_limit: a value is at most 4096 bytes (label)'],
    ['button.text("x".repeat(2000))', 'core.button label must be text of at most 1024 characters'],
    ['button.set("x")', 'ui_limit: a value is at most 4096 bytes (x)'],
  ]
  for (const [call, text] of refused) {
    const code = `const button = ui.element("main", "button"); ${call}`
    const { ok, error } = await station.scripts.test(code, 1000, { live: true })
    expect([ok, error], call).toEqual([false, expect.stringContaining(text)])
  }
  const tried = await station.scripts.test('ui.session.element("main", "button").hide(); ui.reset()', 1000, {
    live: false,
  })
  expect(tried.logs).toHaveLength(2)
  expect(shown(station.signIn('max', ['view', 'engineer']))).toEqual([])
})
