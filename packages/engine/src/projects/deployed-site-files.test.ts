/*
 * Checks which site file, and so which controller address, a project gets when it is deployed,
 * rolled back or started again. The tests deploy small projects whose address comes from a
 * variable, change the site file by hand in between, and then look at the address that the running
 * project resolved. They also cover what is remembered beside the file: corrections that a release
 * would undo, whether a file is missed, and how long history is kept. Each project's variable is
 * named after it, so a site file left over from another project gives it no address and the
 * default shows.
 */
import { chmodSync, copyFileSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packKit } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { watchWrites } from '../../test-support/killed-processes/watched-writes.ts'
import { packageOf, plc, signer } from '../../test-support/test-project.ts'
import { startTestStation, type TestStation } from '../../test-support/test-station.ts'

/** A package whose variable for the controller's address has a name of its own. */
const projectOf = (name: string) =>
  packageOf({
    name,
    variables: [{ name, default: '192.0.2.1' }],
    connections: [{ ...plc, params: { host: `\${${name}}` } }],
  })
/**
 * The text of a site file as a person would write it, giving a value to the one variable of the
 * project called `name`.
 */
const siteOf = (name: string, host: string) => JSON.stringify({ site: 'Line 1', variables: { [name]: host } })
const siteFile = ({ dataDir }: TestStation) => join(dataDir, 'site.json')

/**
 * Without a host the bare package is deployed and relies on whatever site file lies there. With a
 * host it travels in a kit that brings its own site file. The returned name is what a rollback
 * asks for.
 */
async function deploy({ clock, engine }: TestStation, name: string, host?: string): Promise<string> {
  // The files are told apart by their time.
  clock.pass(1000)
  const packageBytes = projectOf(name)
  if (host === undefined) return (await engine.deployPackage(packageBytes, 'cli')).file
  const sites = [{ site: 'Line 1', config: JSON.parse(siteOf(name, host)) }]
  return (await engine.deployKit(packKit({ packageBytes, signer, sites }), 'Line 1', 'cli')).file
}

/** The project that runs, and the controller that it reaches. */
const reached = ({ parts }: TestStation) => [
  parts.state.project?.name,
  (parts.state.running!.connections[0]!.params as { host: string }).host,
]

test('every project comes back to the controller that it ran with', async () => {
  const station = await startTestStation()
  const rollback = (file: string) => station.parts.deployments.rollback(file, 'cli')
  // No site file exists yet, so this project runs with the default of its variable.
  const bare = await deploy(station, 'bare')
  const kit = await deploy(station, 'kit', '10.0.0.1')
  await rollback(bare)
  // Going back removes the file that the kit had brought, since `bare` ran without one. Left in
  // place, it would be taken for the station's own.
  expect([reached(station), existsSync(siteFile(station))]).toEqual([['bare', '192.0.2.1'], false])

  // A site file that only its owner may read, and nobody may write, keeps these rights.
  writeFileSync(siteFile(station), siteOf('byHand', '10.0.0.2'), { mode: 0o400 })
  const byHand = await deploy(station, 'byHand')
  // The kit has to replace a file that nobody may write, and the new file takes over its mode.
  const other = await deploy(station, 'other', '10.0.0.3')
  expect(statSync(siteFile(station)).mode & 0o777).toBe(0o400)
  // Only for the test's own next write, which the mode would forbid.
  chmodSync(siteFile(station), 0o600)
  // Somebody corrects the address while the project runs, and the next package relies on it.
  writeFileSync(siteFile(station), siteOf('other', '10.0.0.4'))
  const otherAgain = await deploy(station, 'other')
  const last = await deploy(station, 'last', '10.0.0.5')
  // `other` was first deployed with the address of its kit, yet it comes back with the corrected
  // one, because a project is restored with the file that it last ran with. `byHand` is visited
  // twice to show that a rollback does not use up what was noted.
  for (const [file, ...expected] of [
    [byHand, 'byHand', '10.0.0.2'],
    [other, 'other', '10.0.0.4'],
    [kit, 'kit', '10.0.0.1'],
    [otherAgain, 'other', '10.0.0.4'],
    [last, 'last', '10.0.0.5'],
    [byHand, 'byHand', '10.0.0.2'],
  ] as const) {
    await rollback(file)
    expect(reached(station)).toEqual(expected)
  }
})

