import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { newSigner, packKit, packProject, sealPasswords } from '@zelmora/project-schema/test-support'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { bundleForNode, startChild } from '../../test-support/typescript-child.ts'
import { watchWrites } from '../../test-support/watched-writes.ts'
import { Engine } from '../engine.ts'

const unlockCode = '0123456789ABCDEFGHJK'
const signer = newSigner()
const password = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`

/** A kit whose project, site file, passwords and accounts all tell the release that they belong to. */
function kitOf(release: string): Uint8Array {
  const packageBytes = packProject(
    { id: 'plant', name: release, variables: [{ name: 'RELEASE', required: true }] },
    [{ username: release, roles: ['admin'], password }],
    signer,
  )
  return packKit({
    packageBytes,
    signer,
    sites: [{ site: 'Line 1', config: { variables: { RELEASE: release } } }],
    secretsText: sealPasswords({ plc: release }, { projectId: 'plant', unlockCode }),
  })
}

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'interrupted-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

async function startEngine(dataDir = folder): Promise<Engine> {
  const engine = new Engine({ dataDir, log: () => {} })
  await engine.start()
  return engine
}

const deploy = (engine: Engine, release: string) =>
  engine.deployKit(kitOf(release), 'Line 1', 'cli', undefined, { unlockCode })

/** Deploys while `fails` decides about each write. */
async function deployWhile(engine: Engine, release: string, fails: (write: number) => boolean) {
  let writes = 0
  const endWatch = watchWrites((call) => {
    writes += 1
    if (fails(writes)) throw new Error(`ENOSPC: no space left on device, ${call}`)
  })
  try {
    await deploy(engine, release)
    return { succeeded: true, writes }
  } catch {
    return { succeeded: false, writes }
  } finally {
    endWatch()
  }
}

/** The release that each part of the station is of. */
const releasesOf = ({ parts }: Engine) => ({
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
  const engine = await startEngine()
  await deploy(engine, 'release-0')
  let current = 'release-0'
  for (let failing = 1; ; failing += 1) {
    const next = `release-${failing}`
    const { succeeded, writes } = await deployWhile(engine, next, (write) => write === failing)
    if (succeeded) current = next
    expect({ failing, ...releasesOf(engine) }).toEqual({ failing, ...whole(current) })
    expect(readFileSync(join(folder, 'site.json'), 'utf8')).toContain(`"${current}"`)
    if (writes < failing) break
  }
  await engine.stop()
  const restarted = await startEngine()
  expect(releasesOf(restarted)).toEqual(whole(current))
  expect(restarted.parts.stores.audit.verify()).toMatchObject({ ok: true })
  await restarted.stop()
})

test('a disk that takes no more from any write on leaves one whole release for the next start', async () => {
  let engine = await startEngine()
  await deploy(engine, 'release-0')
  let current = 'release-0'
  for (let last = 0; ; last += 1) {
    const next = `release-${last + 1}`
    const { succeeded, writes } = await deployWhile(engine, next, (write) => write > last)
    await engine.stop()
    engine = await startEngine()
    if (succeeded) current = next
    expect({ last, ...releasesOf(engine) }).toEqual({ last, ...whole(current) })
    const stored = readdirSync(join(folder, 'deployments'))
    expect(stored.filter((name) => !name.endsWith('.zmproj'))).toEqual([])
    if (writes <= last) break
  }
  expect(engine.parts.stores.audit.verify()).toMatchObject({ ok: true })
  await engine.stop()
})

test('a process killed during the first deploy leaves an empty station or a whole release', async () => {
  const child = bundleForNode(
    fileURLToPath(new URL('../../test-support/deploy-until-killed.ts', import.meta.url)),
  )
  const kit = join(folder, 'kit.zmdeploy')
  writeFileSync(kit, kitOf('release-1'))
  const lastWrites = [1, 5, 9, 13, 17, Number.POSITIVE_INFINITY]
  try {
    const outcomes = await Promise.all(
      lastWrites.map(async (lastWrite) => {
        const dataDir = join(folder, `killed-after-${lastWrite}`)
        const [, signal] = await once(startChild(child, dataDir, kit, unlockCode, String(lastWrite)), 'exit')
        expect(signal).toBe('SIGKILL')
        const engine = await startEngine(dataDir)
        const releases = releasesOf(engine)
        expect(releases).toEqual(engine.isFresh() ? empty : whole('release-1'))
        await engine.stop()
        return releases.project
      }),
    )
    expect(outcomes.at(0)).toBeUndefined()
    expect(outcomes.at(-1)).toBe('release-1')
  } finally {
    rmSync(child)
  }
})
