/*
 * Runs the station's identity against real files in a temporary folder that is new for each test,
 * so the first call there finds no pair and makes one. The tests then damage, swap or supply files
 * and ask again. Comparing fingerprints tells whether the certificate was kept or replaced.
 */
import { X509Certificate } from 'node:crypto'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OPCUACertificateManager } from 'node-opcua-certificate-manager'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { stationIdentity } from './station-identity.ts'

let folder: string
let certificateFile: string
let keyFile: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'identity-'))
  // Both paths must match those that the identity code uses, or the damage would miss its files.
  certificateFile = join(folder, 'own', 'certs', 'client_certificate.pem')
  keyFile = join(folder, 'own', 'private', 'private_key.pem')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Reads the folder anew on each call, since nothing is kept in memory between calls.
 */
async function shownCertificate(): Promise<X509Certificate> {
  const { certificateKeyPairProvider } = await stationIdentity(folder)
  return new X509Certificate(certificateKeyPairProvider.getCertificate())
}

test('all connections that start at once show the same certificate, which no clock makes invalid', async () => {
  // All four find no pair before the first has made one. The lock lets one make it, and the others
  // read it once their turn comes.
  const shown = await Promise.all([1, 2, 3, 4].map(shownCertificate))
  expect(new Set(shown.map(({ fingerprint256 }) => fingerprint256)).size).toBe(1)
  const [{ validFrom, validTo }] = shown as [X509Certificate]
  expect([validFrom, validTo].map((date) => new Date(date).getFullYear())).toEqual([2000, 2049])
})

// The callbacks run only inside the test, when the paths are set and the first call has created
// the files.
test.each<[string, () => void]>([
  ['an empty certificate', () => writeFileSync(certificateFile, '')],
  ['half a certificate', () => truncateSync(certificateFile, 500)],
  ['an empty key', () => writeFileSync(keyFile, '')],
  ['no key', () => rmSync(keyFile)],
])('%s is replaced, once', async (_name, damage) => {
  const first = await shownCertificate()
  damage()
  const second = await shownCertificate()
  expect(second.fingerprint256).not.toBe(first.fingerprint256)
  // A third call must find the replacement whole and keep it.
  expect((await shownCertificate()).fingerprint256).toBe(second.fingerprint256)
})

test('a certificate without its key is replaced', async () => {
  const first = await shownCertificate()
  const kept = join(folder, 'kept.pem')
  copyFileSync(certificateFile, kept)
  rmSync(keyFile)
  await shownCertificate()
  // The old certificate now lies beside the newer key. Each file is whole in itself, so only the
  // check that they belong together can reject them.
  copyFileSync(kept, certificateFile)
  expect((await shownCertificate()).fingerprint256).not.toBe(first.fingerprint256)
})

// The certificate starts in 2090 and names another host, yet neither counts as damage. The
// application URI must come from the certificate, not from the present host name.
test('a whole pair stays, whoever made it, and under the name that it was made for', async () => {
  const manager = new OPCUACertificateManager({ rootFolder: folder })
  await manager.initialize()
  await manager.createSelfSignedCertificate({
    applicationUri: 'urn:former-name:Zelmora',
    dns: ['former-name'],
    outputFile: certificateFile,
    subject: '/CN=Zelmora',
    startDate: new Date('2090-01-01'),
    validity: 365,
  })
  await manager.dispose()
  const made = readFileSync(certificateFile, 'utf8')
  expect((await shownCertificate()).fingerprint256).toBe(new X509Certificate(made).fingerprint256)
  expect((await stationIdentity(folder)).applicationUri).toBe('urn:former-name:Zelmora')
  expect(readFileSync(certificateFile, 'utf8')).toBe(made)
})
