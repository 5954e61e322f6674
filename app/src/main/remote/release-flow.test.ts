/*
 * Drives a paired station against a platform that runs inside the test and checks what becomes of
 * a published release. A test sets the policy, the clock, the verdict or the queued install
 * outcomes, publishes a kit and calls `poll`, which awaits one tick of the client. The result is
 * then read from three sides: the client's own state, the status reports the platform received,
 * and the installs the station recorded. Platform and station are created anew for each test, so
 * the order of steps matters only within a test, where a change of policy, clock or project takes
 * effect at the next tick, boot or "Install now".
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { StandInPlatform } from '../../../test-support/platform.ts'
import { RemoteStation } from '../../../test-support/remote-station.ts'

const RELEASE = { version: '1.2.0', project: 'Pumps' }
const MISSING_KIT = 'The downloaded kit is missing; it will be fetched again'

let platform: StandInPlatform
let station: RemoteStation

// Pairing leads to a first poll without any call of `tick`. Waiting for its success keeps that
// poll from overlapping with the first one that a test starts itself.
beforeEach(async () => {
  platform = await StandInPlatform.start()
  station = new RemoteStation(platform)
  await station.pair()
  await vi.waitFor(() => expect(station.client.state.lastPoll?.ok).toBe(true))
})
// The station ends before the platform stops, so that its client is not left polling a server that
// is gone.
afterEach(async () => {
  station.end()
  await platform.stop()
})

/**
 * `more` is spread last and therefore wins over `RELEASE`; a test can even take the project away
 * with `project: undefined`.
 */
const publish = (kit = 'kit', more = {}) => platform.publish({ kit: Buffer.from(kit), ...RELEASE, ...more })
const poll = () => station.client.tick()
const release = () => station.client.state.release
const pollError = () => station.client.state.lastPoll?.error
/**
 * A report without a message keeps the colon and the space, which is why tests expect `installed:
 * ` with a blank at its end.
 */
const reports = () => platform.statuses.map((status) => `${status!.state}: ${status!.message}`)
/**
 * Counts kit requests under both paths a kit can come from. API calls do not match, so the length
 * tells how often a kit was fetched.
 */
