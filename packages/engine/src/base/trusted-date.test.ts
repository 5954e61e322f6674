import { readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { TrustedDate } from './trusted-date.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const YEAR = 365 * DAY

let clock: TestClock
let folder: string
let trusted: TrustedDate
/** The latest date that `follow` has answered since the test began. */
let latest: number

beforeEach(() => {
  clock = new TestClock()
  folder = temporaryFolder()
  latest = 0
  start()
})

function start() {
  trusted = new TrustedDate(folder, clock)
}

function run(hours: number) {
  for (let hour = 0; hour < hours; hour++) {
    clock.pass(HOUR)
    latest = Math.max(latest, trusted.follow())
  }
}

/** Lets time pass without power, in which the monotonic clock stands still. */
function rest(ms: number) {
  clock.correct(ms)
  start()
}

const lag = () => (clock.now() - trusted.follow()) / DAY

test('the date follows the clock within two days', () => {
  run(49)
  for (let day = 0; day < 10; day++) {
    run(24)
    expect(lag()).toBeGreaterThanOrEqual(1)
    expect(lag()).toBeLessThanOrEqual(2.1)
  }
})

test('it does so within a week on a station that runs eight hours a day', () => {
  for (let day = 0; day < 30; day++) {
    run(8)
    rest(16 * HOUR)
  }
  expect(lag()).toBeLessThan(7)
})

test('it comes back after months without power', () => {
  run(100)
  rest(200 * DAY)
  run(1)
  expect(lag()).toBeGreaterThan(200)
  run(49)
  expect(lag()).toBeLessThan(3)
})

test.each([
  ['while the station runs', () => clock.correct(5 * YEAR)],
  ['before it starts', () => rest(5 * YEAR)],
])('a clock set ahead %s and right within a day is never believed', (_when, setAhead) => {
  run(60)
  setAhead()
  const right = clock.now() - 5 * YEAR
  run(12)
  start()
  run(11)
  clock.correct(-5 * YEAR)
  run(100)
  expect(latest).toBeGreaterThan(right)
  expect(latest).toBeLessThan(clock.now())
})

test('nor is that of the first start, and one that was believed is given up once it is put right', () => {
  clock.correct(5 * YEAR)
  run(23)
  clock.correct(-5 * YEAR)
  run(100)
  expect(latest).toBeLessThan(clock.now())

  clock.correct(5 * YEAR)
  run(100)
  expect(lag()).toBeLessThan(3)
  clock.correct(-5 * YEAR)
  run(1)
  expect(trusted.follow()).toBeLessThanOrEqual(clock.now())
})

test('it does so on a panel that is switched on for three quarters of an hour a day', () => {
  const lags: number[] = []
  for (let day = 0; day < 200; day++) {
    for (let look = 0; look < 9; look++) {
      clock.pass(5 * MINUTE)
      trusted.follow()
    }
    lags.push(lag())
    rest(DAY - 45 * MINUTE)
  }
  expect(Math.max(...lags.slice(-100))).toBeLessThan(70)
})

test('it does so on a panel without a battery, which is told the time half an hour after each start', () => {
  for (let day = 0; day < 30; day++) {
    const now = clock.now()
    rest(-now)
    for (let look = 0; look < 6; look++) {
      clock.pass(5 * MINUTE)
      trusted.follow()
    }
    clock.correct(now)
    run(8)
    clock.correct(16 * HOUR)
  }
  expect(lag()).toBeLessThan(7)
})

test('nights in which the machine sleeps are no trial', () => {
  run(100)
  clock.correct(5 * YEAR)
  const right = clock.now() - 5 * YEAR
  for (let night = 0; night < 3; night++) {
    run(1)
    clock.pass(30 * HOUR)
  }
  run(1)
  expect(latest).toBeLessThan(right)
})

test('a full disk keeps it, since it takes no room', () => {
  run(100)
  expect(readdirSync(folder).map((name) => statSync(join(folder, name)).size)).toEqual([0])
})

test('where nothing can be written the date is known all the same', () => {
  rmSync(folder, { recursive: true })
  run(49)
  expect(lag()).toBeLessThan(3)
})
