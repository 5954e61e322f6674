import {
  newSigner,
  packFiles,
  packKit,
  projectPackageFiles,
  sealPasswords,
} from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import {
  type DroppedFile,
  preselectStation,
  readDropped,
} from '../../src/renderer/src/deploy/deploy-files.ts'

const signer = newSigner()
const project = { id: 'plant', name: 'Plant', screens: [] }
const packageBytes = packFiles(projectPackageFiles(project, []), signer)
const kit = (name: string) =>
  new File([Buffer.from(packKit({ packageBytes, signer, releaseId: 'r2' }))], name)
const secrets = (name: string, releaseId: string, stuffing = '') =>
  new File([sealPasswords({ plc: 'x' }, { projectId: 'plant', releaseId }) + stuffing], name)
const packed = new File([Buffer.from(packageBytes)], 'plant.zmproj')

test('takes a kit with the passwords of its release, whatever the files are called', async () => {
  const own = secrets('Plant (1).ZMSECRETS', 'r2')
  const opened = await readDropped([secrets('plant.zmsecrets', 'r1'), own, kit('Plant.ZmDeploy')])
  expect(opened).toEqual({
    name: 'Plant.ZmDeploy',
    data: Buffer.from(await kit('').arrayBuffer()).toString('base64'),
    secrets: { name: own.name, text: await own.text() },
  })

  const withoutPasswords: [string, DroppedFile[]][] = [
    ['a kit alone', [kit('plant.zmdeploy')]],
    [
      'passwords that are too large',
      [kit('plant.zmdeploy'), secrets('a.zmsecrets', 'r2', ' '.repeat(65_536))],
    ],
    ['a package has no release', [packed, own]],
    ['a kit that cannot be read', [new File(['?'], 'plant.zmdeploy'), own]],
  ]
  for (const [name, files] of withoutPasswords) {
    expect((await readDropped(files)).secrets, name).toBeUndefined()
  }
})

test('says which file it wants', async () => {
  const huge = { ...kit('huge.zmdeploy'), name: 'huge.zmdeploy', size: 256 * 2 ** 20 + 1 }
  const cases: [DroppedFile[], string][] = [
    [[secrets('a.zmsecrets', 'r2')], 'Open the deploy kit (.zmdeploy).'],
    [[new File([''], 'notes.txt')], 'Drop a Zelmora deploy kit (.zmdeploy) or package (.zmproj).'],
    [[kit('a.zmdeploy'), packed], 'Drop one deploy kit at a time.'],
    [[huge], 'That file is too large to be a Zelmora package or deploy kit.'],
  ]
  for (const [files, message] of cases) await expect(readDropped(files)).rejects.toThrow(message)
})

test('chooses the row that this station most likely is', () => {
  const rows = (...sites: string[]) =>
    sites.map((site) => ({ site, path: `sites/${site}`, errors: 0, changes: [], undoesCorrection: false }))
  const three = rows('PS-01', 'Panel 7', 'E2E South')
  // `null`: the station runs already, and its site file gives it no name.
  const cases: [ReturnType<typeof rows>, string | null | undefined, string | undefined, string][] = [
    [three, 'E2E South', 'panel-7', 'E2E South'],
    [three, 'North', 'panel-7', ''],
    [rows('South'), 'North', undefined, ''],
    [rows('South'), null, 'other', ''],
    [three, null, 'panel-7.local', 'Panel 7'],
    [three, undefined, 'PANEL-7', 'Panel 7'],
    [three, undefined, ' ps-01 ', 'PS-01'],
    [three, undefined, 'other-host', ''],
    [three, undefined, '...', ''],
    [three, undefined, undefined, ''],
    [rows('PS-01'), undefined, 'other', 'PS-01'],
    [[], undefined, 'panel-7', ''],
    // Names without Latin letters or digits all have the same slug.
    [rows('北站', '南站'), undefined, 'station', ''],
    [rows('北站', 'Station'), undefined, 'station', 'Station'],
  ]
  for (const [stations, ownSite, hostname, chosen] of cases) {
    const path = preselectStation({ stations, ownSite }, hostname)
    expect(path, `${ownSite}, ${hostname}`).toBe(chosen && `sites/${chosen}`)
  }
})