const kitDownloads = () => platform.requests.filter(({ path }) => /^\/(files|storage)\//.test(path))
/**
 * The folder may not exist yet, which counts as no stored kit instead of making `readdirSync`
 * throw.
 */
const storedKits = () => {
  const folder = join(station.dataDir, 'remote-kits')
  return existsSync(folder) ? readdirSync(folder) : []
}
/**
 * Returns a function, so that the promise is rejected only when the install begins. A promise
 * rejected while it still sits in the queue would be an unhandled rejection.
 */
const failure = (message: string, code?: string) => () =>
  Promise.reject(Object.assign(new Error(message), { code }))

/** An installation that runs until it is told to end. */
function holdInstall(): () => void {
  // A placeholder for the type checker. The executor of a promise runs at once, so `end` is
  // already the resolver when it is returned.
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  station.installs.push(() => ended)
  return end
}
/**
 * `station.installed` grows when an installation begins, whatever its outcome: after four failures
 * and one that still runs, the count is 5.
 */
const installing = (count = 1) => vi.waitFor(() => expect(station.installed).toHaveLength(count))

describe('a verified release', () => {
  // No policy is set here, so the station's initial one applies. The second poll must change
  // nothing, because `isHandled` recognises the installed release id and site.
  test('installs by itself under "auto", once', async () => {
    const releaseId = publish('kit', { site: 'North' })
    await poll()
    await poll()
    expect(station.installed).toMatchObject([
      {
        data: Buffer.from('kit'),
        station: 'North',
        actor: 'remote (auto)',
        comment: 'remote release 1.2.0 for North',
        requireFresh: false,
      },
    ])
    expect(release()).toMatchObject({ state: 'installed', passwords: 'none', site: 'North' })
    expect(station.client.state.installedReleaseId).toBe(releaseId)
    expect(reports()).toEqual(['installing: ', 'installed: '])
    // The kit is deleted after the install; a station does not collect old ones.
    expect(storedKits()).toEqual([])
  })

  test('waits for an engineer under "confirm"', async () => {
    station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
    publish()
    await poll()
    expect(release()).toMatchObject({
      state: 'awaiting-confirmation',
      message: 'An engineer confirms the install on this station',
    })
    // The kit stays on disk while the release waits, since "Install now" installs from there and
    // does not download.
    expect(storedKits()).toHaveLength(1)
    await station.client.installNow('engineer')
    expect(station.installed[0]!.actor).toBe('engineer (station)')
    // An installed release is no longer among the states that `installNow` accepts, so a second
    // click cannot install it twice.
    await expect(station.client.installNow('engineer')).rejects.toThrow('No release waiting')
  })

  test('waits for its window', async () => {
    // This window crosses midnight: 23:00 lies inside it although 23:00 is later than its end,
    // 02:00.
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    publish()
    await poll()
    expect(release()).toMatchObject({ state: 'scheduled', message: 'Installs in 22:00-02:00' })
    // A poll outside the window leaves the release alone, because it is not due and its message
    // already names the window in force.
    await poll()
    station.now = new Date('2026-10-11T23:00:00')
    await poll()
    expect(station.installed.map(({ actor }) => actor)).toEqual(['remote (window 22:00-02:00)'])
    expect(reports()[0]).toBe('scheduled: window 22:00-02:00')
  })

  // A clock that has fallen back to 1970 may show 23:00, which looks like the window. `#isDue`
  // therefore also passes the time the kit was created. In the case "before", the time of receipt
  // is itself from 1970, so only `created` shows that the clock is wrong.
  test.each(['before', 'after'])('stays out of a window of 1970, %s it was received', async (when) => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    station.verdict.created = '2026-10-11T10:00:00Z'
    publish()
    if (when === 'after') await poll()
    station.now = new Date('1970-01-01T23:00:00')
    await poll()
    expect([release()?.state, station.installed]).toEqual(['scheduled', []])
    // With a plausible clock the same stored release becomes due, so the wrong time has only
    // delayed it.
    station.now = new Date('2026-10-11T23:00:00')
    await poll()
    expect(release()?.state).toBe('installed')
  })

  test('that was replaced before its window is never installed', async () => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    publish('faulty')
    await poll()
    publish('mended')
    // The status posts fail during the decisive poll. Even so, the old release has to be dropped
    // and the new one installed, in a single poll that already lies in the window.
    platform.failNext('POST /api/v1/stations/me/status', 500, undefined, 9)
    station.now = new Date('2026-10-11T23:00:00')
    await poll()
    expect(station.installed.map(({ data }) => String(data))).toEqual(['mended'])
  })

  test('installs in its window also while the platform is away', async () => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    publish()
    await poll()
    station.now = new Date('2026-10-11T23:00:00')
    // The kit is already stored, so the install needs nothing from the platform. The poll still
    // records its own error, which is why both are checked.
    platform.failNext('GET /api/v1/stations/me/desired', 503)
    await poll()
    expect(release()?.state).toBe('installed')
    expect(pollError()).toBe('HTTP 503')
  })
})

