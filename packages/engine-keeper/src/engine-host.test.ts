/*
 * Runs the engine host against fake processes and real files in a temporary folder. The host forks
 * a `FakeProcess`, the test speaks for the engine with `says` and `exits`, and what the host sent
 * is read from `received`. A process goes through init, ready and then possibly fatal, stop and
 * exit, and the tests have to play these steps in that order. Timers are faked while work on files
 * takes real time, so the tests advance the clock for pauses and poll for results of file work.
 */
import { execFileSync, spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { lockFolder } from '@zelmora/basics/node'
import type { AppWindow } from '@zelmora/desktop'
import type { HostToEngineMessage } from '@zelmora/plugin-api'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { EngineHost, type EngineHostOptions } from './engine-host.ts'
import { quitGracefully } from './graceful-quit.ts'

/** An engine process that does what the test says. */
class FakeProcess extends EventEmitter {
  /**
   * Also holds the calls of the host, in the order sent, with init as the first message.
   */
  readonly received: HostToEngineMessage[] = []
  pid: number | undefined
  killed = 0
  post = (message: object) => void this.received.push(message as HostToEngineMessage)
  /**
   * Only counts. The process goes on until the test calls `exits`, which is how a killed engine
   * can still hold its files.
   */
  kill = () => {
    this.killed += 1
  }
  says = (message: object) => void this.emit('message', message)
  exits = (code: number) => void this.emit('exit', code)
  types = () => this.received.map(({ type }) => type)
}

let folder: string
let dataDir: string
let processes: FakeProcess[]
let app: EventEmitter
let quits: number
/**
 * The messages with which ports were handed to windows, not the ports themselves.
 */
let ports: object[]
let sent: [channel: string, payload: unknown][]
let host: EngineHost
let options: EngineHostOptions
let window: AppWindow

beforeEach(() => {
  // `setImmediate`, intervals and the monotonic clock stay real here; tests of a silent engine
  // choose another set.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  folder = mkdtempSync(join(tmpdir(), 'engine-host-test-'))
  // Only a path so far: a test that needs the folder before the host has run creates it itself.
  dataDir = join(folder, 'data')
  mkdirSync(join(folder, 'engine'))
  // An empty file is enough, since nothing here executes it; without it the engine counts as not
  // found.
  writeFileSync(join(folder, 'engine', 'engine-utility.js'), '')
  processes = []
  ports = []
  sent = []
  quits = 0
  app = new EventEmitter()
  // The first engine folder does not exist, so every start also proves that the search goes on to
  // the next one.
  options = {
    platform: {
      fork() {
        const process = new FakeProcess()
        processes.push(process)
        return process
      },
      connectPort: (_window, _channel, _process, message) => void ports.push(message),
      on: (event: string, listener: (...args: never[]) => void) =>
        void app.on(event, listener as (...args: unknown[]) => void),
      openPath: async () => '',
      quit: () => {
        quits += 1
      },
    },
    engineFolders: [join(folder, 'missing'), join(folder, 'engine')],
    dataDir,
    previewMode: false,
    station: 'Panel',
    siteDirs: [],
  }
  window = {
    id: 7,
    destroyed: false,
    on: () => {},
    send: (channel: string, payload: unknown) => void sent.push([channel, payload]),
  } as unknown as AppWindow
  host = new EngineHost(options)
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * The process forked last. There is none before the first start, whatever the type says.
 */
const current = () => processes.at(-1)!
/**
 * Polling with `vi.waitFor` also moves a faked clock on by its interval, so it is no neutral wait
 * in a test that counts milliseconds.
 */
const initialised = () => vi.waitFor(() => expect(current().types()).toContain('init'))
/** Waits in real time, in which work on files happens, whatever the clock of the test says. */
const eventually = (check: () => void) => vi.waitFor(check, { timeout: 30_000, interval: 5 })

/**
 * Waits for init before it answers, since the host may have to do work on files between the fork
 * and that message.
 */
async function startReady(): Promise<void> {
  host.start()
  await initialised()
  current().says({ type: 'ready' })
  await host.ready
}

/**
 * Leaves the process alive: the host has asked it to stop, but it is gone only once the test calls
 * `exits`.
 */
async function failFatally(error = 'database is locked\nat open'): Promise<void> {
  current().says({ type: 'fatal', error })
  await eventually(() => expect(current().types()).toContain('stop'))
}

test('starts the engine with its options, though the data key cannot be had', async () => {
  // A key that cannot be had must not keep the engine from starting: it is passed on as a state
  // with the reason as a warning.
  host = new EngineHost({ ...options, dataKey: () => Promise.reject(new Error('no keychain')) })
  host.start()
  await initialised()
  expect(current().received[0]).toMatchObject({
    type: 'init',
    options: {
      dataDir,
      station: 'Panel',
      dataKey: { state: 'key_unavailable', storage: 'unknown', warning: 'no keychain' },
      driverHostPath: join(folder, 'engine', 'driver-host.cjs'),
    },
  })
  expect(host.recentLog.at(-1)).toMatch(/Z error data key unavailable: no keychain$/)
})

test('an engine that an ended application left keeps the next one waiting, but does not make it fail', async () => {
  mkdirSync(dataDir)
  // Taken by the test itself, in the role of the engine that was left over.
  const unlock = lockFolder(dataDir)!
  host.start()
  // One turn of the real event loop. The process is forked by then, but must not have been told to
  // open the data.
  await new Promise((resolve) => setImmediate(resolve))
  expect(current().types()).toEqual([])
  unlock()
  await eventually(() => expect(current().types()).toEqual(['init']))
})

test('an engine that dies at its start is given up the third time, one that ran never', async () => {
  await startReady()
  // Each engine here becomes ready before it dies, so the pause stays at 1 s and no failed start
  // is counted.
  for (const pause of [1000, 1000]) {
    current().exits(9)
    const before = processes.length
    await vi.advanceTimersByTimeAsync(pause - 1)
    expect(processes).toHaveLength(before)
    await vi.advanceTimersByTimeAsync(1)
    expect(processes).toHaveLength(before + 1)
    current().says({ type: 'ready' })
  }
  current().exits(9)
  // These three die without having been ready: the pause doubles, and the third death is final.
  // With the first process and the two restarts above that makes six processes, or five restarts.
  for (const pause of [1000, 2000, 4000]) {
    await vi.advanceTimersByTimeAsync(pause)
    current().exits(1)
  }
  expect(await host.status()).toMatchObject({
    state: 'fatal',
    error: 'The engine stopped 3 times during startup (last exit code 1).',
    restarts: 5,
  })
  await vi.advanceTimersByTimeAsync(100_000)
  expect(processes).toHaveLength(6)
})

/**
 * Takes control of intervals and the monotonic clock too. Call it before the engine starts, since
 * an interval that already runs would go on in real time.
 */
const fakeSilence = () =>
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearInterval', 'performance'] })

/** Lets time pass, during which the engine may answer. Answers how often it was killed. */
async function pass(seconds: number, longestWork?: number): Promise<number> {
  // Goes in steps of one second, so that a call is answered in the second in which it was made and
  // not after the whole span.
  for (let second = 0; second < seconds; second += 1) {
    const asked = current().received.length
    await vi.advanceTimersByTimeAsync(1000)
    // Only what came in during this second, so no call is answered twice. Without `longestWork`
    // the calls stay open, which is the silence under test.
    for (const message of current().received.slice(asked)) {
      if (message.type !== 'call' || longestWork === undefined) continue
      current().says({ type: 'callResult', id: message.id, result: longestWork })
    }
  }
  return current().killed
}

test('an engine that hangs at its start is ended, after any time that a start can take', async () => {
  fakeSilence()
  host.start()
  await initialised()
  expect(await pass(600)).toBe(0)
  // The scripts of the engine's project run next.
  current().says({ type: 'longestWork', ms: 0 })
  expect(await pass(600)).toBe(0)
  // After its message the engine has been silent for 600 s without harm; at 1500 s it must have
  // been killed. The count may exceed one, because the fake process does not end when it is
  // killed.
  expect(await pass(900)).toBeGreaterThan(0)
})

/** Starts a process that waits as for a disk: a parent does so while its child shares its memory. */
async function processThatWaits(): Promise<number> {
  // In the child `vfork` returns 0, so it writes its mark and sleeps. The parent stands still
  // until the child is gone, which Linux shows as state D, the one of a process that waits for a
  // disk.
  const { pid, stdout } = spawn('python3', [
    '-c',
    'import ctypes, os, time; ctypes.PyDLL(None).vfork() or (os.write(1, b"!"), time.sleep(60))',
  ])
  // Registered before the first wait, so that it also runs if that fails. Ending the child is
  // enough: `vfork` then returns its pid in the parent, the rest is skipped and the script ends.
  onTestFinished(() => void execFileSync('pkill', ['-KILL', '-P', String(pid)]))
  // The process also waits for the disk while it starts, so that this has to be over.
  await once(stdout, 'data')
  // The state follows the name in brackets in this file of the kernel.
  await eventually(() => expect(readFileSync(`/proc/${pid}/stat`, 'utf8')).toContain(') D '))
  return pid!
}

test.each(['runs', 'stops'])('an engine that %s is not ended while it waits for a disk', async (how) => {
  fakeSilence()
  await startReady()
  await pass(4, 0)
  // Not awaited, since this process does not exit during the test.
  if (how === 'stops') void host.stop()
  current().pid = await processThatWaits()
  expect(await pass(60)).toBe(0)
  // The process of the test itself, which is running and not waiting: from here on silence has no
  // excuse.
  current().pid = process.pid
  expect(await pass(14)).toBeGreaterThan(0)
})

test('an engine that falls silent is ended and started anew, but not one that has a reason', async () => {
  fakeSilence()
  await startReady()
  // The last answer before a silence says how long the engine's work may take. Infinity therefore
  // allows any silence, and 20 000 ms below still covers 28 s.
  await pass(4, Number.POSITIVE_INFINITY)
  // A debugger has stopped the engine.
  expect(await pass(60)).toBe(0)
  await pass(4, 20_000)
  // A script calculates for long.
  expect(await pass(28)).toBe(0)
  await pass(4, 0)
  // The first scripts of a new project may calculate for long, too.
  current().says({ type: 'longestWork', ms: 20_000 })
  expect(await pass(28)).toBe(0)
  // With no long work announced, 9 s of silence are borne and 13 s are not.
  await pass(4, 0)
  expect(await pass(9)).toBe(0)
  expect(await pass(4)).toBeGreaterThan(0)
  expect(host.recentLog.at(-1)).toMatch(/engine hangs/)
  const hung = processes.length
  current().exits(137)
  // The engine had been ready, so the pause before the next one is the shortest, 1 s.
  await pass(1)
  expect(processes).toHaveLength(hung + 1)
})

test('a missing engine is a failure that can be tried again', async () => {
  rmSync(join(folder, 'engine'), { recursive: true })
  host.start()
  await expect(host.ready).rejects.toThrow('engine bundle not found')
  expect((await host.status()).state).toBe('fatal')
  mkdirSync(join(folder, 'engine'))
  writeFileSync(join(folder, 'engine', 'engine-utility.js'), '')
  // The search runs anew at each try. The failed start had forked nothing, so the process counted
  // next is the first.
  expect(await host.recover('retry')).toEqual({ ok: true })
  expect(processes).toHaveLength(1)
})

test('windows get a port once the engine is ready, and learn when it failed', async () => {
  host.start()
  // The same window asks twice before the engine is ready and must still get a single port.
  const connected = Promise.all([host.connect(window), host.connect(window)])
  await initialised()
  expect(ports).toEqual([])
  current().says({ type: 'ready' })
  await connected
  expect(ports).toEqual([{ type: 'connect', station: 'local', clientId: 7 }])

  await failFatally()
  const failure = expect.objectContaining({ state: 'fatal', error: 'database is locked\nat open' })
  // The window that has a port is told without asking. One that asks after the failure gets the
  // same message in place of a port, which makes the second entry.
  await eventually(() => expect(sent).toEqual([['engine:fatal', failure]]))
  await host.connect(window)
  expect(sent).toHaveLength(2)
  expect(ports).toHaveLength(1)
})

describe('calls', () => {
  test('are matched to their answers', async () => {
    await startReady()
    const [first, second] = [host.call('sessionPerms', { clientId: 7 }), host.call('stationState')]
    // Skips init. The answers then come in reverse order, so only the ids can match them.
    const [, a, b] = current().received as { id: number }[]
    current().says({ type: 'callResult', id: b!.id, error: 'not now', code: 'busy' })
    current().says({ type: 'callResult', id: a!.id, result: 5 })
    expect(await first).toBe(5)
    await expect(second).rejects.toMatchObject({ message: 'not now', code: 'busy' })
  })

  test('fail when the engine ends, and while none runs', async () => {
    await startReady()
    const pending = host.call('runtimePolicyInputs')
    current().exits(1)
    await expect(pending).rejects.toMatchObject({ code: 'engine_stopped' })
    await expect(host.call('stationState')).rejects.toMatchObject({ code: 'engine_stopped' })
    // The same failure that rejects a call is a plain no here: a right that cannot be checked is
    // not given.
    expect(await host.sessionHas(7, 'engineer')).toBe(false)
  })

  test('a right counts only when the engine confirms it in time', async () => {
    await startReady()
    const answer = async (result: object | undefined) => {
      const before = current().received.length
      const has = host.sessionHas(7, 'engineer')
      await eventually(() => expect(current().received).toHaveLength(before + 1))
      const { id, params } = current().received.at(-1) as { id: number; params: object }
      expect(params).toEqual({ clientId: 7 })
      if (result) current().says({ type: 'callResult', id, result })
      else await vi.advanceTimersByTimeAsync(3000)
      return has
    }
    expect(await answer({ permissions: ['view', 'engineer'] })).toBe(true)
    expect(await answer({ permissions: ['view'] })).toBe(false)
    expect(await answer(undefined)).toBe(false)
  })
})

describe('recovery', () => {
  // Each backup contains its own name, so the restored database shows which one was taken.
  const backup = (name: string) => {
    mkdirSync(join(dataDir, 'backups'), { recursive: true })
    writeFileSync(join(dataDir, 'backups', name), name)
  }

  test('touches no file before the failed engine is gone, and runs once', async () => {
    await startReady()
    writeFileSync(join(dataDir, 'runtime.db'), 'broken')
    backup('runtime-20250101-030000.db')
    expect(await host.recover('retry')).toEqual({
      ok: false,
      message: 'The engine is running; recovery is only available after a failure.',
    })
    await failFatally()
    const failed = current()
    // Both start in the same turn. The first claims the recovery, and the second must be refused
    // though the first has not touched a file yet.
    const [first, second] = [host.recover('restoreBackup'), host.recover('startFresh')]
    expect(await second).toMatchObject({ ok: false, message: expect.stringContaining('engine is running') })
    await vi.advanceTimersByTimeAsync(5000)
    // The engine ignored the request to stop and was killed, but its exit has not been seen, so
    // the database must still be the old one.
    expect(failed.killed).toBe(1)
    expect(readFileSync(join(dataDir, 'runtime.db'), 'utf8')).toBe('broken')
    failed.exits(137)
    expect(await first).toEqual({ ok: true, message: 'Restored runtime-20250101-030000.db' })
    expect(readFileSync(join(dataDir, 'runtime.db'), 'utf8')).toBe('runtime-20250101-030000.db')
    expect(processes).toHaveLength(2)
    // No window was connected, so nobody was told of the failure.
    expect(sent).toEqual([])
  })

  test('refuses while a killed engine still holds its files, and no longer', async () => {
    await startReady()
    await failFatally()
    const result = host.recover('startFresh')
    // Long enough for the kill and for the wait after it to run out without an exit.
    await vi.advanceTimersByTimeAsync(7000)
    expect(await result).toMatchObject({ ok: false })
    expect(processes).toHaveLength(1)
    // The late exit frees the files, and the next attempt needs no new host.
    current().exits(137)
    expect(await host.recover('startFresh')).toMatchObject({ ok: true })
  })

  test('takes no database from the engine of another application', async () => {
    await startReady()
    writeFileSync(join(dataDir, 'runtime.db'), 'in use')
    await failFatally()
    current().exits(0)
    // Held by the test in place of another application. There is no backup either, yet the refusal
    // names the lock, so the lock is checked first.
    const unlock = lockFolder(dataDir)!
    for (const action of ['startFresh', 'restoreBackup'] as const) {
      expect(await host.recover(action)).toEqual({
        ok: false,
        message: `Another engine already runs on the data folder ${dataDir}`,
      })
    }
    expect(readFileSync(join(dataDir, 'runtime.db'), 'utf8')).toBe('in use')
    unlock()
    expect(await host.recover('startFresh')).toMatchObject({ ok: true })
  })

  test('tells of a restore also after a power cut, once', async () => {
    backup('runtime-20250101-030000.db')
    await startReady()
    await failFatally()
    current().exits(0)
    await host.recover('restoreBackup')
    const told: unknown[] = []
    // Each round is an application that starts anew: a new host knows of the restore only through
    // the file in the data folder. The first must tell of it, the second must find nothing.
    for (const restored of [{ backup: 'runtime-20250101-030000.db' }, undefined]) {
      host = new EngineHost({ ...options, onRestored: (restored) => told.push(restored) })
      await startReady()
      expect(current().received[0]).toMatchObject({ options: { restored } })
      // The file goes away some time after the engine is ready; without this wait the next host
      // could still find it and tell again.
      await eventually(() => expect(readdirSync(dataDir)).not.toContain('runtime.db.restored.json'))
    }
    expect(told).toHaveLength(1)
  })

  test('takes an older backup each time until an engine runs', async () => {
    backup('runtime-20250101-030000.db')
    backup('runtime-20250102-030000.db')
    const restores: unknown[] = []
    host = new EngineHost({ ...options, onRestored: (restored) => restores.push(restored) })
    host.start()
    const restored: (string | undefined)[] = []
    // The process of each round was started by the recovery of the round before. The third finds
    // no older backup and starts none, which is why a retry follows.
    for (let time = 0; time < 3; time += 1) {
      await initialised()
      await failFatally()
      current().exits(0)
      restored.push((await host.recover('restoreBackup')).message)
    }
    expect(restored).toEqual([
      'Restored runtime-20250102-030000.db',
      'Restored runtime-20250101-030000.db',
      'No older backup left to restore',
    ])
    await host.recover('retry')
    await initialised()
    const backupInPlace = { backup: 'runtime-20250101-030000.db', replaced: expect.any(String) }
    expect(current().received[0]).toMatchObject({ options: { restored: backupInPlace } })
    // A restored backup is reported only when an engine runs on it, so three failed starts have
    // told nobody.
    expect(restores).toEqual([])
    current().says({ type: 'ready' })
    // A second ready must not report the restore again.
    current().says({ type: 'ready' })
    expect(restores).toMatchObject([backupInPlace])
  })
})

test('the application ends only after its engine has', async () => {
  quitGracefully(host, options.platform)
  await startReady()
  const quit = () => {
    let held = false
    // The listener gets a function that holds the quit back. It has to call it before `emit`
    // returns, since the answer is read right after.
    app.emit('before-quit', () => {
      held = true
    })
    return held
  }
  // Asking twice holds the application both times but sends the engine a single stop.
  expect([quit(), quit()]).toEqual([true, true])
  expect(
    current()
      .types()
      .filter((type) => type === 'stop'),
  ).toHaveLength(1)
  current().exits(0)
  await eventually(() => expect(quits).toBe(1))
  // The engine is gone, so the quit that the host's end has triggered must pass; holding it again
  // would keep the application open for good.
  expect(quit()).toBe(false)
  // An exit that was asked for is no crash, so no restart may follow, however long the pause.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(processes).toHaveLength(1)
})
