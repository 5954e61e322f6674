/*
 * Builds signed deploy kits in memory, alters them, and checks what opening them or peeking at
 * their release yields. One shared signer, project and package feed the kits. A case either edits
 * the archive after signing or has changed release members signed anew, and that choice decides
 * how far the kit gets, since the signature is checked before the file list, the package and the
 * stations.
 */
import { generateKeyPairSync } from 'node:crypto'
import { seededRandom } from '@zelmora/basics/test-support'
import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import {
  type FileContent,
  type KitContents,
  newSigner,
  packFiles,
  packKit,
  packProject,
  projectPackageFiles,
  zipFiles,
} from '../../test-support/packer.ts'
import { isDeployKit, openDeployKit } from './deploy-kit.ts'
import { peekKitRelease, peekSecretsRelease } from './release-peek.ts'

const signer = newSigner()
const project = { id: 'plant', name: 'Plant', version: '1.4', variables: [{ name: 'PLC_IP' }] }
const packageBytes = packProject(project, [], signer)
/**
 * The second station gives its variable a list, which is reported as an issue of that site file
 * and does not refuse the kit.
 */
const sites = [
  { site: 'Line 1', config: { variables: { PLC_IP: '10.0.0.5' } } },
  { site: 'Line 2', config: { variables: { PLC_IP: [] } } },
]

const kit = (contents: Partial<KitContents> = {}) => packKit({ packageBytes, signer, sites, ...contents })

/** A kit whose archive was changed after it was signed; null leaves a file out. */
function rezipped(bytes: Uint8Array, changes: Record<string, FileContent | null>): Uint8Array {
  // Changes come last, so they replace an entry of the same name or add a new one. Nothing is
  // signed or hashed again, so a listed file that changes no longer fits its hash.
  const files = Object.entries({ ...unzipSync(bytes), ...changes })
  return zipFiles(files.filter((file): file is [string, FileContent] => file[1] !== null))
}

const releaseOf = (bytes: Uint8Array) => JSON.parse(Buffer.from(unzipSync(bytes)['release.json']!).toString())

test('a kit opens with its package, its passwords file and the site file of every station', () => {
  // The checksums file is passed over when the files are compared with the signed list, so its
  // content cannot refuse a kit.
  const opened = openDeployKit(rezipped(kit({ secretsText: '{}' }), { SHA256SUMS: 'anything' }))
  expect(opened).toMatchObject({
    ok: true,
    release: { releaseId: 'release-1', projectId: 'plant', projectName: 'Plant', projectVersion: '1.4' },
    pkg: { project: { id: 'plant' } },
    secretsText: '{}',
    sites: [
      { site: 'Line 1', path: 'sites/1.json', config: { values: { PLC_IP: '10.0.0.5' }, issues: [] } },
      { site: 'Line 2', path: 'sites/2.json', config: { issues: [{ severity: 'error' }] } },
    ],
  })
  // An empty station list is still a list, so such a kit opens with no sites.
  expect(openDeployKit(kit({ sites: [] }))).toMatchObject({ ok: true, sites: [] })
})

