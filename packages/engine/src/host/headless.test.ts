/*
 * Starts real stations as child processes and judges them from outside: by their printed lines,
 * their exit code, the files they leave and what a WebSocket client or a simulated device sees.
 * `startStation` gives each test the process, its collected lines, a promise of its address and a
 * promise of its end. Stations share one data folder unless a test names another, so a later start
 * finds the state of an earlier one. The last tests call the command line and the demo export
 * directly, without a process.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { answerTo, modbusDevice } from '@zelmora/driver-modbus/test-support'
import { demoProject } from '@zelmora/project-schema/demo'
import { newSigner, packProject } from '@zelmora/project-schema/test-support'
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { deviceTag, packageOf, plc } from '../../test-support/test-project.ts'
import { WebSocketClient } from '../../test-support/web-socket-client.ts'
import { CommandLine } from './command-line.ts'
import { exportDemo } from './export-demo.ts'

const START = fileURLToPath(new URL('../../../../tools/start.mjs', import.meta.url))
const folder = mkdtempSync(join(tmpdir(), 'zelmora-headless-'))
/**
 * Holds the stations that have not ended, so that a test that fails halfway leaves none behind.
 */
const running = new Set<ChildProcess>()

afterEach(() => {
  // A negative pid signals the whole process group. That group exists because the shell is spawned
  // detached, which makes it the leader; killing the shell alone would leave the engine running.
  for (const { pid } of running) process.kill(-pid!, 'SIGKILL')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Runs `npm start` with these arguments, below a shell as npm does. A signal reaches only the shell. */
function startStation(...args: string[]) {
  // Defaults are added only for options the test leaves out. A bare `--data` therefore stays last
  // and without a value, as one of the refusal cases needs it.
  const port = args.includes('--port') ? [] : ['--port', '0']
  const data = args.includes('--data') ? [] : ['--data', join(folder, 'station')]
  const station = [process.execPath, START, ...data, ...port, ...args]
  const env = { ...process.env, npm_lifecycle_event: 'start' }
  // The shell runs `$0`, the Node binary, with the rest as arguments. The `exit $?` after it keeps
  // the shell from replacing itself with Node, so there really is a process in between, and it
  // hands on the exit code.
  const child = spawn('sh', ['-c', '"$0" "$@"; exit $?', ...station], { env, detached: true })
  running.add(child)
  // `close` comes once the output pipes are closed too, so after this the lines are complete and
  // no process below the shell still holds them. The code is null when a signal ended the shell.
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
    // Has no effect once the address is known. For a station that fails early, it puts the printed
    // lines into the error instead of letting the test run into its timeout.
    ended.then(() => reject(new Error(`ended before it listened:\n${lines.join('\n')}`)))
  })
  // Only some tests wait for the address, so that a failure of the others needs no handler.
  address.catch(() => {})
  return { child, lines, address, ended }
}

/** Whether the engine has closed its database: one that was killed leaves the write-ahead log. */
const hasClosed = () => !readdirSync(join(folder, 'station')).includes('runtime.db-wal')

