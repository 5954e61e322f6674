import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packKit, sealPasswords } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { bundleForNode, startChild } from '../../test-support/killed-processes/typescript-child.ts'
import { watchWrites } from '../../test-support/killed-processes/watched-writes.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { packageOf, signer, unknownPassword } from '../../test-support/test-project.ts'
import { startTestStation, type TestStation } from '../../test-support/test-station.ts'

const unlockCode = '0123456789ABCDEFGHJK'

/** A kit whose project, site file, passwords and accounts all tell the release that they belong to. */
function kitOf(release: string): Uint8Array {
  const packageBytes = packageOf({ name: release, variables: [{ name: 'RELEASE', required: true }] }, [
    { username: release, roles: ['admin'], password: unknownPassword },
  ])
  return packKit({
    packageBytes,
    signer,
    sites: [{ site: 'Line 1', config: { variables: { RELEASE: release } } }],
    secretsText: sealPasswords({ plc: release }, { projectId: 'plant', unlockCode }),
  })
}

function deploy({ clock, engine }: TestStation, release: string) {
  // The files of a deploy are told apart by their time.
  clock.pass(1000)
  return engine.deployKit(kitOf(release), 'Line 1', 'cli', undefined, { unlockCode })
}

/** Deploys while `fails` decides about each write. */
async function deployWhile(station: TestStation, release: string, fails: (write: number) => boolean) {
  let writes = 0
  const endWatch = watchWrites((call) => {
    writes += 1
    if (fails(writes)) throw new Error(`ENOSPC: no space left on device, ${call}`)
  })
  try {
    await deploy(station, release)
    return { succeeded: true, writes }
  } catch {
    return { succeeded: false, writes }
  } finally {
    endWatch()
  }
}

/** The release to which each part of the station belongs. */
const releasesOf = ({ parts }: TestStation) => ({
  project: parts.state.project?.name,
  site: parts.state.site.values.RELEASE,
  password: parts.keys.secrets.get('plc'),
  accounts: parts.stores.accounts.listUsers().map(({ username }) => username),
})

const whole = (release: string) => ({
  project: release,
  site: release,
  password: release,
  accounts: [release],
})
const empty = { project: undefined, site: undefined, password: undefined, accounts: [] }

test('one write that fails leaves the old release running, or is of no consequence', async () => {
  const station = await startTestStation()
  await deploy(station, 'release-0')
  let current = 'release-0'
  for (let failing = 1; ; failing += 1) {
    const next = `release-${failing}`
    const { succeeded, writes } = await deployWhile(station, next, (write) => write === failing)
    if (succeeded) current = next
    expect({ failing, ...releasesOf(station) }).toEqual({ failing, ...whole(current) })
    expect(readFileSync(join(station.dataDir, 'site.json'), 'utf8')).toContain(`"${current}"`)
    if (writes < failing) break
  }
  await station.engine.stop()
  await station.start()
  expect(releasesOf(station)).toEqual(whole(current))
  expect(station.parts.stores.audit.verify()).toMatchObject({ ok: true })
})

test('a disk that takes no more from any write on leaves one whole release for the next start', async () => {
  const station = await startTestStation()
  await deploy(station, 'release-0')
  let current = 'release-0'
  for (let last = 0; ; last += 1) {
    const next = `release-${last + 1}`
    const before = station.parts.deployments.running()
    const { succeeded, writes } = await deployWhile(station, next, (write) => write > last)
    await station.engine.stop()
    await station.start()
    if (succeeded) current = next
    expect({ last, ...releasesOf(station) }).toEqual({ last, ...whole(current) })
    expect(station.parts.deployments.running() !== before).toBe(succeeded)
    const stored = readdirSync(join(station.dataDir, 'deployments'))
    expect(stored.filter((name) => name.endsWith('.staging'))).toEqual([])
    if (writes <= last) break
  }
  expect(station.parts.stores.audit.verify()).toMatchObject({ ok: true })
})

test('a rollback that fails at any write leaves the release before, with its site file', async () => {
  const station = await startTestStation()
  const { file } = await deploy(station, 'release-0')
  await deploy(station, 'release-1')
  const releaseOf = ({ project, site }: ReturnType<typeof releasesOf>) => [project, site]
  for (let last = 0; ; last += 1) {
    let writes = 0
    const endWatch = watchWrites(() => {
      writes += 1
      if (writes > last) throw new Error('ENOSPC: no space left on device')
    })
    const succeeded = await station.parts.deployments.rollback(file, 'cli').then(
      () => true,
      () => false,
    )
    endWatch()
    const current = succeeded ? 'release-0' : 'release-1'
    expect({ last, runs: releaseOf(releasesOf(station)) }).toEqual({ last, runs: [current, current] })
    await station.engine.stop()
    await station.start()
    expect({ last, runs: releaseOf(releasesOf(station)) }).toEqual({ last, runs: [current, current] })
    if (succeeded) break
  }
})

test.each([
  ['on a full disk, which keeps the undo from being noted', true],
  ['with the power', false],
])(
  'a site file made by hand after a first deploy failed %s survives the next start',
  async (_case, isUndone) => {
    const station = await startTestStation()
    const siteFile = join(station.dataDir, 'site.json')
    let isFull = false
    station.beforeDevice = () => {
      isFull = true
    }
    const endWatch = watchWrites((write) => {
      // The disk becomes full when the kit's site file is in place.
      isFull ||= existsSync(siteFile)
      if (isFull && (!isUndone || !/^r[em]/.test(write))) throw new Error('ENOSPC: no space left on device')
    })
    await expect(deploy(station, 'release-1')).rejects.toThrow('ENOSPC')
    expect(existsSync(siteFile)).toBe(!isUndone)
    await station.engine.stop()
    endWatch()
    writeFileSync(siteFile, '{"site":"By hand"}')
    await station.start()
    expect(readFileSync(siteFile, 'utf8')).toBe('{"site":"By hand"}')
    expect(station.engine.isFresh()).toBe(true)
  },
)

test('a process killed during the first deploy leaves an empty station or a whole release', async () => {
  const child = bundleForNode('deploy-until-killed')
  const folder = temporaryFolder()
  const kit = join(folder, 'kit.zmdeploy')
  writeFileSync(kit, kitOf('release-1'))
  const lastWrites = [1, 5, 9, 13, 17, Number.POSITIVE_INFINITY]
  try {
    const outcomes = await Promise.all(
      lastWrites.map(async (lastWrite) => {
        const dataDir = join(folder, `killed-after-${lastWrite}`)
        const [, signal] = await once(startChild(child, dataDir, kit, unlockCode, String(lastWrite)), 'exit')
        expect(signal).toBe('SIGKILL')
        const station = await startTestStation({ dataDir })
        const releases = releasesOf(station)
        expect(releases).toEqual(station.engine.isFresh() ? empty : whole('release-1'))
        return releases.project
      }),
    )
    expect(outcomes.at(0)).toBeUndefined()
    expect(outcomes.at(-1)).toBe('release-1')
  } finally {
    rmSync(child)
  }
})
