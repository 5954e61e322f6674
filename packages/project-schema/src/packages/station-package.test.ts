/*
 * Builds small packages in memory, alters one thing in each, and checks what openPackage and the
 * functions that judge its result say about them. The tests start from one project, one user list
 * and one signer made at load time, and filesWith derives changed file sets from them. A set
 * either goes through packFiles, which lists and signs the files as given, or is zipped next to a
 * manifest made beforehand. The first way yields packages that are consistent but wrong inside,
 * the second yields packages changed after signing. Some faults must come back as problems or
 * verdicts, others must throw.
 */
import { generateKeyPairSync } from 'node:crypto'
import { seededRandom } from '@zelmora/basics/test-support'
import { expect, test } from 'vitest'
import {
  type FileContent,
  newSigner,
  packFiles,
  packProject,
  projectPackageFiles,
  signedBy,
  zipFiles,
} from '../../test-support/packer.ts'
import { generateSigningKey, keyFingerprint, sha256, signerKey } from './signatures.ts'
import {
  manifestRefusal,
  openPackage,
  packageFormatProblem,
  packageIntegrityProblem,
} from './station-package.ts'

/**
 * Has the form and the lowest accepted costs of an Argon2id hash but belongs to no password. The
 * users file is checked for form only, so nothing here has to compute a hash.
 */
const HASH = `$argon2id$v=19$m=19456,t=2,p=1$${'s'.repeat(22)}$${'h'.repeat(43)}`
const signer = newSigner()
const logo = Buffer.from('not really an image')
/**
 * Length, hash and base64 text of the asset all come from the same buffer, so the unchanged
 * package has no asset problem. The bytes need not be an image, as only length and hash are
 * compared.
 */
const document = {
  id: 'plant',
  name: 'Plant',
  roles: [{ id: 'viewer', name: 'Viewer', permissions: ['view' as const] }],
  assets: [
    {
      id: 'logo',
      name: 'Logo',
      mime: 'image/png' as const,
      bytes: logo.length,
      sha256: sha256(logo),
      data: logo.toString('base64'),
    },
  ],
}
const users = [{ username: 'anna', roles: ['admin'], password: HASH }]
/**
 * Holds no manifest.json: each test adds its own or lets packFiles write one.
 */
const files = projectPackageFiles(document, users)

/** The files of the package with some replaced, added or, given null, left out. */
function filesWith(changes: Record<string, FileContent | null>): Map<string, FileContent> {
  // Works on a copy, because all tests share the original map.
  const changed = new Map(files)
  for (const [path, content] of Object.entries(changes)) {
    if (content === null) changed.delete(path)
    else changed.set(path, content)
  }
  return changed
}

/**
 * Leaves out the severity, so tests that care about error or warning compare the problems
 * themselves.
 */
const messages = (bytes: Uint8Array) =>
  openPackage(bytes).problems.map(({ path, message }) => [path, message])

test('a signed package opens with its project, its users and both verdicts', () => {
  const bytes = packProject(document, users, signer)
  const pkg = openPackage(bytes)
  // The hash is that of the archive bytes, not of the unpacked files. The user arrives in two
  // places: the name among the project's seed users, the password hash in the credentials.
  expect(pkg).toMatchObject({
    integrity: 'ok',
    signature: 'valid',
    signerFingerprint: keyFingerprint(signer),
    hash: sha256(bytes),
    credentials: { users: { anna: { password: HASH } } },
    project: { id: 'plant', settings: { seedUsers: [{ username: 'anna' }] }, assets: document.assets },
  })
  expect(pkg.problems).toEqual([])
  expect(packageFormatProblem(pkg)).toBeNull()
  expect(packageIntegrityProblem(pkg)).toBeNull()
})

