/*
 * Follows releases all the way from the platform into a real desktop application. The page pairs
 * the station by key at its start and then shows each release's version and state as the window's
 * title, which the test waits for. The platform records what the station sends: the test takes the
 * seal key from the pairing request and compares the status reports at the end. Each test gets a
 * new platform and a new application on a shared build and screen.
 */
import { createHash } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { VirtualScreen } from '@zelmora/desktop/test-support'
import { fingerprintFromDigest, sealKeyBytes } from '@zelmora/project-schema/node'
import { newSigner, packKit, packProject, sealPasswords } from '@zelmora/project-schema/test-support'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { buildApplication, DesktopApp } from '../test-support/desktop-app.ts'
import { StandInPlatform } from '../test-support/platform.ts'

/** Pairs the station as soon as it can, and tells in its title what becomes of the releases. */
const PAGE = `
const { zm } = window
const show = ({ paired, release }) => {
  document.title = paired ? (release ? release.version + ' ' + release.state : 'paired') : 'not paired'
}
zm.remote.onState(show)
zm.booted()
zm.remote.pairKey('key', 'Panel 7').then(show, ({ message }) => { document.title = message })
`

let build: string
let screen: VirtualScreen
let platform: StandInPlatform
let app: DesktopApp

beforeAll(async () => {
  build = await buildApplication(PAGE)
  screen = await VirtualScreen.start()
})
beforeEach(async () => {
  // The port is known only after the start, so the platform comes before the variable that holds
  // its address, and both come before the application.
  platform = await StandInPlatform.start()
  vi.stubEnv('ZM_PLATFORM_URL', platform.url)
  // Asks for a poll every 200 ms, so that a published release is noticed quickly.
  vi.stubEnv('ZM_REMOTE_POLL_MS', '200')
  app = new DesktopApp(build, screen.display)
})
afterEach(async () => {
  // The application ends first, so it does not poll a platform that is already gone.
  await app.end()
  await platform.stop()
  vi.unstubAllEnvs()
})
afterAll(async () => {
  await screen.stop()
  rmSync(build, { recursive: true, force: true })
})

const title = (text: string) =>
  vi.waitFor(() => expect(screen.activeTitle()).toBe(text), { timeout: 50_000, interval: 50 })

test('a paired station gets its releases by itself, with their passwords, until its site file is edited', async () => {
  // The page tries to pair only once, when it loads, so the key must be known before the
  // application starts.
  platform.addKey('key')
  // Otherwise the platform would answer the request for the secrets with 409.
  platform.checkSealKey(true)
  app.start()
  await title('paired')
  // Holds the station's public seal key, without which the passwords below could not be sealed for
  // it.
  const pairing = platform.requests.find(({ path }) => path.endsWith('/pair/key'))!.body!
  expect(pairing).toMatchObject({ name: 'Panel 7', os: 'linux' })

  const signer = newSigner()
  // Has the form of an argon2id hash, but its salt and digest are filler that belongs to no
  // password.
  const password = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`
  const engineer = { username: 'eve', roles: ['admin'], password }
  // The project's own value is P1, and the kit's site file for North sets P2.
  const variables = [{ name: 'PUMP', default: 'P1' }]
  const settings = { runtime: { remoteDeploy: 'auto' as const } }
  const project = { id: 'plant', name: 'Pumps', version: '1', variables, settings }
  const kit = packKit({
    packageBytes: packProject(project, [engineer], signer),
    signer,
    sites: [{ site: 'North', config: { site: 'North', variables: { PUMP: 'P2' } } }],
  })
  const publicKey = String(pairing.sealKey)
  const digest = createHash('sha256').update(sealKeyBytes(publicKey)!).digest()
  const stations = [{ publicKey, fingerprint: fingerprintFromDigest(digest) }]
  const secrets = sealPasswords({ plc: 'hidden' }, { projectId: 'plant', stations })
  platform.publish({ kit, secrets, site: 'North', version: '1', project: 'Pumps' })
  await title('1 installed')

  // The same kit without secrets. The new id and version are enough to make it a new release.
  platform.publish({ kit, version: '2', site: 'North', project: 'Pumps' })
  await title('2 installed')

  // The value P3 now differs from the P2 in the kit, so the next release has to wait for a person
  // although the project allows automatic deployment.
  writeFileSync(join(app.dataDir, 'site.json'), '{"site":"North","variables":{"PUMP":"P3"}}')
  platform.publish({ kit, version: '3', site: 'North', project: 'Pumps' })
  await title('3 awaiting-confirmation')
  // The third release has no "installing", because it stops before its installation begins.
  const told = ['installing', 'installed', 'installing', 'installed', 'awaiting-confirmation']
  // The title can change before the last report reaches the platform, so this waits as well, for
  // up to 50 seconds.
  await vi.waitFor(() => expect(platform.statuses.map((status) => status!.state)).toEqual(told), 50_000)
})
