/*
 * Takes an `UpdateFeed` through check, download and install against a web server that is only a
 * map from URL to answer. Before each test, a new folder gets an old program, and the map gets a
 * signed feed with version 1.2.0. `feed` builds an updater on both, whose `fetch` notes each
 * request before it looks up the answer. Between the steps, tests change the map, the update or
 * the files on disk, then check what is refused and what is left in the folder.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import {
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { isNewer, UpdateFeed, type UpdateFeedOptions } from './update-feed.ts'

const PROGRAM = Buffer.from('the new program')
const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const PUBLIC_KEY = publicKey.export({ type: 'spki', format: 'pem' }).toString()
/**
 * Must equal the name that the updater picks for the platform. These are the Linux names;
 * elsewhere it asks for another file and gets a 404.
 */
const MANIFEST = process.arch === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml'

let folder: string
let program: string
let previous: string
/**
 * The keys are full URLs. One that is not in the map is answered with 404.
 */
let server: Map<string, { body?: string | Buffer; redirect?: string }>
let requests: { url: string; headers: Record<string, string> }[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'feed-test-'))
  program = join(folder, 'Runtime.AppImage')
  previous = `${program}.previous`
  writeFileSync(program, 'the old program')
  server = new Map()
  requests = []
  publish('https://plant.example/feed')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function publish(feed: string, { version = '1.2.0', size = PROGRAM.length } = {}): void {
  const sha512 = createHash('sha512').update(PROGRAM).digest('base64')
  const file = `Runtime-${version}.AppImage`
  // `path` names a program that is not on the server, so a parser that took it instead of the
  // entry under `files` would fail to download.
  const manifest = `version: ${version}
files:
  - url: ${file}
    sha512: ${sha512}
    size: ${size}
path: other.AppImage
releaseDate: '2026-01-01T00:00:00.000Z'
`
  server.set(`${feed}/${MANIFEST}`, { body: manifest })
  // The signature covers the exact bytes of the manifest. It is published for feeds without keys
  // too, where the updater does not ask for it.
  server.set(`${feed}/${MANIFEST}.sig`, {
    body: sign(null, Buffer.from(manifest), privateKey).toString('base64'),
  })
  server.set(`${feed}/${file}`, { body: PROGRAM })
}

/**
 * Without keys, as by default here, the updater accepts https alone. The given options come last
 * and so replace the defaults.
 */
function feed(options: Partial<UpdateFeedOptions> = {}): UpdateFeed {
  const feed = new UpdateFeed({
    currentVersion: '1.1.0',
    publicKeys: [],
    folder: join(folder, 'updates'),
    program,
    fetch: (async (url: URL, { headers }: { headers: Record<string, string> }) => {
      requests.push({ url: String(url), headers })
      const answer = server.get(String(url))
      if (answer?.redirect) return new Response(null, { status: 302, headers: { location: answer.redirect } })
      return new Response(answer?.body as string, { status: answer ? 200 : 404 })
    }) as unknown as typeof fetch,
    ...options,
  })
  feed.setFeed({ url: 'https://plant.example/feed', headers: { 'x-station': 'secret' } })
  return feed
}

test('a new version is found, loaded and put in the place of the program', async () => {
  const updates = feed()
  const update = (await updates.check())!
  expect(update.version).toBe('1.2.0')
  const percents: number[] = []
  await updates.download(update, (percent) => percents.push(percent))
  // The program has 15 bytes and the manifest gives the same size, so the last report is 15 / 15,
  // or 100 percent.
  expect(percents.at(-1)).toBe(100)
  expect(await updates.install(update)).toBe(program)
  expect(readFileSync(program)).toEqual(PROGRAM)
  // The download is written with mode 0600. The installation has to make its copy executable
  // before that takes the program's name.
  expect(statSync(program).mode & 0o777).toBe(0o755)
  expect(readFileSync(previous, 'utf8')).toBe('the old program')
  // Neither of the two `.new` files that the installation works with may be left.
  expect(readdirSync(folder).sort()).toEqual(['Runtime.AppImage', 'Runtime.AppImage.previous', 'updates'])
})

test('a version that somebody took back is known as such, the one after it is not', async () => {
  const updates = feed()
  const update = (await updates.check())!
  expect(update).toMatchObject({ takenBack: false, made: '2026-01-01T00:00:00.000Z' })
  await updates.download(update, () => {})
  // This is what an installation leaves that was interrupted before its end.
  linkSync(program, previous)
  // `previous` is already a second name of the running program. Renaming one hard link onto
  // another of the same file does nothing and leaves both, so the installation must remove its
  // extra name itself.
  await updates.install(update)
  expect(readdirSync(folder)).toHaveLength(3)
  // Goes back to the old program by hand. The note in `updates` still gives 1.2.0 as the version
  // installed last.
  renameSync(previous, program)

  // A new updater, as after a restart, can know of the return only from that note on the disk.
  const before = feed()
  expect(await before.check()).toMatchObject({ version: '1.2.0', takenBack: true })
  publish('https://plant.example/feed', { version: '1.3.0' })
  const next = (await before.check())!
  expect(next).toMatchObject({ version: '1.3.0', takenBack: false })
  await before.download(next, () => {})
  await before.install(next)
  expect(readFileSync(previous, 'utf8')).toBe('the old program')
})

