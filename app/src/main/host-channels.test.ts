/*
 * Calls the handlers that `answerWindow` registers, by channel name, as a window would. The gates,
 * file dialogs, saving and the incoming slot are the real classes; the engine, the platform, the
 * remote link and the updates are fakes. The fakes read `asking`, `chosen` and `meanwhile` at the
 * moment of a call, so a test changes the user or the station simply by assigning to them. Effects
 * are logged in `done` in the order in which they happen, and everything is built anew before each
 * test.
 */
import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppWindow } from '@zelmora/desktop'
import type { HostCall } from '@zelmora/plugin-api'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { MemoryKeychain } from '../../test-support/remote-station.ts'
import type { RuntimeNotice } from '../shared/host-api.ts'
import { FileDialogs } from './file-dialogs.ts'
import { Gates } from './gates.ts'
import { answerWindow } from './host-channels.ts'
import { IncomingSlot } from './incoming-files.ts'
import type { PolicyInForce } from './policy-in-force.ts'
import { SaveFiles } from './save-files.ts'

const LOGIN = 'forbidden: an engineer login is required'

let dataDir: string
const quittable = (byAnyone: boolean) =>
  ({ effective: { kiosk: { allowExitWithoutEngineer: byAnyone } } }) as PolicyInForce['current']

/** The user who asks, and the station on which that happens. */
let asking: { kiosk: boolean; engineer: boolean; fresh: boolean; user?: string | undefined }
/**
 * The path that both fake dialogs answer; `null` means that the user cancelled.
 */
let chosen: string | null
/** What happens while a file dialog is open. */
let meanwhile: (end: AbortSignal) => unknown
let done: string[]
let incoming: IncomingSlot
let handlers: Map<string, (window: AppWindow, payload: unknown) => unknown>
let remote: Record<string, unknown>
let policy: { kiosk: boolean; current: PolicyInForce['current'] }

/**
 * The id must be 7, since the fake engine knows an engineer's session at that window alone.
 */
const window = { id: 7, send: (channel: string, { desc }: RuntimeNotice) => done.push(`${channel} ${desc}`) }
const ask = (channel: string, payload?: unknown) =>
  handlers.get(channel)!(window as unknown as AppWindow, payload)
/**
 * Makes a fake that logs its name and arguments, joined by spaces. An empty or undefined argument
 * still adds its space, hence `pairStart ` in the table below.
 */
const doing =
  (what: string, result?: unknown) =>
  async (...args: unknown[]) => {
    done.push([what, ...args].join(' '))
    return result
  }

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'channels-test-'))
  asking = { kiosk: false, engineer: false, fresh: false }
  chosen = null
  meanwhile = () => {}
  done = []
  handlers = new Map()
  incoming = new IncomingSlot()
  const engine = {
    dataDir,
    becomesReady: async () => true,
    sessionHas: async (id: number) => id === 7 && asking.engineer,
    call: (async (method) => {
      // The two questions that the gates ask are answered without a log entry. Any other method is
      // logged by name and answers `undefined`.
      if (method === 'stationState') return { fresh: asking.fresh }
      if (method === 'sessionPerms')
        return { user: asking.user, permissions: asking.engineer ? ['engineer'] : [] }
      done.push(method)
    }) as HostCall,
    logLine: () => {},
  }
  policy = {
    // A getter, because tests replace the whole `asking` object after the gates have been given
    // this policy.
    get kiosk() {
      return asking.kiosk
    },
    current: quittable(false),
  }
  // Answers `chosen` even after `end` was aborted, so a `null` after a sign-out must come from
  // `FileDialogs` and not from this fake.
  const choose = async (_window: AppWindow, _options: unknown, end: AbortSignal) => {
    await meanwhile(end)
    return chosen
  }
  const platform = {
    info: {},
    keychain: new MemoryKeychain(),
    handle: (channel: string, handler: never) => void handlers.set(channel, handler),
    chooseFile: choose,
    chooseSavePath: choose,
    printHtml: doing('print', Buffer.from('%PDF')),
    openExternal: doing('open'),
    quit: doing('quit'),
  }
  const pairing = { verifyUrlComplete: 'https://maker.example/pair' }
  remote = {
    // The keychain that holds the station's token is locked.
    state: { paired: false, stationId: 'panel-7', serverUrl: 'https://maker.example', pairing },
    pairStart: doing('pairStart'),
    cancelPairing: doing('cancelPairing'),
    pairWithKey: doing('pairWithKey'),
    unpair: doing('unpair'),
    setServer: doing('setServer'),
    tick: doing('tick'),
    installNow: doing('installNow'),
  }
  const gates = new Gates(engine, policy)
  const dialogs = new FileDialogs(platform as never, gates)
  answerWindow({
    engine,
    gates,
    dialogs,
    policy,
    incoming,
    remote,
    platform,
    files: new SaveFiles({ platform: platform as never, dialogs, dataDir, log: () => {} }),
    updates: { state: {}, check: doing('check'), download: doing('download'), install: doing('install') },
    version: '1.0.0',
    sitePath: undefined,
  } as unknown as Parameters<typeof answerWindow>[0])
})
afterEach(() => rmSync(dataDir, { recursive: true }))

