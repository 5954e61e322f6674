import { createPrivateKey, X509Certificate } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { lockFolderSoon, replaceDurably, writePrivateFile } from '@zelmora/basics/node'
import { crypto_utils, makeApplicationUrn } from 'node-opcua-client'
import { readIfThere } from './read-if-there.ts'

/**
 * The certificate that the station shows to servers, and the key which proves that the certificate is its own. Both as
 * PEM.
 */
interface KeyPair {
  certificate: string
  privateKey: string
}

/** The certificate and the names of the station, as the library takes them. */
export type StationIdentity = Awaited<ReturnType<typeof stationIdentity>>

const APPLICATION_NAME = 'Zelmora'
/**
 * The certificate is valid for so long that no wrong clock of the panel or the server matters. Some servers read no
 * later year.
 */
const VALID_FROM = new Date('2000-01-01T00:00:00Z')
const VALID_TO = new Date('2049-12-31T00:00:00Z')

/**
 * Engineers have told servers to trust the station's certificate, so it stays as long as it is whole; only a damaged one
 * is replaced.
 */
export async function stationIdentity(folder: string) {
  const { certificate, privateKey } = readPair(folder) ?? (await makePair(folder))
  // A certificate from an authority of the plant comes with those of its issuers.
  const chain = certificate
    .match(/-----BEGIN[\s\S]+?-----END.+/g)!
    .map((pem) => crypto_utils.convertPEMtoDER(pem))
  const { extensions } = crypto_utils.exploreCertificate(chain[0]!).tbsCertificate
  // The address in the certificate, since servers compare the two. The panel's own name may have changed since.
  const [applicationUri = ownUri()] = extensions?.subjectAltName?.uniformResourceIdentifier ?? []
  return {
    applicationName: APPLICATION_NAME,
    applicationUri,
    certificateKeyPairProvider: {
      getCertificate: () => chain[0]!,
      getCertificateChain: () => chain,
      getPrivateKey: () => crypto_utils.makePrivateKeyFromPem(privateKey),
    },
  }
}

function ownUri(): string {
  return makeApplicationUrn(hostname(), APPLICATION_NAME)
}

function filesIn(folder: string): Record<keyof KeyPair, string> {
  return {
    certificate: join(folder, 'own', 'certs', 'client_certificate.pem'),
    privateKey: join(folder, 'own', 'private', 'private_key.pem'),
  }
}

/** Answers `undefined` when a file is missing or damaged, or when the two do not belong together. */
function readPair(folder: string): KeyPair | undefined {
  const files = filesIn(folder)
  const certificate = readIfThere(files.certificate)
  const privateKey = readIfThere(files.privateKey)
  try {
    const isPair = new X509Certificate(certificate).checkPrivateKey(createPrivateKey(privateKey))
    return isPair ? { certificate, privateKey } : undefined
  } catch {
    return undefined
  }
}

/** All connections of the station share the pair, and start at the same time. */
async function makePair(folder: string): Promise<KeyPair> {
  mkdirSync(folder, { recursive: true })
  const unlock = await lockFolderSoon(folder)
  try {
    const known = readPair(folder)
    if (known) return known
    const key = await crypto_utils.generatePrivateKey(2048)
    const { cert: certificate } = await crypto_utils.createSelfSignedCertificate({
      privateKey: key,
      subject: `/CN=${APPLICATION_NAME}@${hostname()}`,
      applicationUri: ownUri(),
      dns: [hostname()],
      notBefore: VALID_FROM,
      notAfter: VALID_TO,
      purpose: crypto_utils.CertificatePurpose.ForApplication,
    })
    const { privPem: privateKey } = await crypto_utils.privateKeyToPEM(key)
    const files = filesIn(folder)
    for (const file of Object.values(files)) mkdirSync(dirname(file), { recursive: true })
    writePrivateFile(files.privateKey, privateKey)
    replaceDurably(files.certificate, certificate)
    return { certificate, privateKey }
  } finally {
    unlock()
  }
}
