/*
 * Kills a writing child process four times over the same data folder and opens the database after
 * each kill. The audit trail must verify, and the two accounts must have equal roles. Every round
 * builds on what the earlier ones left behind.
 */
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { bundleForNode, startChild } from '../../test-support/killed-processes/typescript-child.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { Auth } from '../accounts/accounts.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { openRuntimeDb } from './runtime-database.ts'

test('a process killed while it writes leaves whole accounts and an unbroken audit trail', async () => {
  const dataDir = temporaryFolder()
  const writer = bundleForNode('write-until-killed')
  try {
    for (let kill = 1; kill <= 4; kill++) {
      const child = startChild(writer, dataDir)
      const exit = once(child, 'exit')
      let stored = 0
      let reports = 0
      child.on('message', (rows) => {
        stored = Number(rows)
        // Kills after 7, 14, 21 and 28 reports, so at a different point in each round.
        if (++reports === kill * 7) child.kill('SIGKILL')
      })
      expect(await exit).toEqual([null, 'SIGKILL'])

      const db = openRuntimeDb(dataDir)
      const check = new AuditLog(db).verify()
      expect(check.ok).toBe(true)
      // More rows are fine: the child may have stored some after its last report.
      expect(check.rows).toBeGreaterThanOrEqual(stored)
      const [ann, bob] = new Auth(db, new AuditLog(db)).listUsers()
      expect(ann!.roles).toEqual(bob!.roles)
      db.close()
    }
  } finally {
    rmSync(writer)
  }
})