// Each row gives the channel, the payload, the log entry expected for an engineer, and who else
// may ask. In the row for `remote:install`, `engineer` is the value that the gate returns for such
// a user.
test.each([
  ['remote:pair-start', { name: '' }, 'pairStart ', 'first use'],
  ['remote:pair-cancel', undefined, 'cancelPairing', 'first use'],
  ['remote:pair-key', { key: 'k', name: 'P' }, 'pairWithKey k P', 'first use'],
  ['remote:install', undefined, 'installNow engineer', 'first use'],
  ['remote:unpair', undefined, 'unpair', 'engineer'],
  ['remote:set-server', { url: 'u' }, 'setServer u', 'engineer'],
  ['remote:check', undefined, 'tick', 'engineer'],
  ['update:check', undefined, 'check', 'engineer'],
  ['update:download', undefined, 'download', 'engineer'],
  ['update:install', undefined, 'install', 'engineer'],
])('%s %j does "%s", for an engineer or else: %s', async (channel, payload, effect, who) => {
  await expect(ask(channel, payload)).rejects.toThrow(LOGIN)
  asking.fresh = true
  if (who === 'first use') await ask(channel, payload)
  else await expect(ask(channel, payload)).rejects.toThrow(LOGIN)
  asking = { ...asking, engineer: true }
  // Drops what the first use logged, so that the comparison covers the engineer's request alone.
  // The station is still fresh here, and being an engineer comes first.
  done = []
  await ask(channel, payload)
  expect(done).toEqual([effect])
})

test('the pairing page opens in a browser, on a kiosk only for an engineer', async () => {
  await expect(ask('remote:open-pair-link')).rejects.toThrow(LOGIN)
  // A fresh station passes the login check, so this refusal comes from the kiosk rule and has
  // another text.
  asking = { kiosk: true, engineer: false, fresh: true }
  await expect(ask('remote:open-pair-link')).rejects.toThrow('scan the QR code with a phone')
  asking.engineer = true
  await ask('remote:open-pair-link')
  expect(done).toEqual(['open https://maker.example/pair'])
  // The engineer still passes the gate; what is missing now is a running pairing with a link.
  remote.state = { serverUrl: 'https://maker.example' }
  await expect(ask('remote:open-pair-link')).rejects.toThrow('No pairing link to open')
})

