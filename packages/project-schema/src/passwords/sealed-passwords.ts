import { createDecipheriv, createHash, diffieHellman, hkdfSync, type KeyObject } from 'node:crypto'
import { canonicalJson, isRecord } from '@zelmora/basics'
import * as z from 'zod'
import { isSecretRef, SecretsError, secretValueProblem } from './password-names.ts'
import {
  normaliseUnlockCode,
  publicFromRaw,
  sealKeyBytes,
  sealPrivateKey,
  sealPrivateKeyInfo,
} from './seal-keys.ts'

/**
 * A passwords file holds the passwords of one release, encrypted under a random content key. That key is wrapped once
 * for every recipient: a station, by its seal key, or whoever types the release's unlock code.
 */

/** The largest file: bytes when read as bytes, characters when read as text. */
const ZMSECRETS_MAX_BYTES = 65_536
const MAX_REFS = 256
const MAX_RECIPIENTS = 64

const TAG_BYTES = 16

/** These labels are part of the format: data that was encrypted under another label does not open. */
const CONTENT_LABEL = 'zmsecrets.v2\n'
const X25519_LABEL = 'zmsecrets.v2.x25519'
const UNLOCK_LABEL = 'zmsecrets.v2.unlock'

/** A base64url text that stands for so many bytes. */
function binary(min: number, max = min) {
  return z.string().refine((text) => {
    const length = Math.floor((text.length * 3) / 4)
    return /^[A-Za-z0-9_-]+$/.test(text) && length >= min && length <= max
  })
}

/** Printable ASCII without space. */
const releaseName = z.string().regex(/^[!-~]{1,200}$/)

const wrappedKey = { n: binary(12), wk: binary(32 + TAG_BYTES) }

const StationRecipient = z.object({
  type: z.literal('x25519'),
  /** The fingerprint of the station's seal key. */
  kid: z.string().regex(/^[0-9A-Z-]{19}$/),
  /** The writer's one-time public key. */
  epk: binary(32),
  ...wrappedKey,
})

const UnlockRecipient = z.object({
  type: z.literal('unlock'),
  kid: z.literal('unlock'),
  salt: binary(16),
  ...wrappedKey,
})

const SecretsEnvelope = z.object({
  format: z.literal('zmsecrets'),
  v: z.literal(2),
  alg: z.literal('A256GCM'),
  projectId: releaseName,
  releaseId: releaseName,
  created: z.string().max(40),
  /** The names of the passwords, sorted and without repeats. */
  refs: z
    .array(z.string().refine(isSecretRef))
    .min(1)
    .max(MAX_REFS)
    .refine((refs) => refs.every((ref, index) => index === 0 || refs[index - 1]! < ref)),
  nonce: binary(12),
  ct: binary(TAG_BYTES + 1, ZMSECRETS_MAX_BYTES),
  recipients: z
    .array(z.discriminatedUnion('type', [StationRecipient, UnlockRecipient]))
    .min(1)
    .max(MAX_RECIPIENTS)
    .refine((recipients) => recipients.filter(({ type }) => type === 'unlock').length <= 1),
})
export type SecretsEnvelope = z.infer<typeof SecretsEnvelope>

/**
 * The part of the file that everybody may read but nobody may change: it is the additional data of the encrypted
 * passwords.
 */
export type SecretsHeader = Pick<
  SecretsEnvelope,
  'format' | 'v' | 'alg' | 'projectId' | 'releaseId' | 'created' | 'refs'
>

/** Reads a passwords file from its bytes, its text or its parsed JSON. */
export function readEnvelope(input: unknown): SecretsEnvelope {
  const value = parsed(input)
  if (isRecord(value) && value.format === 'zmsecrets' && value.v === 1) {
    throw new SecretsError('secrets_retired')
  }
  const envelope = SecretsEnvelope.safeParse(value)
  if (!envelope.success) throw new SecretsError('secrets_invalid')
  return envelope.data
}

function parsed(input: unknown): unknown {
  const isText = typeof input === 'string'
  if (!isText && !(input instanceof Uint8Array)) return input
  if (input.length > ZMSECRETS_MAX_BYTES) {
    throw new SecretsError('secrets_invalid', 'The passwords file is too large')
  }
  return parseJson(isText ? input : new TextDecoder().decode(input))
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new SecretsError('secrets_invalid')
  }
}

interface SecretsInspection {
  /** How this station can open the file: by itself, with the unlock code, or not at all. */
  unlock: 'station' | 'code' | 'locked'
  refs: string[]
  projectId: string
  releaseId: string
}

/** What a station with this seal key fingerprint can do with a passwords file. Decrypts nothing. */
export function inspectSecrets(
  input: unknown,
  station: { fingerprint?: string | undefined },
): SecretsInspection {
  const { refs, projectId, releaseId, recipients } = readEnvelope(input)
  const isForStation = recipients.some(({ type, kid }) => type === 'x25519' && kid === station.fingerprint)
  const hasCode = recipients.some(({ type }) => type === 'unlock')
  return { refs, unlock: isForStation ? 'station' : hasCode ? 'code' : 'locked', projectId, releaseId }
}

interface OpenSecretsOptions {
  /** The project and the release to which the file must belong, as the signed release names them. */
  projectId: string
  releaseId: string
  /** The station's private seal key: a key, its 32 raw bytes or PKCS#8 DER. */
  sealKey?: KeyObject | Uint8Array | undefined
  /** The unlock code as somebody has typed it. */
  unlockCode?: string | undefined
}