test('a first start serves the demo with fresh accounts, a second one resumes it', async () => {
  const first = startStation()
  const client = new WebSocketClient(await first.address)
  // The password is made up at the first start and can only be read from the output. The line with
  // it has to be printed before the address, since the lines are searched as soon as that has
  // come.
  const password = /^ {2}operator +(\S+)$/m.exec(first.lines.join('\n'))?.[1] ?? ''
  const level = { name: 'Control.StartLevel', value: 55 }
  const mode = { name: 'Control.Auto', value: false }
  const modeIn = (station: WebSocketClient) => station.call('tags.read', { names: [mode.name] })

  expect(await client.call('project.get')).toMatchObject({ id: 'demo-pump-station' })
  expect(await client.refusal('tags.write', level)).toBe('forbidden')
  expect(await client.refusal('auth.login', { username: 'operator', password: 'wrong' })).toBe(
    'bad_credentials',
  )
  expect(await client.call('auth.login', { username: 'operator', password })).toMatchObject({
    user: 'operator',
  })
  // Subscribed before the write, so that the event with 55 cannot be missed.
  await client.call('tags.subscribe', { names: [level.name] })
  expect(await client.call('tags.write', level)).toBe(true)
  await client.event('tags', (values) => values[level.name]?.v === 55)
  expect(await client.call('tags.read', { names: [level.name] })).toMatchObject([{ name: level.name, v: 55 }])
  // The mode must be seen as true first: otherwise the false after the restart could be mistaken
  // for a value that was there from the beginning.
  await expect.poll(() => modeIn(client)).toEqual([expect.objectContaining({ v: true, q: 'good' })])
  await client.call('tags.write', mode)

  // Ctrl-C reaches the shell and everything below it.
  process.kill(-first.child.pid!, 'SIGINT')
  await first.ended
  expect(hasClosed()).toBe(true)

  const second = startStation()
  const again = new WebSocketClient(await second.address)
  expect(second.lines.join('\n')).not.toContain('Accounts of the demo')
  // The old password still works although no accounts were printed this time, so they came from
  // the data folder.
  expect(await again.call('auth.login', { username: 'operator', password })).toMatchObject({
    user: 'operator',
  })
  expect(await again.call('project.get')).toMatchObject({ id: 'demo-pump-station' })
  // The plant still runs by hand: pumps that were stopped there must not start again.
  await expect.poll(() => modeIn(again)).toEqual([expect.objectContaining({ v: false, q: 'good' })])

  // Uses the same data folder as the second station, which is still running.
  const beside = startStation()
  await expect.poll(() => beside.lines).toContainEqual(expect.stringContaining('A station already runs'))
  process.kill(-beside.child.pid!, 'SIGKILL')
  await beside.ended
  // This signal reaches only the shell, unlike the SIGINT to the group above. The engine still has
  // to end and close its database.
  second.child.kill('SIGTERM')
  await second.ended
  expect(hasClosed()).toBe(true)
})

test('a station with a damaged database names the way back', async () => {
  const data = join(folder, 'damaged')
  mkdirSync(data)
  // 11,000 bytes of text without the header of an SQLite file. The folder is the test's own, so
  // the shared station stays intact.
  writeFileSync(join(data, 'runtime.db'), 'no database'.repeat(1000))
  const { ended, lines } = startStation('--data', data)
  expect(await ended).toBe(1)
  const text = lines.join('\n')
  expect(text).toContain("The station's database cannot be used: file is not a database.")
  expect(text).toContain(
    `copy the newest file of ${join(data, 'backups')} to ${join(data, 'runtime.db')}, as the user`,
  )
})

/** A device with one output, and the package of a project that has nothing else. */
async function valveProject() {
  let valve = 0
  const device = modbusDevice((request) =>
    answerTo(request, {
      read: () => valve,
      write(_area, _offset, value) {
        valve = value
        return true
      },
    }),
  )
  onTestFinished(() => void device.close())
  device.listen(0, '127.0.0.1')
  // The port is chosen by the system and is known only once the device listens.
  await once(device, 'listening')
  const { port } = device.address() as AddressInfo
  const file = join(folder, 'valve.zmproj')
  // Clients that have not logged in get the operator role, so the test can pulse the valve without
  // a login.
  const bytes = packageOf({
    settings: { anonymousRole: 'operator' },
    roles: [{ id: 'operator', name: 'Operator', permissions: ['view', 'operate'], areas: ['*'] }],
    connections: [{ ...plc, params: { host: '127.0.0.1', port } }],
    tags: [deviceTag('Valve', { source: { type: 'device', connectionId: 'plc', address: 'coil:1' } })],
  })
  writeFileSync(file, bytes)
  // `isOn` asks the device, not the station, so it still answers after the station has ended.
  return { file, isOn: () => valve === 1 }
}

