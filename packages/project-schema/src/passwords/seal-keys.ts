import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
} from 'node:crypto'
import { SecretsError } from './password-names.ts'

/** Digits and capitals without I, L, O and U, which are easily misread. */
const CROCKFORD = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

const SEAL_KEY = /^zmpk1_([A-Za-z0-9_-]{43})$/
const UNLOCK_CODE = new RegExp(`^[${CROCKFORD}]{20}$`)

/** What stands before the 32 raw bytes of an X25519 key in its DER encodings (RFC 8410). */
const SPKI_X25519 = Buffer.from('302a300506032b656e032100', 'hex')
const PKCS8_X25519 = Buffer.from('302e020100300506032b656e04220420', 'hex')

/** What others may know of a station's seal key. */
export interface SealKeyInfo {
  /** "zmpk1_" and the raw public key in base64url. */
  publicKey: string
  /** Names the station among the recipients of a passwords file. */
  fingerprint: string
}

/** Five bits a character, the last ones filled up with zero bits. */
export function crockford32(bytes: Uint8Array): string {
  let text = ''
  let bits = 0
  let bitCount = 0
  for (const byte of bytes) {
    bits = (bits << 8) | byte
    bitCount += 8
    while (bitCount >= 5) {
      bitCount -= 5
      text += CROCKFORD[bits >> bitCount]
      bits &= (1 << bitCount) - 1
    }
  }
  return bitCount > 0 ? text + CROCKFORD[bits << (5 - bitCount)] : text
}

/** The first 80 bits of a digest, in four groups of four characters. */
export function fingerprintFromDigest(digest: Uint8Array): string {
  if (digest.length < 10) throw new Error('digest too short')
  return crockford32(digest.subarray(0, 10)).replace(/.{4}(?=.)/g, '$&-')
}

export function generateSealKeyPair(): SealKeyInfo & { privateKeyDer: Buffer } {
  const { publicKey, privateKey } = generateKeyPairSync('x25519')
  return {
    ...sealKeyInfo(rawPublic(publicKey)),
    privateKeyDer: privateKey.export({ format: 'der', type: 'pkcs8' }),
  }
}

/** Reads a seal key from its 32 raw bytes or from PKCS#8 DER. */
export function sealPrivateKey(bytes: Uint8Array): SealKeyInfo & { key: KeyObject } {
  const der = bytes.length === 32 ? Buffer.concat([PKCS8_X25519, bytes]) : Buffer.from(bytes)
  const key = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' })
  return { key, ...sealPrivateKeyInfo(key) }
}

export function sealPrivateKeyInfo(key: KeyObject): SealKeyInfo {
  if (key.type !== 'private' || key.asymmetricKeyType !== 'x25519') throw new SecretsError('invalid_seal_key')
  return sealKeyInfo(rawPublic(createPublicKey(key)))
}

/** The 32 raw bytes of a public key text, or null when the text is none. */
export function sealKeyBytes(text: string): Buffer | null {
  const match = SEAL_KEY.exec(text.trim())
  return match ? Buffer.from(match[1]!, 'base64url') : null
}

export function publicFromRaw(raw: Uint8Array): KeyObject {
  return createPublicKey({ key: Buffer.concat([SPKI_X25519, raw]), format: 'der', type: 'spki' })
}

function rawPublic(key: KeyObject): Buffer {
  return key.export({ format: 'der', type: 'spki' }).subarray(SPKI_X25519.length)
}

function sealKeyInfo(raw: Uint8Array): SealKeyInfo {
  return {
    publicKey: `zmpk1_${Buffer.from(raw).toString('base64url')}`,
    fingerprint: fingerprintFromDigest(createHash('sha256').update(raw).digest()),
  }
}

/** The 20 characters of an unlock code, however it was typed, or null when it cannot be one. */
export function normaliseUnlockCode(text: string): string | null {
  const code = text.toUpperCase().replace(/[\s-]/g, '').replace(/O/g, '0').replace(/[IL]/g, '1')
  return UNLOCK_CODE.test(code) ? code : null
}
