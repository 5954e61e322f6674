import { expect, test } from 'vitest'
import { memoryStation } from '../../test-support/memory-station.ts'
import { testTag } from '../../test-support/test-project.ts'

const YEAR = 365 * 86_400_000
const names = (count: number, from = 0) => Array.from({ length: count }, (_, index) => `T${from + index}`)

test.each<[string, Record<string, unknown>, string]>([
  [
    'tags.read',
    { names: names(100_001) },
    'Too many entries in "names": 100001 asked for, at most 100000 allowed',
  ],
  [
    'hist.query',
    { tags: ['T', 'U'], from: 0, to: YEAR, maxPoints: 1e9 },
    'Too many points of all tags: 2000000000 asked for, at most 2000000 allowed',
  ],
  [
    'hist.query',
    { tags: names(1001), from: 0, to: YEAR, maxPoints: 1 },
    'Too many tags: 1001 asked for, at most 1000 allowed',
  ],
  [
    'tags.subscribe',
    { names: ['T', 'x'.repeat(1001)] },
    'Too many characters in a name: 1001 asked for, at most 1000 allowed',
  ],
  [
    'auth.login',
    { username: 'eve', password: 'x'.repeat(1001) },
    'Too many characters in a name: 1001 asked for, at most 1000 allowed',
  ],
  ['audit.query', { limit: 1e9 }, 'Too many rows: 1000000000 asked for, at most 10000 allowed'],
  ['alarms.history', { limit: -1 }, 'Parameter "limit" must not be negative'],
])('%s is refused when it asks for more than the station can bear', async (method, params, message) => {
  const { dispatcher, sessions } = memoryStation({ previewMode: true })
  const session = sessions.attach({ station: 'panel', send: () => {} })
  await expect(dispatcher.call(session, method, params)).rejects.toMatchObject({ code: 'invalid', message })
})

test('a client subscribes to many tags, but not without end, and to few names that no tag has', async () => {
  const { dispatcher, sessions, tags } = memoryStation({ previewMode: true })
  const session = sessions.attach({ station: 'panel', send: () => {} })
  const subscribe = (count: number, from = 0) =>
    dispatcher.call(session, 'tags.subscribe', { names: names(count, from) })
  await subscribe(99_999)
  expect(session.subs.size).toBe(1000)
  tags.configure(names(100_000).map((name) => testTag(name)))
  await subscribe(99_999)
  await subscribe(100_000)
  await expect(subscribe(1, 100_000)).rejects.toMatchObject({ code: 'invalid' })
  expect(session.subs.size).toBe(100_000)
})