describe('on a kiosk without an engineer', () => {
  // Runs after the outer `beforeEach`, which has just replaced `asking`.
  beforeEach(() => {
    asking.kiosk = true
  })

  test('no file is opened', async () => {
    for (const channel of ['pkg:open', 'pkg:open-secrets']) {
      await expect(ask(channel)).rejects.toThrow('file dialogs are disabled on this kiosk station')
    }
  })

  test('what is saved goes to the exports folder', async () => {
    // If a dialog were asked after all, the answer would be this path and not one in the exports
    // folder.
    chosen = '/never/asked'
    const exports = join(dataDir, 'exports')
    const content = Buffer.from('a;b').toString('base64')
    // The `../` is cut from the name, so the file cannot land outside the exports folder.
    expect(await ask('file:save', { name: '../trend.csv', content, base64: true })).toBe(
      join(exports, 'trend.csv'),
    )
    await ask('report:pdf', { name: '', html: '<p>' })
    await ask('report:pdf', { name: '', html: '<p>' })
    // An empty name becomes `report.pdf`, and the second report gets a number instead of replacing
    // the first. The space sorts before the dot, which puts the numbered one first.
    expect(readdirSync(exports).sort()).toEqual(['report (2).pdf', 'report.pdf', 'trend.csv'])
    expect(readFileSync(join(exports, 'trend.csv'), 'utf8')).toBe('a;b')
    expect(done).toContain('runtime:notice report (2).pdf')
  })

  test('a file from the system waits for a login', async () => {
    // With an empty slot the answer is `null`, not a refusal, even without an engineer.
    expect(await ask('pkg:take-incoming')).toBeNull()
    writeFileSync(join(dataDir, 'a.zmproj'), 'package')
    incoming.put(join(dataDir, 'a.zmproj'))
    await expect(ask('pkg:take-incoming')).rejects.toThrow('sign in as an engineer to open this file')
    asking.engineer = true
    // The refusal left the file in the slot, so it can be taken after the login, and then just
    // once.
    expect(await ask('pkg:take-incoming')).toEqual({ name: 'a.zmproj', data: Buffer.from('package') })
    expect(await ask('pkg:take-incoming')).toBeNull()
  })
})

test('off a kiosk, anyone saves where the dialog says, and nothing when it is cancelled', async () => {
  expect(await ask('report:pdf', { name: 'r.pdf', html: '<p>' })).toBeNull()
  // A cancelled dialog leaves no trace: nothing was printed and no notice was sent.
  expect(done).toEqual([])
  chosen = join(dataDir, 'chosen')
  expect(await ask('file:save', { name: 'a.txt', content: 'text' })).toBe(chosen)
  expect(readFileSync(chosen, 'utf8')).toBe('text')
})

test('what a full disk takes only in part leaves the older file, and no half export', async () => {
  // The originals are kept because the replacements call them for the partial write and `finally`
  // puts them back.
  const { writeFileSync: write } = fs
  const { writeFile } = promises
  const full = new Error('ENOSPC: no space left on device')
  chosen = join(dataDir, 'chosen.csv')
  write(chosen, 'old')
  // Both the synchronous and the promise version write two characters and then fail, as on a disk
  // that fills up midway.
  fs.writeFileSync = (file, _data, options) => {
    write(file, 'ha', options)
    throw full
  }
  promises.writeFile = async (file) => {
    await writeFile(file, 'ha')
    throw full
  }
  // Named imports from `node:fs` keep their old functions until this call. It is needed again
  // after the restore, or later tests would still write in part.
  syncBuiltinESMExports()
  try {
    const file = { name: 'a.csv', content: 'half' }
    await expect(ask('file:save', file)).rejects.toThrow('ENOSPC')
    // The same save now takes the other way, into the exports folder.
    asking.kiosk = true
    await expect(ask('file:save', file)).rejects.toThrow('ENOSPC')
  } finally {
    fs.writeFileSync = write
    promises.writeFile = writeFile
    syncBuiltinESMExports()
  }
  // The listing is recursive, so it would also show a temporary file or a half export. The
  // `exports` folder is there but empty.
  expect(readdirSync(dataDir, { recursive: true }).sort()).toEqual(['chosen.csv', 'exports'])
  expect(readFileSync(chosen, 'utf8')).toBe('old')
})

