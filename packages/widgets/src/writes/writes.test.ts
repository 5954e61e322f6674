import type { EngineCall, TagValue, Vqt } from '@zelmora/plugin-api'
import type { Action, OperatorRights, Permission, Project } from '@zelmora/project-schema'
import { Tag } from '@zelmora/project-schema'
import { describe, expect, it } from 'vitest'
import type { WidgetCtx } from '../widget-context.ts'
import { dialogNeeded, linesOf, requestTokens } from './confirmation-requests.ts'
import { intentsOf, readCurrent, UNKNOWN_TOGGLE, type WriteIntent, writeIntent } from './write-intents.ts'
import { ctxWriteRefusal, OPERATOR_LOGIN, sessionRights, tagWriteRefusal } from './write-refusals.ts'

const ORIGIN = { screenId: 'main', elementId: 'e' }
const PROJECT = {
  settings: { writePolicy: { mode: 'riskClasses' } },
} as unknown as Project

/**
 * `more` is spread last, so a test can override any default, the memory source included.
 */
function tag(more: object = {}): Tag {
  const source = { type: 'memory' }
  return Tag.parse({ name: 'T', uid: 'tag-0001', dataType: 'float32', access: 'RW', source, ...more })
}

/**
 * The answer runs inside an async function, so that a throw becomes a rejected promise.
 * `readCurrent` needs this, since it attaches `.catch` to the returned promise. Request options
 * are not passed on to the answer.
 */
function engine(answer: (method: string, params: Record<string, unknown>) => unknown): EngineCall {
  return (async (method: string, params: Record<string, unknown>) =>
    answer(method, params)) as unknown as EngineCall
}

/**
 * Puts the code on the error object, where `failureOf` looks for it. With the message left out,
 * the callers' own fallback texts come into play.
 */
function failing(code: string, message = ''): EngineCall {
  return engine(() => {
    throw Object.assign(new Error(message), { code })
  })
}

describe('refusals', () => {
  // Leaving out `areas` differs from an empty list: `sessionRights` then sets no `areas` at all,
  // whereas `[]` becomes an empty set that covers no area.
  const rights = (perms: Permission[], areas?: string[]): OperatorRights =>
    sessionRights({ user: 'ann', roles: [], permissions: perms, areas: areas!, fresh: false })
  const all = rights(['operate', 'setpoint'], ['*'])
  const lost: Vqt = { v: 1, q: 'bad', ts: 0, sub: 'CommFailure' }

  // Several rows break more than one rule, and the expected text shows which check comes first.
  // The expression tag is also read-only by its access, yet is reported as computed; the system
  // tag is refused before the missing rights count. An empty area list refuses only the tag that
  // has an area.
  it.each<[string, Tag | undefined, OperatorRights, Vqt | undefined, string | undefined]>([
    ['T', undefined, rights([]), undefined, 'not_found: Unknown tag T'],
    ['$System.Held', tag(), rights([]), undefined, 'read_only: $System.Held is a system tag'],
    [
      'T',
      tag({ access: 'R', source: { type: 'expression', expr: '1' } }),
      all,
      undefined,
      'read_only: T is an expression tag',
    ],
    ['T', tag({ access: 'R' }), all, undefined, 'read_only: T is read-only'],
    ['T', tag(), rights(['operate']), undefined, 'not_permitted: Permission "setpoint" required to write T'],
    [
      'T',
      tag({ area: 'north' }),
      rights(['setpoint'], []),
      undefined,
      'not_permitted: Area "north" is not assigned to your role (T)',
    ],
    ['T', tag(), rights(['setpoint'], []), undefined, undefined],
    [
      'T',
      tag(),
      all,
      lost,
      'bad_quality: T: the current value is bad (CommFailure); an operator write needs a good value',
    ],
    ['T', tag(), all, { ...lost, q: 'uncertain' }, undefined],
  ])('%s', (name, definition, sessionRights, value, wanted) => {
    const refusal = tagWriteRefusal(name, definition, sessionRights, undefined, value)
    // Without a refusal the expression stays undefined, which is what the permitted rows expect.
    expect(refusal && `${refusal.code}: ${refusal.error}`).toBe(wanted)
  })

  it('of a widget go by its own value first', () => {
    // With no session, `ctxWriteRefusal` skips tag and rights and judges by the quality alone.
    const context = {
      mode: 'live',
      canOperate: true,
      bTag: { value: 'T' },
      b: { value: lost },
      el: {},
      tag: () => tag(),
      client: { session: null, values: new Map([['Other', lost]]) },
    } as unknown as WidgetCtx
    // "T" is missing from the client's values, so the bad quality can only come from the widget's
    // binding.
    expect(ctxWriteRefusal(context, 'T')?.code).toBe('bad_quality')
    // "Other" is bound to nothing, so its value comes from the client.
    expect(ctxWriteRefusal(context, 'Other')?.code).toBe('bad_quality')
    // Nobody watches this tag, so that no reason against the write is known.
    expect(ctxWriteRefusal(context, 'Unwatched')).toBeUndefined()
    // The login is checked before the quality, so the bad value of "T" is not mentioned.
    expect(ctxWriteRefusal({ ...context, canOperate: false }, 'T')?.error).toBe(OPERATOR_LOGIN)
  })
})

