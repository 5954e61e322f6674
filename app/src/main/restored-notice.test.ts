import { expect, test } from 'vitest'
import { RestoredNotice } from './restored-notice.ts'

test('a restore is told of until the station gets another project', async () => {
  let deployed = 'older.zmproj'
  const engine = { call: async () => ({ deployed }) as never }
  const shown: (string | undefined)[] = []
  const notice = new RestoredNotice(engine, (told) => shown.push(told?.title))
  notice.pageLoaded()
  notice.restored({
    backup: 'a.db',
    now: { file: deployed, name: 'Tanks', deployedAt: '2025-01-31T03:15:00Z' },
  })
  // The same project was loaded again, with another site file or at the second attempt.
  await notice.projectLoaded()
  notice.pageLoaded()
  const title = 'Backup restored: another project runs'
  expect(shown.splice(0)).toEqual([title, title])

  deployed = 'newer.zmproj'
  await notice.projectLoaded()
  notice.pageLoaded()
  expect(shown).toEqual([undefined])
})
