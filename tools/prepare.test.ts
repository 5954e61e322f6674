import { spawn, spawnSync } from 'node:child_process'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'

/** The machine's npm, which fetches the one that installs. */
const FETCHER = `#!/bin/sh
mkdir -p node_modules/npm/bin
cp "$INSTALLER" node_modules/npm/bin/npm-cli.js
`

/** Like npm, it empties node_modules first, fills it a while later and lists in the end what it holds. */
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

test('an installation waits for an interrupted one, and follows only where packages are missing', async () => {
  const clone = mkdtempSync(join(tmpdir(), 'clone-'))
  onTestFinished(() => rmSync(clone, { recursive: true }))
  mkdirSync(join(clone, 'tools'))
  for (const file of ['prepare.mjs', 'start-window.mjs'])
    copyFileSync(join(import.meta.dirname, file), join(clone, 'tools', file))
  writeFileSync(join(clone, 'package-lock.json'), '{}')
  writeFileSync(join(clone, 'npm'), FETCHER, { mode: 0o755 })
  writeFileSync(join(clone, 'installer.js'), INSTALLER)
  const env = {
    ...process.env,
    INSTALLER: join(clone, 'installer.js'),
    TMPDIR: clone,
    PATH: clone + delimiter + process.env.PATH,
  }
  const log = join(clone, 'log')
  const prepare = [join(clone, 'tools', 'prepare.mjs')]
  const prepareAgain = () => {
    expect(spawnSync(process.execPath, prepare, { env }).status).toBe(0)
    return readFileSync(log, 'utf8')
  }

  const interrupted = spawn(process.execPath, prepare, { env, stdio: 'ignore' })
  await vi.waitUntil(() => existsSync(log), { timeout: 30_000 })
  interrupted.kill('SIGKILL')
  expect(prepareAgain()).toBe('begins ends begins ends ')
  expect(prepareAgain()).toBe('begins ends begins ends ')
  rmSync(join(clone, 'node_modules', 'chart'), { recursive: true })
  expect(prepareAgain()).toBe('begins ends begins ends begins ends ')
})
