import { Auth } from '../../src/accounts/accounts.ts'
import { AuditLog } from '../../src/audit/audit-log.ts'
import { openRuntimeDb } from '../../src/runtime-database/runtime-database.ts'

/** Writes audit rows and accounts as fast as it can and tells how many audit rows are stored. */
const db = openRuntimeDb(process.argv[2]!)
const audit = new AuditLog(db)
const auth = new Auth(db, audit)

for (let round = 0; ; round++) {
  // Both accounts always get the same role, in one transaction.
  const roles = [`role-${process.pid}-${round}`]
  auth.syncAccounts(
    [
      { username: 'ann', roles },
      { username: 'bob', roles },
    ],
    { format: 'zmcredentials', v: 1, users: {} },
    'system',
  )
  for (let row = 0; row < 20; row++) {
    audit.log({
      user: 'ann',
      action: 'tag.write',
      target: 'Pump',
      newValue: row,
      meta: { cid: String(round) },
    })
  }
  process.send!(audit.query({ limit: 1 })[0]!.id)
  await new Promise(setImmediate)
}
