import { execFileSync, spawnSync } from 'node:child_process'

/** In a view of the file system of its own, in which a test may give the system another time zone. */
const PRIVATELY = ['--map-root-user', '--mount']
export const canSetTimeZone = spawnSync('unshare', [...PRIVATELY, 'true']).status === 0

/** Works out an expression with what `file` exports, in one process, after each change of the system's time zone. */
export function inTimeZones(zones: readonly string[], file: string, expression: string): unknown[] {
  const script = `
    import { execFileSync } from 'node:child_process'
    import { symlinkSync } from 'node:fs'
    import * as tested from ${JSON.stringify(file)}
    const results = ${JSON.stringify(zones)}.map((zone) => {
      execFileSync('mount', ['-t', 'tmpfs', 'none', '/etc'])
      symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime')
      return ${expression}
    })
    console.log(JSON.stringify(results))`
  const { TZ: _, ...env } = process.env
  const node = [process.execPath, '--input-type=module', '--eval', script]
  return JSON.parse(execFileSync('unshare', [...PRIVATELY, ...node], { env, encoding: 'utf8' }))
}
