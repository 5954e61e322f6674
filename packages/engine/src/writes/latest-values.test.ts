import { beforeEach, expect, test } from 'vitest'
import { TestClock } from '../../test-support/test-clock.ts'
import { deviceTag, opc, plc } from '../../test-support/test-project.ts'
import { writeStation } from '../../test-support/write-station.ts'
import { LatestValues } from './latest-values.ts'

const clock = new TestClock()
let station: ReturnType<typeof writeStation>
let latest: LatestValues

beforeEach(() => {
  const source = { type: 'device', connectionId: 'opc', address: 'ns=1;s=Speed' } as const
  const speed = { dataType: 'float64' } as const
  station = writeStation(
    { connections: [plc, opc], tags: [deviceTag('Polled', speed), deviceTag('Speed', { ...speed, source })] },
    { clock },
  )
  latest = new LatestValues(station)
  for (const tag of ['Polled', 'Speed']) read(tag, 4)
})

const read = (tag: string, v: number) => station.tags.applyRaw(tag, { v, q: 'good', ts: 0 })

test('a value counts from when it is asked for until its device has been read again', () => {
  for (const [askedAt, value] of [5, 6, 7].entries()) latest.noteAsked('Polled', { value, askedAt })
  // The first ones have waited for their turn.
  latest.noteAsked('Polled', { value: 5, askedAt: 0 })
  latest.noteAnswer('Polled', 0, true)
  clock.pass(1000)
  read('Polled', 5)
  expect(latest.get('Polled')?.v).toBe(7)
  latest.noteAnswer('Polled', 2, true)
  // A poll may take long.
  clock.pass(10_000)
  expect(latest.get('Polled')?.v).toBe(7)
  read('Polled', 6.5)
  expect(latest.get('Polled')?.v).toBe(6.5)
})

test('a value does not count that its device has not taken, or has changed back unseen', () => {
  latest.noteAsked('Speed', { value: 8, askedAt: 1 })
  latest.noteAnswer('Speed', 1, false)
  expect(latest.get('Speed')?.v).toBe(4)
  latest.noteAsked('Speed', { value: 8, askedAt: 2 })
  latest.noteAnswer('Speed', 2, true)
  expect(latest.get('Speed')?.v).toBe(8)
  // It tells only changes.
  clock.pass(701)
  expect(latest.get('Speed')?.v).toBe(4)
})
