import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceDurably } from '@zelmora/basics/node'
import { readIfThere } from './read-if-there.ts'

const CHANGED =
  'BadCertificateUntrusted: the server certificate has changed; restart the connection to accept the new one'

/**
 * Notes the first certificate that a server shows, and refuses any other one afterwards: it may belong to somebody who
 * wants the password. The engine removes the file when an engineer accepts a new certificate.
 */
export function checkKnownServer(file: string, certificate: Buffer): void {
  const fingerprint = createHash('sha256').update(certificate).digest('hex')
  const known = readIfThere(file)
  if (known === '') {
    mkdirSync(dirname(file), { recursive: true })
    replaceDurably(file, fingerprint)
  } else if (known !== fingerprint) throw new Error(CHANGED)
}
