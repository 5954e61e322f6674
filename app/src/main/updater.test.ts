import { generateKeyPairSync } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { UpdateFeed } from '@zelmora/desktop'
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest'
import { StandInPlatform } from '../../test-support/platform.ts'
import type { UpdateMode, UpdateState } from '../shared/host-api.ts'
import { Updater } from './updater.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const NEW = Buffer.from('the new program')

let platform: StandInPlatform
let folder: string
let program: string
let updater: Updater
let feed: UpdateFeed
let shell: EventEmitter & { info: { packaged: boolean }; quit: Mock; relaunchAfterQuit: Mock }
let sent: string[]
let busy: boolean

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: new Date('2026-10-11T14:00:00') })
  platform = await StandInPlatform.start()
  platform.publishUpdate({ version: '1.1.0', file: NEW, key: privateKey })
  folder = mkdtempSync(join(tmpdir(), 'updater-test-'))
  program = join(folder, 'Runtime.AppImage')
  writeFileSync(program, 'the old program')
  sent = []
  busy = false
  shell = Object.assign(new EventEmitter(), {
    info: { packaged: true },
    quit: vi.fn(),
    relaunchAfterQuit: vi.fn(),
  })
  updater = create()
})
afterEach(async () => {
  apply('off')
  vi.useRealTimers()
  await platform.stop()
  rmSync(folder, { recursive: true, force: true })
})

function create(env: Record<string, string> = {}): Updater {
  feed = new UpdateFeed({
    currentVersion: '1.0.0',
    publicKeys: [publicKey.export({ type: 'spki', format: 'pem' }).toString()],
    folder: join(folder, 'updates'),
    program,
  })
  return new Updater({
    platform: shell as never,
    feed,
    log: () => {},
    send: (channel, payload) => {
      if (channel !== 'update:state') sent.push(`${channel} ${(payload as UpdateState).version}`)
    },
    isBusy: async () => busy,
    args: ['--kiosk'],
    platformUrl: platform.url,
    headers: { 'x-plant': 'north' },
    env,
  })
}

const apply = (install: UpdateMode, { window = '', updateUrl = '' } = {}) =>
  updater.apply({ update: { install, window }, updateUrl })
const state = (text: string) => vi.waitFor(() => expect(updater.state.state).toBe(text), 30_000)
const requests = () => platform.requests.length
const installed = () => readFileSync(program, 'utf8') === String(NEW)
const quitHeld = () => {
  const hold = vi.fn()
  shell.emit('before-quit', hold)
  return hold.mock.calls.length > 0
}

test('"onRestart" loads by itself and installs when the application ends', async () => {
  apply('onRestart')
  await state('downloaded')
  expect(updater.state).toMatchObject({ version: '1.1.0', percent: 100, policy: 'onRestart' })
  expect(updater.state.feed).toMatch(/\/api\/updates\/runtime\/stable\/linux\/(x64|arm64)$/)
  expect(sent).toEqual(['update:available 1.1.0', 'update:downloaded 1.1.0'])
  expect(platform.requests[0]!.headers).toMatchObject({ 'x-plant': 'north' })
  await updater.check()
  expect([updater.state.state, sent.length]).toEqual(['downloaded', 2])

  expect(quitHeld()).toBe(true)
  await vi.waitFor(() => expect(shell.quit).toHaveBeenCalled())
  expect([installed(), quitHeld(), shell.relaunchAfterQuit.mock.calls]).toEqual([true, false, []])
})

test('"notify" waits for an engineer at each step', async () => {
  apply('notify')
  await state('available')
  await updater.install()
  expect(shell.quit).not.toHaveBeenCalled()
  await updater.download()
  expect([updater.state.state, quitHeld(), installed()]).toEqual(['downloaded', false, false])
  await updater.install()
  expect(installed()).toBe(true)
  expect(shell.relaunchAfterQuit).toHaveBeenCalledWith(program, ['--kiosk'])
  expect(shell.quit).toHaveBeenCalled()
})

test('"window" waits for the window, and for a release that is being installed', async () => {
  apply('window', { window: '02:00-04:00' })
  await state('downloaded')
  vi.setSystemTime(new Date('2026-10-12T02:00:00'))
  busy = true
  const install = vi.spyOn(feed, 'install')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(install).not.toHaveBeenCalled()
  busy = false
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => expect(shell.relaunchAfterQuit).toHaveBeenCalled())
  expect(installed()).toBe(true)
})

test('a version that was taken back waits for an engineer', async () => {
  apply('onRestart')
  await state('downloaded')
  await updater.install()
  renameSync(`${program}.previous`, program)
  updater = create()
  apply('onRestart')
  await state('available')
  expect([updater.state.error, quitHeld()]).toEqual([expect.stringContaining('taken back'), false])
  await updater.download()
  expect([updater.state.state, quitHeld()]).toEqual(['downloaded', true])
})

test('"off" asks nobody, and leaves what was loaded before', async () => {
  apply('onRestart')
  await state('downloaded')
  const before = requests()
  apply('off')
  await vi.advanceTimersByTimeAsync(86_400_000)
  expect([updater.state.state, requests(), quitHeld()]).toEqual(['off', before, false])
})

test('only a change of policy or feed begins anew, and a mirror gets no headers of the platform', async () => {
  platform.publishUpdate({ version: '1.0.0', file: NEW, key: privateKey })
  apply('onRestart')
  await state('not-available')
  const before = requests()
  apply('onRestart')
  expect(updater.state.state).toBe('not-available')
  const mirror = await StandInPlatform.start()
  apply('onRestart', { updateUrl: `${mirror.url}/mirror` })
  await state('error')
  expect(updater.state.error).toBe('HTTP 404')
  expect([requests(), mirror.requests[0]!.headers['x-plant']]).toEqual([before, undefined])
  await mirror.stop()
})

test('a feed that the maker did not sign is an error, and nothing is loaded', async () => {
  platform.publishUpdate({ version: '1.1.0', file: NEW, key: generateKeyPairSync('ed25519').privateKey })
  apply('onRestart')
  await state('error')
  expect(updater.state.error).toMatch('not signed')
  expect(platform.requests.filter(({ path }) => path.endsWith('.AppImage'))).toEqual([])
  expect(quitHeld()).toBe(false)
})

test('updates are disabled with their reason', () => {
  updater = create({ ZM_DISABLE_UPDATES: '1' })
  apply('onRestart')
  expect(updater.state).toMatchObject({ state: 'disabled', error: 'disabled by ZM_DISABLE_UPDATES' })
  shell.info = { packaged: false }
  updater = create()
  apply('off')
  expect(updater.state).toMatchObject({ state: 'disabled', error: 'development build' })
  expect(requests()).toBe(0)
})
