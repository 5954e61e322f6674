/*
 * Starts and stops whole engines on real data folders and checks what a later start makes of what
 * an earlier one left behind. Most tests deploy a project, disturb the folder, the database or the
 * driver, and then look at the project, the audit trail or the alarms. The variable station holds
 * a new TestStation for each test, which is closed afterwards. Tests that need two engines make a
 * second TestStation on the same data folder and stop its engine themselves.
 */
import { execFile } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { noteDeploy } from '../src/projects/interrupted-deploy.ts'
import { type Opener, OpenerEnded } from '../src/projects/opener/project-opener.ts'
import { runtimeDbPath } from '../src/runtime-database/runtime-database.ts'
import { eventually } from '../test-support/eventually.ts'
import { bundleForNode } from '../test-support/killed-processes/typescript-child.ts'
import { openFilesHere } from '../test-support/open-files-here.ts'
import { plant } from '../test-support/small-plant.ts'
import { deviceTag, engineer, packageOf, plc } from '../test-support/test-project.ts'
import { startTestStation, TestStation } from '../test-support/test-station.ts'

let station: TestStation
beforeEach(() => {
  station = new TestStation()
})
afterEach(() => station.close())

test('a start that fails half way leaves nothing running, and the next one succeeds', async () => {
  // A folder with the name of a file keeps the station's key from being written.
  const obstacle = join(station.dataDir, 'station-signing.pem.tmp')
  // The folder inside keeps the obstacle from being empty, so neither unlink nor a plain rmdir can
  // clear it away.
  mkdirSync(join(obstacle, 'folder'), { recursive: true })
  // The error has to name the path that is in the way.
  await expect(station.start()).rejects.toThrow(obstacle)
  // This station could not end a held output, so that nobody may deploy a project either.
  expect(await station.connect().refusal('project.deploy', { data: '' })).toBe('forbidden')

  rmSync(obstacle, { recursive: true })
  const next = await station.start()
  expect(next.isFresh()).toBe(true)
})

test('the restored database tells of its restore', async () => {
  const restored = {
    backup: 'a.db',
    now: { file: 'a.zmproj', name: 'Tanks', deployedAt: '2025-01-31T03:15:00.000Z' },
  }
  const { engine } = await startTestStation({ restored })
  // The entry in the audit trail is filed under the name of the backup.
  expect(engine.parts.stores.audit.query({ action: 'runtime.restore' })).toMatchObject([{ target: 'a.db' }])
})

test.each(['deploy', 'stop'])(
  'a recipe of which a %s lets only a part through raises an alarm',
  async (event) => {
    const fields = ['Valve', 'Pump'].map((tag) => ({ id: tag, tag, label: tag }))
    // The two versions differ only in the poll interval. That is enough to change the connection,
    // so a deploy of the second has to stop the device in the middle of the recipe.
    const project = (pollMs: number) => {
      const records = [{ name: 'Hot', values: { Valve: 1, Pump: 1 } }]
      const recipeTypes = [{ id: 'wash', name: 'Wash', fields, records, verifyReadback: false }]
      const connections = [{ ...plc, pollMs }]
      return packageOf({ ...plant, connections, tags: [...plant.tags!, deviceTag('Pump')], recipeTypes })
    }
    const engine = await station.start()
    await engine.deployPackage(project(1000), 'cli')
    const [device] = station.devices
    let end = (_error: string) => {}
    const answer = new Promise<string>((resolve) => {
      end = resolve
    })
    // Valve is answered at once, while the write to Pump stays open until the device is stopped.
    // This leaves the recipe half written.
    device!.respond = (tag) => (tag === 'Pump' ? answer : undefined)
    const stop = device!.stop.bind(device)
    // Answers the open write with an error before the real stop. Otherwise the load would wait for
    // an answer that never comes.
    device!.stop = () => {
      end('the driver has stopped')
      return stop()
    }
    // Not awaited yet, since the load cannot end before the deploy or the stop below.
    const load = station.connect('eve').call('recipes.load', { typeId: 'wash', name: 'Hot' })
    // Both writes must have reached the device first, or the interruption could come before the
    // recipe has begun.
    await eventually(() => expect(device!.written).toHaveLength(2))
    // A deploy raises the alarm in the same engine. After a stop, it is the next start that has to
    // show it.
    if (event === 'deploy') await engine.deployPackage(project(2000), 'cli')
    else await Promise.all([engine.stop(), load]).then(() => station.start())
    expect(await load).toMatchObject({ ok: false })
    await eventually(() =>
      expect(station.parts.stores.alarms.active()).toMatchObject([
        { tag: '$System.RecipeInterrupted', active: true },
      ]),
    )
  },
)

