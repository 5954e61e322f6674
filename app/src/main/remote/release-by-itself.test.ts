import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { StandInPlatform } from '../../../test-support/platform.ts'
import { RemoteStation } from '../../../test-support/remote-station.ts'

const DESIRED = 'GET /api/v1/stations/me/desired'
const STATUS = 'POST /api/v1/stations/me/status'

let platform: StandInPlatform
let station: RemoteStation
let firstRelease: string

/** A station that is paired and has got its first release under the policy "auto". */
beforeEach(async () => {
  platform = await StandInPlatform.start()
  station = new RemoteStation(platform)
  await station.pair()
  await vi.waitFor(() => expect(station.client.state.lastPoll?.ok).toBe(true))
  firstRelease = publish('first')
  await poll()
  expect(installed()).toEqual(['first'])
})
afterEach(async () => {
  station.end()
  await platform.stop()
})

const publish = (kit: string, more = {}) =>
  platform.publish({ kit: Buffer.from(kit), version: kit, project: 'Pumps', ...more })
const poll = () => station.client.tick()
const release = () => station.client.state.release
const installed = () => station.installed.map(({ data }) => String(data))
const lastReport = () => platform.statuses.at(-1)?.state
const kitChanges = (change: object, undoesCorrection = false) => {
  station.verdict.stations = [{ site: 'North', path: 'sites/1.json', changes: [change], undoesCorrection }]
}

describe('a release installs without a question over', () => {
  test.each<[string, () => unknown]>([
    ['the one before it', () => {}],
    [
      'one that was installed before the network went away',
      () => platform.failNext(DESIRED, 503, undefined, 1),
    ],
    [
      'a project that was deployed by hand, which the platform has seen',
      () => {
        station.deployed = 'by-hand.zmproj'
      },
    ],
    [
      'a site file that it changes without undoing a correction',
      () => kitChanges({ name: 'plc', from: '10.0.0.1', to: '10.0.0.2' }),
    ],
    [
      'a variable that is named like the label of the station',
      () => {
        station.verdict.ownSite = 'North'
        kitChanges({ name: 'site', from: 'Hall 1', to: 'Hall 2' })
      },
    ],
    [
      'what an older version has noted',
      () => {
        const file = join(station.dataDir, 'remote.json')
        const { seen: _, ...record } = JSON.parse(readFileSync(file, 'utf8'))
        record.release.replaces = 'older.zmproj'
        writeFileSync(file, JSON.stringify(record))
        station.boot()
      },
    ],
  ])('%s', async (_case, happens) => {
    happens()
    await poll()
    publish('second', { site: 'North' })
    await poll()
    expect([release()?.state, installed()]).toEqual(['installed', ['first', 'second']])
  })
})

test('a release installs without a question after one that was installed while the platform was asked', async () => {
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  publish('second')
  await poll()
  const answer = platform.hold(DESIRED)
  const polling = poll()
  await vi.waitFor(() => expect(platform.requests.at(-1)!.path).toMatch('desired'))
  await station.client.installNow('engineer')
  answer()
  await polling
  station.policy = { remoteDeploy: 'auto', deployWindow: '' }
  publish('third')
  await poll()
  expect(installed()).toEqual(['first', 'second', 'third'])
})

