import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Engine } from '../src/engine.ts'
import { Client, NO_PASSWORD, packageOf, plant, TestStations } from './small-plant.ts'

let stations: TestStations
beforeEach(() => {
  stations = new TestStations()
})
afterEach(() => stations.close())

test('a start that fails half way leaves nothing running, and the next one succeeds', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'half-a-start-'))
  // The station's key cannot be written where a folder stands in the way.
  const obstacle = join(dataDir, 'station-signing.pem.tmp')
  mkdirSync(join(obstacle, 'folder'), { recursive: true })
  const engine = new Engine({ dataDir, log: () => {} })
  await expect(engine.start()).rejects.toThrow(obstacle)
  // Nobody would end a held output here, so nobody may deploy a project either.
  expect(await new Client(engine).refusal('project.deploy', { data: '' })).toBe('forbidden')

  rmSync(obstacle, { recursive: true })
  const next = new Engine({ dataDir, log: () => {} })
  await next.start()
  expect(next.isFresh()).toBe(true)
  await next.stop()
  rmSync(dataDir, { recursive: true })
})

test('a stop during the start ends both, and the next start brings the project back', async () => {
  const first = await stations.start()
  const users = [{ username: 'ada', roles: ['admin'], password: NO_PASSWORD }]
  await first.deployPackage(packageOf({ ...plant }, users), 'cli')
  await first.stop()

  const { dataDir } = first.parts.options
  const lines: string[] = []
  const engine = new Engine({ dataDir, log: (_level, line) => lines.push(line) })
  const started = engine.start()
  await engine.stop()
  await started
  expect(engine.parts.state.project).toBeUndefined()
  expect(lines).not.toContainEqual(expect.stringContaining('started'))

  expect((await stations.start()).parts.state.project?.name).toBe('Small plant')
})