test('recipes that were saved since the backup come back from the database that it replaces', async () => {
  const engine = await station.start()
  await engine.deployPackage(packageOf(plant), 'cli')
  // A function, so that the store is looked up anew at each call.
  const recipes = () => station.engine.parts.stores.recipes.keeperOf('mix')
  await recipes().save('mix', 'Glue', { ...(await recipes().get('mix', 'Paint'))!.values }, 'eve')
  await engine.stop()
  const replaced = join(station.dataDir, 'replaced')
  mkdirSync(replaced)
  // This copy still has Glue and plays the database that was replaced. The station's own file
  // loses the recipe below and plays the restored backup.
  copyFileSync(runtimeDbPath(station.dataDir), runtimeDbPath(replaced))
  const db = new Database(runtimeDbPath(station.dataDir))
  db.exec("DELETE FROM recipes WHERE name = 'Glue'")
  db.close()

  const next = new TestStation({ dataDir: station.dataDir, restored: { backup: 'a.db', replaced } })
  const restored = await next.start()
  const { stores } = restored.parts
  // Exactly one recipe was newer: Glue. Paint is the same in both databases.
  expect(stores.audit.query({ action: 'runtime.restore' })).toMatchObject([{ comment: /^1 newer version/ }])
  expect(await stores.recipes.keeperOf('mix').get('mix', 'Glue')).toMatchObject({ user: 'eve' })
  await restored.stop()
})

test('a backup that was made during a deploy does not undo it', async () => {
  const engine = await station.start()
  const { file } = await engine.deployPackage(packageOf(plant), 'cli')
  // A copy that was made during the deploy has such a note.
  noteDeploy(engine.parts.stores.db, station.dataDir, file, [])
  await engine.stop()
  const restored = { backup: 'a.db' }
  // The note would normally make a start undo the deploy. After a restore it says nothing about
  // the present state.
  const next = await new TestStation({ dataDir: station.dataDir, restored }).start()
  expect(next.parts.state.project?.name).toBe(plant.name)
  await next.stop()
  // A third start, now without a restore, shows that the note does not take effect later either.
  expect((await station.start()).parts.state.project?.name).toBe(plant.name)
})

test('an engine waits for one that is about to end', async () => {
  const engine = await station.start()
  const next = new TestStation({ dataDir: station.dataDir })
  const started = next.start()
  // Gives the second engine time to find the folder in use, so that it really has to wait.
  await new Promise((resolve) => setTimeout(resolve, 200))
  await engine.stop()
  // The start settles only after the first engine has let go of the folder.
  expect((await started).isFresh()).toBe(true)
  await next.engine.stop()
})

test('nobody else reads the data folder, be it new or found open', async () => {
  const { dataDir } = station
  // The mask leaves the permission bits and drops those that tell the type of the file.
  const mode = () => statSync(dataDir).mode & 0o777
  // Without the folder, the start has to create it with the right mode itself.
  rmSync(dataDir, { recursive: true })
  await (await station.start()).stop()
  expect(mode()).toBe(0o700)
  // Open to everyone is taken for an oversight and closed to 700, unlike the group access further
  // down.
  chmodSync(dataDir, 0o755)
  await (await station.start()).stop()
  expect(mode()).toBe(0o700)
  // Somebody has opened the folder to a group on purpose.
  chmodSync(dataDir, 0o770)
  await station.start()
  expect(mode()).toBe(0o770)
})

