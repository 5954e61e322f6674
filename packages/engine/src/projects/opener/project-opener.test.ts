import { projectPackageFiles, zipFiles } from '@zelmora/project-schema/test-support'
import { describe, expect, test } from 'vitest'
import { engineer, packageOf } from '../../../test-support/test-project.ts'
import { ProjectOpener } from './project-opener.ts'

const inspection = { for: 'inspection', kind: 'any' } as const
const opener = (limits: { memoryMb?: number; timeMs?: number } = {}) =>
  new ProjectOpener({ log: { sink() {} } }, { memoryMb: 200, timeMs: 60_000, ...limits })

describe('a small file that fills the memory of whoever reads it is refused', () => {
  const files = projectPackageFiles({ id: 'plant', name: 'Plant' }, [engineer])
  const objects = `[${'{},'.repeat(8_000_000)}0]`
  const project = `{"id":"plant","unknown":${objects}}`
  test.each([
    ['a package', zipFiles([...files, ['project.json', project]])],
    ['a kit, before its signature is looked at', zipFiles([['release.json', objects]])],
  ])('%s', async (_name, bytes) => {
    expect(bytes.length).toBeLessThan(100_000)
    await expect(opener().open(inspection, bytes)).rejects.toMatchObject({ code: 'not_deployable' })
  })
})

test('a file that takes too long is refused', async () => {
  const opening = opener({ timeMs: 1 }).open(inspection, packageOf())
  await expect(opening).rejects.toMatchObject({ code: 'not_deployable' })
})

test('an engine that stops waits for no file', async () => {
  const stopped = opener()
  const opening = stopped.open(inspection, packageOf())
  stopped.stop()
  await expect(opening).rejects.toThrow('the engine stops')
})