/** Opens a passwords file whole, or throws a `SecretsError`. Gives the passwords by name. */
export function openSecrets(input: unknown, options: OpenSecretsOptions): Map<string, string> {
  const envelope = readEnvelope(input)
  if (envelope.projectId !== options.projectId || envelope.releaseId !== options.releaseId) {
    throw new SecretsError('secrets_mismatch')
  }
  const contentKey =
    (options.sealKey && contentKeyForStation(envelope, options.sealKey)) ??
    contentKeyForCode(envelope, options.unlockCode)
  return readContent(envelope, contentKey)
}

/** The content key, opened with the station's seal key; `null` when the file was not sealed for this station. */
function contentKeyForStation(envelope: SecretsEnvelope, sealKey: KeyObject | Uint8Array): Buffer | null {
  const station =
    sealKey instanceof Uint8Array ? sealPrivateKey(sealKey) : { key: sealKey, ...sealPrivateKeyInfo(sealKey) }
  const recipient = envelope.recipients.find(
    (candidate) => candidate.type === 'x25519' && candidate.kid === station.fingerprint,
  )
  if (recipient?.type !== 'x25519') return null
  return orRefuse('secrets_invalid', () => {
    const epk = bytesOf(recipient.epk)
    // This throws on an all-zero secret, which a hostile one-time key can force.
    const shared = diffieHellman({ privateKey: station.key, publicKey: publicFromRaw(epk) })
    const salt = Buffer.concat([epk, sealKeyBytes(station.publicKey)!])
    return unwrapContentKey(recipient, hkdf32(shared, salt, x25519Info(envelope)), envelope)
  })
}

function contentKeyForCode(envelope: SecretsEnvelope, typedCode: string | undefined): Buffer {
  const recipient = envelope.recipients.find((candidate) => candidate.type === 'unlock')
  if (!recipient) throw new SecretsError('secrets_locked')
  if (!typedCode) throw new SecretsError('unlock_code_required')
  const code = normaliseUnlockCode(typedCode)
  if (!code) throw new SecretsError('bad_unlock_code')
  return orRefuse('bad_unlock_code', () => {
    const key = hkdf32(Buffer.from(code), bytesOf(recipient.salt), unlockInfo(envelope))
    return unwrapContentKey(recipient, key, envelope)
  })
}

function unwrapContentKey(
  recipient: { kid: string; n: string; wk: string },
  key: Buffer,
  header: SecretsHeader,
): Buffer {
  return gcmOpen(key, bytesOf(recipient.n), bytesOf(recipient.wk), wrapAad(header, recipient.kid))
}

function readContent(envelope: SecretsEnvelope, key: Buffer): Map<string, string> {
  const plain = orRefuse('secrets_invalid', () =>
    gcmOpen(key, bytesOf(envelope.nonce), bytesOf(envelope.ct), contentAad(envelope)),
  )
  const content = parseJson(plain.toString('utf8'))
  if (!isRecord(content)) throw new SecretsError('secrets_invalid')
  const names = Object.keys(content).sort()
  const isAsListed =
    names.length === envelope.refs.length && names.every((name, index) => name === envelope.refs[index])
  if (!isAsListed || Object.values(content).some(secretValueProblem)) {
    throw new SecretsError('secrets_invalid')
  }
  return new Map(Object.entries(content as Record<string, string>))
}

function orRefuse<Result>(code: 'secrets_invalid' | 'bad_unlock_code', open: () => Result): Result {
  try {
    return open()
  } catch {
    throw new SecretsError(code)
  }
}

function bytesOf(text: string): Buffer {
  return Buffer.from(text, 'base64url')
}

/** AES-256-GCM, the tag at the end of the blob. */
function gcmOpen(key: Buffer, nonce: Buffer, blob: Buffer, aad: Buffer): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
  decipher.setAAD(aad)
  decipher.setAuthTag(blob.subarray(-TAG_BYTES))
  return Buffer.concat([decipher.update(blob.subarray(0, -TAG_BYTES)), decipher.final()])
}

export function hkdf32(input: Uint8Array, salt: Uint8Array, info: string): Buffer {
  return Buffer.from(hkdfSync('sha256', input, salt, info, 32))
}

/** The additional data of the encrypted passwords. */
export function contentAad({ format, v, alg, projectId, releaseId, created, refs }: SecretsHeader): Buffer {
  return Buffer.from(CONTENT_LABEL + canonicalJson({ format, v, alg, projectId, releaseId, created, refs }))
}

/** The additional data of a recipient's wrapped content key. */
export function wrapAad(header: SecretsHeader, kid: string): Buffer {
  return Buffer.concat([headerHash(header), Buffer.from(kid)])
}

export function x25519Info({ projectId, releaseId }: SecretsHeader): string {
  return `${X25519_LABEL}|${projectId}|${releaseId}`
}

export function unlockInfo(header: SecretsHeader): string {
  return `${UNLOCK_LABEL}|${header.projectId}|${header.releaseId}|${headerHash(header).toString('hex')}`
}

function headerHash(header: SecretsHeader): Buffer {
  return createHash('sha256').update(contentAad(header)).digest()
}
