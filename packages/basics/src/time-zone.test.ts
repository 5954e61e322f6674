/*
 * Checks that followTimeZone makes a running process take over a changed system time zone.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { canSetTimeZone, inTimeZones } from '../test-support/time-zones.ts'

test.skipIf(!canSetTimeZone)('a time zone that is set while the station runs counts', () => {
  const now =
    '[tested.followTimeZone(), Intl.DateTimeFormat().resolvedOptions().timeZone, new Date(0).getHours()]'
  // Time 0 is midnight UTC, hence 9 and 4 o'clock.
  expect(inTimeZones(['Asia/Tokyo', 'Asia/Dubai'], join(import.meta.dirname, 'time-zone.ts'), now)).toEqual([
    [null, 'Asia/Tokyo', 9],
    [null, 'Asia/Dubai', 4],
  ])
})