test('an alarm that a full disk refused is saved by itself once there is room', async () => {
  const engine = await station.start()
  await engine.deployPackage(packageOf(plant), 'cli')
  const { alarms, db } = engine.parts.stores
  const level = () => alarms.history({ tag: 'Level' }).map(({ event }) => event)
  // With query_only SQLite refuses to write but still reads, much as on a full disk.
  db.pragma('query_only = 1')
  // 90 is above the limit of 80 of the alarm HI, so it becomes active at once, while nothing can
  // be saved.
  engine.parts.tags.set('Level', { v: 90, q: 'good', ts: 1 })
  expect(level()).toEqual([])
  db.pragma('query_only = 0')
  // The tag is not set again. The saving has to be repeated without a new change.
  await eventually(() => expect(level()).toEqual(['ACTIVE']))
  expect(db.prepare("SELECT acked FROM alarm_state WHERE key = 'Level:HI'").pluck().get()).toBe(0)
})

test('a recipe load that ended while the disk was full is not reported as interrupted', async () => {
  const first = await station.start()
  await first.deployPackage(packageOf(plant), 'cli')
  const { stores, writes } = first.parts
  const write = writes.writeTag.bind(writes)
  // From the first value of the recipe on, the database takes no more writes. So the load can
  // begin on record, but its end cannot be saved right away.
  writes.writeTag = (request) => {
    stores.db.pragma('query_only = 1')
    return write(request)
  }
  const load = { typeId: 'mix', name: 'Paint', readbackDelayMs: 0 }
  expect(await station.connect('eve').call('recipes.load', load)).toMatchObject({ ok: true })
  stores.db.pragma('query_only = 0')
  // The entry is written late, once the database takes writes again. The restart must come after
  // this, or the load would indeed look unfinished.
  await eventually(() => expect(station.audit('recipe.load')).toHaveLength(1))
  await first.stop()
  await station.start()
  // Still one entry: the new start has not added another for an interruption.
  expect(station.audit('recipe.load')).toHaveLength(1)
  expect(station.parts.tags.get('$System.RecipeInterrupted')).toMatchObject({ v: false })
})

test('tells how long the first scripts of a project may take together, before they run', async () => {
  const engine = await station.start()
  const told: unknown[] = []
  engine.on('projectStarts', () => {
    // Noted at the moment of the event. A count of 0 runs proves that the figure is told before
    // the first script runs.
    told.push(engine.longestWork(), engine.parts.scripts.stats.get('first')?.runs)
  })
  const scripts = ['first', 'second', 'third'].map((id) => ({
    ...{ id, name: id, trigger: { type: 'startup' } as const, code: '', timeoutMs: 4000 },
  }))
  await engine.deployPackage(packageOf({ ...plant, scripts }), 'cli')
  // Three scripts of 4000 ms each may take 12,000 ms together, which the 42,000 has to cover. Once
  // the deploy is done, the figure falls to 8000.
  expect(told).toEqual([42_000, 0])
  expect(engine.longestWork()).toBe(8000)
})

test('a second engine on the folder of a running one does not start', async () => {
  const engine = await station.start()
  await engine.deployPackage(packageOf(plant), 'cli')
  // With no waiting time the second engine gives up at once, where the one in the test above waits
  // for the folder.
  const second = new TestStation({ dataDir: station.dataDir, folderWaitMs: 0 })
  await expect(second.start()).rejects.toThrow(
    `Another engine already runs on the data folder ${station.dataDir}`,
  )
  // The failed start must not have written into the audit trail of the running engine.
  expect(engine.parts.stores.audit.verify()).toMatchObject({ ok: true })
})

