/*
 * Takes test stations through deploys, rollbacks and restarts, and compares the package files on
 * disk, the two database entries that name packages, and the project in memory. A restart finds
 * the same data folder, so whatever a test damages between stop and start is what the station has
 * to cope with. The clock is moved by hand; it decides the file names, and with them the order and
 * the pruning, as well as when a failed start is tried again.
 */
import { readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packFiles, projectPackageFiles } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openFilesHere } from '../../test-support/open-files-here.ts'
import { engineer, packageOf, signer } from '../../test-support/test-project.ts'
import { startTestStation, type TestStation } from '../../test-support/test-station.ts'
import { metaGet } from '../runtime-database/runtime-database.ts'
import { type Opener, OpenerEnded } from './opener/project-opener.ts'

const stored = ({ dataDir }: TestStation) => readdirSync(join(dataDir, 'deployments')).sort()
/**
 * The current package comes first, then the one to fall back on.
 */
const inUse = ({ parts }: TestStation) =>
  ['currentDeployment', 'lastKnownGood'].map((key) => metaGet(parts.stores.db, key))

async function deploy({ clock, engine }: TestStation, name: string): Promise<string> {
  // The files are told apart, and put in order, by the time in their names.
  clock.pass(1000)
  // Each package brings one engineer named like its project, so a switch between two packages
  // creates one account and removes one.
  return (await engine.deployPackage(packageOf({ name }, [{ ...engineer, username: name }]), 'cli')).file
}

test('a rollback brings a release back with its accounts, and remembers the one before', async () => {
  const station = await startTestStation()
  const { audit, connect, parts } = station
  const first = await deploy(station, 'first')
  const second = await deploy(station, 'second')
  expect(inUse(station)).toEqual([second, first])

  const client = connect('second')
  expect(await client.call('project.rollback', { file: first })).toEqual({
    file: first,
    accounts: { created: 1, updated: 0, removed: 1 },
    signedOut: true,
  })
  expect(client.session.user).toBeNull()
  expect(parts.state.project?.name).toBe('first')
  expect(inUse(station)).toEqual([first, second])
  expect(audit('project.rollback')).toMatchObject([{ user: 'second', target: 'first' }])

  // Going back to the package that already runs must leave the last known good entry alone. If it
  // were overwritten with the same name, the second package would lose its protection from
  // pruning.
  await connect('first').call('project.rollback', { file: first })
  expect(inUse(station)).toEqual([first, second])
})

test('a rollback succeeds at once where packages take as long to open as a deploy allows', async () => {
  const open = async (...given: Parameters<Opener['open']>) => {
    const [request] = given
    // A rollback has no second attempt, so it must ask for its longest time, 240 seconds, from the
    // beginning. Starting at 30 seconds, as a resumption does, would fail here.
    if ('timeMs' in request && request.timeMs < 120_000) throw new OpenerEnded('too slow', true)
    return openFilesHere.open(...given)
  }
  const station = await startTestStation({ opener: { ...openFilesHere, open } as Opener })
  const first = await deploy(station, 'first')
  await deploy(station, 'second')
  await station.parts.deployments.rollback(first, 'cli')
  expect(station.parts.state.project?.name).toBe('first')
})

test('a stored package that cannot be trusted any more is not gone back to', async () => {
  const station = await startTestStation()
  const file = await deploy(station, 'first')
  const second = await deploy(station, 'second')
  const files = projectPackageFiles({ id: 'plant', name: 'first' }, [engineer])
  const put = (name: string, bytes: Uint8Array) =>
    writeFileSync(join(station.dataDir, 'deployments', name), bytes)
  // Replaces the stored package under its own valid name, so the refusal has to come from opening
  // it and not from the check of the name.
  put(file, packFiles(new Map([...files, ['new.txt', 'x']]), signer, { files: {} }))
  put('old.zmproj', packFiles(files, signer, { formatVersion: 2 }))
  put('next.zmproj', packFiles(files, signer, { formatVersion: 4 }))
  const refusals = {
    [file]: 'Refused: Package was modified after export (integrity check failed)',
    'old.zmproj':
      'Refused: This package was built by an older Zelmora (format 2). Build it again in Zelmora Studio.',
    'next.zmproj': 'Refused: Package format 4 is newer than this build supports (3); update Zelmora',
    '../runtime.db': 'bad file name',
    'x/../a.zmproj': 'bad file name',
  }
  for (const [name, message] of Object.entries(refusals)) {
    await expect(station.parts.deployments.rollback(name, 'cli')).rejects.toThrow(message)
  }
  // The refusals come before anything is loaded or promoted, so both the running project and the
  // database entries stay as they were.
  expect(station.parts.state.project?.name).toBe('second')
  expect(inUse(station)).toEqual([second, file])
})

