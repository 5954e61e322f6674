import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { StandInPlatform } from '../../../test-support/platform.ts'
import { RemoteStation } from '../../../test-support/remote-station.ts'
import { pairLink } from './remote-client.ts'
import { RemoteRecord } from './remote-record.ts'
import { StoredKit } from './stored-kit.ts'

const DESIRED = 'GET /api/v1/stations/me/desired'
const PAIR_POLL = 'POST /api/v1/stations/pair/poll'

let platform: StandInPlatform
let station: RemoteStation

beforeEach(async () => {
  platform = await StandInPlatform.start()
  station = new RemoteStation(platform)
})
afterEach(async () => {
  vi.useRealTimers()
  // Spies on `setTimeout` and on the prototype of `StoredKit` are shared by the whole process and
  // would otherwise reach into the next test.
  vi.restoreAllMocks()
  station.end()
  await platform.stop()
})

/**
 * While timers are faked, each check of `vi.waitFor` also moves the fake clock on by the interval,
 * so waiting is what makes the client's timeouts fire.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000, interval: 100 })
const sent = (request: string) =>
  platform.requests.filter(({ method, path }) => `${method} ${path}` === request)
/**
 * Reads the file and not the client's state, to see what a restart would find.
 */
const stored = () => JSON.parse(readFileSync(join(station.dataDir, 'remote.json'), 'utf8'))
/**
 * A poll that runs already makes `tick` skip its own for the same pairing, so tests let the first
 * one finish before they call `tick`.
 */
const polled = () => eventually(() => expect(station.client.state.lastPoll?.ok).toBe(true))

/** Runs the client's timers as fast as they come. */
function hurry(): void {
  // Only these two are faked: `Date` stays real, and so does the network traffic with the
  // platform.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
}

test('a code that its owner confirms pairs the station, which then asks at once', async () => {
  hurry()
  await station.client.pairStart()
  const { pairing } = station.client.state
  expect(pairing).toMatchObject({ userCode: 'ABCD-1234', expiresAt: expect.stringContaining('T') })
  expect(pairLink(station.client.state)).toBe(`${platform.url}/pair?code=ABCD-1234`)
  // This answer must not end the pairing, so the client has to ask at least once more before the
  // code is confirmed.
  platform.failNext(PAIR_POLL, 428)
  await eventually(() => expect(sent(PAIR_POLL).length).toBeGreaterThan(1))
  platform.confirm('ABCD-1234')
  await polled()
  expect(station.client.state).toMatchObject({
    paired: true,
    stationId: 'station-1',
    name: 'panel-7',
    tokenStorage: 'os-keychain',
    pairing: undefined,
  })
  // A new pairing has no answer to compare with; sending an old `etag` could bring "unchanged" in
  // place of the release.
  expect(sent(DESIRED)[0]!.headers).not.toHaveProperty('if-none-match')
  expect(sent('POST /api/v1/stations/pair/start')[0]).toMatchObject({
    headers: { 'x-plant': 'north' },
    body: { name: 'panel-7', os: 'linux', sealKey: 'seal-key' },
  })
  await expect(station.client.pairStart()).rejects.toThrow('Already paired')
  expect(() => station.client.setServer('https://other.example')).toThrow('Unpair first')
})

test('a code that is refused ends the pairing with the reason', async () => {
  hurry()
  await station.client.pairStart()
  platform.deny('ABCD-1234')
  await eventually(() => expect(station.client.state.lastPoll?.error).toBe('Pairing: Pairing refused'))
  expect(station.client.state.pairing).toBeUndefined()
  expect(station.log).toContain('warn remote publish: pairing refused (Pairing refused)')
  // A new code clears the refusal of the last one, so the old error does not stand beside it.
  await station.client.pairStart()
  expect(station.client.state.lastPoll).toBeUndefined()
})

test('a platform that falls silent while a code waits is asked again', async () => {
  station.boot({ requestLimitMs: 200 })
  hurry()
  const answer = platform.hold(PAIR_POLL)
  await station.client.pairStart()
  // A timeout is no `PlatformRefusal`, so the loop logs it, waits and asks again with the same
  // device code.
  await eventually(() => expect(station.log.join()).toMatch('pairing poll failed'))
  answer()
  platform.confirm('ABCD-1234')
  await eventually(() => expect(station.client.state.paired).toBe(true))
})