it('plans the writes of an action list, toggles by the current value', () => {
  const actions = [
    { type: 'navigate', screenId: 's' },
    { type: 'write', tag: 'A', value: 5 },
    ...['five', 'zero', 'empty', 'null'].map((name) => ({ type: 'toggle', tag: name })),
    { type: 'pulse', tag: 'B', ms: 500 },
  ] as Action[]
  const values = new Map<string, TagValue>(Object.entries({ five: 5, zero: 0, empty: '', null: null }))
  // `i` is the place in the full action list. The navigation yields no intent but keeps place 0,
  // so the first write has 1.
  const planned = intentsOf(actions, (name) => values.get(name)).map(({ i, value }) => [i, value])
  expect(planned).toEqual([
    [1, 5],
    [2, false],
    [3, true],
    [4, true],
    [5, undefined],
    [6, true],
  ])
})

// Only null and undefined count as no value: A stays with its 0, B and C are dropped.
it('reads toggled tags from the engine and knows nothing when that fails', async () => {
  const rows = engine(() => [{ name: 'A', v: 0 }, { name: 'B', v: null }, { name: 'C' }])
  expect([...(await readCurrent(rows, ['A', 'B', 'C']))]).toEqual([['A', 0]])
  expect((await readCurrent(failing('forbidden'), ['A'])).size).toBe(0)
})

it('sends a write with its confirmation and tells when the engine wants a new one', async () => {
  const sent: unknown[] = []
  const call = engine((...request) => sent.push(request))
  await writeIntent(call, { i: 0, tag: 'T', value: 1 }, ORIGIN)
  await writeIntent(call, { i: 0, tag: 'T', value: 1, token: 't' }, ORIGIN)
  // Without a token there is no `confirm` key. With one, a missing old value is sent as null.
  // `toEqual` ignores the undefined `meaning` that is sent along.
  expect(sent).toEqual([
    ['tags.write', { name: 'T', value: 1, ...ORIGIN }],
    ['tags.write', { name: 'T', value: 1, ...ORIGIN, confirm: { token: 't', expectedOld: null } }],
  ])
  const outcome = (code: string, message?: string) =>
    writeIntent(failing(code, message), { i: 0, tag: 'T', value: 1 }, ORIGIN)
  expect(await outcome('confirm_expired', 'Expired')).toEqual({ ok: false, askAgain: true, error: 'Expired' })
  expect(await outcome('limit')).toEqual({ ok: false, askAgain: false, error: 'Write failed' })
})