test('an update that would fill the disk is not loaded', async () => {
  const updates = feed()
  const update = (await updates.check())!
  // Room is required for two copies before the program is requested, so this fails without loading
  // a byte.
  await expect(updates.download({ ...update, size: 2 ** 60 }, () => {})).rejects.toThrow('no room')
})

// Numbers are compared as numbers, so 1.10.0 is newer than 1.9.0 because 10 > 9. An offered
// version with a suffix is refused outright. Between 1.2.0-beta.1 and 1.2.0 the three numbers are
// equal, and the hyphen in the running version decides.
test.each([
  ['1.1.0', '1.1.0', false],
  ['1.1.0', '1.0.9', false],
  ['1.9.0', '1.10.0', true],
  ['1.1.0', '2.0.0', true],
  ['1.1.0', '1.2.0-beta.1', false],
  ['1.2.0-beta.1', '1.2.0', true],
])('a station with %s takes %s: %s', (current, version, taken) => {
  expect(isNewer(version, current)).toBe(taken)
})

test('with keys, every feed must be signed by one of them', async () => {
  // The key that fits comes second, so a check of the first key alone would fail here.
  const publicKeys = [
    generateKeyPairSync('ed25519').publicKey.export({ type: 'spki', format: 'pem' }).toString(),
    PUBLIC_KEY,
  ]
  const updates = feed({ publicKeys })
  // Plain http is accepted here because the signature vouches for the content.
  updates.setFeed({ url: 'http://mirror.plant' })
  publish('http://mirror.plant')
  expect(await updates.check()).toMatchObject({ version: '1.2.0' })

  const manifest = server.get(`http://mirror.plant/${MANIFEST}`)!
  // Changes the version but leaves the old signature in place, which no longer fits the bytes.
  manifest.body = String(manifest.body).replace('1.2.0', '9.9.9')
  await expect(updates.check()).rejects.toThrow('not signed')
  // A missing signature stops the check as a failed request, before any key is tried.
  server.delete(`http://mirror.plant/${MANIFEST}.sig`)
  await expect(updates.check()).rejects.toThrow('HTTP 404')
})

test('without keys, nothing comes over plain http, not even by a redirect', async () => {
  const updates = feed()
  updates.setFeed({ url: 'http://mirror.plant' })
  await expect(updates.check()).rejects.toThrow('https only')
  updates.setFeed({ url: 'https://plant.example/feed' })
  // The first address passes as https, so the refusal has to come from checking the target of the
  // redirect.
  server.set(`https://plant.example/feed/${MANIFEST}`, { redirect: `http://mirror.plant/${MANIFEST}` })
  await expect(updates.check()).rejects.toThrow('https only')
  // Requests are noted as soon as `fetch` is called, so an empty list shows that the protocol was
  // checked beforehand.
  expect(requests.filter(({ url }) => url.startsWith('http:'))).toEqual([])
})

test('headers stay with the origin that they are for', async () => {
  const manifest = `https://plant.example/feed/${MANIFEST}`
  // The target uses https as well, so it is the change of origin that ends the check, and no
  // second request goes out.
  server.set(manifest, { redirect: `https://elsewhere.example/${MANIFEST}` })
  await expect(feed().check()).rejects.toThrow('HTTP 302')
  expect(requests).toEqual([{ url: manifest, headers: { 'x-station': 'secret' } }])
})

test('what is not as the feed says is neither kept nor run', async () => {
  const updates = feed()
  const update = (await updates.check())!
  // The 15 bytes that arrive exceed the 3 announced, which ends the download before its hash is
  // looked at.
  await expect(updates.download({ ...update, size: 3 }, () => {})).rejects.toThrow('larger')
  // Here the size fits, so the whole file is loaded and only its hash gives it away.
  await expect(updates.download({ ...update, sha512: 'x' }, () => {})).rejects.toThrow('not what its feed')
  await updates.download(update, () => {})
  // Somebody has exchanged the file while it waited for the night.
  writeFileSync(join(folder, 'updates', 'update-1.2.0'), 'something else')
  // The installation hashes its own copy, not the download, and does so before it touches the
  // program or makes `previous`.
  await expect(updates.install(update)).rejects.toThrow('not what its feed')
  expect(readFileSync(program, 'utf8')).toBe('the old program')
  expect(readdirSync(folder).sort()).toEqual(['Runtime.AppImage', 'updates'])
})
