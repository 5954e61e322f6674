/*
 * Builds the JSON text of a sealed passwords file. One random content key encrypts all the
 * passwords, and that key is then wrapped again for each station and, if given, for the unlock
 * code. The header stays readable, but encryption and wrapping both take additional data made from
 * it, so it has to be complete before anything is sealed.
 */
import { createCipheriv, createPublicKey, diffieHellman, generateKeyPairSync, randomBytes } from 'node:crypto'
import {
  normaliseUnlockCode,
  publicFromRaw,
  type SealKeyInfo,
  sealKeyBytes,
} from '../src/passwords/seal-keys.ts'
import {
  contentAad,
  hkdf32,
  type SecretsEnvelope,
  type SecretsHeader,
  unlockInfo,
  wrapAad,
  x25519Info,
} from '../src/passwords/sealed-passwords.ts'

export interface Sealing {
  projectId: string
  releaseId?: string
  /** The stations that can open the file by themselves. */
  stations?: readonly SealKeyInfo[]
  /** A code that opens the file on any station. */
  unlockCode?: string
  /** The names that the header lists. Without this, they are those of the passwords. */
  refs?: string[]
}

/** The text of a passwords file, from password name to password. */
export function sealPasswords(passwords: Record<string, string>, sealing: Sealing): string {
  const { projectId, releaseId = 'release-1', stations = [], unlockCode } = sealing
  const header: SecretsHeader = {
    format: 'zmsecrets',
    v: 2,
    alg: 'A256GCM',
    projectId,
    releaseId,
    created: '2025-01-01T00:00:00.000Z',
    refs: sealing.refs ?? Object.keys(passwords).sort(),
  }
  // Every recipient wraps these same 32 bytes, so any single recipient is enough to open the
  // content.
  const contentKey = randomBytes(32)
  const content = gcmSeal(contentKey, Buffer.from(JSON.stringify(passwords)), contentAad(header))
  const recipients: SecretsEnvelope['recipients'] = stations.map((station) =>
    stationRecipient(station, contentKey, header),
  )
  // An empty code counts as none. Without stations too, the list stays empty and the content key
  // is lost on return.
  if (unlockCode) recipients.push(unlockRecipient(unlockCode, contentKey, header))
  return JSON.stringify({ ...header, nonce: content.nonce, ct: content.sealed, recipients })
}

function stationRecipient(station: SealKeyInfo, contentKey: Buffer, header: SecretsHeader) {
  const stationKey = sealKeyBytes(station.publicKey)!
  // A new key pair for each recipient. The private half is dropped on return; the station reaches
  // the same shared secret from its own private key and `epk`.
  const { privateKey } = generateKeyPairSync('x25519')
  const epk = Buffer.from(createPublicKey(privateKey).export({ format: 'jwk' }).x!, 'base64url')
  const shared = diffieHellman({ privateKey, publicKey: publicFromRaw(stationKey) })
  // Whoever opens the file must join the two public keys in this same order, or another key comes
  // out.
  const key = hkdf32(shared, Buffer.concat([epk, stationKey]), x25519Info(header))
  const wrapped = gcmSeal(key, contentKey, wrapAad(header, station.fingerprint))
  return {
    type: 'x25519' as const,
    kid: station.fingerprint,
    epk: epk.toString('base64url'),
    n: wrapped.nonce,
    wk: wrapped.sealed,
  }
}

function unlockRecipient(unlockCode: string, contentKey: Buffer, header: SecretsHeader) {
  const salt = randomBytes(16)
  const key = hkdf32(Buffer.from(normaliseUnlockCode(unlockCode)!), salt, unlockInfo(header))
  const wrapped = gcmSeal(key, contentKey, wrapAad(header, 'unlock'))
  return {
    type: 'unlock' as const,
    kid: 'unlock' as const,
    salt: salt.toString('base64url'),
    n: wrapped.nonce,
    wk: wrapped.sealed,
  }
}

function gcmSeal(key: Buffer, plain: Buffer, aad: Buffer): { nonce: string; sealed: string } {
  const nonce = randomBytes(12)
  // The additional data is not part of the result. Opening needs the same bytes again, or the tag
  // does not match.
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(aad)
  // The tag exists only after `final()`, and goes last: a wrapped key of 32 bytes becomes 48,
  // which is 64 characters in base64url.
  const sealed = Buffer.concat([cipher.update(plain), cipher.final(), cipher.getAuthTag()])
  return { nonce: nonce.toString('base64url'), sealed: sealed.toString('base64url') }
}
