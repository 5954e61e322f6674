/*
 * Checks the two halves of the station policy: reading the runtime and console parts of a site
 * file, and merging the layers into the values in force. The merge cases look at the result
 * together with the layer named as the source of each value, and at the warnings about console
 * openers and kiosk exit. The parsing cases look at what is kept beside what is reported, since
 * one refused value must not cost its neighbours.
 */
import { expect, test } from 'vitest'
import type { ProjectProblem } from '../records/project-problem.ts'
import {
  LEAVES,
  parseSiteConsole,
  parseSiteRuntime,
  type RuntimePolicyInput,
  resolveRuntimePolicy,
  runtimeOsOf,
} from './station-policy.ts'

/**
 * The system is fixed to linux, so a `perOs.linux` part takes effect and a `perOs.windows` part
 * must not.
 */
const resolve = (input: Omit<RuntimePolicyInput, 'os'>) => resolveRuntimePolicy({ os: 'linux', ...input })

test('a station that nobody configured runs by the defaults', () => {
  const { effective, sources, warnings } = resolve({})
  expect(effective).toEqual({
    os: 'linux',
    kiosk: { enabled: false, exitGesture: 'both', allowExitWithoutEngineer: false },
    autoStart: { enabled: false, delaySec: 0 },
    update: { install: 'onRestart', window: '02:00-04:00' },
    remoteDeploy: 'confirm',
    deployWindow: '02:00-04:00',
    console: { hotkey: 'Ctrl+Alt+Shift+F10', gesture: true },
    openers: { hotkey: 'Ctrl+Alt+Shift+F10', gesture: true },
  })
  // An empty update address is left out of the result, yet `sources` still has an entry for it.
  expect(effective).not.toHaveProperty('updateUrl')
  expect(sources).toEqual(Object.fromEntries(LEAVES.map((leaf) => [leaf, 'default'])))
  expect(warnings).toEqual([])
})

test('each layer wins over the ones before it', () => {
  const project = {
    runtime: {
      kiosk: { enabled: true, exitGesture: 'hotkey' as const },
      autoStart: { enabled: true, delaySec: 5 },
      remoteDeploy: 'auto' as const,
      perOs: {
        linux: { autoStart: { delaySec: 10 }, remoteDeploy: 'window' as const },
        windows: { kiosk: { enabled: false } },
      },
    },
    console: { hotkey: 'F9', gesture: true },
  }
  // Traced through the layers: `kiosk.enabled` goes true, false, then true from the command line;
  // `remoteDeploy` goes auto, window, confirm; `delaySec` goes 5, then 10, and the site leaves it
  // alone.
  const site = {
    runtime: {
      kiosk: { enabled: false },
      update: { window: '01:00-02:00' },
      remoteDeploy: 'confirm' as const,
    },
    console: { gesture: false },
  }
  const { effective, sources } = resolve({ project, site, cli: { kiosk: true, updateUrl: 'http://mirror' } })
  expect(effective).toMatchObject({
    kiosk: { enabled: true, exitGesture: 'hotkey' },
    autoStart: { enabled: true, delaySec: 10 },
    remoteDeploy: 'confirm',
    deployWindow: '01:00-02:00',
    updateUrl: 'http://mirror',
    console: { hotkey: 'F9', gesture: false },
  })
  // No layer sets `deployWindow`, so it takes both its value and its source from `update.window`.
  expect(sources).toMatchObject({
    'kiosk.enabled': 'cli',
    'kiosk.exitGesture': 'project',
    'autoStart.delaySec': 'project.perOs',
    'update.window': 'site',
    deployWindow: 'site',
    remoteDeploy: 'site',
    updateUrl: 'cli',
    'console.hotkey': 'project',
    'console.gesture': 'site',
  })
  // On the command line `false` and an empty address count as not given, so the site's value
  // stands again.
  expect(resolve({ project, site, cli: { kiosk: false, updateUrl: '' } }).sources['kiosk.enabled']).toBe(
    'site',
  )
})

const noOpener = (gesture: string, off: string) =>
  `No console opener left (exit gesture "${gesture}" with the ${off} off); the hotkey stays active`