test('a kit is refused with the reason for which it cannot be deployed', () => {
  const good = kit()
  const release = releaseOf(good)
  // Keeps the old signature. A wrong format is still reported as such because it is looked at
  // earlier; a change to another member, such as the notes, ends at the signature.
  const withRelease = (changes: object) =>
    rezipped(good, { 'release.json': JSON.stringify({ ...release, ...changes }) })
  // Signs the changed members, so that a case gets past the signature to the checks behind it.
  const resigned = (members: Record<string, unknown>) => kit({ members })
  const packageFiles = projectPackageFiles(project, [])
  const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey
  // The signature stays here and only the key goes: lacking either one counts as unsigned.
  const { publicKey: _publicKey, ...unsigned } = release

  // Reasons repeat because different faults share one, hence pairs and not a record. The name
  // "constructor" shows that names are looked up among the listed files only, not among what plain
  // objects inherit. The station entry for project.zmproj has the right hash but lies outside
  // sites/, while the one for sites/1.json lacks its hash.
  const cases: [string, Uint8Array][] = [
    ['Not a Zelmora deploy kit (not a ZIP archive)', Buffer.from('hello')],
    ['Not a Zelmora deploy kit (release.json missing)', packageBytes],
    ['release.json is not valid JSON', rezipped(good, { 'release.json': '{' })],
    ['release.json is not a Zelmora release', rezipped(good, { 'release.json': 'null' })],
    ['release.json is not a Zelmora release', withRelease({ format: 'zmproj' })],
    ['release.json is not a Zelmora release', resigned({ releaseId: { toString: 1 } })],
    [
      'Deploy kit format 3 is newer than this Runtime supports; update Zelmora Runtime',
      withRelease({ v: 3 }),
    ],
    [
      'This deploy kit was built by an older Zelmora (format 1). Build it again in Zelmora Studio.',
      withRelease({ v: 1 }),
    ],
    ['Deploy kit is not signed', rezipped(good, { 'release.json': JSON.stringify(unsigned) })],
    ['Deploy kit signature invalid (release.json was modified)', withRelease({ notes: 'changed' })],
    ['Deploy kit signature invalid (release.json was modified)', withRelease({ publicKey: 'AAAA' })],
    ['Deploy kit signature invalid (release.json was modified)', kit({ signer: rsa })],
    [
      'Deploy kit lists its passwords file; build it again',
      resigned({ files: { ...release.files, 'secrets.zmsecrets': '' } }),
    ],
    ['The passwords file in the kit is too large', kit({ secretsText: ' '.repeat(65_537) })],
    ['Unexpected file in the kit: README.txt', rezipped(good, { 'README.txt': '' })],
    ['Unexpected file in the kit: constructor', rezipped(good, { constructor: '' })],
    ['File missing from the kit: sites/2.json', rezipped(good, { 'sites/2.json': null })],
    ['File modified after export: sites/1.json', rezipped(good, { 'sites/1.json': '{}' })],
    ['release.json package hash mismatch', resigned({ package: { path: 'project.zmproj', sha256: '' } })],
    ['release.json package hash mismatch', resigned({ package: { path: 'constructor' } })],
    [
      'This package was built by an older Zelmora (format 2). Build it again in Zelmora Studio.',
      kit({ packageBytes: packFiles(packageFiles, signer, { formatVersion: 2 }) }),
    ],
    [
      'Package format 4 is newer than this build supports (3); update Zelmora',
      kit({ packageBytes: packFiles(packageFiles, signer, { formatVersion: 4 }) }),
    ],
    [
      'Package was modified after export (integrity check failed)',
      kit({ packageBytes: packFiles(packageFiles, signer, { files: {} }) }),
    ],
    ['Package and release are signed by different keys', kit({ signer: newSigner() })],
    [
      'Package and release are signed by different keys',
      kit({ packageBytes: packFiles(packageFiles, null) }),
    ],
    [
      'Package does not contain a valid project',
      kit({
        packageBytes: packFiles(
          new Map([...packageFiles, ['project.json', '{"id":"plant","name":"Plant"}']]),
          signer,
        ),
      }),
    ],
    ['release.json has no station list', resigned({ stations: {} })],
    [
      'Station entry "project.zmproj" does not match the kit',
      resigned({ stations: [{ site: 'A', ...release.package }] }),
    ],
    [
      'Station entry "sites/1.json" does not match the kit',
      resigned({ stations: [{ site: 'A', path: 'sites/1.json' }] }),
    ],
  ]
  for (const [reason, bytes] of cases)
    expect(openDeployKit(bytes)).toMatchObject({ ok: false, reason, sites: [] })
})

test('a refusal tells of the release and the package as far as they were read', () => {
  // The format is judged before the header is parsed, so there is no release to report yet.
  expect(openDeployKit(kit({ members: { v: 1 } }))).not.toHaveProperty('release')
  const unexpected = openDeployKit(rezipped(kit(), { 'README.txt': '' }))
  expect(unexpected).toMatchObject({ release: { releaseId: 'release-1' } })
  // The file list is compared before the package is opened, so an unexpected file leaves the
  // package unread.
  expect(unexpected).not.toHaveProperty('pkg')
  // This manifest is signed but lists no files, so the package can be read and is returned with
  // its failed integrity.
  const modified = packFiles(projectPackageFiles(project, []), signer, { files: {} })
  expect(openDeployKit(kit({ packageBytes: modified }))).toMatchObject({ pkg: { integrity: 'mismatch' } })
})

