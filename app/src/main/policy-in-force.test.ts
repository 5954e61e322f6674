import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppWindow } from '@zelmora/desktop'
import type { HostCall } from '@zelmora/plugin-api'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { menuTemplate, PolicyInForce } from './policy-in-force.ts'

let dataDir: string
let log: string[]
let menus: unknown[]
let sent: string[]
let kioskWindow: boolean
let answers: Record<string, unknown>

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'policy-test-'))
  log = []
  menus = []
  sent = []
  kioskWindow = false
  answers = { stationState: { fresh: false } }
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

const window = {
  destroyed: false,
  isKiosk: () => kioskWindow,
  setKiosk: (on: boolean) => {
    kioskWindow = on
  },
  send: (channel: string) => sent.push(channel),
} as unknown as AppWindow

const project = (kiosk: boolean) => ({ project: { runtime: { kiosk: { enabled: kiosk } } }, site: {} })
const file = () => join(dataDir, 'runtime-policy.json')

function boot(cli = {}, onApplied: () => unknown = () => {}): PolicyInForce {
  return new PolicyInForce({
    dataDir,
    cli,
    platform: { setMenu: (menu) => menus.push(menu) },
    engine: {
      call: (async (method) => answers[method]) as HostCall,
      logLine: (level, message) => log.push(`${level} ${message}`),
    },
    window: () => window,
    menu: () => [],
    startAtLogin: async () => ({ applied: 'none', detail: 'test' }),
    onApplied,
  })
}

test('a project switches kiosk on and off, and the next start knows', async () => {
  const policy = boot()
  expect([policy.kiosk, policy.current.autoStart.detail]).toEqual([false, 'not applied yet'])
  answers.runtimePolicyInputs = project(true)
  await policy.refresh()
  expect([policy.kiosk, kioskWindow, menus, sent]).toEqual([true, true, [null], ['runtime:policy']])
  expect(log).toEqual([
    'info station policy: kiosk on (project), auto-start off (test), updates onRestart, remote deploy confirm',
  ])
  expect(boot().kiosk).toBe(true)

  utimesSync(file(), 1000, 1000)
  await policy.refresh()
  expect(log).toHaveLength(1)
  expect(statSync(file()).mtimeMs).toBe(1_000_000)
  answers.runtimePolicyInputs = project(false)
  await policy.refresh()
  expect([kioskWindow, menus.at(-1), boot().kiosk]).toEqual([false, [], false])
})

test('the command line wins over the project', async () => {
  const policy = boot({ kiosk: true })
  answers.runtimePolicyInputs = project(false)
  await policy.refresh()
  expect([policy.kiosk, policy.current.sources['kiosk.enabled']]).toEqual([true, 'cli'])
})

describe('a kiosk stays one', () => {
  beforeEach(async () => {
    answers.runtimePolicyInputs = project(true)
    await boot().refresh()
    log = []
  })

  test.each([
    ['without an answer of the engine', () => Promise.reject(new Error('no answer')), 'no answer'],
    ['when its project cannot be loaded', () => ({ site: {} }), 'no project is loaded'],
  ])('%s', async (_case, inputs, reason) => {
    const policy = boot()
    answers.runtimePolicyInputs = inputs()
    await policy.refresh()
    expect([policy.kiosk, boot().kiosk]).toEqual([true, true])
    expect(log).toEqual([`warn station policy not applied: ${reason}`])
  })

  test('while its site file, which made it one, is damaged', async () => {
    const policy = boot()
    answers.runtimePolicyInputs = { ...project(false), siteUnreadable: true }
    await policy.refresh()
    expect([policy.kiosk, boot().kiosk]).toEqual([true, true])
    expect(log).toEqual(['warn station policy not applied: the site file cannot be read'])
  })

  test('until the station is empty', async () => {
    const policy = boot()
    answers = { runtimePolicyInputs: { site: {} }, stationState: { fresh: true } }
    await policy.refresh()
    expect(policy.kiosk).toBe(false)
  })
})

test.each([
  ['', false],
  ['{"effective":{"os":"linux"}}', false],
  ['another system', false],
  ['whole', true],
])('a stored policy that is %j counts: %s', async (content, counts) => {
  answers.runtimePolicyInputs = project(true)
  await boot().refresh()
  const whole = readFileSync(file(), 'utf8')
  const texts: Record<string, string> = {
    whole,
    'another system': whole.replace(/"os":"\w+"/, '"os":"other"'),
  }
  writeFileSync(file(), texts[content] ?? content)
  expect(boot().kiosk).toBe(counts)
})

test('refreshes run one after the other, whatever fails in them', async () => {
  let running = 0
  const policy = boot({}, async () => {
    running += 1
    expect(running).toBe(1)
    await new Promise((resolve) => setTimeout(resolve, 5))
    running -= 1
    throw new Error('no updater')
  })
  answers.runtimePolicyInputs = project(true)
  await Promise.all([policy.refresh(), policy.refresh()])
  expect(log.filter((line) => line.endsWith('not applied: no updater'))).toHaveLength(2)
  expect(existsSync(file())).toBe(true)
})

test('only macOS has a menu item for the console', () => {
  const options = { appName: 'Panel', devTools: false, openConsole: () => {} }
  expect(menuTemplate({ ...options, platform: 'linux' })).toEqual([
    { label: 'View', submenu: [{ role: 'togglefullscreen' }] },
  ])
  const [application, view] = menuTemplate({ ...options, platform: 'darwin', devTools: true })
  expect(application!.submenu!.map(({ label }) => label).filter(Boolean)).toEqual(['Station console…'])
  expect(view!.submenu).toHaveLength(3)
})