test('any file that is changed, added or missing is noticed, and the project still opens', () => {
  // Signed once for the unchanged files and reused for each change. The signature covers the
  // manifest alone, so it stays valid while the integrity check fails.
  const manifest = signedBy(signer, {
    formatVersion: 3,
    files: Object.fromEntries(Array.from(files, ([path, content]) => [path, sha256(content)])),
  })
  // Additions and removals change the number of files, which must equal the number listed. The
  // last two keep the number and differ only in hash: one byte of the logo, and a space after the
  // users JSON that parsing would ignore.
  const changes: Record<string, FileContent | null>[] = [
    { 'notes.txt': 'new' },
    { constructor: 'new' },
    { 'screens/a.json': '{"id":"a","name":"A"}' },
    { 'order.json': null },
    { 'assets/logo.png': logo.with(3, 0) },
    { 'security/credentials.json': `${files.get('security/credentials.json')} ` },
  ]
  for (const change of changes) {
    const pkg = openPackage(zipFiles([['manifest.json', JSON.stringify(manifest)], ...filesWith(change)]))
    expect(pkg, Object.keys(change)[0]).toMatchObject({ integrity: 'mismatch', signature: 'valid' })
    expect(pkg.project?.id).toBe('plant')
    expect(packageIntegrityProblem(pkg)).toBe('Package was modified after export (integrity check failed)')
  }
  // The manifest is taken out of the files before they are compared, so a list that names it has
  // one entry too many.
  const listsItself = packFiles(files, signer, {
    files: { ...(manifest.files as object), 'manifest.json': '' },
  })
  expect(openPackage(listsItself).integrity).toBe('mismatch')
  // The manifest is made for these very files, yet they do not match: TextDecoder drops a leading
  // byte order mark, so the hash is taken of a text that is shorter than the listed one.
  const withByteOrderMark = filesWith({ 'order.json': `\ufeff${files.get('order.json')}` })
  expect(openPackage(packFiles(withByteOrderMark, signer)).integrity).toBe('mismatch')
})

test('the signature covers every member of the manifest, but not its layout', () => {
  const signed = signedBy(signer, {
    formatVersion: 3,
    projectName: 'Plant',
    files: Object.fromEntries(Array.from(files, ([path, content]) => [path, sha256(content)])),
  })
  // Indents the manifest by four spaces. It is parsed before the signature is tested, so white
  // space cannot matter.
  const verdict = (manifest: object) =>
    openPackage(zipFiles([['manifest.json', JSON.stringify(manifest, null, 4)], ...files])).signature
  // Reversing the members shows that their order is not signed either.
  expect(verdict(Object.fromEntries(Object.entries(signed).reverse()))).toBe('valid')
  // openPackage never reads projectName, but changing it still breaks the signature.
  expect(verdict({ ...signed, projectName: 'Other' })).toBe('invalid')
  // A signature of the wrong type counts as present and fails the test; it does not throw.
  expect(verdict({ ...signed, signature: 5 })).toBe('invalid')
  // JSON.stringify leaves out undefined members, so this manifest has no signature at all.
  expect(verdict({ ...signed, signature: undefined })).toBe('unsigned')
  expect(verdict({ ...signed, publicKey: '' })).toBe('unsigned')
  // A key that cannot be read is no verdict: signerKey throws and openPackage lets the error
  // through.
  expect(() => verdict({ ...signed, publicKey: 'AAAA' })).toThrow()
})

test('a signing key has one form only', () => {
  const keyOf = (manifest: { publicKey?: unknown }) => Buffer.from(String(manifest.publicKey), 'base64')
  const signed = () => signedBy(newSigner(), { files: {} })
  // Looks for a key that ends in a zero bit. It stays the same when its form says that the last bit does not count.
  let manifest = signed()
  // The last bit is zero in about half of all keys, so a few tries are enough.
  while (keyOf(manifest).at(-1)! % 2 === 1) manifest = signed()
  expect(signerKey(manifest).asymmetricKeyType).toBe('ed25519')
  // Byte 11 of an Ed25519 key in SPKI DER counts the unused bits at the end of the key. Setting it
  // to 1 writes the same key in other bytes, which must be refused or one key would have two
  // texts.
  const publicKey = Buffer.from(keyOf(manifest).with(11, 1)).toString('base64')
  expect(() => signerKey({ ...manifest, publicKey })).toThrow('the public key is malformed')
})

