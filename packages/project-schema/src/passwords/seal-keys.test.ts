/*
 * Pins down the text forms of seal keys, fingerprints and unlock codes, and which keys are
 * accepted. Fixed vectors hold the encoding in place, while freshly generated pairs show that a
 * key survives the way out and back.
 */
import { createHash, generateKeyPairSync } from 'node:crypto'
import { expect, test } from 'vitest'
import {
  crockford32,
  fingerprintFromDigest,
  generateSealKeyPair,
  normaliseUnlockCode,
  sealKeyBytes,
  sealPrivateKey,
  sealPrivateKeyInfo,
} from './seal-keys.ts'

test('fingerprints are the first 80 bits of a digest in Crockford base-32', () => {
  // The 16 bits split into 00000, 00000, 00000 and a last 1, which four zero bits fill up to
  // 10000, or 16, the index of G.
  expect(crockford32(Uint8Array.of(0, 1))).toBe('000G')
  expect(crockford32(Buffer.from('abc'))).toBe('C5H66')
  expect(fingerprintFromDigest(createHash('sha256').update('abc').digest())).toBe('Q9W1-DFWF-077Y-MGA1')
  expect(() => fingerprintFromDigest(new Uint8Array(9))).toThrow('digest too short')
})

test('a seal key reads back from its DER form and from its raw bytes', () => {
  const { privateKeyDer, publicKey, fingerprint } = generateSealKeyPair()
  expect(publicKey).toMatch(/^zmpk1_[\w-]{43}$/)
  expect(fingerprint).toMatch(/^([0-9A-Z]{4}-){3}[0-9A-Z]{4}$/)
  expect(privateKeyDer).toHaveLength(48)
  // The DER form is a 16-byte prefix and the 32 raw bytes, so its tail is the raw key.
  for (const bytes of [privateKeyDer, privateKeyDer.subarray(-32)]) {
    expect(sealPrivateKey(bytes)).toMatchObject({ publicKey, fingerprint })
  }
})

test('a key of another kind is no seal key', () => {
  const ed25519 = generateKeyPairSync('ed25519')
  const der = ed25519.privateKey.export({ format: 'der', type: 'pkcs8' })
  const refusal = expect.objectContaining({
    code: 'invalid_seal_key',
    message: 'That is not a Zelmora seal key.',
  })
  expect(() => sealPrivateKey(der)).toThrow(refusal)
  // This key has the right algorithm but is public, so the check of the key's type refuses it.
  expect(() => sealPrivateKeyInfo(generateKeyPairSync('x25519').publicKey)).toThrow(refusal)
})

test('a public key text is read with white space around it, and in no other form', () => {
  const key = 'A'.repeat(43)
  expect(sealKeyBytes(` zmpk1_${key}\n`)).toEqual(Buffer.alloc(32))
  const others = [`zmpk1_${key}A`, `zmpk1_${key.slice(1)}`, `zmpk1_+${key.slice(1)}`, `zmpk2_${key}`]
  for (const text of others) expect(sealKeyBytes(text), text).toBeNull()
})

test('an unlock code may be typed in any case and grouping, with letters that look like digits', () => {
  const code = '0123456789ABCDEFGH11'
  for (const typed of [code, 'o123-4567-89ab-cdef-ghil', ' O1234 56789 abcde fghLI ']) {
    expect(normaliseUnlockCode(typed), typed).toBe(code)
  }
  for (const typed of ['', code.slice(1), `${code}0`, code.replace('A', 'U'), code.replace('A', 'É')]) {
    expect(normaliseUnlockCode(typed), typed).toBeNull()
  }
})
