/*
 * Checks how the start arguments and the environment become settings, which arguments outlive an
 * update, and in which folders a site file is looked for. The functions get all their input as
 * parameters, so the cases for Windows, Linux and macOS run on any system.
 */
import { expect, test } from 'vitest'
import { lastingArguments, readCommandLine, siteDirsFor } from './command-line.ts'

// An argument wins over `ZM_SITE`, but a bare `--site` at the end has no value and falls back to
// it. The path may itself contain `=`, as just the prefix is cut off, and `--sites` is a different
// argument.
test.each([
  [['--site=/a=b.json'], {}, '/a=b.json'],
  [['--site', '/a.json'], { ZM_SITE: '/env.json' }, '/a.json'],
  [['--site'], { ZM_SITE: '/env.json' }, '/env.json'],
  [[], { ZM_SITE: '/env.json' }, '/env.json'],
  [['--sites'], {}, undefined],
])('%j with %j names the site file %s', (argv, env, sitePath) => {
  expect(readCommandLine(['node', 'main.js', ...argv], env).sitePath).toBe(sitePath)
})

test('the program after an update neither waits for a login nor opens old files', () => {
  const args = ['--from-login', '--kiosk', 'pumps.zmdeploy', '--site', '/a.json', '--user-data-dir=/d']
  expect(lastingArguments(args)).toEqual(['--kiosk', '--site', '/a.json', '--user-data-dir=/d'])
})

test('kiosk is forced by the argument or exactly "1"', () => {
  const kiosk = (argv: string[], env: object) => readCommandLine(argv, env as Record<string, string>).kiosk
  expect([kiosk(['--kiosk'], {}), kiosk([], { ZM_KIOSK: '1' }), kiosk([], { ZM_KIOSK: 'true' })]).toEqual([
    true,
    true,
    false,
  ])
})

test('a site file may lie beside the program, but not where every update replaces it', () => {
  const windows = { platform: 'win32', packaged: true, execPath: 'C:\\Runtime\\app.exe' }
  expect(siteDirsFor({ ...windows, portableDir: 'D:\\stick' })).toEqual(['D:\\stick', 'C:\\Runtime'])
  const linux = { platform: 'linux', packaged: true, execPath: '/opt/runtime/app' }
  expect(siteDirsFor({ ...linux, appImage: '/home/op/Runtime.AppImage' })).toEqual([
    '/home/op',
    '/opt/runtime',
  ])
  // An empty `portableDir` counts as absent, and an unpackaged program has no installation folder
  // to offer.
  expect(siteDirsFor({ ...linux, packaged: false, portableDir: '' })).toEqual([])
  expect(siteDirsFor({ ...linux, platform: 'darwin' })).toEqual([])
})
