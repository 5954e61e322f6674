import { closeSync, openSync, writeSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { openRuntimeDb, runtimeDbPath } from '../runtime-database/runtime-database.ts'
import { rescueRecipes } from './rescued-recipes.ts'

const INSERT = 'INSERT INTO recipes (type_id, name, version, values_json, ts, user) VALUES (?, ?, ?, ?, 5, ?)'

test('what is newer than the backup comes from the damaged database, as far as it can be read', () => {
  const folder = temporaryFolder()
  const damaged = openRuntimeDb(folder)
  const save = damaged.prepare(INSERT)
  const values = '{"a":1}'
  save.run('mix', 'Broken', 1, '{"a":', 'ann')
  for (let version = 1; version <= 3000; version += 1) save.run('mix', 'A', version, values, 'ann')
  const pages = damaged
    .prepare<[], number>("SELECT pageno FROM dbstat WHERE name = 'recipes' ORDER BY pageno")
    .pluck()
    .all()
  const size = damaged.pragma('page_size', { simple: true }) as number
  damaged.close()
  const file = openSync(runtimeDbPath(folder), 'r+')
  writeSync(file, Buffer.alloc(size, 0xff), 0, size, (pages[Math.floor(pages.length / 2)]! - 1) * size)
  closeSync(file)

  const restored = openMemoryDb()
  restored.prepare(INSERT).run('mix', 'A', 1, values, 'ann')
  const lines: string[] = []
  const rescued = rescueRecipes(restored, folder, (_level, line) => lines.push(line))
  expect(lines).toEqual([])
  expect(rescued).toBeGreaterThan(2500)
  expect(rescued).toBeLessThan(2999)
  const newest = restored.prepare('SELECT name, MAX(version) AS version, COUNT(*) AS rows FROM recipes').all()
  expect(newest).toEqual([{ name: 'A', version: 3000, rows: rescued + 1 }])

  expect(rescueRecipes(restored, temporaryFolder(), (_level, line) => lines.push(line))).toBe(0)
  expect(lines).toEqual([expect.stringMatching(/^no recipes taken over/)])
})
