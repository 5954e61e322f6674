import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { StoredRelease } from './remote-record.ts'
import { StoredKit } from './stored-kit.ts'

const RELEASE = { releaseId: 'r1' } as StoredRelease

let folder: string
let kit: StoredKit

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'stored-kit-'))
  kit = new StoredKit(folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

const stored = () => (existsSync(join(folder, 'remote-kits')) ? readdirSync(join(folder, 'remote-kits')) : [])

test('a kit that is removed while it is being stored is gone, with its passwords', async () => {
  const storing = kit.store(RELEASE, { bytes: Buffer.from('kit'), secrets: 'sealed' })
  await kit.remove()
  await storing
  expect(stored()).toEqual([])
})

test('a kit for which the disk has no room leaves nothing behind', async () => {
  async function* untilTheDiskIsFull() {
    yield 'k'
    throw new Error('no space left')
  }
  const bytes = untilTheDiskIsFull() as unknown as Buffer
  await expect(kit.store(RELEASE, { bytes, secrets: 'sealed' })).rejects.toThrow('no space left')
  expect(stored()).toEqual([])
})