test('only Ed25519 keys sign packages', () => {
  const others = [generateKeyPairSync('ed448'), generateKeyPairSync('rsa', { modulusLength: 2048 })]
  for (const { privateKey } of others) {
    const pkg = openPackage(packFiles(files, privateKey))
    // The key is readable, so its fingerprint is reported even though its signature is not
    // accepted.
    expect(pkg).toMatchObject({ signature: 'invalid', signerFingerprint: keyFingerprint(privateKey) })
    // The integrity check comes first in packageIntegrityProblem, so this message also shows that
    // the files match.
    expect(packageIntegrityProblem(pkg)).toBe('Package signature invalid (modified after export)')
  }
})

test('a byte that is flipped anywhere is refused, unless it means nothing', () => {
  const bytes = packProject(document, users, signer)
  // The hash covers each byte of the archive and would differ after any flip, so it is left out of
  // the comparison.
  const { hash: _hash, ...original } = openPackage(bytes)
  // A fixed seed flips the same bytes in each run, which makes a failure repeatable.
  const random = seededRandom(7)
  let refused = 0
  for (let run = 0; run < 1500; run += 1) {
    const at = random(bytes.length)
    // The mask lies between 1 and 255, never 0, so the byte really changes.
    const flipped = bytes.with(at, bytes[at]! ^ (1 + random(255)))
    try {
      const { hash: _hash, ...pkg } = openPackage(flipped)
      // A flip may pass both verdicts only if the opened package is otherwise equal to the
      // original.
      if (pkg.integrity === 'ok' && pkg.signature === 'valid') expect(pkg, `byte ${at}`).toEqual(original)
      else refused += 1
    } catch (error) {
      // A failed expectation is thrown inside this try as well. It must get out, or it would be
      // counted as a refusal.
      if ((error as Error).name === 'AssertionError') throw error
      refused += 1
    }
  }
  // The other bytes are file times, checksums and the like, which the archive holds beside its content.
  expect(refused).toBeGreaterThan(900)
})

test('a manifest of another format refuses the package before anything else is read', () => {
  // Each case gives the changed manifest members, the path of the problem and its message. Values
  // are quoted as JSON, which tells the text "3" from the number 3.
  const cases: [object, string, string][] = [
    [{ format: 'zip' }, 'manifest.format', 'Not a Zelmora package (format "zip")'],
    [{ formatVersion: '3' }, 'manifest.formatVersion', 'Package format "3" is not valid'],
    [{ formatVersion: 0 }, 'manifest.formatVersion', 'Package format 0 is not valid'],
    [{ formatVersion: 2.5 }, 'manifest.formatVersion', 'Package format 2.5 is not valid'],
    [
      { formatVersion: 4 },
      'manifest.formatVersion',
      'Package format 4 is newer than this build supports (3); update Zelmora',
    ],
  ]
  for (const [members, path, message] of cases) {
    const pkg = openPackage(packFiles(files, signer, { ...members }))
    const problem = { severity: 'error', path, message }
    // The package is signed, yet reads "unsigned": on a refusal both verdicts are fixed values,
    // not results. The exact comparison also shows that neither project nor credentials are
    // returned.
    expect(pkg).toEqual({
      problems: [problem],
      manifest: expect.objectContaining(members),
      integrity: 'ok',
      signature: 'unsigned',
      hash: expect.any(String),
    })
    expect(manifestRefusal(pkg)).toEqual(problem)
  }
})