test('a confirmation that comes after "Cancel" is given back', async () => {
  hurry()
  await station.client.pairStart()
  platform.confirm('ABCD-1234')
  // The code is confirmed before the request is held, so the late answer carries a real token that
  // the client has to hand back.
  const answer = platform.hold(PAIR_POLL)
  await eventually(() => expect(sent(PAIR_POLL)).toHaveLength(1))
  station.client.cancelPairing()
  answer()
  await eventually(() => expect(sent('DELETE /api/v1/stations/me')).toHaveLength(1))
  expect(station.client.state).toMatchObject({ paired: false, pairing: undefined })
})

test('a pairing that cannot be kept is given back and fails', async () => {
  station.keychain.locked = true
  await expect(station.pair()).rejects.toThrow('locked')
  // Encryption fails before the record is touched: the platform gets its token back and nothing of
  // the pairing is stored.
  expect(sent('DELETE /api/v1/stations/me')).toHaveLength(1)
  expect(station.client.state.paired).toBe(false)
})

test('an unknown key is refused with the words of the platform', async () => {
  await expect(station.client.pairWithKey('x')).rejects.toThrow('Pairing key not valid')
})

test('the period doubles with each failed poll up to five minutes, until one succeeds', async () => {
  await station.pair()
  await polled()
  hurry()
  // Without `start`, the client counts as stopped and `tick` would set no timer to measure.
  station.client.start()
  // Has to follow `hurry`, which replaces the global `setTimeout`; a spy set earlier would not see
  // the client's calls.
  const timer = vi.spyOn(globalThis, 'setTimeout')
  const nextPoll = async () => {
    timer.mockClear()
    await station.client.tick()
    // Scheduling is the last thing a tick does, so the last call holds the period even if the
    // request set a timeout of its own.
    return timer.mock.calls.at(-1)![1]
  }
  platform.failNext(DESIRED, 500, undefined, 4)
  // From 60,000 ms the period doubles to 120,000 and 240,000; the next step, 480,000, is cut to
  // 300,000 and stays there.
  expect([await nextPoll(), await nextPoll(), await nextPoll(), await nextPoll()]).toEqual([
    120_000, 240_000, 300_000, 300_000,
  ])
  expect(station.client.state.lastPoll).toMatchObject({ ok: false, error: 'HTTP 500' })
  expect(await nextPoll()).toBe(60_000)
})

test('a station that the platform no longer knows forgets its pairing, but not what it installed', async () => {
  station.client.setServer('https://old.example/path?query')
  await station.pair()
  await polled()
  const releaseId = platform.publish({ kit: Buffer.from('kit'), version: '1', project: 'Pumps' })
  await station.client.tick()
  platform.forgetStation()
  await station.client.tick()
  expect(station.client.state).toMatchObject({
    paired: false,
    lastPoll: { error: 'The platform no longer knows this station. Pair it again.' },
  })
  // The path and query of the server were dropped by `setServer`, and token, release and `etag`
  // are gone with the pairing.
  expect(stored()).toEqual({ serverUrl: 'https://old.example', installedReleaseId: releaseId })

  await station.pair()
  await polled()
  // Still one: pairing again must not install the same release a second time.
  expect(station.installed).toHaveLength(1)
})

test('a refusal of the old pairing does not touch the new one', async () => {
  await station.pair()
  await polled()
  const answer = platform.hold(DESIRED)
  const oldPoll = station.client.tick()
  await eventually(() => expect(sent(DESIRED)).toHaveLength(2))
  await station.client.unpair()
  await station.pair()
  // The first question came from pairing, the second is the held one, and the third belongs to the
  // new pairing. Only then is the old answer let go, so that it arrives while the new pairing is
  // in use.
  await eventually(() => expect(sent(DESIRED)).toHaveLength(3))
  answer()
  await oldPoll
  expect(station.client.state.paired).toBe(true)
})

test('a platform that does not answer holds nothing up for long', async () => {
  await station.pair()
  await polled()
  station.boot({ requestLimitMs: 50 })
  const answer = platform.hold('DELETE /api/v1/stations/me')
  // Has to return although the platform is still holding the request; only the limit of 50 ms ends
  // the wait.
  await station.client.unpair()
  expect(station.client.state.paired).toBe(false)
  answer()
})