describe('a scheduled release', () => {
  // The order matters: the first poll happens with `five.zmproj` deployed, before the release
  // exists, so that the platform knows what the release will replace. The clock moves into the
  // window last and without a poll, which leaves the due poll to each test.
  beforeEach(async () => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    station.deployed = 'five.zmproj'
    await poll()
    publish()
    await poll()
    station.now = new Date('2026-10-11T23:00:00')
  })

  test('waits for a confirmation where another project was deployed meanwhile', async () => {
    station.deployed = 'six.zmproj'
    const changes = [{ name: 'timezone', to: 'Europe/Tallinn' }]
    // An entry whose site is null belongs to a release published without a site. Its `changes`
    // become the `siteValues` an engineer sees; a list without a matching entry would have the
    // release refused.
    station.verdict.stations = [{ site: null, path: 'sites/1.json', changes }]
    await poll()
    await poll()
    expect(station.installed).toEqual([])
    expect(release()).toMatchObject({ state: 'awaiting-confirmation', siteValues: changes })
    expect(release()?.message).toMatch(/^Another deployment runs here/)

    // The last look at the release compared it with `six.zmproj`. With `seven.zmproj` the first
    // click installs nothing, looks anew and throws, so that the engineer can see the new
    // differences. The second click finds the project that was looked at and installs.
    station.deployed = 'seven.zmproj'
    await expect(station.client.installNow('engineer')).rejects.toThrow('Another deployment runs here')
    await station.client.installNow('engineer')
    expect(release()?.state).toBe('installed')
  })

  // All three start at 23:00 with a release scheduled for 22:00-02:00. "confirm" takes it out of
  // the schedule, a window of 03:00-04:00 only renews the message, and "auto" installs at once,
  // whatever the window says.
  test.each([
    ['confirm', '22:00-02:00', 'awaiting-confirmation', 'An engineer confirms the install on this station'],
    ['window', '03:00-04:00', 'scheduled', 'Installs in 03:00-04:00'],
    ['auto', '03:00-04:00', 'installed', undefined],
  ] as const)(
    'follows the policy "%s" in %s once that is in force',
    async (remoteDeploy, deployWindow, state, message) => {
      station.policy = { remoteDeploy, deployWindow }
      await poll()
      expect([release()?.state, release()?.message]).toEqual([state, message])
    },
  )
})

test('a release that fails in its window is tried again there', async () => {
  station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
  publish()
  await poll()
  // The failure is used up by the first poll in the window. One failure is below the limit of
  // three, so the next poll takes the release up again.
  station.installs.push(failure('A deploy is already running', 'busy'))
  station.now = new Date('2026-10-11T23:00:00')
  await poll()
  expect(release()?.state).toBe('failed')
  await poll()
  expect(release()?.state).toBe('installed')
})

test('a release that fails because an engineer deploys does not replace what the engineer has deployed', async () => {
  station.deployed = 'five.zmproj'
  station.installs.push(failure('A deploy is already running', 'busy'))
  publish()
  await poll()
  // A retry keeps the `replaces` value of the first attempt where there is one, rather than taking
  // what the platform sees by then. Otherwise the engineer's own deployment would pass as the
  // known one and be overwritten.
  station.deployed = 'six.zmproj'
  await poll()
  expect([release()?.state, station.deployed]).toEqual(['awaiting-confirmation', 'six.zmproj'])
})

test('a project that is deployed during the download is not replaced by itself', async () => {
  station.deployed = 'five.zmproj'
  const releaseId = publish()
  const answer = platform.hold(`GET /files/${releaseId}`)
  const polling = poll()
  // Waits until the download request has arrived, so that the project changes while the download
  // is under way and not before it.
  await vi.waitFor(() => expect(kitDownloads()).toHaveLength(1))
  station.deployed = 'six.zmproj'
  answer()
  await polling
  expect([release()?.state, station.installed]).toEqual(['awaiting-confirmation', []])
})

test('an installed release is told as installed, also where nothing can be written or cleared up', async () => {
  const away = `${station.dataDir}-away`
  // The install itself succeeds, but a plain file now stands where the data folder was, so neither
  // saving the record nor clearing up the kit can work. That must not turn a finished install into
  // a failure or a poll error.
  station.installs.push(async () => {
    renameSync(station.dataDir, away)
    writeFileSync(station.dataDir, 'no folder')
  })
  publish()
  await poll()
  expect([release()?.state, reports().at(-1), pollError()]).toEqual(['installed', 'installed: ', undefined])
  rmSync(station.dataDir)
  renameSync(away, station.dataDir)
  // The folder that came back holds what was written before the install ended. This poll comes
  // before the boot because a boot reads the record from disk, where `installed` must stand by
  // then, or the release would be installed a second time.
  await poll()
  station.boot()
  await poll()
  expect([release()?.state, station.installed.length]).toEqual(['installed', 1])
})

