/*
 * Floods AlarmNotifications with alarms and checks which calls reach local HTTP servers, in what
 * order, and what people are told when calls fail or alarms are dropped. A test builds a notifier
 * around an address and raises a burst synchronously, so the whole burst is waiting before the
 * first sender takes an alarm. Calls run in real time and are awaited with eventually, while the
 * quiet time between notices runs on a test clock that is moved by hand.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { AlarmEvent } from '@zelmora/plugin-api'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { testProject } from '../../test-support/test-project.ts'
import { AlarmNotifications } from './alarm-notifications.ts'

/** A gateway that takes its time. It notes the messages that it gets, and how many it gets at once. */
async function gateway(status: number, answersAfterMs = 5) {
  const got: string[] = []
  let open = 0
  let mostOpen = 0
  const server = createServer((request, response) => {
    // A request counts as open from its arrival until its delayed answer, so calls that overlap
    // show up here.
    mostOpen = Math.max(mostOpen, ++open)
    request.on('data', (body) => got.push(JSON.parse(String(body)).key))
    request.on('end', () =>
      setTimeout(() => {
        open--
        response.writeHead(status).end()
      }, answersAfterMs),
    )
  })
  onTestFinished(() => void server.close())
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const webhookUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  return { got, mostOpen: () => mostOpen, webhookUrl }
}

function notifier(webhookUrl: string) {
  // All three classes share one address, and with it one queue and one limit of four calls.
  const alarmClasses = [1, 2, 9].map((priority) => ({
    id: `class${priority}`,
    name: 'Class',
    kind: 'alarm',
    priority,
    color: '#fff',
    notify: { enabled: true, webhookUrl },
  }))
  const notices: string[] = []
  const lines: string[] = []
  const clock = new TestClock()
  // The project is read from this object when an alarm is added and again when its turn comes, so
  // a test can change it in between.
  const state: { project?: ReturnType<typeof testProject> } = { project: testProject({ alarmClasses }) }
  const notifications = new AlarmNotifications({
    clock,
    log: { log: (_level, line) => lines.push(line) },
    state,
    events: { noticeEngineers: ({ title, desc }) => notices.push(`${title}: ${desc}`) },
  })
  const raise = (key: string, priority: number) =>
    notifications.add({ key, priority, classId: `class${priority}`, message: 'm', value: 1 } as AlarmEvent)
  return { clock, lines, notices, notifications, raise, state }
}

test('in a flood a receiver gets a few at a time, the most urgent alarm first', async () => {
  const { got, mostOpen, webhookUrl } = await gateway(200)
  const { lines, notices, raise } = notifier(webhookUrl)
  for (let n = 0; n < 40; n++) raise(`low${n}`, 9)
  // Senders take nothing before the next turn of the event loop, so this one is picked first
  // although it was raised last. Four calls leave together and may arrive in any order, hence an
  // index below 4 rather than 0.
  raise('critical', 1)
  await eventually(() => expect(got.length).toBeGreaterThan(8))
  raise('late', 2)
  await eventually(() => expect(lines).toHaveLength(42))
  expect(got.indexOf('critical')).toBeLessThan(4)
  expect(got.indexOf('late')).toBeLessThan(20)
  expect(mostOpen()).toBeLessThanOrEqual(4)
  expect(notices).toEqual([])
})

test('failures are told in one notice, which names the most urgent alarm, and again after a minute', async () => {
  const { got, webhookUrl } = await gateway(503)
  const { clock, lines, notices, notifications, raise } = notifier(webhookUrl)
  for (let n = 0; n < 30; n++) raise(`low${n}`, 9)
  await eventually(() => expect(got.length).toBeGreaterThan(0))
  raise('critical', 1)
  // All 31 failures gather under one title. The critical one takes the place of a less urgent
  // alarm and carries on its count, which ends at 30 others.
  const first = 'Alarm notify failed: critical: HTTP 503 (and 30 more)'
  await eventually(() => expect(notices).toEqual([first]))
  expect(lines).toEqual([first])

  raise('next', 9)
  await eventually(() => expect(got).toHaveLength(32))
  clock.pass(59_999)
  notifications.tellGathered()
  expect(notices).toHaveLength(1)
  clock.pass(1)
  // The gateway notes a message before it answers, so the failure may be gathered only after the
  // clock has moved; hence the repeated calls.
  await eventually(() => {
    notifications.tellGathered()
    expect(notices).toEqual([first, 'Alarm notify failed: next: HTTP 503'])
  })
})

test('when too many wait, the least urgent are dropped, and people are told', async () => {
  const { notices, raise, state } = notifier('http://127.0.0.1:1/')
  raise('first', 9)
  // With these, exactly 10,000 wait. The critical alarm then pushes out first, the only one of
  // priority 9, and another pushes out middle9998, the newest of priority 2. That is more urgent
  // than first, so the notice names it.
  for (let n = 0; n < 9999; n++) raise(`middle${n}`, 2)
  raise('critical', 1)
  raise('another', 1)
  // Without a project no alarm has settings, so the senders empty the queue without calling the
  // address.
  delete state.project
  await eventually(() =>
    expect(notices).toEqual(['Alarm not notified: middle9998: too many were waiting (and 1 more)']),
  )
})

test('alarms that wait go where the project says when their turn comes', async () => {
  // The slow answer keeps the first four calls open while the project is changed below.
  const dead = await gateway(503, 300)
  const mended = await gateway(200)
  const { lines, notices, raise, state } = notifier(dead.webhookUrl)
  for (let n = 0; n < 20; n++) raise(`low${n}`, 9)
  raise('disabled', 2)
  await eventually(() => expect(dead.got).toHaveLength(4))
  // This waits at the old address. Its class is disabled by the time its turn comes, so it is
  // discarded and neither gateway gets it.
  raise('late', 2)
  const [first, second, ninth] = state.project!.alarmClasses
  state.project = {
    ...state.project!,
    alarmClasses: [
      first!,
      { ...second!, notify: { ...second!.notify, enabled: false } },
      { ...ninth!, notify: { ...ninth!.notify, webhookUrl: mended.webhookUrl } },
    ],
  }
  // 17 notifications are posted, and one notice tells of the four that had been sent before.
  await eventually(() => expect(lines).toHaveLength(18))
  expect([dead.got.length, mended.got.length]).toEqual([4, 17])
  expect(mended.mostOpen()).toBeLessThanOrEqual(4)
  expect(notices).toEqual(['Alarm notify failed: disabled: HTTP 503 (and 3 more)'])
})