test('the platform hears of the end of a pairing, also where a waiting kit cannot be deleted', async () => {
  await station.pair()
  await polled()
  // The spy sits on the prototype to reach the kit that the client holds itself. `unpair` still
  // tells the platform, as it does so in a `finally`.
  vi.spyOn(StoredKit.prototype, 'remove').mockRejectedValueOnce(new Error('EBUSY'))
  await expect(station.client.unpair()).rejects.toThrow('EBUSY')
  expect(sent('DELETE /api/v1/stations/me')).toHaveLength(1)
})

test('a locked keychain keeps the pairing until it opens', async () => {
  await station.pair()
  await polled()
  const { token } = stored()
  station.keychain.missing = true
  station.boot()
  await station.client.tick()
  await station.client.tick()
  expect(station.client.state.paired).toBe(false)
  // Two ticks failed to read the token, but the warning is given once per client.
  expect(station.log.filter((line) => line.includes('could not be decrypted'))).toHaveLength(1)
  expect(stored().token).toBe(token)
  station.keychain.missing = false
  // The same client recovers without a restart, because each tick tries to open the stored token
  // again.
  await station.client.tick()
  expect(station.client.state).toMatchObject({ paired: true, lastPoll: { ok: true } })
})

test('a token that was stored without a keychain is still read once there is one', async () => {
  station.keychain.missing = true
  await station.pair()
  await polled()
  station.keychain.missing = false
  station.boot()
  await station.client.tick()
  // The stored `tokenKind` decides how the token is read, not the keychain that is present now.
  expect(station.client.state).toMatchObject({ paired: true, tokenStorage: 'file (0600)' })
})

test('a pairing that cannot be read for a while stays, whoever pairs meanwhile', () => {
  // Reading a folder fails, also for an administrator.
  const file = join(station.dataDir, 'remote.json')
  mkdirSync(file)
  const record = new RemoteRecord(
    station.dataDir,
    () => {},
    () => {},
  )
  // Unlike a damaged record, one that cannot be read stays in its place, and `startOver` throws
  // rather than replace it.
  expect(readdirSync(station.dataDir)).toContain('remote.json')
  expect(() => record.startOver({ token: 'new' })).toThrow('remote.json cannot be read')
  expect(record.data).toEqual({})
})

test('a damaged record is moved aside, not overwritten', () => {
  writeFileSync(join(station.dataDir, 'remote.json'), '{"token":')
  // Changing the server writes the record, which would destroy the broken text had it not been
  // moved aside first.
  station.boot().setServer('https://other.example')
  const kept = readdirSync(station.dataDir).find((name) => name.endsWith('.bak'))!
  expect(readFileSync(join(station.dataDir, kept), 'utf8')).toBe('{"token":')
})

test("what has the station's token or headers follows no redirect to a stranger", async () => {
  await station.pair()
  await polled()
  const stranger = await StandInPlatform.start()
  // Only the question for the release is redirected; the other requests go through to the
  // platform.
  const redirecting: typeof fetch = async (url, init) =>
    String(url).endsWith('/desired')
      ? new Response(null, { status: 302, headers: { location: `${stranger.url}/desired` } })
      : fetch(url, init)
  station.boot({ fetch: redirecting })
  await station.client.tick()
  expect(station.client.state.lastPoll?.error).toBe('HTTP 302')
  expect(stranger.requests).toEqual([])
  await stranger.stop()
})

test('only a web address is a server', () => {
  expect(() => station.client.setServer('ftp://x')).toThrow('Server must be an http(s) URL')
})

// A link is opened only if it parses, is http(s) and shares the server's origin. The first three
// rows each break one of these rules; the last keeps its query, which holds the code.
test.each([
  ['https://else.example/pair', undefined],
  ['javascript:alert(1)', undefined],
  ['no address', undefined],
  ['https://here.example/pair?code=1', 'https://here.example/pair?code=1'],
])('a pairing page at %s opens %s', (verifyUrlComplete, link) => {
  const pairing = { userCode: '', verifyUrl: '', expiresAt: '', verifyUrlComplete }
  expect(pairLink({ serverUrl: 'https://here.example', paired: false, pairing })).toBe(link)
})
