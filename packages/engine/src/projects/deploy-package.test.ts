/*
 * Runs packages and deploy kits against a real test station, through the engine or through client
 * connections, and compares the answer with what the station then holds: project, session, audit
 * trail, passwords and files on disk. Refusals and failures are checked from both sides, the error
 * code and the state that has to stay as it was. Most tests start a station of their own, so
 * freshness and directory contents begin clean. Where a test deploys repeatedly it moves the
 * station's clock, because deployed files are named after the time.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeployResult, Inspect } from '@zelmora/plugin-api'
import { packFiles, packKit, projectPackageFiles, sealPasswords } from '@zelmora/project-schema/test-support'
import { describe, expect, test } from 'vitest'
import {
  engineer,
  memoryTag,
  packageOf,
  plc,
  signer,
  unknownPassword,
} from '../../test-support/test-project.ts'
import { startTestStation } from '../../test-support/test-station.ts'

/**
 * Clients send a file as base64 text, whereas the engine's own methods take the bytes.
 */
const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
const plain = { id: 'plant', name: 'Plant' }
/**
 * Still unpacked, so that the refused cases below can pack the same content with another signature
 * or format.
 */
const files = projectPackageFiles(plain, [engineer])

describe('an empty station', () => {
  test('takes its first release from anyone, and no second one', async () => {
    // Neither connection signs in, so both depend on the station being empty.
    const { audit, connect } = await startTestStation()
    const first = connect()
    const other = connect()
    const data = base64(packageOf())
    expect(await first.call('project.inspect', { data })).toMatchObject({ deployable: true })
    // Not awaited on purpose: the second client has to call while this deploy is still under way,
    // or it would not be told `busy`.
    const deploy = first.call('project.deploy', { data, comment: 'x'.repeat(300) })
    await expect(other.call('project.deploy', { data })).rejects.toMatchObject({ code: 'busy' })
    // No user was signed in on this session, so there is nobody to sign out although the deploy
    // succeeded.
    expect(await deploy).toMatchObject({ signedOut: false, accounts: { created: 1 } })
    // The client's 300 letters are cut to 200 and an ellipsis. The prefix comes on top of these,
    // so a long comment cannot push out the note that this was a first use.
    expect(audit('project.deploy')).toMatchObject([
      { user: 'first-use (panel)', target: 'Plant', comment: `trust on first use; ${'x'.repeat(200)}…` },
    ])
    // The first deploy gave its own connection no permission. It is turned away like any other now
    // that the station is no longer fresh, even from inspecting.
    for (const method of ['project.inspect', 'project.deploy']) {
      await expect(first.request(method, { data })).rejects.toMatchObject({
        code: 'forbidden',
        message: 'Permission "engineer" required',
      })
    }
  })

  test('is no longer empty for a first use that comes too late', async () => {
    const { engine } = await startTestStation()
    await engine.deployPackage(packageOf(), 'cli')
    // A session may find the station empty and get its turn only after another deploy.
    // `requireFresh` carries the condition along, so that it is tested when the activation starts
    // and not just when the call comes in.
    await expect(
      engine.deployPackage(packageOf(), 'remote', undefined, { requireFresh: true }),
    ).rejects.toMatchObject({ code: 'not_fresh' })
  })
})

test('an engineer who deploys is signed out before the answer, unless the deploy fails', async () => {
  const { connect, engine } = await startTestStation()
  await engine.deployPackage(packageOf(), 'cli')
  const client = connect('eve')
  // The failure is thrown before `endDeploySession` is reached, which is why eve is still signed
  // in on the next line.
  await expect(client.call('project.deploy', { data: '' })).rejects.toMatchObject({ code: 'error' })
  expect(client.session.user).toBe('eve')

  const next = packageOf({ tags: [memoryTag('T')] })
  const { diff, sameAsCurrent } = await engine.inspectPackage(next)
  expect({ sameAsCurrent, tags: diff.tags }).toEqual({
    sameAsCurrent: false,
    tags: { added: 1, removed: 0, changed: 0 },
  })
  // `signedOut` comes from the user noted before the deploy, since the session has none
  // afterwards.
  const result = (await client.call('project.deploy', { data: base64(next) })) as DeployResult
  expect(result.signedOut).toBe(true)
  // The event is already there when the call returns, so a client learns of the sign-out no later
  // than of the result.
  expect(client.events.findLast(({ event }) => event === 'session')?.data).toMatchObject({ user: null })
  // Inspecting the very package that now runs shows that the comparison is made with the new
  // project: the tag that counted as added before is no difference any more.
  expect(await engine.inspectPackage(next)).toMatchObject({
    sameAsCurrent: true,
    diff: { tags: { added: 0, removed: 0, changed: 0 } },
  })
})

