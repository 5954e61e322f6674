/*
 * Checks the notice log, the lasting notice and the toast corner against the real toast store. The
 * log, its ids and the shown toasts are module state that nothing resets between tests, so the
 * first test counts on running first, and later ones may still find its toast.
 */
import { shownToasts } from '@zelmora/ui'
import { expect, test } from 'vitest'
import {
  engNotice,
  noticeLog,
  notify,
  setNoticeAudience,
  showLastingNotice,
  toastCornerOf,
} from './notices.ts'

// 'Before' is logged but gets no toast, and signing in does not show it afterwards.
test('engineers see their notices for as long as they are signed in, and find all of them in the log', () => {
  const titles = () => shownToasts().map(({ title }) => title)
  engNotice('err', 'Before')
  setNoticeAudience(true)
  engNotice('ok', 'During')
  notify('info', 'For all')
  expect(titles()).toEqual(['During', 'For all'])
  setNoticeAudience(false)
  expect(titles()).toEqual(['For all'])
  expect(noticeLog.map(({ title }) => title)).toEqual(['For all', 'During', 'Before'])

  // Three notices came before, so these take ids 4 to 203, and the limit of 200 drops ids 1 to 3.
  for (let count = 0; count < 200; count++) engNotice('info', 'More')
  expect([noticeLog.length, noticeLog[0]?.id, noticeLog.at(-1)?.id]).toEqual([200, 203, 4])
})

test('a lasting notice goes when it no longer holds', () => {
  const titles = () => shownToasts().map(({ title }) => title)
  showLastingNotice({ kind: 'warn', title: 'Restored', desc: '' })
  showLastingNotice({ kind: 'warn', title: 'Restored again', desc: '' })
  expect(titles()).toContain('Restored again')
  expect(titles()).not.toContain('Restored')
  showLastingNotice(null)
  expect(titles()).not.toContain('Restored again')
})

test('toasts stand in a corner that exists', () => {
  const corner = (toastCorner: string) => toastCornerOf({ runtime: { toastCorner } } as never)
  expect([corner('top-left'), corner('middle'), toastCornerOf()]).toEqual([
    'top-left',
    'bottom-right',
    'bottom-right',
  ])
})
