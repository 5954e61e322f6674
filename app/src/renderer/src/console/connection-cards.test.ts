/*
 * Checks two pure functions of the connection cards without rendering anything: the tone of a
 * connection status, and the rows that put the station policy into words. The policies come from
 * the real resolver, so the expected texts also depend on the defaults it fills in.
 */
import { type RuntimePolicyInput, resolveRuntimePolicy } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { connectionTone, policyRows } from './connection-cards.tsx'

type Runtime = NonNullable<NonNullable<RuntimePolicyInput['site']>['runtime']>

function valuesWith(runtime: Runtime): Record<string, string | undefined> {
  // Just the site layer is given; whatever it leaves out is up to the resolver. Of each row,
  // fromEntries keeps the label and the value and ignores the third element, the leaf.
  const { effective } = resolveRuntimePolicy({ os: 'linux', site: { runtime } })
  return Object.fromEntries(policyRows(effective))
}

test('a connection that is switched off is no fault', () => {
  const tones = (['connected', 'connecting', 'backoff', 'error', 'stopped'] as const).map(connectionTone)
  expect(tones).toEqual(['ok', 'warn', 'err', 'err', undefined])
})

test('the station policy is told in words', () => {
  const hotkey = 'Ctrl+Alt+Shift+F10'
  const both = `${hotkey} · five corner taps`
  const delayed = { autoStart: { enabled: true, delaySec: 20 } }
  const cases: [Runtime, Record<string, string>][] = [
    [{}, { Kiosk: 'Off', 'Exit without engineer': 'Engineer required', 'Console opens with': both }],
    [{ kiosk: { enabled: true, exitGesture: 'both' } }, { Kiosk: 'On · exit by hotkey or corner taps' }],
    [
      { kiosk: { enabled: true, exitGesture: 'hotkey' } },
      { Kiosk: 'On · exit by hotkey', 'Console opens with': hotkey },
    ],
    [
      { kiosk: { enabled: true, exitGesture: 'corner5' } },
      { Kiosk: 'On · exit by five corner taps', 'Console opens with': 'five corner taps' },
    ],
    [delayed, { 'Start at login': 'On · 20 s delay' }],
    [{ autoStart: { enabled: true, delaySec: 0 } }, { 'Start at login': 'On' }],
    [{ update: { install: 'window', window: '01:00-02:00' } }, { Updates: 'Install in 01:00-02:00' }],
    [{ remoteDeploy: 'window', deployWindow: '03:00-04:00' }, { 'Remote deploys': 'Apply in 03:00-04:00' }],
    [{ updateUrl: 'https://mirror.example' }, { 'Update mirror': 'https://mirror.example' }],
  ]
  // toMatchObject compares the listed rows and ignores others, so a case names what it is about.
  for (const [runtime, expected] of cases) expect(valuesWith(runtime)).toMatchObject(expected)
  // A row without a value must be left out altogether, not shown empty.
  expect(valuesWith({})).not.toHaveProperty('Update mirror')
})