describe('an engineer confirms a release over', () => {
  test.each<[string, RegExp, () => unknown]>([
    [
      'a project that was deployed while the network was away',
      /^Another deployment runs here/,
      async () => {
        platform.failNext(DESIRED, 503, undefined, 1)
        station.deployed = 'newer.zmproj'
        await poll()
      },
    ],
    [
      'a value that was corrected in the site file',
      /^The site file was changed here by hand/,
      () => kitChanges({ name: 'plc', from: '10.0.0.9', to: '10.0.0.1' }, true),
    ],
    [
      'a station of another name',
      /^This station is "South"/,
      () => {
        station.verdict.ownSite = 'South'
        kitChanges({ name: 'site', from: 'South', to: 'North' })
      },
    ],
  ])('%s', async (_case, message, happens) => {
    await happens()
    publish('second', { site: 'North' })
    await poll()
    await poll()
    expect([release()?.state, installed()]).toEqual(['awaiting-confirmation', ['first']])
    expect(release()?.message).toMatch(message)
    expect(lastReport()).toBe('awaiting-confirmation')
    await station.client.installNow('engineer')
    expect(installed()).toEqual(['first', 'second'])
  })

  test('a site file that was changed while the release waited for its window', async () => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    kitChanges({ name: 'plc', from: '10.0.0.1', to: '10.0.0.2' })
    publish('second', { site: 'North' })
    await poll()
    expect(release()?.state).toBe('scheduled')
    kitChanges({ name: 'plc', from: '10.0.0.9', to: '10.0.0.2' }, true)
    station.now = new Date('2026-10-11T23:00:00')
    await poll()
    expect([release()?.state, installed()]).toEqual(['awaiting-confirmation', ['first']])
  })

  test('another project, also where the two could not be compared at first', async () => {
    platform.failNext(DESIRED, 503)
    station.deployed = 'newer.zmproj'
    await poll()
    const { verdict } = station
    const verdicts = [() => Promise.reject(new Error('Other files are being inspected')), () => verdict]
    Object.defineProperty(station, 'verdict', { get: () => verdicts.shift()?.() ?? verdict })
    publish('second')
    await poll()
    expect(release()?.state).toBe('downloading')
    await poll()
    expect([release()?.state, installed()]).toEqual(['awaiting-confirmation', ['first']])
  })
})

describe('a release that is withdrawn', () => {
  test.each([
    ['window', 'in favour of none'],
    ['window', 'in favour of the one that runs'],
    ['confirm', 'in favour of none'],
  ] as const)('while it waits under "%s", %s, is dropped', async (remoteDeploy, inFavour) => {
    station.policy = { remoteDeploy, deployWindow: '22:00-02:00' }
    publish('faulty')
    await poll()
    platform.offer(inFavour === 'in favour of none' ? undefined : firstRelease)
    station.now = new Date('2026-10-11T23:00:00')
    await poll()
    expect([release(), installed()]).toEqual([undefined, ['first']])
    await expect(station.client.installNow('engineer')).rejects.toThrow('No release waiting')
  })

  test('during its download is not installed, but the one in its place', async () => {
    const releaseId = publish('faulty')
    const answer = platform.hold(`GET /files/${releaseId}`)
    const polling = poll()
    const isAsked = () => platform.requests.some(({ path }) => path === `/files/${releaseId}`)
    await vi.waitFor(() => expect(isAsked()).toBe(true))
    publish('mended')
    answer()
    await polling
    await poll()
    expect(installed()).toEqual(['first', 'mended'])
  })
})

test('a release that waits gets its passwords once the seal key is confirmed', async () => {
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  publish('second', { secrets: 'sealed' })
  await poll()
  expect(release()?.passwords).toBe('unchecked')
  platform.checkSealKey(true)
  await poll()
  expect([release()?.state, release()?.passwords]).toEqual(['awaiting-confirmation', 'sealed'])
  await station.client.installNow('engineer')
  expect(station.installed.at(-1)).toMatchObject({ secrets: 'sealed' })
})

describe('the platform learns the outcome', () => {
  test.each(['', ', also after a restart'])(
    'with the next answer where the network was away%s',
    async (when) => {
      station.installs.push(async () => platform.failNext(STATUS, 503))
      publish('second')
      await poll()
      expect([release()?.state, lastReport()]).toEqual(['installed', 'installing'])
      if (when) station.boot()
      await poll()
      await poll()
      expect(platform.statuses.slice(-2).map((status) => status?.state)).toEqual(['installing', 'installed'])
    },
  )

  test('of a last attempt that took the whole station down', async () => {
    publish('second')
    station.installs.push(() => new Promise(() => {}))
    void poll()
    await vi.waitFor(() => expect(installed()).toHaveLength(2))
    station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
    station.boot()
    await poll()
    const states = platform.statuses.slice(-3).map((status) => status?.state)
    expect(states).toEqual(['installing', 'failed', 'awaiting-confirmation'])
  })
})

test('a release can be installed again after the engine ended while "installing" was reported', async () => {
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  publish('second')
  await poll()
  const answer = platform.hold(STATUS)
  const installing = station.client.installNow('engineer')
  await vi.waitFor(() => expect(release()?.state).toBe('installing'))
  station.engineRuns = false
  answer()
  await expect(installing).rejects.toThrow('The install was interrupted')
  station.engineRuns = true
  await station.client.installNow('engineer')
  expect(installed()).toEqual(['first', 'second'])
})
