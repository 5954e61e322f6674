import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, expect, test } from 'vitest'
import { WebSocketClient } from '../../test-support/web-socket-client.ts'
import { CommandLine } from './command-line.ts'
import { exportDemo } from './export-demo.ts'

const START = fileURLToPath(new URL('../../../../tools/start.mjs', import.meta.url))
const folder = mkdtempSync(join(tmpdir(), 'zelmora-headless-'))
const running = new Set<ChildProcess>()

afterEach(() => {
  for (const child of running) child.kill('SIGKILL')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Runs `npm start` with these arguments, as a process of its own. */
function startStation(...args: string[]) {
  const child = spawn(process.execPath, [START, '--data', join(folder, 'station'), '--port', '0', ...args])
  running.add(child)
  const ended = once(child, 'close').then(([code]) => {
    running.delete(child)
    return code as number | null
  })
  const lines: string[] = []
  const address = new Promise<string>((resolve, reject) => {
    for (const stream of [child.stdout, child.stderr]) {
      createInterface(stream).on('line', (line) => {
        lines.push(line)
        const url = /^Zelmora engine listening on (\S+)$/.exec(line)?.[1]
        if (url) resolve(url)
      })
    }
    ended.then(() => reject(new Error(`ended before it listened:\n${lines.join('\n')}`)))
  })
  // Only some tests wait for the address.
  address.catch(() => {})
  return { child, lines, address, ended }
}

test('a first start serves the demo with fresh accounts, a second one resumes it', async () => {
  const first = startStation()
  const client = new WebSocketClient(await first.address)
  const password = /^ {2}operator +(\S+)$/m.exec(first.lines.join('\n'))?.[1] ?? ''
  const level = { name: 'Control.StartLevel', value: 55 }

  expect(await client.call('project.get')).toMatchObject({ id: 'demo-pump-station' })
  expect(await client.refusal('tags.write', level)).toBe('forbidden')
  expect(await client.refusal('auth.login', { username: 'operator', password: 'wrong' })).toBe(
    'bad_credentials',
  )
  expect(await client.call('auth.login', { username: 'operator', password })).toMatchObject({
    user: 'operator',
  })
  await client.call('tags.subscribe', { names: [level.name] })
  expect(await client.call('tags.write', level)).toBe(true)
  await client.event('tags', (values) => values[level.name]?.v === 55)
  expect(await client.call('tags.read', { names: [level.name] })).toMatchObject([{ name: level.name, v: 55 }])

  first.child.kill('SIGINT')
  expect(await first.ended).toBe(0)

  const second = startStation()
  const again = new WebSocketClient(await second.address)
  expect(second.lines.join('\n')).not.toContain('Accounts of the demo')
  expect(await again.call('auth.login', { username: 'operator', password })).toMatchObject({
    user: 'operator',
  })
  expect(await again.call('project.get')).toMatchObject({ id: 'demo-pump-station' })
  second.child.kill('SIGTERM')
  expect(await second.ended).toBe(0)
})

test.each([
  ['kit.zmdeploy', 3, /^\[deploy\] Refused to run .*kit\.zmdeploy: ./],
  ['package.zmproj', 1, /Error: /],
])('a damaged %s ends the start with code %i', async (name, code, message) => {
  const file = join(folder, name)
  writeFileSync(file, 'no archive')
  const { ended, lines } = startStation('--project', file)
  expect(await ended).toBe(code)
  expect(lines).toContainEqual(expect.stringMatching(message))
})

test('an option without its value is refused, and "--name=value" is no option', () => {
  const commandLine = new CommandLine(['--port=8080', '--station', '--preview', '--data'])
  expect(commandLine.arg('port', '7420')).toBe('7420')
  expect(commandLine.arg('station')).toBe('--preview')
  expect(commandLine.has('preview')).toBe(true)
  expect(() => commandLine.arg('data', 'default')).toThrow('--data needs a value after it')
})

test('the demo replaces an older project, but not the folders of anything else', async () => {
  const target = join(folder, 'demo')
  await exportDemo(target)
  await exportDemo(target)
  expect(readdirSync(target)).toContain('project.json')

  const foreign = join(folder, 'website')
  mkdirSync(join(foreign, 'scripts'), { recursive: true })
  writeFileSync(join(foreign, 'scripts', 'build.sh'), 'make')
  await expect(exportDemo(foreign)).rejects.toThrow('Nothing was changed.')
  expect(readdirSync(foreign, { recursive: true }).sort()).toEqual(['scripts', join('scripts', 'build.sh')])
})
