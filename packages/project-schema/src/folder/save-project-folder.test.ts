import fs from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Project } from '../records/project.ts'
import { finishOrDropSave, saveProjectFolder } from './save-project-folder.ts'

/** A save calls the disk through this: a test sees each call before it happens, and may let it fail. */
const disk = vi.hoisted(() => ({ beforeCall: (_call: string, _path: string): void => {} }))

/** All calls are carried out at once: of thousands, each would otherwise wait for a thread of a busy machine. */
vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof import('node:fs/promises')>()
  const watched = <Call extends 'lstat' | 'mkdir' | 'readFile' | 'rename' | 'rm'>(call: Call) =>
    (async (path: string, ...rest: unknown[]) => {
      disk.beforeCall(call, path)
      return (fs[`${call}Sync`] as (...args: unknown[]) => unknown)(path, ...rest)
    }) as unknown as (typeof real)[Call]
  const open = async (path: string, flags: string) => {
    disk.beforeCall('open', path)
    const file = fs.openSync(path, flags)
    return {
      writeFile: async (content: string | Uint8Array) => {
        // A write that is cut off leaves a part of the file.
        fs.writeFileSync(file, content.slice(0, content.length / 2))
        disk.beforeCall('write', path)
        fs.writeFileSync(file, content.slice(content.length / 2))
      },
      // Flushing does nothing: no test cuts the power, and real flushes would take most of its time.
      sync: async () => disk.beforeCall('sync', path),
      close: async () => fs.closeSync(file),
    }
  }
  return {
    ...real,
    open,
    lstat: watched('lstat'),
    mkdir: watched('mkdir'),
    readFile: watched('readFile'),
    rename: watched('rename'),
    rm: watched('rm'),
  }
})

let dir: string

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'project-folder-'))
})

afterEach(async () => {
  disk.beforeCall = () => {}
  vi.restoreAllMocks()
  await rm(dir, { recursive: true })
})

const project = (name: string, document: object = {}) =>
  Project.parse({ schemaVersion: '1.20.0', id: 'p', name, ...document })
const screens = (...ids: string[]) => ids.map((id) => ({ id, name: id }))
const asset = (id: string, data?: string) => ({
  id,
  name: id,
  mime: 'image/png',
  sha256: '0'.repeat(64),
  bytes: 2,
  ...(data && { data }),
})
const query = (id: string) => ({ id, name: id, databaseId: 'd', sql: `SELECT '${id}'` })
const withRecipe = { recipeTypes: [{ id: 'r', name: 'R', fields: [{ id: 'f', tag: 't', label: 'F' }] }] }

function filesIn(folder: string): Record<string, string> {
  const entries = fs.readdirSync(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name))
  return Object.fromEntries(
    files.sort().map((path) => [relative(folder, path), fs.readFileSync(path, 'utf8')]),
  )
}

/** Plays the end of the process at one of the coming calls: that call and all later ones fail. */
function endAtCall(count: number): { wasReached: () => boolean } {
  let calls = 0
  disk.beforeCall = () => {
    calls += 1
    if (calls >= count) throw new Error('the process has ended')
  }
  return { wasReached: () => calls >= count }
}

test('a save that ends at any point leaves the old version or the new one, never a mix', async () => {
  const before = project('Old', {
    screens: screens('start', 'gone'),
    ...withRecipe,
    assets: [asset('old', 'aGk=')],
    dbQueries: [query('q')],
  })
  const after = project('New', {
    screens: screens('start', 'fresh'),
    scripts: [{ id: 's', name: 'S', trigger: { type: 'startup' }, code: 'log(1)' }],
    assets: [asset('new', 'aGk=')],
    dbQueries: [query('q'), query('q2')],
  })
  await saveProjectFolder(join(dir, 'old'), before)
  fs.cpSync(join(dir, 'old'), join(dir, 'new'), { recursive: true })
  await saveProjectFolder(join(dir, 'new'), after)
  const oldFiles = filesIn(join(dir, 'old'))
  const newFiles = filesIn(join(dir, 'new'))

  const outcomes: string[] = []
  for (let call = 1; ; call += 1) {
    const folder = join(dir, `ended-${call}`)
    fs.cpSync(join(dir, 'old'), folder, { recursive: true })
    const end = endAtCall(call)
    const saved = await saveProjectFolder(folder, after).then(
      () => true,
      () => false,
    )
    if (!end.wasReached()) break
    // The first attempt to finish the save is interrupted as well.
    endAtCall(1 + (call % 23))
    await finishOrDropSave(folder).catch(() => {})
    disk.beforeCall = () => {}
    await finishOrDropSave(folder)

    const files = filesIn(folder)
    const outcome = files['project.json'] === newFiles['project.json'] ? 'new' : 'old'
    expect(files, `ended at call ${call}`).toEqual(outcome === 'new' ? newFiles : oldFiles)
    if (saved) expect(outcome).toBe('new')
    outcomes.push(outcome)
  }
  expect(outcomes.indexOf('new')).toBeGreaterThan(50)
  expect(outcomes.lastIndexOf('old')).toBeLessThan(outcomes.indexOf('new'))
})