test('a change of the project that was decided on another one is refused', async () => {
  const { clock, connect, engine, parts } = await startTestStation()
  /** The files of a deploy are told apart by their time. */
  const deployOther = async () => {
    // The rest of the file name is taken from the package's hash, which is equal for equal
    // packages. Without this second both deploys would get one name and `replaces` could not tell
    // them apart.
    clock.pass(1000)
    return engine.deployPackage(packageOf({ name: 'Theirs' }), 'cli')
  }
  const { file } = await deployOther()
  const next = { data: base64(packageOf({ name: 'Mine' })) }
  const eve = connect('eve')
  const { replaces } = await eve.call('project.inspect', next)
  const rollback = await eve.call('project.inspectRollback', { file })
  // Both questions answer with the file that runs at that moment. The client hands it back with
  // its decision.
  expect([replaces, rollback.replaces]).toEqual([file, file])

  // The same package is deployed again, as it might be with other addresses.
  await deployOther()
  // A `replaces` of null does not switch the check off: it is refused just like the outdated file
  // name. Leaving it out, as the test before this one does, lets the deploy through.
  for (const change of [
    eve.call('project.deploy', { ...next, replaces }),
    eve.call('project.deploy', { ...next, replaces: null }),
    eve.call('project.rollback', { file, replaces }),
  ]) {
    // The comparison goes by the deployed file and not by its content, as the project that runs
    // now is the same package as before.
    await expect(change).rejects.toMatchObject({ code: 'changed' })
  }
  expect([parts.state.project?.name, eve.session.user]).toEqual(['Theirs', 'eve'])

  // Asking again is the way out of the refusal, as it yields the name of the file that runs now.
  const again = await eve.call('project.inspect', next)
  clock.pass(1000)
  const deployed = await eve.call('project.deploy', { ...next, replaces: again.replaces })
  expect(await eve.call('project.info')).toMatchObject({ name: 'Mine', deployment: deployed.file })
})

describe('a package that is refused changes nothing', () => {
  // One file more than the package was made with, for the case that has to fail the integrity
  // check.
  const changed = new Map([...files, ['extra.txt', 'x']])
  // The patterns pin down which reason wins. A newer format is reported as such, not as a missing
  // signature, and of two faults, a start screen and an expression, one is told in full and the
  // other counted at the end.
  test.each([
    ['unsigned', packFiles(files, null), 'not_deployable', /^Refused: Package is not signed/],
    [
      'changed after export',
      packFiles(changed, signer, { files: {} }),
      'not_deployable',
      /^Refused: Package was modified after export \(integrity check failed\)$/,
    ],
    [
      'of a newer format, which hides its signature',
      packFiles(files, signer, { formatVersion: 4 }),
      'not_deployable',
      /^Refused: Package format 4 is newer than this build supports \(3\); update Zelmora$/,
    ],
    [
      'without an engineer who can sign in',
      packageOf({}, [{ username: 'eve', roles: ['admin'], pin: unknownPassword }]),
      'no_engineer_credential',
      /^No engineer can sign in with this release.*deploy again\.$/,
    ],
    [
      'with more errors than one',
      packageOf({
        settings: { startScreen: 'x' },
        tags: [memoryTag('T', { source: { type: 'expression', expr: '(' } })],
      }),
      'not_deployable',
      /\(\+\d+ more errors?\)$/,
    ],
  ])('%s', async (_name, bytes, code, message) => {
    const { dataDir, engine } = await startTestStation()
    // Inspection reports the refusal as a result, while deploying the same bytes throws it.
    expect((await engine.inspectPackage(bytes)).deployable).toBe(false)
    await expect(engine.deployPackage(bytes, 'cli')).rejects.toMatchObject({
      code,
      message: expect.stringMatching(message),
    })
    // The station must still accept a first use, and neither the package nor a note about it may
    // be left among the deployments.
    expect(engine.isFresh()).toBe(true)
    expect(readdirSync(join(dataDir, 'deployments'))).toEqual([])
  })
})

