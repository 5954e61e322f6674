import { expect, test } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { memoryStation } from '../../test-support/memory-station.ts'
import { testTag } from '../../test-support/test-project.ts'
import type { Session, SessionLink } from '../sessions/session.ts'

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

/** A station whose historian answers only when the test lets it. */
function slowStation() {
  const { dispatcher, sessions, stores } = memoryStation({ previewMode: true })
  /** The first tag of each question that has reached the historian. */
  const asked: string[] = []
  const answers: (() => void)[] = []
  stores.historian.query = async ([tag]) => {
    asked.push(tag!)
    await new Promise<void>((resolve) => answers.push(resolve))
    return []
  }
  const attach = (link: Partial<SessionLink> = {}) =>
    sessions.attach({ station: 'panel', send: () => {}, ...link })
  const query = (session: Session, tag: string, maxPoints = 500) =>
    dispatcher.call(session, 'hist.query', { tags: [tag], from: 0, to: 1, maxPoints })
  return { answers, asked, attach, query, sessions }
}

test('long answers come one after the other to each client, and none to one that has gone', async () => {
  const { answers, asked, attach, query, sessions } = slowStation()
  const [greedy, other] = [attach(), attach()]
  const all = [query(greedy, 'A'), query(greedy, 'B'), query(greedy, 'C'), query(other, 'D')]
  await eventually(() => expect(asked).toEqual(['A', 'D']))
  answers.shift()!()
  await eventually(() => expect(asked).toEqual(['A', 'D', 'B']))
  sessions.detach(greedy)
  for (const answer of answers) answer()
  await Promise.all(all)
  expect(asked).toEqual(['A', 'D', 'B'])
})

test('answers of very many points are made one at a time, and keep no chart waiting', async () => {
  const { answers, asked, attach, query } = slowStation()
  const all = [query(attach(), 'A', 1e6), query(attach(), 'B', 1e6), query(attach(), 'C')]
  await eventually(() => expect(asked).toEqual(['C', 'A']))
  answers[1]!()
  await eventually(() => expect(asked).toEqual(['C', 'A', 'B']))
  for (const answer of answers) answer()
  await Promise.all(all)
})

test('whoever does not read gets no further long answer', async () => {
  const { answers, asked, attach, query } = slowStation()
  let read = () => {}
  const deaf = attach({ caughtUp: () => new Promise<void>((resolve) => (read = resolve)) })
  const answer = query(deaf, 'A')
  void query(attach(), 'B')
  await eventually(() => expect(asked).toEqual(['B']))
  read()
  await eventually(() => expect(asked).toEqual(['B', 'A']))
  for (const end of answers) end()
  await answer
})

test('clients subscribe to many tags, but not without end, and to fewer names that no tag has', async () => {
  const { dispatcher, sessions, tags } = memoryStation({ previewMode: true })
  const attach = () => sessions.attach({ station: 'panel', send: () => {} })
  const subscribe = (session: Session, count: number, from = 0) =>
    dispatcher.call(session, 'tags.subscribe', { names: names(count, from) })
  // A program that comes before the project.
  const early = attach()
  await subscribe(early, 20_000)
  await subscribe(early, 20_000, 20_000)
  expect(early.subs.size).toBe(40_000)
  const crowd = Array.from({ length: 199 }, attach)
  const late = crowd[0]!
  await subscribe(late, 99_999)
  expect(late.subs.size).toBe(1000)
  tags.configure(names(100_000).map((name) => testTag(name)))
  await subscribe(late, 99_999)
  await subscribe(late, 100_000)
  await expect(subscribe(late, 1, 100_000)).rejects.toMatchObject({ code: 'invalid' })
  expect(late.subs.size).toBe(100_000)
})