test('a release whose passwords the locked keychain cannot take waits for "Install now"', async () => {
  const reason = 'The keychain of this machine cannot be used'
  // The code `secrets_unavailable` leads to `failed` instead of `refused`. A refused release is
  // finished, while this one can still be installed once the keychain is open.
  station.verdict.secrets = { ok: false, code: 'secrets_unavailable', reason }
  platform.checkSealKey(true)
  publish('kit', { secrets: 'sealed', project: undefined })
  await poll()
  await poll()
  expect([release()?.state, release()?.message, kitDownloads().length]).toEqual(['failed', reason, 1])
  // `installNow` installs the stored kit without inspecting it first, so the earlier verdict does
  // not block it and the sealed passwords are handed over.
  await station.client.installNow('engineer')
  expect(station.installed).toMatchObject([{ secrets: 'sealed' }])
})

test('a station that lost its project gets its release again, one that only waits for it does not', async () => {
  publish()
  await poll()
  expect(release()?.state).toBe('installed')
  // Being fresh is not enough to get the release again; what counts is that no project is deployed
  // any more.
  station.fresh = true
  await poll()
  expect(station.installed).toHaveLength(1)

  station.deployed = undefined
  // An empty station installs by itself only with a confirmed seal key; without this the release
  // would wait for confirmation.
  platform.checkSealKey(true)
  await poll()
  station.fresh = false
  await poll()
  expect(station.installed).toMatchObject([{}, { actor: 'remote (first release)', requireFresh: true }])

  // The station is not fresh this time, as after restoring a backup with accounts but no project.
  // It is offered the release again, but the ordinary policy decides, here "confirm".
  station.deployed = undefined
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  await poll()
  expect([release()?.state, station.installed.length]).toEqual(['awaiting-confirmation', 2])
})

describe('on an empty station', () => {
  beforeEach(() => {
    station.fresh = true
  })

  test('the first release waits until the seal key is confirmed', async () => {
    publish()
    await poll()
    expect(release()).toMatchObject({ state: 'awaiting-confirmation', firstRelease: true })
    expect(reports()).toEqual(['awaiting-confirmation: seal key not checked'])
    // As long as the key is unconfirmed, the waiting release counts as handled and is not fetched
    // again. Once the platform says that the station is checked, `isHandled` answers false and the
    // release is received anew and installed.
    await poll()
    expect(kitDownloads()).toHaveLength(1)
    platform.checkSealKey(true)
    await poll()
    expect(station.installed).toMatchObject([{ actor: 'remote (first release)', requireFresh: true }])
  })

  test('"Install now" follows the policy when somebody was faster', async () => {
    publish()
    await poll()
    station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
    // The station stops being empty between the click and the install. That is no failed
    // installation: the release is looked at again and waits, and the platform gets no `failed`
    // report.
    station.installs.push(failure('no longer empty', 'not_fresh'))
    await station.client.installNow('first-use')
    expect(station.installed[0]).toMatchObject({ actor: 'first-use (station)', requireFresh: true })
    expect(release()).toMatchObject({ state: 'awaiting-confirmation' })
    expect(reports().some((report) => report.startsWith('failed'))).toBe(false)
  })
})