test('a site file that was changed since stays, and the question before a rollback tells what changes', async () => {
  const station = await startTestStation()
  const first = await deploy(station, 'first', '10.0.0.1')
  const second = await deploy(station, 'second', '10.0.0.2')
  // Asking changes nothing, so the same question can be put again after each change of the file.
  const ask = (file: string) => station.connect('eve').call('project.inspectRollback', { file })
  // The file of `second` gives no value to the variable `first`, hence no `from`.
  const siteValues = [{ name: 'first', from: undefined, to: '10.0.0.1' }]
  const change = (to: string) => ({ name: 'PLC', from: '10.0.0.2:502 unit 1', to: `${to}:502 unit 1` })
  expect(await ask(first)).toEqual({
    name: 'first',
    replaces: second,
    connections: [change('10.0.0.1')],
    siteValues,
  })
  // Going back to the project that runs would change neither connections nor site file.
  expect(await ask(second)).toMatchObject({ connections: [], siteChange: undefined })

  rmSync(siteFile(station))
  // A file that people have changed or deleted is not overwritten by a rollback. `first` would
  // therefore not get its own file back and would fall to its default address.
  expect(await ask(first)).toMatchObject({ connections: [change('192.0.2.1')], siteChange: 'deleted' })
  // One added newline is enough to count as edited, though the values are the same.
  const changed = `${siteOf('second', '10.0.0.2')}\n`
  writeFileSync(siteFile(station), changed)
  expect(await ask(first)).toMatchObject({ connections: [change('192.0.2.1')], siteChange: 'edited' })
  // The second package ran with the site file as it was before the change.
  expect(await ask(second)).toMatchObject({ connections: [], siteChange: 'edited' })
  // The rollback has to keep the word that the question gave: default address, file untouched.
  await station.parts.deployments.rollback(first, 'cli')
  expect(reached(station)).toEqual(['first', '192.0.2.1'])
  // A start might put back the file that was noted for the project, so the edited text is compared
  // only after one.
  await station.engine.stop()
  await station.start()
  expect(readFileSync(siteFile(station), 'utf8')).toBe(changed)
})