describe('a deploy kit', () => {
  const unlockCode = '0123456789ABCDEFGHJK'
  // Sealed for the project id `plant` and opened with the code above, which the deploys below
  // therefore pass along.
  const seal = (password: string) => sealPasswords({ plc: password }, { projectId: 'plant', unlockCode })
  const kitOf = (host: string, document = {}, members = {}) =>
    packKit({
      packageBytes: packageOf({
        variables: [{ name: 'PLC', default: 'none' }],
        connections: [{ ...plc, params: { host: '${PLC}' } }],
        ...document,
      }),
      signer,
      sites: [
        { site: 'Line 1', config: { variables: { PLC: host } } },
        { site: 'Line 2', config: { variables: 7 } },
      ],
      secretsText: seal(host),
      ...members,
    })

  test('that fails gives the old site file and passwords back before the old project', async () => {
    const hosts: unknown[] = []
    const station = await startTestStation()
    const { audit, dataDir, engine, parts } = station
    // Called for a device before it is set up, which lets the test break a deploy after the site
    // file and the passwords have been written.
    station.beforeDevice = ({ params }) => {
      const { host } = params as { host: unknown }
      if (host === 'broken') {
        // A password that is set during the deploy belongs to nobody's undo. Putting back the
        // whole earlier store would lose it.
        parts.keys.secrets.set('other', 'set meanwhile')
        throw new Error('no driver')
      }
      hosts.push(host)
    }
    const installed = await engine.deployKit(kitOf('first'), 'Line 1', 'cli', undefined, { unlockCode })
    const siteFile = join(dataDir, 'site.json')
    expect(installed).toMatchObject({
      release: { releaseId: 'release-1', version: '1' },
      site: siteFile,
      secrets: { refs: ['plc'], unlock: 'code' },
    })
    // No comment was given, so one is made from the release's version and the station as the
    // caller named it.
    expect(audit('project.deploy')).toMatchObject([{ comment: 'release 1 for Line 1' }])
    expect(audit('release.install')).toHaveLength(1)
    // The row names the references and how they were unlocked, but not the passwords.
    expect(audit('secrets.import')).toMatchObject([
      { newValue: '{"releaseId":"release-1","refs":["plc"],"unlock":"code"}' },
    ])

    // The files of a deploy are told apart by their time.
    station.clock.pass(1000)
    const siteBefore = readFileSync(siteFile, 'utf8')
    // The station is named by its path in the kit this time, which works as well as its label.
    await expect(
      engine.deployKit(kitOf('broken'), 'sites/1.json', 'cli', undefined, { unlockCode }),
    ).rejects.toMatchObject({ code: 'not_deployable' })
    // `broken` threw before it was noted. The second `first` is the old project being started
    // again, with its own address.
    expect(hosts).toEqual(['first', 'first'])
    expect(parts.keys.secrets.get('plc')).toBe('first')
    expect(parts.keys.secrets.get('other')).toBe('set meanwhile')
    // The file on disk has to agree with the store in memory, or the next start would bring back
    // other passwords.
    const { entries } = JSON.parse(readFileSync(join(dataDir, 'secrets.json'), 'utf8'))
    expect(Object.keys(entries)).toEqual(['plc', 'other'])
    expect(readFileSync(siteFile, 'utf8')).toBe(siteBefore)
    expect(readdirSync(join(dataDir, 'site-backups'))).toHaveLength(1)
    // The failed package is cleared away from here, and the audit row below says so with
    // `removed`.
    expect(readdirSync(join(dataDir, 'deployments'))).toEqual([installed.file, 'site-files.json'])
    expect(audit('project.deploy_failed')).toMatchObject([
      { newValue: expect.stringContaining('"removed":true') },
    ])
  })

  // Each case spoils one thing about an otherwise good install. A message given as a string has to
  // match in full, one given as a pattern only in part.
  test.each([
    ['no station', undefined, {}, 'invalid', 'Choose the station this Runtime is'],
    ['an unknown station', 'Line 3', {}, 'invalid', 'Station Line 3 is not in this deploy kit'],
    [
      'a station whose site file has errors',
      'Line 2',
      {},
      'not_deployable',
      'site.json for Line 2 has errors: "variables" must be an object of NAME: value',
    ],
    ['no unlock code', 'Line 1', { unlockCode: undefined }, 'unlock_code_required', /unlock code/],
    ['a wrong unlock code', 'Line 1', { unlockCode: '1'.repeat(20) }, 'bad_unlock_code', /unlock code/],
    [
      'the passwords of another release beside it',
      'Line 1',
      { secrets: sealPasswords({ plc: 'x' }, { projectId: 'plant', releaseId: 'other', unlockCode }) },
      'secrets_mismatch',
      /another project or release/,
    ],
  ])('with %s changes nothing', async (_name, station, options, code, message) => {
    const { dataDir, engine } = await startTestStation()
    // The options are spread last, so an `unlockCode` of undefined really takes the good code
    // away.
    await expect(
      engine.deployKit(kitOf('first'), station, 'cli', undefined, { unlockCode, ...options }),
    ).rejects.toMatchObject({
      code,
      message: typeof message === 'string' ? message : expect.stringMatching(message),
    })
    // These refusals come before the site file is written, so nothing has to be undone.
    expect(existsSync(join(dataDir, 'site.json'))).toBe(false)
    expect(engine.isFresh()).toBe(true)
  })

  test('replaces the site file that the station reads, wherever that lies', async () => {
    // Another station's data directory merely serves as a directory that exists.
    const siteDir = (await startTestStation()).dataDir
    // The file must be there before the second station starts, as this is what makes it the one
    // that is read and later replaced.
    writeFileSync(join(siteDir, 'site.json'), '{}')
    const { engine } = await startTestStation({ siteDirs: [siteDir] })
    const { site } = await engine.deployKit(kitOf('first'), 'Line 1', 'cli', undefined, { unlockCode })
    expect(site).toBe(join(siteDir, 'site.json'))
    expect(engine.parts.state.site.values).toEqual({ PLC: 'first' })
  })

  test('is inspected with its stations and with the passwords file that would be installed', async () => {
    const { dataDir, engine } = await startTestStation()
    // The state of the passwords is kept apart from `ok`: the kit stays good in the four verdicts
    // below, even where its passwords cannot be used.
    const verdict = ({ kit }: Inspect) => [
      kit?.ok,
      kit?.secretsSource,
      kit?.secrets?.code,
      kit?.secrets?.unlock,
    ]
    const { kit } = await engine.inspectPackage(kitOf('first'))
    expect(kit?.stations).toEqual([
      { path: 'sites/1.json', site: 'Line 1', errors: 0, changes: [], undoesCorrection: false },
      { path: 'sites/2.json', site: 'Line 2', errors: 1, changes: [], undoesCorrection: false },
    ])
    expect(kit?.ownSite).toBeUndefined()
    // This site file was left by a project that was lost with the runtime database.
    writeFileSync(join(dataDir, 'site.json'), '{ "site": "Line 3", "variables": { "PLC": "third" } }')
    // The name is reported although the kit has no such station, so a kit meant for other stations
    // can be noticed.
    expect((await engine.inspectPackage(kitOf('first'))).kit?.ownSite).toBe('Line 3')
    expect(verdict(await engine.inspectPackage(kitOf('first')))).toEqual([true, 'kit', undefined, 'code'])
    // A passwords file that is handed over takes the place of the kit's own even when it is
    // invalid. There is no falling back.
    expect(verdict(await engine.inspectPackage(kitOf('first'), '{}'))).toEqual([
      true,
      'file',
      'secrets_invalid',
      'locked',
    ])
    const { fingerprint, publicKey } = engine.sealIdentity()
    const stations = [{ fingerprint: fingerprint!, publicKey: publicKey! }]
    // Sealed to this station's public key instead of a code, so it opens here without one and
    // stays locked on the other station below.
    const forThisStation = sealPasswords({ plc: 'x' }, { projectId: 'plant', stations })
    expect(verdict(await engine.inspectPackage(kitOf('first'), forThisStation))).toEqual([
      true,
      'file',
      undefined,
      'station',
    ])
    const elsewhere = (await startTestStation()).engine
    expect(verdict(await elsewhere.inspectPackage(kitOf('first'), forThisStation))).toEqual([
      true,
      'file',
      'secrets_locked',
      'locked',
    ])
  })

  test('tells what its site files would change on a station that runs', async () => {
    const { engine } = await startTestStation()
    await engine.deployKit(kitOf('first'), 'Line 1', 'cli', undefined, { unlockCode })
    const { kit } = await engine.inspectPackage(kitOf('second'))
    // Null, where the empty station without a site file gave undefined.
    expect(kit?.ownSite).toBeNull()
    expect(kit?.stations.map(({ changes }) => changes)).toEqual([
      [{ name: 'PLC', from: 'first', to: 'second' }],
      [{ name: 'PLC', from: 'first', to: 'none' }],
    ])
  })

  test("tells and records which of the station's own settings it changes, as does the way back", async () => {
    const { audit, clock, connect, dataDir, engine, parts } = await startTestStation()
    // Audit rows hold their new value as JSON text.
    const recorded = (action: string) => audit(action).map(({ newValue }) => JSON.parse(newValue!).siteValues)
    const deploy = async (config: object) => {
      clock.pass(1000)
      const kit = packKit({ packageBytes: packageOf(), signer, sites: [{ site: 'Line 1', config }] })
      const [station] = (await engine.inspectKit(kit)).kit!.stations
      const { file } = await engine.deployKit(kit, 'Line 1', 'remote')
      // What the inspection promised has to be what the audit trail records for the install.
      expect(recorded('release.install')).toContainEqual(station!.changes)
      return { file, changes: station!.changes }
    }
    // An empty station has a site file that somebody has written for it.
    const own = { runtime: { kiosk: { enabled: true }, remoteDeploy: 'auto' } }
    // Written before the first deploy, so that there are settings to compare with although no
    // project runs yet.
    writeFileSync(join(dataDir, 'site.json'), JSON.stringify(own))
    const first = await deploy({ ...own, historian: { retentionFloorDays: 3650 } })
    // Settings that the kit repeats are not listed. The 365 is the floor that holds when no site
    // file names one.
    expect(first.changes).toEqual([{ name: 'historian.retentionFloorDays', from: '365', to: '3650' }])
    const second = await deploy({ timezone: 'Europe/Tallinn', runtime: { kiosk: { enabled: false } } })
    // A setting that is left out has no `to`, and a new one has no `from`. The retention floor is
    // missing from the list although this kit leaves it out: the 3650 days stay in force.
    expect(second.changes).toEqual([
      { name: 'runtime.kiosk.enabled', from: 'true', to: 'false' },
      { name: 'runtime.remoteDeploy', from: 'auto' },
      { name: 'timezone', to: 'Europe/Tallinn' },
    ])

    // The second list turned round, so false goes back to true and the timezone loses its value.
    const siteValues = [
      { name: 'timezone', from: 'Europe/Tallinn' },
      { name: 'runtime.kiosk.enabled', from: 'false', to: 'true' },
      { name: 'runtime.remoteDeploy', to: 'auto' },
    ]
    expect(await connect('eve').call('project.inspectRollback', { file: first.file })).toMatchObject({
      siteValues,
    })
    await parts.deployments.rollback(first.file, 'cli')
    // The rollback records the same list that the question before it showed.
    expect(recorded('project.rollback')).toEqual([siteValues])
  })

  test('that is none is refused with the reason', async () => {
    const { engine } = await startTestStation()
    // Bytes that are no kit give a full answer with `ok` false instead of an exception, so a
    // caller can show the reason like any other problem.
    expect(await engine.inspectKit(Buffer.alloc(0))).toMatchObject({
      deployable: false,
      problems: [{ path: 'kit', message: expect.stringContaining('Not a Zelmora deploy kit') }],
      kit: { ok: false, stations: [], secrets: null },
    })
  })
})