describe('a release is refused', () => {
  // The rows follow the order of the checks in `#decide`: signature, station, passwords. A verdict
  // without a reason gets a general text, and an empty `stations` list skips the station check, so
  // that the last two rows get as far as the passwords.
  test.each([
    ['that the engine cannot verify', { ok: false, reason: 'Bad signature' }, 'Bad signature'],
    ['of unknown fault', { ok: false }, 'Kit could not be verified'],
    [
      'for another station',
      { ok: true, stations: [{ site: 'South', path: 'sites/1.json' }] },
      'Station North is not in this kit',
    ],
    [
      'whose passwords are for another station',
      { ok: true, stations: [], secrets: { ok: false, reason: 'Sealed to another station' } },
      'Sealed to another station',
    ],
    [
      'whose passwords only a code opens',
      { ok: true, stations: [], secrets: { ok: true, unlock: 'code' } },
      'the connection passwords do not open on this station',
    ],
  ])('%s', async (_case, verdict, message) => {
    station.verdict = verdict
    publish('kit', { site: 'North' })
    await poll()
    expect([release()?.state, release()?.message, pollError()]).toEqual(['refused', message, undefined])
    expect(reports()).toHaveLength(1)
    // A refusal is final for this kit: the next poll neither downloads nor reports it again. It is
    // no poll error either, since the poll itself worked.
    await poll()
    expect(kitDownloads()).toHaveLength(1)
  })

  test.each([
    ['other', 'kit'],
    ['longer than the release says', 'more'],
  ])('whose kit is %s', async (_case, kit) => {
    const original = Buffer.from('kit')
    const published = { kit: original, ...RELEASE }
    platform.publish(published)
    // Only the answer under `/files/` is exchanged; everything else still goes to the platform.
    // The release thus promises the 3 bytes of `kit`, while 4 (`kit!`) or 5 (`more!`) arrive. A
    // wrong length and a wrong hash end in the same message.
    const downloads = platform.fetch
    station.boot({
      fetch: async (url, init) =>
        String(url).includes('/files/') ? new Response(`${kit}!`) : downloads(url, init),
    })
    await poll()
    expect(release()).toMatchObject({
      state: 'refused',
      message: 'Downloaded kit does not match the release (hash)',
    })
    expect(reports()).toEqual(['refused: kit hash mismatch'])
  })
})

describe('a kit comes', () => {
  test('from a storage host, which learns nothing of the station', async () => {
    platform.linkKind('https')
    publish()
    await poll()
    expect(release()?.state).toBe('installed')
    const [download] = kitDownloads()
    // The link leads to another host here, so the request must not carry the token or the name of
    // the plant.
    expect(download!.headers).not.toHaveProperty('authorization')
    expect(download!.headers).not.toHaveProperty('x-plant')
  })

  test('from the platform itself with the token', async () => {
    publish()
    await poll()
    expect(kitDownloads()[0]!.headers).toMatchObject({ 'x-plant': 'north' })
    expect(release()?.state).toBe('installed')
  })

  test.each([
    ['http', 'kit link failed (not an https URL)'],
    ['missing', 'kit link failed (no URL)'],
  ] as const)('from no link of the kind "%s"', async (kind, message) => {
    platform.linkKind(kind)
    publish()
    await poll()
    // A bad link leaves the release in `downloading`, which `isHandled` never takes as done. The
    // next poll therefore tries again and succeeds with a usable link.
    expect([release()?.state, pollError()]).toEqual(['downloading', message])
    platform.linkKind('path')
    await poll()
    expect(release()?.state).toBe('installed')
  })

  test('not from a release that has to be built again', async () => {
    const releaseId = publish()
    platform.failNext(`GET /api/v1/releases/${releaseId}/kit`, 410)
    await poll()
    // The status 410 gets a hint of its own, because polling again does not help until the release
    // has been built anew.
    expect(pollError()).toBe('kit link failed (HTTP 410: build this release again)')
  })
})