test('a release tells whether it would undo a correction of the site file', async () => {
  const station = await startTestStation()
  // The project keeps its name while its variables differ, as successive releases of one project
  // would.
  const packageWith = (...names: string[]) =>
    packageOf({ name: 'Pumps', variables: names.map((name) => ({ name, default: '192.0.2.1' })) })
  // The package declares exactly the variables that the site file sets, so none of the kits fails
  // over an unknown name.
  const kitWith = (variables: Record<string, string>, more = {}) => {
    const sites = [{ site: 'Line 1', config: { variables, ...more } }]
    return packKit({ packageBytes: packageWith(...Object.keys(variables)), signer, sites })
  }
  const deployed = async (kit: Uint8Array) => {
    station.clock.pass(1000)
    return (await station.engine.deployKit(kit, 'Line 1', 'cli')).file
  }
  // This only inspects, so many releases can be tried against the same corrected file.
  const undoes = async (...kit: Parameters<typeof kitWith>) =>
    (await station.engine.inspectKit(kitWith(...kit))).kit!.stations[0]!.undoesCorrection
  const correct = (text: string) => writeFileSync(siteFile(station), text)
  const written = { plc: '10.0.0.1', pump: '10.0.1.1' }
  const corrected = { plc: '10.0.0.9', pump: '10.0.1.1' }

  const first = await deployed(kitWith(written))
  // The file is still as the kit wrote it. Replacing both of its values is an ordinary change and
  // undoes nobody's work.
  expect(await undoes({ plc: '10.0.0.2', pump: '10.0.1.2' })).toBe(false)
  // Two corrections at once: another address for `plc`, and a retention floor that the kit did not
  // have. `pump` stays as delivered.
  correct(JSON.stringify({ historian: { retentionFloorDays: 3650 }, variables: corrected }))
  const keeping = { historian: { retentionFloorDays: 3650 } }
  // In order: a release that keeps both corrections may change `pump` and add `valve`. One that
  // brings back the old `plc`, one that drops `plc` for another name, and one that lowers the
  // floor from 3650 to 365 each undo something.
  const told = async () => [
    await undoes({ ...corrected, pump: '10.0.1.2', valve: '10.0.2.1' }, keeping),
    await undoes(written, keeping),
    await undoes({ pump: '10.0.1.1', controller: '10.0.0.1' }, keeping),
    await undoes(corrected, { historian: { retentionFloorDays: 365 } }),
  ]
  expect(await told()).toEqual([false, true, true, true])
  // It is still a correction after another release and the way back.
  await deployed(kitWith({ plc: '10.0.0.3' }))
  // The file now comes from the kit just deployed, so there is no correction to lose until the
  // rollback returns the corrected file.
  expect(await undoes(written)).toBe(false)
  await station.parts.deployments.rollback(first, 'cli')
  expect(await told()).toEqual([false, true, true, true])
  const notes = join(station.dataDir, 'deployments', 'site-files.json')
  const noted = readFileSync(notes, 'utf8')
  // Each entry of `edited` is a list that begins with the file's text. Reduced to that text alone,
  // it must still be recognised as a correction.
  const { edited, ...others } = JSON.parse(noted)
  // As an earlier version has noted it.
  writeFileSync(notes, JSON.stringify({ ...others, edited: edited.map(([text]: string[]) => text) }))
  expect(await undoes(written, keeping)).toBe(true)
  // Put back, so that the checks below run on the notes as the station wrote them.
  writeFileSync(notes, noted)

  // Cut off in the middle, so its values cannot be compared. The answer is then yes, and likewise
  // once the file is deleted: somebody has changed it, and a release would override that.
  correct('{ "variables": { "plc": "10.0.0.9" ')
  expect(await undoes(written)).toBe(true)
  rmSync(siteFile(station))
  expect(await undoes(written)).toBe(true)
})

test('an older runtime database brings its project back with the site file of that', async () => {
  const station = await startTestStation()
  await deploy(station, 'first', '10.0.0.1')
  await station.engine.stop()
  const database = join(station.dataDir, 'runtime.db')
  // Copied while the engine is stopped, so that the copy is a complete state with `first` as its
  // project.
  copyFileSync(database, `${database}.older`)
  await station.start()
  await deploy(station, 'second', '10.0.0.2')
  await station.engine.stop()
  // The database now says `first` while the site file in the directory is still that of `second`.
  // The start has to notice this and restore the matching file.
  copyFileSync(`${database}.older`, database)
  await station.start()
  expect(reached(station)).toEqual(['first', '10.0.0.1'])

  // Changes that people make to the file between two starts are kept.
  await station.engine.stop()
  // Here the database fits the project, so a different text is somebody's edit and not a leftover.
  writeFileSync(siteFile(station), siteOf('first', '10.0.0.9'))
  await station.start()
  expect(reached(station)).toEqual(['first', '10.0.0.9'])
})

test('a site file that cannot be written keeps no project away, nor its controller', async () => {
  const station = await startTestStation()
  await deploy(station, 'first', '10.0.0.1')
  const damaged = await deploy(station, 'second', '10.0.0.2')
  await station.engine.stop()
  // Without its file `second` cannot be loaded again, which forces the next start to go back to
  // `first` and its site file.
  rmSync(join(station.dataDir, 'deployments', damaged))
  // Writes whose description begins with a capital letter go through; the others fail as on a full
  // disk.
  const endWatch = watchWrites((write) => {
    if (!/^[A-Z]/.test(write)) throw new Error('ENOSPC: no space left on device')
  })
  // The watch ends even if the start fails, or it would disturb whatever writes after it.
  await station.start().finally(endWatch)
  expect(reached(station)).toEqual(['first', '10.0.0.1'])
  // This start can write again and makes up for the site file that could not be restored before.
  await station.engine.stop()
  await station.start()
  expect(reached(station)).toEqual(['first', '10.0.0.1'])
  expect(readFileSync(siteFile(station), 'utf8')).toContain('10.0.0.1')
})