// Columns: kiosk on, exit gesture, console settings, expected openers, warnings. In the second row
// corner5 rules out the hotkey and the gesture is off, so F9 is brought back. In the third the
// blank hotkey trims to nothing and the built-in one steps in. In the last the kiosk is off, so
// corner5 restricts nothing.
test.each([
  [true, 'corner5' as const, { gesture: true }, { hotkey: null, gesture: true }, []],
  [
    true,
    'corner5' as const,
    { gesture: false },
    { hotkey: 'F9', gesture: false },
    [noOpener('corner5', 'corner gesture')],
  ],
  [
    true,
    'hotkey' as const,
    { hotkey: ' ' },
    { hotkey: 'Ctrl+Alt+Shift+F10', gesture: false },
    [noOpener('hotkey', 'hotkey')],
  ],
  [true, 'both' as const, {}, { hotkey: 'F9', gesture: true }, []],
  [false, 'corner5' as const, {}, { hotkey: 'F9', gesture: true }, []],
])(
  'console openers with kiosk %s and exit gesture %s',
  (enabled, exitGesture, console, openers, warnings) => {
    // F9 comes first so that a row can replace it with its own hotkey.
    const site = { runtime: { kiosk: { enabled, exitGesture } }, console: { hotkey: 'F9', ...console } }
    expect(resolve({ site })).toMatchObject({ effective: { openers }, warnings })
  },
)

test('only a running kiosk warns about leaving it without an engineer', () => {
  const warningsOf = (enabled: boolean) =>
    resolve({ site: { runtime: { kiosk: { enabled, allowExitWithoutEngineer: true } } } }).warnings
  expect(warningsOf(false)).toEqual([])
  expect(warningsOf(true)).toEqual(['Kiosk exit without an engineer is allowed (commissioning only)'])
})

/**
 * The parser appends to the array it is handed, so the issues are read only after the call.
 */
function siteRuntime(raw: unknown) {
  const issues: ProjectProblem[] = []
  const kept = parseSiteRuntime(raw, issues)
  return { kept, issues: issues.map(({ severity, path, message }) => `${severity} ${path}: ${message}`) }
}

test('a site file keeps what reads and names the rest', () => {
  // `constructor` and `toString` must be reported as unknown keys, although plain objects inherit
  // both names. `autoStart` keeps `enabled` while its fractional delay is refused, and `update` is
  // dropped whole because it is no object.
  const { kept, issues } = siteRuntime({
    perOs: {},
    constructor: 1,
    kiosk: { enabled: 'yes', exitGesture: 'corner5', toString: 1 },
    autoStart: { enabled: true, delaySec: 1.5 },
    update: 'off',
    deployWindow: '2:00-4:00',
    remoteDeploy: null,
    updateUrl: 'https://mirror.plant/updates//',
  })
  expect(kept).toEqual({
    kiosk: { exitGesture: 'corner5' },
    autoStart: { enabled: true },
    updateUrl: 'https://mirror.plant/updates',
  })
  // Issues follow the order of the keys in the input.
  expect(issues).toEqual([
    'warning runtime.perOs: Unknown key "runtime.perOs" ignored (a site.json belongs to one machine: set the values directly)',
    'warning runtime.constructor: Unknown key "runtime.constructor" ignored',
    expect.stringMatching(
      /^error runtime\.kiosk\.enabled: runtime\.kiosk\.enabled: "yes" is not allowed \(.+\); using the project value$/,
    ),
    'warning runtime.kiosk.toString: Unknown key "runtime.kiosk.toString" ignored',
    expect.stringMatching(
      /: runtime\.autoStart\.delaySec: 1\.5 is not allowed \(.+\); using the project value$/,
    ),
    'error runtime.update: runtime.update must be an object',
    'error runtime.deployWindow: runtime.deployWindow: Use HH:MM-HH:MM, e.g. 02:00-04:00; using the project value',
    expect.stringMatching(/: runtime\.remoteDeploy: null is not allowed \(.+\); using the project value$/),
  ])
})

// In turn: a wrong protocol, no absolute address, no string, and no host. With nothing left to
// keep the result is undefined, not an empty object.
test.each(['ftp://mirror', '/updates', 5, 'https://'])('the update address %s is refused', (updateUrl) => {
  expect(siteRuntime({ updateUrl })).toEqual({
    kept: undefined,
    issues: [
      'error runtime.updateUrl: runtime.updateUrl must be an http(s) URL (LAN update mirror); ignored',
    ],
  })
})

test('a site file cannot take the console hotkey away', () => {
  const issues: ProjectProblem[] = []
  expect(parseSiteConsole({ hotkey: '', gesture: false, key: 1 }, issues)).toEqual({ gesture: false })
  // An empty hotkey is a string, so it fails a rule of the schema rather than its type, and the
  // message is the schema's own without the "is not allowed" wrapping.
  expect(issues).toMatchObject([
    { severity: 'error', path: 'console.hotkey', message: expect.not.stringContaining('is not allowed') },
    { severity: 'warning', message: 'Unknown key "console.key" ignored' },
  ])
  expect(parseSiteConsole([], [])).toBeUndefined()
})

// A platform without a name of its own in the policy, such as freebsd, counts as linux.
test('operating systems', () => {
  expect(['win32', 'darwin', 'linux', 'freebsd'].map(runtimeOsOf)).toEqual([
    'windows',
    'macos',
    'linux',
    'linux',
  ])
})