describe('connection passwords', () => {
  // The kit is installed in all three cases; only the passwords differ. With an unconfirmed key
  // they are left out and the message tells what to do. Where no message is given, the pattern
  // `/^$/` demands that there is none.
  test.each([
    ['that are sealed to it', 'sealed', true, 'sealed', undefined],
    ['that are none after all', '', true, 'none', undefined],
    ['for an unconfirmed seal key', 'sealed', false, 'unchecked', /confirm this station's seal key/],
  ])('%s', async (_case, secrets, isChecked, passwords, message) => {
    platform.checkSealKey(isChecked)
    publish('kit', { secrets })
    await poll()
    expect(release()).toMatchObject({ state: 'installed', passwords })
    expect(release()?.message ?? '').toMatch(message ?? /^$/)
    expect(station.installed[0]!.secrets).toBe(passwords === 'sealed' ? 'sealed' : undefined)
  })

  // A 409 for the absent seal key does not hold the release up; it installs. The other two answers
  // leave it in `downloading` for another try. The last body is 65,537 characters long, one more
  // than 64 KiB.
  test.each([
    [409, { error: 'no_seal_key' }, 'installed', undefined],
    [500, undefined, 'downloading', 'passwords download failed (HTTP 500)'],
    [200, 'x'.repeat(65_537), 'downloading', 'passwords file too large'],
  ])('answered with %i', async (status, body, state, message) => {
    const releaseId = publish('kit', { secrets: 'sealed' })
    platform.failNext(`GET /api/v1/releases/${releaseId}/secrets`, status, body)
    await poll()
    expect([release()?.state, pollError()]).toEqual([state, message])
  })
})

describe('an installation that fails', () => {
  test('is tried again, but takes the plant down three times at most', async () => {
    publish()
    // A `busy` engine does not touch the plant, so these two do not count. "No driver" is the
    // first counted failure and the stopped engine the second, which leaves one more attempt
    // before the limit of three.
    station.installs.push(failure('busy', 'busy'), failure('busy', 'busy'))
    station.installs.push(failure('No driver'), failure('stopped', 'engine_stopped'))
    for (let attempt = 0; attempt < 3; attempt += 1) await poll()
    expect(reports()).toContain('failed: No driver')
    await poll()
    expect(release()).toMatchObject({ state: 'failed', message: 'The install was interrupted' })

    // The last installation takes the whole station down.
    holdInstall()
    // This installation never ends, so its poll is not awaited. The boot that follows finds it
    // interrupted, which is the third counted failure.
    void poll()
    await installing(5)
    for (let start = 0; start < 3; start += 1) {
      station.boot()
      platform.checkSealKey(true)
      await poll()
    }
    expect(station.installed).toHaveLength(5)
    expect(release()).toMatchObject({ state: 'failed', message: 'The install was interrupted' })
    // The limit only stops installs that nobody asked for; an engineer can still start one.
    await station.client.installNow('engineer')
    expect(release()?.state).toBe('installed')
  })

  test('counts also while the engine still inspects the kit', async () => {
    const end = failure('stopped', 'engine_stopped')
    // Two inspections end the engine and the third never answers. The verdict is read once for
    // each inspection, so the number of calls tells how often the kit was inspected.
    const outcomes = [end, end, () => new Promise(() => {})]
    const inspected = vi.fn(() => outcomes.shift()?.())
    Object.defineProperty(station, 'verdict', { get: inspected })
    publish()
    await poll()
    await poll()
    // The last inspection takes the whole station down.
    void poll()
    await vi.waitFor(() => expect(inspected).toHaveBeenCalledTimes(3))
    station.boot()
    await poll()
    expect(inspected).toHaveBeenCalledTimes(3)
    expect(release()?.state).toBe('failed')
    // This works because the kit is stored before the engine sees it, and because "Install now"
    // needs no new inspection.
    await station.client.installNow('engineer')
    expect(release()?.state).toBe('installed')
  })

  test('does not count because an engine ended after it had inspected the kit', async () => {
    let inspections = 0
    const { verdict } = station
    Object.defineProperty(station, 'verdict', {
      get() {
        inspections += 1
        // The engine is gone right after each of the first three inspections and stays up from the
        // fourth on. If those three counted as failures, the limit would be reached and the fourth
        // poll would do nothing. Instead the fourth meets a busy engine and the fifth installs,
        // hence 5 inspections.
        station.engineRuns = inspections > 3
        return verdict
      },
    })
    publish()
    for (let attempt = 0; attempt < 3; attempt += 1) {
      station.engineRuns = true
      await poll()
    }
    station.installs.push(failure('busy', 'busy'))
    station.engineRuns = true
    await poll()
    await poll()
    expect([inspections, release()?.state]).toEqual([5, 'installed'])
  })

  test('does not begin without an engine', async () => {
    station.policy = { remoteDeploy: 'window', deployWindow: '22:00-02:00' }
    publish()
    await poll()
    station.now = new Date('2026-10-11T23:00:00')
    station.engineRuns = false
    await poll()
    // Still `scheduled` and not `failed`: without an engine the attempt is not even begun, so the
    // release keeps its place and installs once the engine is back.
    expect(release()?.state).toBe('scheduled')
    station.engineRuns = true
    await poll()
    expect(release()?.state).toBe('installed')
  })

  test.each(['downloading', 'installing'])(
    'because the power went while %s is taken up again',
    async (state) => {
      publish()
      station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
      await poll()
      const file = join(station.dataDir, 'remote.json')
      const record = JSON.parse(readFileSync(file, 'utf8'))
      // Writes into the saved record the state that a power cut would leave behind, since a boot
      // takes it from there. Both states lead to a second download, and the policy "confirm" then
      // makes the release wait.
      record.release.state = state
      writeFileSync(file, JSON.stringify(record))
      station.boot()
      if (state === 'installing') expect(release()?.message).toBe('The install was interrupted')
      await poll()
      expect([release()?.state, kitDownloads().length]).toEqual(['awaiting-confirmation', 2])
    },
  )
})

test('a kit that was exchanged while it waited is fetched again', async () => {
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  publish()
  await poll()
  // The file keeps its name but not its content. "Install now" must notice this and install
  // nothing; the next poll fetches the kit afresh.
  writeFileSync(join(station.dataDir, 'remote-kits', storedKits()[0]!), 'other')
  await expect(station.client.installNow('engineer')).rejects.toThrow(MISSING_KIT)
  expect(station.installed).toEqual([])
  await poll()
  await station.client.installNow('engineer')
  expect(release()?.state).toBe('installed')
})

test('a release that comes while another installs waits for its end', async () => {
  station.policy = { remoteDeploy: 'confirm', deployWindow: '' }
  const first = publish('first')
  await poll()
  const end = holdInstall()
  const installed = station.client.installNow('engineer')
  await installing()
  publish('second')
  // A running installation cannot be stopped, so this poll leaves the record with the first
  // release. The second is received by the first poll after the end.
  await poll()
  expect(release()).toMatchObject({ releaseId: first, state: 'installing' })
  end()
  await installed
  expect(release()).toMatchObject({ releaseId: first, state: 'installed' })
  await poll()
  expect(release()).toMatchObject({ state: 'awaiting-confirmation' })
  await station.client.installNow('engineer')
  expect(station.installed.map(({ data }) => String(data))).toEqual(['first', 'second'])
})

test('unpairing ends a download, and nothing of it is installed', async () => {
  const releaseId = publish()
  const answer = platform.hold(`GET /files/${releaseId}`)
  const polling = poll()
  await vi.waitFor(() => expect(kitDownloads()).toHaveLength(1))
  // The pairing ends while the kit is still on its way. The answer that arrives afterwards must
  // not bring back a release, a stored file or an install.
  await station.client.unpair()
  answer()
  await polling
  expect([station.installed, release(), storedKits()]).toEqual([[], undefined, []])
})

test('unpairing while the engine works leaves nothing of the release', async () => {
  let answer = (_verdict: object) => {}
  const verdict = new Promise<object>((resolve) => {
    answer = resolve
  })
  // The good verdict is taken out before the property is replaced; afterwards `station.verdict`
  // would only give the pending promise.
  const { verdict: good } = station
  const inspected = vi.fn(() => verdict)
  Object.defineProperty(station, 'verdict', { get: inspected })
  publish()
  const polling = poll()
  await vi.waitFor(() => expect(inspected).toHaveBeenCalled())
  await station.client.unpair()
  // The engine approves the kit only after the unpairing. The kit was already stored by then, so
  // its file has to be gone as well.
  answer(good)
  await polling
  expect([station.installed, release(), storedKits()]).toEqual([[], undefined, []])
})
