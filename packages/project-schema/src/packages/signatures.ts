import { createHash, createPublicKey, generateKeyPairSync, type KeyObject, verify } from 'node:crypto'
import { canonicalJson } from '@zelmora/basics'

/** 64 lowercase hexadecimal digits; a text is hashed as UTF-8. */
export function sha256(data: Uint8Array | string): string {
  return createHash('sha256').update(data).digest('hex')
}

/** The text over which a manifest or a release is signed: all of it but the signature and the public key. */
export function canonical(document: Record<string, unknown>): string {
  const { signature: _signature, publicKey: _publicKey, ...signed } = document
  return canonicalJson(signed)
}

/** Whether a signed document bears the signature of this key. Keys of other kinds than Ed25519 sign nothing here. */
export function isSignedBy(key: KeyObject, document: Record<string, unknown>): boolean {
  const signature = exactBase64(document.signature)
  if (key.asymmetricKeyType !== 'ed25519' || !signature) return false
  return verify(null, Buffer.from(canonical(document)), key, signature)
}

/** The public key of a signed document. Throws when it cannot be read. */
export function signerKey(document: Record<string, unknown>): KeyObject {
  const bytes = exactBase64(document.publicKey)
  if (!bytes) throw new Error('the public key is not base64')
  const key = createPublicKey({ key: bytes, format: 'der', type: 'spki' })
  // The reader ignores some bits, so that several texts would stand for one key.
  if (!key.export({ format: 'der', type: 'spki' }).equals(bytes))
    throw new Error('the public key is malformed')
  return key
}

/**
 * The bytes of a base64 text. `null` for a text that differs from how these bytes are written, since keys are compared
 * as texts.
 */
function exactBase64(text: unknown): Buffer | null {
  if (typeof text !== 'string') return null
  const bytes = Buffer.from(text, 'base64')
  return bytes.toString('base64') === text ? bytes : null
}

/** The short text by which people compare signing keys. Takes PEM text or a key; of a private key, its public half. */
export function keyFingerprint(key: string | KeyObject): string {
  const publicKey = typeof key !== 'string' && key.type === 'public' ? key : createPublicKey(key)
  const digest = sha256(publicKey.export({ format: 'der', type: 'spki' }))
  return digest.slice(0, 32).replace(/.{4}(?=.)/g, '$&:')
}

export function generateSigningKey(): { privateKeyPem: string; publicKeyPem: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
    privateKeyEncoding: { format: 'pem', type: 'pkcs8' },
    publicKeyEncoding: { format: 'pem', type: 'spki' },
  })
  return { privateKeyPem: privateKey, publicKeyPem: publicKey }
}