test('names reach the disk before anything relies on them', async () => {
  const calls: string[] = []
  disk.beforeCall = (call, path) => calls.push(`${call} ${relative(dir, path) || '.'}`)
  await saveProjectFolder(dir, project('P', { screens: screens('a'), dbQueries: [query('q')] }))
  const planWritten = calls.indexOf('open .zm-save/plan.json.tmp')
  for (const folder of ['new/screens', 'new/db-queries', 'new/alarms', 'new/security', 'new']) {
    const synced = calls.indexOf(`sync .zm-save/${folder}`)
    expect(synced, folder).toBeGreaterThan(0)
    expect(synced, folder).toBeLessThan(planWritten)
  }
  const planRemoved = calls.indexOf('rm .zm-save/plan.json')
  for (const folder of ['db-queries', 'alarms', 'security', '.']) {
    const synced = calls.indexOf(`sync ${folder}`, planWritten)
    expect(synced, folder).toBeGreaterThan(planWritten)
    expect(synced, folder).toBeLessThan(planRemoved)
  }
})

test('files of removed items disappear from managed folders, and no other file is touched', async () => {
  const logo = asset('logo', 'aGk=')
  const first = project('P', {
    screens: screens('a'),
    dbQueries: [query('q')],
    assets: [logo, asset('old', 'aGk=')],
  })
  await saveProjectFolder(dir, first)
  await writeFile(join(dir, 'notes.txt'), 'mine')
  await saveProjectFolder(dir, project('P', { assets: [logo, asset('unloaded')] }))
  const names = Object.keys(filesIn(dir))
  expect(names).toEqual(
    expect.arrayContaining(['notes.txt', 'db-queries/q.sql', 'assets/logo.png', 'assets/old.png']),
  )
  expect(await readdir(dir)).not.toContain('screens')

  await saveProjectFolder(dir, project('P', { assets: [logo] }))
  expect(await readdir(join(dir, 'assets'))).toEqual(['logo.png'])
})

test('the plan names folders to swap, folders to drop, and project.json last', async () => {
  const scripts = [{ id: 's', name: 'S', trigger: { type: 'startup' }, code: '' }]
  let plan = ''
  const onStep = async (step: string) => {
    if (step === 'committed') plan = await readFile(join(dir, '.zm-save/plan.json'), 'utf8')
  }
  await saveProjectFolder(dir, project('P', { screens: screens('a'), scripts }), { onStep })
  expect(plan).toBe(
    JSON.stringify({
      v: 1,
      dirs: ['screens', 'scripts'],
      drop: ['connections', 'tags', 'components', 'recipes', 'reports', 'assets'],
      files: ['alarms/classes.json', 'security/roles.json', 'order.json', 'project.json'],
    }),
  )
})

test('a plan that leads out of the folder, or is none, is dropped', async () => {
  const plans = [
    { v: 1, dirs: [], drop: ['../documents'], files: [] },
    { v: 1, dirs: ['../documents'], drop: [], files: [] },
    ...['../documents/a', '/documents/a', 'a/./b', 'a//b', 'C:/a', '..\\documents\\a'].map((path) => ({
      v: 1,
      dirs: [],
      drop: [],
      files: [path],
    })),
    { v: 2, dirs: [], drop: [], files: [] },
  ]
  const documents = join(dir, 'documents')
  const folder = join(dir, 'project')
  await mkdir(documents)
  await writeFile(join(documents, 'a'), 'mine')
  for (const plan of plans) {
    await mkdir(join(folder, '.zm-save'), { recursive: true })
    await writeFile(join(folder, '.zm-save/plan.json'), JSON.stringify(plan))
    expect(await finishOrDropSave(folder), JSON.stringify(plan)).toBe('dropped')
  }
  await mkdir(join(folder, '.zm-save/plan.json'), { recursive: true })
  expect(await finishOrDropSave(folder)).toBe('dropped')
  expect(filesIn(dir)).toEqual({ 'documents/a': 'mine' })
  expect(await finishOrDropSave(folder)).toBe('none')
})

