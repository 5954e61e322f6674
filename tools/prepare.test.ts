/*
 * Runs prepare.mjs as a real child process in throwaway clones and judges it by its exit status,
 * its output and a log. One test kills an installation midway and reads from the order of `begins`
 * and `ends` whether the next one waited. The other lets a Python process hold a lock of apt-get,
 * and checks that prepare names the holder, waits and then goes on. Both get their clone and
 * environment from freshClone.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'

/** Plays the machine's npm, which fetches the one that installs. */
const FETCHER = `#!/bin/sh
mkdir -p node_modules/npm/bin
cp "$INSTALLER" node_modules/npm/bin/npm-cli.js
`

/**
 * Plays the installing npm. Like the real one, it first empties node_modules, fills it a while later, and lists at the
 * end what it holds.
 */
const INSTALLER = `
const { appendFileSync, mkdirSync, rmSync, writeFileSync } = require('node:fs')
appendFileSync('log', 'begins ')
rmSync('node_modules', { recursive: true, force: true })
setTimeout(() => {
  mkdirSync('node_modules/chart', { recursive: true })
  writeFileSync('node_modules/chart/package.json', '{}')
  writeFileSync('node_modules/.package-lock.json', '{ "packages": { "node_modules/chart": {} } }')
  appendFileSync('log', 'ends ')
}, 500)
`

/** A clone that nobody has prepared yet, with an npm that needs no network. */
function freshClone() {
  const clone = mkdtempSync(join(tmpdir(), 'clone-'))
  onTestFinished(() => rmSync(clone, { recursive: true }))
  mkdirSync(join(clone, 'tools'))
  for (const file of ['prepare.mjs', 'start-window.mjs'])
    copyFileSync(join(import.meta.dirname, file), join(clone, 'tools', file))
  writeFileSync(join(clone, 'package-lock.json'), '{}')
  writeFileSync(join(clone, 'npm'), FETCHER, { mode: 0o755 })
  writeFileSync(join(clone, 'installer.js'), INSTALLER)
  // The clone comes first in PATH, so `npm` means the script written above, which copies INSTALLER
  // to where prepare looks for the fetched npm.
  const env = {
    ...process.env,
    INSTALLER: join(clone, 'installer.js'),
    TMPDIR: clone,
    PATH: clone + delimiter + process.env.PATH,
  }
  return { clone, env, prepare: [join(clone, 'tools', 'prepare.mjs')] }
}

test('an installation waits for an interrupted one, and follows only where packages are missing', async () => {
  const { clone, env, prepare } = freshClone()
  const log = join(clone, 'log')
  const prepareAgain = () => {
    expect(spawnSync(process.execPath, prepare, { env }).status).toBe(0)
    return readFileSync(log, 'utf8')
  }

  const interrupted = spawn(process.execPath, prepare, { env, stdio: 'ignore' })
  // The log appears when the installer begins, so the kill falls into its pause of 500 ms. Only
  // prepare dies; the installer runs on and keeps the lock through its inherited input.
  await vi.waitUntil(() => existsSync(log), { timeout: 30_000 })
  interrupted.kill('SIGKILL')
  // The first pair is the orphan's, the second the new run's, since the killed one wrote no stamp.
  // Without the wait, two `begins` would stand side by side.
  expect(prepareAgain()).toBe('begins ends begins ends ')
  expect(prepareAgain()).toBe('begins ends begins ends ')
  // The stamp still matches the lock file, but the installed list names a folder whose
  // package.json is gone, so a third installation must follow.
  rmSync(join(clone, 'node_modules', 'chart'), { recursive: true })
  expect(prepareAgain()).toBe('begins ends begins ends begins ends ')
})

/** Holds a file as the package manager does, until the program's input ends. */
const HOLDER = `
import fcntl, sys
file = open(sys.argv[1], 'w')
fcntl.lockf(file, fcntl.LOCK_EX)
print('held', flush=True)
sys.stdin.read()
`

test.skipIf(!existsSync('/usr/bin/apt-get')).each(['state/lists/lock', 'dpkg/lock-frontend'])(
  'system packages wait while the machine updates itself and holds %s',
  async (lock) => {
    const { clone, env, prepare } = freshClone()
    // This runs the real package manager, on a system of its own that has nothing installed and knows no package.
    for (const folder of ['state/lists/partial', 'cache/archives/partial', 'dpkg', 'etc', 'bin'])
      mkdirSync(join(clone, folder), { recursive: true })
    writeFileSync(join(clone, 'dpkg', 'status'), '')
    const settings = { State: 'state', 'State::status': 'dpkg/status', Cache: 'cache', Etc: 'etc' }
    const lines = Object.entries(settings).map(([name, path]) => `Dir::${name} "${join(clone, path)}";`)
    writeFileSync(join(clone, 'apt.conf'), lines.join('\n'))
    // PATH will lead to these tools only, so socat counts as missing even where the machine has
    // it.
    for (const tool of ['apt-get', 'cp', 'env', 'flock', 'mkdir', 'sh', 'sleep'])
      symlinkSync(join('/usr/bin', tool), join(clone, 'bin', tool))
    // Drops the `-n` that prepare passes and runs the rest as the same user.
    writeFileSync(join(clone, 'bin', 'sudo'), '#!/bin/sh\nshift\nexec "$@"\n', { mode: 0o755 })

    const holder = spawn('python3', ['-c', HOLDER, join(clone, lock)], { stdio: ['pipe', 'pipe', 'inherit'] })
    // Without this wait, apt-get could take the lock before the holder does.
    await once(holder.stdout, 'data')
    const child = spawn(process.execPath, [...prepare, '--for-tests'], {
      env: {
        ...env,
        APT_CONFIG: join(clone, 'apt.conf'),
        PATH: [clone, join(clone, 'bin')].join(delimiter),
        CI: '',
      },
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data))
    const ended = once(child, 'close')
    const waiting = `Waiting for another installation to end ... (process ${holder.pid} (python3))`
    await vi.waitUntil(() => output.includes(waiting), { timeout: 30_000 })
    holder.stdin.end()
    await ended
    // The attempts repeat every two seconds, but the wait is announced once.
    expect(output.match(/Waiting/g)).toHaveLength(1)
    expect(output).toContain('Unable to locate package socat')
    // Only the last attempt's error text is printed, so the refusals before it must not show.
    expect(output).not.toContain('lock')
  },
)