test('ten packages are kept, the last known good one among them whatever its age', async () => {
  const station = await startTestStation()
  const { connect, dataDir, parts } = station
  const first = await deploy(station, 'first')
  const others = Array.from({ length: 10 }, (_, index) => `2025-07-0${index}.zmproj`)
  for (const name of others) writeFileSync(join(dataDir, 'deployments', name), 'no package')
  writeFileSync(join(dataDir, 'deployments', 'x.zmproj.staging'), '')
  // Moves the clock past the dates in the made-up names. Otherwise they would count as times to
  // come and be sorted before the first package.
  station.clock.pass(60 * 86_400_000)
  const second = await deploy(station, 'second')
  // Twelve packages are two too many. The first is the oldest but is the last known good one, so
  // the two oldest of the others go instead; the staging file is not counted.
  expect(stored(station)).toEqual([first, ...others.slice(2), second, 'x.zmproj.staging'])

  const list = await parts.deployments.deployments()
  expect(list.map(({ file }) => file)).toEqual([second, ...others.slice(2).reverse(), first])
  expect(list.at(-1)).toMatchObject({ current: false, lastKnownGood: true })
  // The content is no package, so no name can be read from it; its 10 characters are the size.
  expect(list.at(1)).toMatchObject({ name: '?', size: 10, current: false })

  const listing = parts.deployments.deployments()
  // The listing has collected its entries before its first await, so a file deleted now still
  // appears in it.
  rmSync(join(dataDir, 'deployments', others[2]!))
  expect(await listing).toHaveLength(10)
  await expect(connect().call('project.deployments')).rejects.toMatchObject({ code: 'forbidden' })
})

test('packages from when the clock was ahead are the first to go', async () => {
  const station = await startTestStation()
  const early = Array.from({ length: 5 }, (_, index) => `2999-0${index}.zmproj`)
  for (const name of early) writeFileSync(join(station.dataDir, 'deployments', name), 'no package')
  const names = []
  for (let index = 0; index < 8; index += 1) names.push(await deploy(station, `P${index}`))
  // The sixth deploy makes eleven packages, and from then on each deploy removes one: three of the
  // five early files are gone after the eighth.
  expect(stored(station)).toEqual([...names, ...early.slice(3)])
})

test('a station whose package is gone starts with the one before and says so', async () => {
  const station = await startTestStation()
  const first = await deploy(station, 'first')
  const second = await deploy(station, 'second')
  await station.engine.stop()
  const { dataDir } = station
  rmSync(join(dataDir, 'deployments', second))
  writeFileSync(join(dataDir, 'deployments', 'half.zmproj.staging'), 'x')

  await station.start()
  expect(station.parts.state.project?.name).toBe('first')
  // The older package is noted in memory only. The database goes on naming the second one as
  // current, so the next start tries that one first again.
  expect(inUse(station)).toEqual([second, first])
  expect(stored(station)).toEqual([first])
  const older = () => station.parts.tags.get('$System.OlderRelease')
  expect(older()).toMatchObject({ v: true, sub: 'first' })
  expect(station.audit('project.older_release')).toMatchObject([{ target: 'first' }])
  expect(await station.parts.deployments.deployments()).toMatchObject([{ file: first, current: true }])
  const told = [
    'warn: removed unpromoted deployment half.zmproj.staging (the engine stopped before it was activated)',
    `error: could not resume deployment ${second}: the package file is missing`,
    `error: resumed the last-known-good deployment ${first} because ${second} could not be resumed; deploy or roll back to fix`,
  ]
  // Filtering the log keeps its order, so this also proves that the three messages came in this
  // sequence.
  expect(station.lines.filter((line) => told.includes(line))).toEqual(told)
  await station.engine.stop()

  const file = join(dataDir, 'deployments', first)
  const bytes = readFileSync(file)
  // Now the last known good package is damaged too, and nothing is left to start with. The station
  // must still not pass for a fresh one.
  writeFileSync(file, bytes.subarray(0, -30))
  await station.start()
  expect(station.parts.state.project).toBeUndefined()
  expect(station.engine.isFresh()).toBe(false)
})

test('a package that cannot be read for a while brings no older one with withdrawn passwords back', async () => {
  const station = await startTestStation()
  const first = await deploy(station, 'first')
  const second = await deploy(station, 'second')
  await station.engine.stop()
  const path = join(station.dataDir, 'deployments', second)
  renameSync(path, `${path}.away`)
  // Reading a link to itself fails, also for an administrator.
  symlinkSync(path, path)

  // The link makes the file unread instead of missing. Within the first five minutes that ends the
  // attempt before the last known good package is tried.
  await station.start()
  const { clock, parts } = station
  expect(parts.state.project).toBeUndefined()
  // No release of the platform takes its place, and an engineer sees what there is to go back to.
  expect(parts.deployments.current()).toBe(second)
  expect(await parts.deployments.deployments()).toMatchObject([{ file: first }])
  rmSync(path)
  renameSync(`${path}.away`, path)
  clock.pass(10_000)
  await parts.resumption.resumeAgain()
  expect(parts.state.project?.name).toBe('second')
  await station.engine.stop()

  rmSync(path)
  symlinkSync(path, path)
  await station.start()
  // Exactly five minutes are enough, since only a shorter wait holds the older package back.
  clock.pass(5 * 60_000)
  await station.parts.resumption.resumeAgain()
  expect(station.parts.deployments.running()).toBe(first)

  rmSync(path)
  // The second package exists on disk again, though damaged. The deploy must still record the
  // first as last known good, because that is the one that ran.
  writeFileSync(path, 'damaged')
  const third = await deploy(station, 'third')
  expect(inUse(station)).toEqual([third, first])
  expect(station.parts.tags.get('$System.OlderRelease')).toMatchObject({ v: false })
})