test('the passwords file may be replaced: it protects itself', () => {
  // The signed release does not list this file, so new content leaves the signature and the file
  // check intact; only its size is limited.
  const replaced = rezipped(kit({ secretsText: 'old' }), { 'secrets.zmsecrets': 'new' })
  expect(openDeployKit(replaced)).toMatchObject({ ok: true, secretsText: 'new' })
})

test('a kit beyond 256 MiB is refused by what it declares', () => {
  // Overwrites the unpacked size in successive entries of the ZIP central directory, whose headers
  // start with these four bytes and hold that size at offset 24. The data itself stays small.
  const declaring = (...sizes: number[]) => {
    const bytes = Buffer.from(kit())
    let at = 0
    for (const size of sizes) {
      // Searching from one past the last header makes each size land in the next entry.
      at = bytes.indexOf(Buffer.from([0x50, 0x4b, 1, 2]), at + 1)
      bytes.writeUInt32LE(size, at + 24)
    }
    return openDeployKit(bytes)
  }
  const reason = 'Not a Zelmora deploy kit (kit is too large)'
  // The first case puts a single entry one byte over the limit. In the second, each entry of 200
  // MiB would pass alone, but together they declare 400 MiB against a total of 256.
  expect(declaring(256 * 2 ** 20 + 1)).toMatchObject({ reason })
  expect(declaring(200 * 2 ** 20, 200 * 2 ** 20)).toMatchObject({ reason })
})

test('a byte that is flipped anywhere is refused, unless it means nothing', () => {
  const bytes = kit()
  const original = openDeployKit(bytes)
  // The fixed seed repeats the same flips in every run, so a failure can be reproduced.
  const random = seededRandom(11)
  let refused = 0
  for (let run = 0; run < 1500; run += 1) {
    const at = random(bytes.length)
    // The mask is at least 1, so the byte really changes, and the copy leaves the kit intact for
    // the next run.
    const opened = openDeployKit(bytes.with(at, bytes[at]! ^ (1 + random(255))))
    // A flip may go unnoticed only if the opened kit equals the original in full.
    if (opened.ok) expect(opened, `byte ${at}`).toEqual(original)
    else refused += 1
  }
  // Without this floor the test would also pass if nearly all flips were accepted as meaningless.
  expect(refused).toBeGreaterThan(1000)
})

test('a kit is told from a package by its content', () => {
  expect(isDeployKit(kit())).toBe(true)
  // A package is a ZIP archive too, but has no release.json; the plain text below cannot be listed
  // at all, which also gives false.
  expect(isDeployKit(packageBytes)).toBe(false)
  expect(isDeployKit(Buffer.from('hello'))).toBe(false)
})

test('the release of a kit is read without verifying it', () => {
  const bytes = kit({ releaseId: 'r7' })
  const release = { v: 2, releaseId: 'r7', projectId: 'plant', projectName: 'Plant', projectVersion: '1.4' }
  // The emptied package would refuse the kit on opening, but peeking reads release.json alone. The
  // format is checked and then left out of the result.
  expect(peekKitRelease(rezipped(bytes, { 'project.zmproj': '' }))).toEqual(release)
  // These are, in turn, a wrong format, a version given as text, a missing member, and notes that
  // alone fill the limit of 1,048,576 bytes, so that the whole file exceeds it.
  const others = [
    { format: 'zip' },
    { v: '2' },
    { projectVersion: undefined },
    { notes: ' '.repeat(2 ** 20) },
  ]
  for (const members of others) expect(peekKitRelease(kit({ members }))).toBeNull()
  expect(peekKitRelease(packageBytes)).toBeNull()
})

test('the release of a passwords file is read without opening it', () => {
  const header = { format: 'zmsecrets', projectId: 'plant', releaseId: 'r7' }
  const text = JSON.stringify(header)
  expect(peekSecretsRelease(text)).toEqual({ projectId: 'plant', releaseId: 'r7' })
  // Trailing spaces keep the first text valid JSON, so only its length, one above 65,536, refuses
  // it.
  const others = [text.padEnd(65_537), '{', '[]', 'null', JSON.stringify({ ...header, releaseId: 7 })]
  for (const other of others) expect(peekSecretsRelease(other)).toBeNull()
})
