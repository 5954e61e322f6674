/*
 * Runs a deploy kit with sealed passwords through `deployAtStart` twice against one test station,
 * first without the unlock code and then with it. The passwords travel inside the kit, so the
 * command line needs only `--project`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packKit, sealPasswords } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { packageOf, signer } from '../../test-support/test-project.ts'
import { startTestStation } from '../../test-support/test-station.ts'
import { CommandLine } from './command-line.ts'
import { deployAtStart } from './deploy-at-start.ts'

test('a kit with locked passwords says where their unlock code is read from', async () => {
  const { dataDir, engine } = await startTestStation()
  const ZM_UNLOCK_CODE = '0123456789ABCDEFGHJK'
  const secretsText = sealPasswords({ plc: 'x' }, { projectId: 'plant', unlockCode: ZM_UNLOCK_CODE })
  const path = join(dataDir, 'pumps.zmdeploy')
  writeFileSync(path, packKit({ packageBytes: packageOf(), signer, secretsText }))
  const commandLine = new CommandLine(['--project', path])
  await expect(deployAtStart(engine, commandLine, {})).rejects.toThrow('Set ZM_UNLOCK_CODE')
  // The same engine takes the same kit after the refusal, so a failed attempt must not block a
  // later one.
  await deployAtStart(engine, commandLine, { ZM_UNLOCK_CODE })
  expect(engine.isFresh()).toBe(false)
})
