/*
 * Seals passwords with a test helper and opens them again by both routes, the station's key and
 * the unlock code. Other tests alter a sealed file or seal a wrong one, and expect the error code
 * that belongs to the step that fails. The key pairs are generated once and shared by the tests,
 * which do not change them.
 */
import { expect, test } from 'vitest'
import { sealPasswords } from '../../test-support/passwords-sealer.ts'
import { generateSealKeyPair } from './seal-keys.ts'
import { inspectSecrets, openSecrets, readEnvelope } from './sealed-passwords.ts'

const station = generateSealKeyPair()
const otherStation = generateSealKeyPair()
const release = { projectId: 'plant', releaseId: 'release-1' }
const asStation = { ...release, sealKey: station.privateKeyDer }

/**
 * The names stand in sorted order, as the envelope requires, so `Object.keys` can be compared with
 * `refs` directly. The ü takes two bytes in UTF-8 and shows that the text is decoded as such.
 */
const PASSWORDS = { 'connection:plc': 'secret', 'database:mes': 'geheim ü' }
const CODE = '0123456789ABCDEFGH11'

const changed = (text: string, changes: object) => ({ ...JSON.parse(text), ...changes })
const refusedAs = (code: string) => expect.objectContaining({ name: 'SecretsError', code })

test('a station opens a file that was sealed for it, without a code', () => {
  const file = sealPasswords(PASSWORDS, { ...release, stations: [otherStation, station], unlockCode: CODE })
  expect(inspectSecrets(file, station)).toEqual({
    ...release,
    refs: Object.keys(PASSWORDS),
    unlock: 'station',
  })
  for (const input of [file, Buffer.from(file), JSON.parse(file)]) {
    expect(Object.fromEntries(openSecrets(input, asStation))).toEqual(PASSWORDS)
  }
  // Project and release are compared before a key is used, so even the right station gets this
  // code.
  expect(() => openSecrets(file, { ...asStation, releaseId: 'release-2' })).toThrow(
    refusedAs('secrets_mismatch'),
  )
})

test('any other station needs the unlock code', () => {
  const file = sealPasswords(PASSWORDS, { ...release, stations: [otherStation], unlockCode: CODE })
  expect(inspectSecrets(file, station).unlock).toBe('code')
  expect(openSecrets(file, { ...asStation, unlockCode: 'o123 4567-89ab cdef ghil' }).size).toBe(2)
  // The station's key finds no recipient of its own, so opening goes on to the unlock code, which
  // is absent here.
  expect(() => openSecrets(file, asStation)).toThrow(refusedAs('unlock_code_required'))
  // The first code fails on its form, the second is well formed but does not unwrap the key. Both
  // give the same error.
  for (const unlockCode of ['123', '1'.repeat(20)]) {
    expect(() => openSecrets(file, { ...release, unlockCode })).toThrow(refusedAs('bad_unlock_code'))
  }
})

test('a file without a code is locked to the stations that it was sealed for', () => {
  const file = sealPasswords(PASSWORDS, { ...release, stations: [otherStation] })
  expect(inspectSecrets(file, {}).unlock).toBe('locked')
  // A missing unlock recipient is reported before the typed code is looked at.
  expect(() => openSecrets(file, { ...asStation, unlockCode: CODE })).toThrow(refusedAs('secrets_locked'))
})

test('no member of the header can be changed', () => {
  const file = sealPasswords(PASSWORDS, { ...release, stations: [station], unlockCode: CODE })
  // The header's hash is bound to every wrapped key, so a new date already stops the unwrapping.
  // The error code therefore depends on the route that was tried.
  const older = changed(file, { created: '2020-01-01' })
  expect(() => openSecrets(older, asStation)).toThrow(refusedAs('secrets_invalid'))
  expect(() => openSecrets(older, { ...release, unlockCode: CODE })).toThrow(refusedAs('bad_unlock_code'))
})

test('a one-time key that forces the shared secret to zero opens nothing', () => {
  const file = JSON.parse(sealPasswords(PASSWORDS, { ...release, stations: [station] }))
  file.recipients[0].epk = Buffer.alloc(32).toString('base64url')
  expect(() => openSecrets(file, asStation)).toThrow(refusedAs('secrets_invalid'))
})

test('the passwords must be those that the header names', () => {
  const wrong = [
    sealPasswords({ a: 'x' }, { ...release, stations: [station], refs: ['a', 'b'] }),
    sealPasswords({ a: 'x'.repeat(1025) }, { ...release, stations: [station] }),
  ]
  for (const file of wrong) expect(() => openSecrets(file, asStation)).toThrow(refusedAs('secrets_invalid'))
})

test('a file of another form is refused with the code that says what to do', () => {
  const file = sealPasswords(PASSWORDS, { ...release, stations: [station], unlockCode: CODE })
  const { nonce, recipients } = JSON.parse(file)
  const unlock = recipients[1]
  // One name more than the 256 allowed. Counting from 1000 keeps all numbers at four digits, so
  // the names stay sorted and only their count is wrong.
  const names = Array.from({ length: 257 }, (_, index) => `name-${1000 + index}`)
  // The nonce with "=" has 17 characters, which still count as 12 bytes (17 * 3 / 4, rounded
  // down), so only the check of the alphabet refuses it.
  const cases: [string, unknown][] = [
    ['secrets_retired', { format: 'zmsecrets', v: 1 }],
    ['secrets_invalid', { format: 'zip', v: 1 }],
    ['secrets_invalid', '{'],
    ['secrets_invalid', '[]'],
    ['secrets_invalid', null],
    ['secrets_invalid', changed(file, { v: 3 })],
    ['secrets_invalid', changed(file, { releaseId: 'release 1' })],
    ['secrets_invalid', changed(file, { refs: ['b', 'a'] })],
    ['secrets_invalid', changed(file, { refs: ['a', 'a'] })],
    ['secrets_invalid', changed(file, { refs: names })],
    ['secrets_invalid', changed(file, { nonce: `${nonce}=` })],
    ['secrets_invalid', changed(file, { nonce: `+${nonce.slice(1)}` })],
    ['secrets_invalid', changed(file, { recipients: [unlock, unlock] })],
    ['secrets_invalid', changed(file, { recipients: Array(65).fill(recipients[0]) })],
    ['secrets_invalid', changed(file, { recipients: [] })],
  ]
  for (const [code, input] of cases)
    expect(() => readEnvelope(input), JSON.stringify(input)).toThrow(refusedAs(code))

  // JSON allows trailing spaces, so padding brings the file to exactly the limit without changing
  // its content.
  expect(readEnvelope(file.padEnd(65_536))).toEqual(JSON.parse(file))
  for (const input of [file.padEnd(65_537), Buffer.from(file.padEnd(65_537))]) {
    expect(() => readEnvelope(input)).toThrow('The passwords file is too large')
  }
})
