/*
 * Checks how secrets are cut out of settings, projects, free texts, addresses and device errors.
 * Most cases compare a whole result, so they also fail when something harmless is lost.
 */
import { describe, expect, test } from 'vitest'
import { testProject } from '../../test-support/test-project.ts'
import {
  causeCode,
  redactConnectionStates,
  redactProjectSecrets,
  redactUrl,
  scrubNotifyText,
  stripSecretKeys,
} from './redaction.ts'

// A key has to match as a whole, in any letter case, and its value has to be a text, list or
// record. So null and 7 stay, and so does "secretRefName".
test('leaves out secret-like entries at every depth', () => {
  expect(
    stripSecretKeys({
      Password: 'x',
      hash: null,
      token: ['x'],
      pin_hash: 7,
      credentials: {},
      secretRefName: 'stays',
      url: 'stays',
      list: [{ inner: { secretRef: 'x', port: 1 } }],
    }),
  ).toEqual({
    hash: null,
    pin_hash: 7,
    secretRefName: 'stays',
    url: 'stays',
    list: [{ inner: { port: 1 } }],
  })
})

test('a project keeps of its notifications only whether they are on', () => {
  const alarmClass = {
    name: 'A',
    kind: 'alarm',
    priority: 1,
    color: '#ff0000',
    shape: 'diamond',
    requireAck: true,
  }
  const project = testProject({
    alarmClasses: [
      { ...alarmClass, id: 'on', notify: { enabled: true, webhookUrl: 'https://a/b', headers: { k: 'v' } } },
      { ...alarmClass, id: 'unset', notify: { headers: { k: 'v' } } },
      { ...alarmClass, id: 'without' },
    ],
  })
  const redacted = redactProjectSecrets(project).alarmClasses
  // A notification without the switch becomes an empty record, which differs from having none.
  expect(redacted.map((item) => item.notify)).toEqual([{ enabled: true }, {}, undefined])
  // The redaction works on copies; the project passed in keeps its address.
  expect(project.alarmClasses[0]!.notify?.webhookUrl).toBe('https://a/b')
})

describe('cuts out of a text', () => {
  test.each([
    ['the known values, the longer first', 'key-1234-5678 key-1234', '[redacted] [redacted]'],
    ['an address quoted without its blanks', '"opaque:address/key" failed', '"[redacted]" failed'],
    ['no short value', 'abc', 'abc'],
    ['every other address', 'x "ftp://user:pw@host:2121/path?q#f", y', 'x "ftp://host:2121/…", y'],
    ['an address that is none', 'see http://[bad', 'see (invalid URL)'],
  ])('%s', (_name, text, scrubbed) => {
    // Were "key-1234" replaced first, "-5678" would be left of the longer value. "abc" is below
    // the minimum of four characters.
    const headers = { a: 'key-1234', b: 'key-1234-5678', c: 'abc' }
    expect(scrubNotifyText(text, { webhookUrl: ' opaque:address/key ', headers })).toBe(scrubbed)
  })
})

test('finds an address in a text of any length, whatever stands before it', () => {
  // These four million characters are all allowed in a scheme, so a search starting anew at each
  // letter would take far too long. In "1-https" the scheme can only begin at a letter; "1-" is
  // put back unchanged.
  const long = 'a.'.repeat(2_000_000)
  expect(scrubNotifyText(`${long} 1-https://u:p@host/secret`, undefined)).toBe(`${long} 1-https://host/…`)
})

test('an address that is not set stays so', () => {
  expect(redactUrl('')).toBe('')
  expect(redactUrl(undefined)).toBeUndefined()
  // Parsing the address turns scheme and host into lower case.
  expect(redactUrl('HTTPS://Host/secret')).toBe('https://host/…')
})

// After the retry prefix is removed, the text up to the first colon counts as a code if it is one
// word of at most 64 characters. Blanks or a 65th letter lead to "DriverError".
test.each([
  ['retrying in 30 s: ECONNREFUSED: connect 10.0.0.1:502', 'ECONNREFUSED'],
  ['retrying: BadTimeout', 'BadTimeout'],
  ['no answer from the device', 'DriverError'],
  ['', 'DriverError'],
  ['E'.repeat(64), 'E'.repeat(64)],
  ['E'.repeat(65), 'DriverError'],
])('the code of "%s" is %s', (cause, code) => {
  expect(causeCode(cause)).toBe(code)
  expect(
    redactConnectionStates([
      { id: 'a', diag: { lastError: cause } },
      { id: 'b', diag: {} },
    ]),
  ).toEqual([
    { id: 'a', diag: { lastError: code } },
    { id: 'b', diag: {} },
  ])
})