test.each<NodeJS.Signals>(['SIGINT', 'SIGTERM', 'SIGHUP'])(
  'a %s to all processes of a station ends it with its outputs off',
  async (signal) => {
    const { file, isOn } = await valveProject()
    const { address, child, ended } = startStation('--project', file)
    const client = new WebSocketClient(await address)
    await expect
      .poll(() => client.call('tags.read', { names: ['Valve'] }))
      .toEqual([expect.objectContaining({ q: 'good' })])
    // The pulse lasts a minute, so a valve that is off right after the signal was switched off by
    // the shutdown and not by the pulse running out.
    await client.call('tags.pulse', { name: 'Valve', ms: 60_000 })
    expect(isOn()).toBe(true)
    process.kill(-child.pid!, signal)
    await ended
    expect([isOn(), hasClosed()]).toEqual([false, true])
  },
)

// Both files hold the same bytes; the ending alone decides whether the failure counts as a refused
// kit, with code 3, or as an ordinary error, with code 1.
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

test.each(['modbusPort', 'opcuaPort'])('the demo leaves a stranger at its %s alone', async (port) => {
  const stranger = createServer((socket) => socket.destroy())
  const calls = vi.fn()
  stranger.on('connection', calls).listen(0)
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const taken = (stranger.address() as AddressInfo).port
  const file = join(folder, `${port}.zmproj`)
  writeFileSync(file, packProject(demoProject({ [port]: taken }), [], newSigner()))
  const { ended, lines } = startStation('--project', file)
  expect(await ended).toBe(1)
  // Compares the whole output: the refusal is the only line, so nothing else was reported before
  // it.
  expect(lines).toEqual([expect.stringContaining(`The demo needs port ${taken} of this machine`)])
  // The port must be found taken without connecting to it, as the stranger counts every
  // connection.
  expect(calls).not.toHaveBeenCalled()
})

// In turn: a misspelt name, a value joined with `=`, a value without an option, and an option
// without its value.
test.each([['--prot', '8000'], ['--port=8000'], ['8000'], ['--port', '8000', '--data']])(
  'options that nobody knows are refused before anything runs, and the known ones named: %s %s %s',
  async (...options) => {
    const { child, ended, lines } = startStation(...options)
    expect(await ended).toBe(1)
    expect(lines[0]).toContain(options.at(-1) === '--data' ? '--data needs a value' : `"${options[0]}"`)
    expect(lines.slice(1)).toContainEqual(expect.stringMatching(/^ {2}--port <number> /))
    // Neither a stack trace nor the accounts of a demo may show up: the arguments are checked
    // before a station exists.
    expect(lines.join()).not.toMatch(/ at |Accounts/)
    expect(child.exitCode).toBe(1)
  },
)

test('a port that is taken is named before the project is even read', async () => {
  const stranger = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const port = String((stranger.address() as AddressInfo).port)
  // The project file does not exist, so reading it first would end the start with a different
  // message.
  const { ended, lines } = startStation('--port', port, '--project', 'missing.zmproj')
  expect(await ended).toBe(1)
  expect(lines.at(-1)).toBe(`Port ${port} of this machine is taken. Name another one with --port.`)
})

test('a value may look like an option', () => {
  // The value after `--station` is stepped over when the arguments are checked, whatever it looks
  // like.
  const commandLine = new CommandLine(['--station', '--preview'])
  expect(commandLine.arg('port', '7420')).toBe('7420')
  expect(commandLine.arg('station')).toBe('--preview')
  expect(commandLine.has('preview')).toBe(true)
})

test('the demo replaces an older project, but not the folders of anything else', async () => {
  const target = join(folder, 'demo')
  await exportDemo(target)
  // The second export finds the `project.json` of the first and may therefore replace its folders.
  await exportDemo(target)
  expect(readdirSync(target)).toContain('project.json')

  const foreign = join(folder, 'website')
  // `scripts` is a folder that saving a project would replace, and there is no `project.json`
  // beside it to show that it belongs to one.
  mkdirSync(join(foreign, 'scripts'), { recursive: true })
  writeFileSync(join(foreign, 'scripts', 'build.sh'), 'make')
  await expect(exportDemo(foreign)).rejects.toThrow('Nothing was changed.')
  expect(readdirSync(foreign, { recursive: true }).sort()).toEqual(['scripts', join('scripts', 'build.sh')])
})