test('a journal with a link in place of a folder is dropped, and takes no file from where that leads', async () => {
  const neighbour = join(dir, 'neighbour')
  const folder = join(dir, 'project')
  const journal = join(folder, '.zm-save')
  const plan = { v: 1, dirs: ['screens'], drop: [], files: ['alarms/classes.json', 'drawings/old/a.svg'] }
  await mkdir(join(neighbour, 'screens'), { recursive: true })
  await mkdir(join(neighbour, 'alarms'))
  await mkdir(join(neighbour, 'drawings/old'), { recursive: true })
  await writeFile(join(neighbour, 'screens/main.json'), 'mine')
  await writeFile(join(neighbour, 'alarms/classes.json'), 'mine')
  await writeFile(join(neighbour, 'drawings/old/a.svg'), 'mine')
  for (const link of ['new', 'old', 'new/screens', 'new/alarms', 'new/drawings']) {
    await mkdir(join(journal, link, '..'), { recursive: true })
    await symlink(join(neighbour, link.slice('new/'.length)), join(journal, link))
    await writeFile(join(journal, 'plan.json'), JSON.stringify(plan))
    expect(await finishOrDropSave(folder), link).toBe('dropped')
  }
  expect(filesIn(dir)).toEqual({
    'neighbour/alarms/classes.json': 'mine',
    'neighbour/drawings/old/a.svg': 'mine',
    'neighbour/screens/main.json': 'mine',
  })
})

test('a journal that another program took over is left to it', async () => {
  const onStep = async (step: string) => {
    if (step === 'staged') await writeFile(join(dir, '.zm-save/stage'), 'token of the other program')
  }
  await expect(saveProjectFolder(dir, project('P'), { onStep })).rejects.toThrow(
    `Cannot save the project to "${dir}": the staged copy was removed by another program while it was being written. Nothing was changed.`,
  )
  expect(await readdir(dir)).toEqual(['.zm-save'])
})

test('a folder that cannot be written keeps its version, and the next save has its turn', async () => {
  await saveProjectFolder(dir, project('Old'))
  const before = filesIn(dir)
  disk.beforeCall = (call, path) => {
    if (call !== 'open' || !path.endsWith('order.json')) return
    disk.beforeCall = () => {}
    throw Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' })
  }
  const order: string[] = []
  const refused = saveProjectFolder(dir, project('Refused')).catch((error) => {
    order.push('refused')
    return error
  })
  const next = saveProjectFolder(dir, project('Next'), {
    onStep: async (step) => {
      order.push(step)
    },
  })
  expect(await refused).toMatchObject({
    message: `Cannot save the project to "${dir}": the folder is read-only or you do not have permission to write there (EACCES). Nothing was changed.`,
    cause: { code: 'EACCES' },
  })
  await next
  expect(order.slice(0, 2)).toEqual(['refused', 'staged'])
  const after = filesIn(dir)
  expect(Object.keys(after)).toEqual(Object.keys(before))
  expect(after['project.json']).toContain('"Next"')
})

test('a swap that fails is finished by the next save', async () => {
  disk.beforeCall = (call, path) => {
    if (call === 'rename' && path.endsWith('new/order.json')) throw new Error('disk is gone')
  }
  await expect(saveProjectFolder(dir, project('P'))).rejects.toThrow(
    `The save to "${dir}" could not finish: disk is gone. The new version is complete in .zm-save/ and is finished the next time the project is opened or saved.`,
  )
  disk.beforeCall = () => {}
  expect(await finishOrDropSave(dir)).toBe('finished')
  expect(Object.keys(filesIn(dir))).toContain('order.json')
})

test('on Windows a folder that is held for a moment is tried again', async () => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' })
  const waits: unknown[] = []
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((resume: () => void, ms: number) => {
    waits.push(ms)
    queueMicrotask(resume)
  }) as unknown as typeof setTimeout)
  const failRenames = (count: number, code: string) => {
    let failures = 0
    disk.beforeCall = (call) => {
      if (call !== 'rename' || failures === count) return
      failures += 1
      throw Object.assign(new Error(code), { code })
    }
  }
  try {
    failRenames(4, 'EBUSY')
    await saveProjectFolder(dir, project('P'))
    expect(waits).toEqual([25, 50, 100, 200])

    waits.length = 0
    failRenames(9, 'EBUSY')
    await expect(saveProjectFolder(dir, project('P'))).rejects.toThrow('EBUSY')
    expect(waits).toEqual([25, 50, 100, 200, 400, 800, 800, 800])

    waits.length = 0
    failRenames(1, 'ENOSPC')
    await expect(saveProjectFolder(dir, project('P'))).rejects.toThrow('ENOSPC')
    expect(waits).toEqual([])
  } finally {
    Object.defineProperty(process, 'platform', platform)
  }
})