test('a file is replaced also in a folder that takes no new ones', async () => {
  const { writeFile } = promises
  chosen = join(dataDir, 'chosen.csv')
  writeFileSync(chosen, 'old')
  promises.writeFile = async (file, data) => {
    // Every path but the chosen one is refused, as in a folder whose files may be changed but
    // which takes no new ones. The save can then succeed only by writing into the file itself.
    if (file !== chosen) throw Object.assign(new Error('permission denied'), { code: 'EACCES' })
    await writeFile(file, data)
  }
  syncBuiltinESMExports()
  try {
    expect(await ask('file:save', { name: 'a.csv', content: 'new' })).toBe(chosen)
  } finally {
    promises.writeFile = writeFile
    syncBuiltinESMExports()
  }
  expect(readFileSync(chosen, 'utf8')).toBe('new')
})

describe('a file dialog of an engineer', () => {
  const eve = { engineer: true, fresh: false, user: 'eve' }
  const channels = ['pkg:open', 'pkg:open-secrets', 'file:open-csv', 'file:save', 'report:pdf']
  // One payload serves all five channels, with the fields for a text file and for a report
  // together.
  const payload = { name: 'a.csv', content: 'new', html: '<p>' }

  // Each case is merged over `asking` while the dialog is open. On a kiosk, losing the engineer's
  // right ends the dialog even if the user is still `eve`. Off a kiosk a dialog needs no sign-in,
  // so there it ends because the user changes from `eve` to nobody.
  test.each([
    ['signed out on a kiosk', { kiosk: true, engineer: false }],
    ['another engineer on a kiosk', { kiosk: true, engineer: true, user: 'fay' }],
    ['signed out off a kiosk', { kiosk: false, engineer: false, user: undefined }],
    ['no engineer any more', { kiosk: true, engineer: false, user: 'eve' }],
  ])('closes, and its answer is thrown away: %s', async (_, next) => {
    chosen = join(dataDir, 'chosen.csv')
    writeFileSync(chosen, 'old')
    for (const channel of channels) {
      asking = { ...eve, kiosk: next.kiosk }
      meanwhile = (end) => {
        asking = { ...asking, ...next }
        // For `file:save` the dialog stays open until it is aborted, which tests the check that
        // runs every second, so each case takes about that long. The other dialogs answer at once,
        // before that check has run, and test the one made after the choice.
        return channel === 'file:save' && new Promise((resolve) => end.addEventListener('abort', resolve))
      }
      // The second argument names the channel in the failure message, as the loop covers five.
      expect(await ask(channel, payload), channel).toBeNull()
    }
    expect(readFileSync(chosen, 'utf8')).toBe('old')
  })

  test('answers what the engineer chose', async () => {
    asking = { ...eve, kiosk: true }
    chosen = join(dataDir, 'chosen.csv')
    expect(await ask('file:save', payload)).toBe(chosen)
    // Reads back from the disk what the save just wrote, so `new` is the content of `payload`.
    expect(await ask('file:open-csv')).toEqual({ name: 'chosen.csv', data: Buffer.from('new') })
  })
})

test('an engineer ends the application, others only where the policy lets them', async () => {
  // The text for quitting begins with the general one, and `toThrow` looks for a part of the
  // message. The longer text is therefore needed to tell them apart.
  await expect(ask('app:quit')).rejects.toThrow(`${LOGIN} to close the Runtime`)
  // The gate reads `current` at each request, so a changed policy counts at once, without building
  // the gates again.
  policy.current = quittable(true)
  await ask('app:quit')
  expect(done).toEqual(['quit'])
})

test('a reset of the seal key unpairs, and asks the engine before it replaces anything', async () => {
  await expect(ask('seal:reset')).rejects.toThrow(LOGIN)
  asking.engineer = true
  await ask('seal:reset')
  // The order is the point: the pairing is ended first, then the engine is asked for
  // `stationIdentity`, and `resetSealKey` comes last.
  expect(done).toEqual(['unpair', 'stationIdentity', 'resetSealKey'])
  // The folder was empty at the start, so the key file was written by the reset, and nothing else
  // is left beside it.
  expect(readdirSync(dataDir)).toEqual(['data-key.json'])
})