test('a station comes back on a full disk also after an update, and needs no change for it', async () => {
  // The engine runs from its sources, where the process that opens packages is built at its first use. So it is used
  // once before the disk is full.
  const { dataDir, engine } = await startTestStation({ opener: undefined })
  await engine.deployPackage(packageOf({ name: 'Tanks' }, [engineer]), 'cli')
  // A full disk has ended such a deploy.
  noteDeploy(engine.parts.stores.db, dataDir, undefined, [{ path: join(dataDir, 'site.json') }])
  await engine.stop()
  const older = new Database(runtimeDbPath(dataDir))
  // Takes away columns and an index, so that the database looks as an older engine would have left
  // it and the start finds something to update.
  older.exec(`
    ALTER TABLE alarm_state DROP COLUMN shelvedLeft;
    ALTER TABLE alarm_state DROP COLUMN activeTs;
    DROP INDEX audit_ts;
  `)
  older.close()
  const backups = join(dataDir, 'backups')
  // Two backups that a start might delete to make room.
  for (const day of ['01', '02'])
    copyFileSync(runtimeDbPath(dataDir), join(backups, `runtime-202501${day}-030000.db`))
  // The limit applies to a whole process, so the engine runs in a child and not within the test.
  const file = bundleForNode('start-engine')
  // With this limit, no file can grow.
  const limits = "trap '' XFSZ; ulimit -f 0"
  // The ignored signal stays ignored after exec, so a write beyond the limit fails with an error
  // instead of killing the process. The first argument after the script becomes $0, here the path
  // of Node, and the others become $@.
  const { stdout } = await promisify(execFile)('sh', [
    '-c',
    `${limits}; exec "$0" "$@"`,
    process.execPath,
    file,
    dataDir,
  ])
  expect(stdout).toContain('runs Tanks')
  // The backups stay, since they are not what fills the disk.
  expect(readdirSync(backups)).toEqual(
    expect.arrayContaining(['runtime-20250101-030000.db', 'runtime-20250102-030000.db']),
  )
})

test('old history goes also where the station never runs for a whole hour', async () => {
  const engine = await station.start()
  await engine.deployPackage(packageOf(plant), 'cli')
  await engine.stop()
  const [date = ''] = readdirSync(station.dataDir).filter((name) => name.startsWith('trusted-date'))
  // The date in the name of this file is set to the station's present time before the next start.
  const now = station.clock.now()
  renameSync(join(station.dataDir, date), join(station.dataDir, `trusted-date_${now}_${now}_0`))
  const old = join(station.dataDir, 'historian', 'hist-2020-01.db')
  writeFileSync(old, 'no database, but long enough to be read as one'.repeat(50))
  // Only the intervals are faked. The timeouts stay real, as eventually and the engine's other
  // waiting need them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  try {
    await station.start()
    // Ten minutes, well short of the hour after which a longer run would clean up anyway.
    vi.advanceTimersByTime(10 * 60_000)
    await eventually(() => expect(station.audit('historian.drop')).toHaveLength(1))
    expect(existsSync(old)).toBe(false)
    // Stops while the intervals are still faked, so that the engine clears them with the same
    // clearInterval that belongs to them.
    await station.engine.stop()
  } finally {
    vi.useRealTimers()
  }
})

