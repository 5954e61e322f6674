import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { replaceDurably } from '@zelmora/basics/node'

const CHANGED =
  'BadCertificateUntrusted: the server certificate has changed; restart the connection to accept the new one'

/**
 * Notes the first certificate that a server shows, and refuses any other one afterwards: it may belong to somebody who
 * wants the password. The engine removes the file when an engineer accepts a new certificate.
 */
export async function checkKnownServer(file: string, certificate: Buffer): Promise<void> {
  const fingerprint = createHash('sha256').update(certificate).digest('hex')
  const known = await readIfThere(file)
  if (known === '') {
    await mkdir(dirname(file), { recursive: true })
    replaceDurably(file, fingerprint)
  } else if (known !== fingerprint) throw new Error(CHANGED)
}

export async function readIfThere(file: string): Promise<string> {
  try {
    return (await readFile(file, 'utf8')).trim()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ''
  }
}