describe('confirmations', () => {
  // In both helpers the argument is the value to be written; for a toggle it is the target, not
  // the present state.
  const value = (number: TagValue): WriteIntent => ({ i: 0, tag: 'T', value: number })
  const toggle = (now: boolean): WriteIntent => ({ i: 0, tag: 'T', value: now, toggle: true })
  const lines = (intent: WriteIntent, old: TagValue, definition = tag(), locale?: string) =>
    linesOf(
      PROJECT,
      () => definition,
      undefined,
      [intent],
      () => old,
      locale,
    )

  // A confirmation text of blanks counts as none, and the override "none" wins over both the text
  // and the critical risk class.
  it('are needed by the element, else by the tags', () => {
    const critical = tag({ riskClass: 'critical' })
    const needed = (element: object, definition: Tag) =>
      dialogNeeded(PROJECT, () => definition, { type: 'core.button', props: {}, ...element }, [value(1)])
    expect(needed({}, tag())).toBe(false)
    expect(needed({}, critical)).toBe(true)
    expect(needed({ props: { confirm: 'Sure?' } }, tag())).toBe(true)
    expect(needed({ props: { confirm: ' ' } }, tag())).toBe(false)
    expect(needed({ props: { confirm: 'Sure?' }, confirmOverride: 'none' }, critical)).toBe(false)
  })

  // The decimals are a minimum for the new value: 12 is padded to 12.00, but 1.25 is not cut to
  // one decimal.
  it.each<[number, number, string | undefined, string]>([
    [1.25, 1, undefined, '1.25'],
    [0.4, 0, undefined, '0.4'],
    [12, 2, undefined, '12.00'],
    [1.234, 1, 'de-DE', '1,234'],
  ])('show %s in full', (number, decimals, locale, shown) => {
    expect(lines(value(number), 0, tag({ decimals }), locale)[0]!.to).toBe(shown)
  })

  // With one decimal, 0.26 would read 0.3, the same as the new value, so it is shown in full.
  // Against 0.35 the rounded 0.3 is distinct enough. After the request, the engine's 0.25 replaces
  // the local 0.26.
  it('show the old value in full only where the change would not be seen', async () => {
    const call = engine((_, { value }) => ({ mode: 'afterEntry', token: 't', value, expectedOld: 0.25 }))
    const shown = lines(value(0.3), 0.26)
    expect(shown).toMatchObject([{ from: '0.26', to: '0.3' }])
    expect(await requestTokens(call, shown, ORIGIN, () => tag())).toMatchObject([{ from: '0.25', to: '0.3' }])
    expect(lines(value(0.35), 0.25)).toMatchObject([{ from: '0.3', to: '0.35' }])
  })

  it('name the values as the choices do, else as the tag does', async () => {
    const named = tag({
      dataType: 'uint16',
      decimals: 0,
      states: ['Standby', 'Positive', 'Septic'].map((label, value) => ({ value, label })),
    })
    // The choice for 1 has a label unlike the tag's "Positive", which shows that choices name only
    // the new value; the old one goes by the tag's states.
    const choices = [
      { value: '1', label: '1' },
      { value: '2', label: 'Air flows in' },
    ]
    const call = engine((_, { value }) => ({ mode: 'afterEntry', token: 't', value, expectedOld: 1 }))
    for (const [intent, to] of [
      [value(2), 'Septic'],
      [value(3), '3'],
      [{ ...value(2), choices }, 'Air flows in'],
    ] as const) {
      const shown = lines(intent, 0, named)
      expect(shown).toMatchObject([{ from: 'Standby', to }])
      expect(await requestTokens(call, shown, ORIGIN, () => named)).toMatchObject([{ from: 'Positive', to }])
    }
  })

  // The engine turns 12.6 into 13 and reports 7 instead of the local 5. The line shows both, but
  // its `value` remains the 12.6 that was asked for.
  it('show the value that the engine will write, and what it holds now', async () => {
    const call = engine(() => ({ mode: 'afterEntry', token: 't', value: 13, expectedOld: 7 }))
    const integer = tag({ dataType: 'int16', decimals: 0, description: 'Speed', units: 'rpm' })
    const [line] = await requestTokens(call, lines(value(12.6), 5, integer), ORIGIN, () => integer)
    expect(line).toMatchObject({
      label: 'Speed',
      from: '7 rpm',
      to: '13 rpm',
      value: 12.6,
      token: 't',
      expectedOld: 7,
    })
  })

  it('follow a toggle whose value has changed once, not for ever', async () => {
    // Each request uses up one old value. The token counts those left, so with two replies "t0"
    // proves that the second confirmation was kept.
    const replies = (...olds: TagValue[]) => {
      const left = [...olds]
      return engine((_, params) => {
        const old = left.shift()!
        return { mode: 'afterEntry', token: `t${left.length}`, value: params.value, expectedOld: old }
      })
    }
    const ask = async (call: EngineCall) =>
      (await requestTokens(call, lines(toggle(true), false), ORIGIN))[0]!
    // The toggle was to write true, but the engine already holds true, so the target becomes false
    // and a second request confirms it. If the second reply holds false, the target would have to
    // turn again, and the line gets an error instead.
    expect(await ask(replies(true, true))).toMatchObject({ value: false, from: 'ON', to: 'OFF', token: 't0' })
    expect(await ask(replies(true, false))).toMatchObject({
      error: 'The value keeps changing. Cancel, check the value and try again.',
    })
    expect(await ask(replies(null))).toMatchObject({ error: UNKNOWN_TOGGLE })
  })

  // A refusal without a message gets the text "Refused"; the code "unknown_method" leaves the line
  // without an error.
  it('turn refusals into errors, but an engine that knows no confirmation is no refusal', async () => {
    const ask = async (code: string, message?: string) =>
      (await requestTokens(failing(code, message), lines(value(1), 0), ORIGIN))[0]!.error
    expect([await ask('limit', 'Too high'), await ask('stale'), await ask('unknown_method')]).toEqual([
      'Too high',
      'Refused',
      undefined,
    ])
  })
})