describe('a project that does not come back', () => {
  // While this is set, the last project cannot come back. A test clears it to let the next attempt
  // succeed.
  let failure: Error | undefined
  /** The time limits of the processes that read a package for a resume. */
  let limits: number[]
  /** Holds up these processes. */
  let reading: Promise<void> | undefined
  /** Starts a station whose last project cannot come back. Another project ran before it, which could. */
  async function startWithout(reason: 'reading' | 'loading', error: Error) {
    const open = async (...given: Parameters<typeof openFilesHere.open>) => {
      const opened = await openFilesHere.open(...given)
      const [request] = given
      // Only reading for a resume is noted and held up. Deploys go through untouched.
      if (request.for === 'resume') {
        limits.push(request.timeMs / 1000)
        await reading
      }
      // Fails for the last project alone, so that the one before it can still be read.
      if (failure && reason === 'reading' && opened.project?.name === 'Small plant') throw failure
      return opened
    }
    station = new TestStation({ opener: { ...openFilesHere, open } as Opener })
    // The project called Before names no connections, so this does not stand in its way.
    station.beforeDevice = () => {
      if (failure) throw failure
    }
    failure = undefined
    reading = undefined
    const first = await station.start()
    await first.deployPackage(packageOf({ name: 'Before' }, [engineer]), 'cli')
    // Sets the two deploys apart in time, so that it is clear which was the last.
    station.clock.pass(1000)
    await first.deployPackage(packageOf(plant), 'cli')
    await first.stop()
    // Set only after the stop, so that both deploys succeed and the next start is the first to
    // meet the failure.
    failure = error
    limits = []
    await station.start()
  }
  const running = () => station.parts.state.project?.name
  const resumeAfter = (seconds: number) => {
    // The clock stands still unless a test moves it, so each attempt is asked for here and does
    // not depend on real time.
    station.clock.pass(seconds * 1000)
    return station.parts.resumption.resumeAgain()
  }

  test('gives way to the one before at once when it cannot be loaded', async () => {
    // No time passes here: a project that was read but cannot be loaded is not tried again first.
    await startWithout('loading', new Error('no such driver'))
    expect(running()).toBe('Before')
  })

  test('is tried again when the process that reads it was ended', async () => {
    await startWithout('reading', new OpenerEnded('no memory', false))
    await resumeAfter(1)
    expect(running()).toBeUndefined()
    failure = undefined
    // The first pause was one second, the next is two. After this one the attempt is not due yet,
    // and only the following second brings it.
    await resumeAfter(1)
    expect(running()).toBeUndefined()
    await resumeAfter(1)
    expect(running()).toBe('Small plant')
    await resumeAfter(60)
    // Two failures were logged, one at the start and one after the first second. The 60 seconds
    // after the success add none.
    expect(station.lines.filter((line) => line.includes('could not resume'))).toHaveLength(2)
  })

  test('does not leave the plant without any for long, whatever ends that process', async () => {
    await startWithout('reading', new OpenerEnded('no memory', false))
    // Four minutes without a project are still borne. With the fifth, the station falls back to
    // the one before.
    await resumeAfter(4 * 60)
    expect(running()).toBeUndefined()
    await resumeAfter(60)
    expect(running()).toBe('Before')
  })

  test('is given twice as long whenever reading it took too long', async () => {
    await startWithout('reading', new OpenerEnded('too slow', true))
    for (const pause of [1, 2, 4, 8]) await resumeAfter(pause)
    // One limit from the start and four from the retries: it doubles from 30 seconds and stays at
    // 240. The pauses double as well, so each call is just long enough to bring the next attempt.
    expect(limits).toEqual([30, 60, 120, 240, 240])
  })

  test.each(['waits', 'reads'])('leaves the station to whoever deploys while it %s', async (moment) => {
    await startWithout('reading', new OpenerEnded('no memory', false))
    // The old project could come back from here on, so only the deploy can keep it away.
    failure = undefined
    let endReading = () => {}
    reading = new Promise((resolve) => {
      endReading = resolve
    })
    // In the case "reads" an attempt is already under way and hangs on the promise above. In the
    // case "waits" the deploy falls into the pause before the next attempt.
    const resumed = moment === 'reads' ? resumeAfter(1) : undefined
    await station.engine.deployPackage(packageOf({ name: 'Cure' }, [engineer]), 'cli')
    // The old package is read to its end only after the deploy, and its result must not replace
    // the new project.
    endReading()
    await resumed
    await resumeAfter(60)
    expect(running()).toBe('Cure')
    // The start made one attempt and the held one is the second. The 60 seconds after the deploy
    // bring no other.
    expect(limits).toHaveLength(moment === 'reads' ? 2 : 1)
  })
})

test('a stop during the start ends both, and the next start brings the project back', async () => {
  const first = await station.start()
  await first.deployPackage(packageOf(plant), 'cli')
  await first.stop()

  // Empties the log, so that the lines of the first start do not count below.
  station.lines.length = 0
  const started = station.start()
  // The start is not awaited, so the stop falls right into it.
  await station.engine.stop()
  // The interrupted start still resolves; it just ends without a project.
  const engine = await started
  expect(engine.parts.state.project).toBeUndefined()
  expect(station.lines).not.toContainEqual(expect.stringContaining('started'))

  // The stop was no failure of the project, so the next start brings back the last one and not an
  // empty station.
  expect((await station.start()).parts.state.project?.name).toBe('Small plant')
})
