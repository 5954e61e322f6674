import { execFileSync, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** In a view of the file system of its own, in which a test may give the system another time zone. */
const PRIVATELY = ['--map-root-user', '--mount']
const canBePrivate = spawnSync('unshare', [...PRIVATELY, 'true']).status === 0

test.skipIf(!canBePrivate)('a time zone that is set while the station runs counts', () => {
  const script = `
    import { execFileSync } from 'node:child_process'
    import { symlinkSync } from 'node:fs'
    import { followTimeZone } from ${JSON.stringify(join(import.meta.dirname, 'time-zone.ts'))}
    const zone = () => Intl.DateTimeFormat().resolvedOptions().timeZone
    const put = (name) => {
      execFileSync('mount', ['-t', 'tmpfs', 'none', '/etc'])
      symlinkSync('/usr/share/zoneinfo/' + name, '/etc/localtime')
      followTimeZone()
      return [zone(), new Date(0).getHours()]
    }
    console.log(JSON.stringify([put('Asia/Tokyo'), put('Asia/Dubai')]))`
  const { TZ: _, ...env } = process.env
  const node = [process.execPath, '--input-type=module', '--eval', script]
  const printed = execFileSync('unshare', [...PRIVATELY, ...node], { env, encoding: 'utf8' })
  expect(JSON.parse(printed)).toEqual([
    ['Asia/Tokyo', 9],
    ['Asia/Dubai', 4],
  ])
})