test('a package older than format 3 opens, but is not for a station', () => {
  const older = (format: number) =>
    `This package was built by an older Zelmora (format ${format}). Build it again in Zelmora Studio.`
  const withoutUsers = filesWith({ 'security/credentials.json': null })
  for (const bytes of [zipFiles(withoutUsers), zipFiles([['manifest.json', ''], ...withoutUsers])]) {
    // Without a manifest the format counts as 1, and a users file is demanded only from format 3
    // on, so its absence is no problem here.
    const pkg = openPackage(bytes)
    expect(pkg).toMatchObject({ integrity: 'no-manifest', signature: 'unsigned', project: { id: 'plant' } })
    expect(pkg.problems).toEqual([])
    expect(packageFormatProblem(pkg)?.message).toBe(older(1))
  }
  // Opening and loading are judged apart: format 2 opens without problems, and only
  // packageFormatProblem turns it away.
  const second = openPackage(packFiles(withoutUsers, signer, { formatVersion: 2 }))
  expect(second.problems).toEqual([])
  expect(packageFormatProblem(second)?.message).toBe(older(2))
})

test('a package must bring a valid users file', () => {
  const path = 'security/credentials.json'
  expect(messages(packFiles(filesWith({ [path]: null }), signer))).toEqual([
    [path, 'The package has no users file'],
  ])
  // The last text is proper JSON of the right shape, but its password is plain text instead of a
  // hash.
  const invalid = ['', '{', '{"format":"zmcredentials","v":1,"users":{"anna":{"password":"secret"}}}']
  for (const text of invalid) {
    const bytes = packFiles(filesWith({ [path]: text }), signer)
    expect(messages(bytes)).toEqual([[path, 'The package users file is not valid']])
    // No credentials are returned beside the problem, so a caller cannot use part of a broken
    // file.
    expect(openPackage(bytes)).not.toHaveProperty('credentials')
  }
})

test('an asset must be the one that its record speaks of', () => {
  const lost = packFiles(filesWith({ 'assets/logo.png': null }), signer)
  // A missing asset is only a warning, whereas wrong bytes are an error.
  expect(openPackage(lost).problems).toEqual([
    { severity: 'warning', path: 'assets.0', message: 'Asset "Logo": assets/logo.png is missing' },
  ])
  // The first keeps the length and changes the hash, the second is one byte short. The manifest
  // lists the replaced file, so only the asset's record can tell.
  for (const other of [logo.with(0, 0), logo.subarray(1)]) {
    expect(messages(packFiles(filesWith({ 'assets/logo.png': other }), signer))).toEqual([
      ['assets.0', 'Asset "Logo": bytes do not match its sha256 (tampered or corrupt)'],
    ])
  }
})

test('a file that is no package at all is an error', () => {
  const manifest = (text: string) => zipFiles([['manifest.json', text], ...files])
  // The cases fail at successive steps: unzipping, parsing the manifest, its type, its file list,
  // and reading the project folder.
  const cases: [Uint8Array, string | RegExp][] = [
    [Buffer.from('hello'), 'not a ZIP archive'],
    [manifest('{'), /JSON/],
    [manifest('null'), 'manifest.json'],
    [manifest('{}'), 'manifest.json lists no files'],
    [zipFiles(filesWith({ 'project.json': null })), 'project.json missing'],
  ]
  for (const [bytes, message] of cases) expect(() => openPackage(bytes)).toThrow(message)
})

test('a package that unpacks to more than a station can hold is refused while it is small', () => {
  const bytes = Buffer.from(zipFiles([['a', 'x']]))
  // These four bytes start the entry's record in the ZIP directory. The declared unpacked size
  // stands 24 bytes after them.
  const directory = bytes.indexOf(Buffer.from([0x50, 0x4b, 1, 2]))
  // One byte above the 256 MiB allowed for an entry, while the archive itself stays tiny.
  bytes.writeUInt32LE(256 * 2 ** 20 + 1, directory + 24)
  expect(() => openPackage(bytes)).toThrow('package is too large')
})

test('a key has the same fingerprint in every form', () => {
  const { privateKeyPem, publicKeyPem } = generateSigningKey()
  // Eight groups of four hex digits, 16 bytes in all.
  expect(keyFingerprint(publicKeyPem)).toMatch(/^([0-9a-f]{4}:){7}[0-9a-f]{4}$/)
  // A private key yields the fingerprint of its public half, so either PEM text identifies the
  // signer.
  expect(keyFingerprint(privateKeyPem)).toBe(keyFingerprint(publicKeyPem))
})
