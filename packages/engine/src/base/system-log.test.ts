import { expect, test } from 'vitest'
import { SystemLog } from './system-log.ts'

test('the ring keeps the newest 2000 entries and goes on counting', () => {
  const log = new SystemLog(
    () => {},
    () => 5,
  )
  for (let index = 1; index <= 2001; index += 1) log.event('driver', 'info', `line ${index}`)
  expect(log.entriesAfter(0)).toHaveLength(2000)
  expect(log.entriesAfter(2000)).toEqual([
    { seq: 2001, ts: 5, source: 'driver', level: 'info', msg: 'line 2001' },
  ])
  expect(log.last).toBe(2001)
})

test('debug lines reach the sink only', () => {
  const lines: string[] = []
  const log = new SystemLog((level, message) => lines.push(`${level} ${message}`))
  log.log('debug', 'detail')
  log.log('warn', 'retention: disk full')
  expect(lines).toEqual(['debug detail', 'warn retention: disk full'])
  expect(log.entriesAfter(0)).toMatchObject([{ source: 'system', level: 'warn' }])
})