test('a site file that the station is told to read is only missed once it was there', async () => {
  // The directory exists but the named file does not, which is the state of a station that has not
  // been given its file yet.
  const station = await startTestStation({ sitePath: join((await startTestStation()).dataDir, 'named.json') })
  const { sitePath } = station.parts.options
  const isMissed = async () => {
    await station.parts.loader.reloadSite('cli')
    return station.engine.runtimePolicyInputs().siteUnreadable
  }
  const bare = await deploy(station, 'bare')
  expect(await isMissed()).toBe(false)
  writeFileSync(sitePath!, '{')
  // A file that is there but cannot be parsed counts as unreadable. Deleting it clears this again,
  // since it was never read successfully.
  expect(await isMissed()).toBe(true)
  rmSync(sitePath!)
  expect(await isMissed()).toBe(false)

  await deploy(station, 'kit', '10.0.0.1')
  await station.parts.deployments.rollback(bare, 'cli')
  // The rollback itself took the kit's file away, so its absence is expected and not reported.
  expect([existsSync(sitePath!), await isMissed()]).toEqual([false, false])

  // Once a valid file has been read, even an empty object, its disappearance is reported.
  writeFileSync(sitePath!, '{}')
  expect(await isMissed()).toBe(false)
  rmSync(sitePath!)
  expect(await isMissed()).toBe(true)
})

test('history is kept as long as a site file has named last, whatever a later one leaves out', async () => {
  const station = await startTestStation()
  const reloadWith = async (historian: object) => {
    writeFileSync(siteFile(station), JSON.stringify({ historian }))
    await station.parts.loader.reloadSite('cli')
  }
  const floor = () => station.parts.stores.historian.retentionFloorDays
  await deploy(station, 'first')
  expect(floor()).toBe(365)
  await reloadWith({ retentionFloorDays: 3650 })
  // The number is given as text, which is no valid floor, so the 3650 from before stays in force
  // instead of the default of 365.
  await reloadWith({ retentionFloorDays: '3650' })
  expect(floor()).toBe(3650)
  // Neither a kit whose site file has no floor nor a restart resets the value, so it has to be
  // stored outside the site file.
  await deploy(station, 'kit', '10.0.0.1')
  await station.engine.stop()
  await station.start()
  expect(floor()).toBe(3650)
  // A valid number does lower the floor. Leaving the setting out is what changes nothing.
  await reloadWith({ retentionFloorDays: 400 })
  expect(floor()).toBe(400)
})

test('a deploy that fails does not lower for how long history is kept', async () => {
  const station = await startTestStation()
  await deploy(station, 'first')
  writeFileSync(siteFile(station), JSON.stringify({ historian: { retentionFloorDays: 3650 } }))
  await station.parts.loader.reloadSite('cli')
  // The file no longer names the 3650 days, so they cannot be read back from it if the deploy
  // below fails.
  writeFileSync(siteFile(station), '{}')
  await station.parts.loader.reloadSite('cli')
  station.beforeDevice = ({ params }) => {
    if ((params as { host: string }).host === 'broken') throw new Error('no driver')
  }
  const sites = [
    { site: 'Line 1', config: { historian: { retentionFloorDays: 30 }, variables: { next: 'broken' } } },
  ]
  const kit = packKit({ packageBytes: projectOf('next'), signer, sites })
  await expect(station.engine.deployKit(kit, 'Line 1', 'cli')).rejects.toThrow('no driver')
  // The kit's 30 days must not outlive its failure. The floor that holds is the remembered one,
  // not the default and not the kit's.
  expect(station.parts.stores.historian.retentionFloorDays).toBe(3650)
})
