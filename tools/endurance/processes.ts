/*
 * Takes one snapshot of the process table through ps and follows the parent ids in it down from
 * the present process.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

export interface RunningProcess {
  pid: number
  /**
   * Resident memory; ps counts in kilobytes, so 204800 becomes 200.
   */
  megabytes: number
  command: string
}

/** All processes that this one has started, directly or through others. */
export async function descendants(): Promise<RunningProcess[]> {
  const { stdout } = await promisify(execFile)('ps', ['-eo', 'pid=,ppid=,rss=,args='])
  const all = stdout
    .trim()
    .split('\n')
    .map((line) => {
      const [pid, parent, kilobytes, ...command] = line.trim().split(/\s+/)
      return {
        pid: Number(pid),
        parent: Number(parent),
        megabytes: Number(kilobytes) / 1024,
        command: command.join(' '),
      }
    })
  // Puts each child before its own descendants; a process without children yields an empty list,
  // which ends the recursion.
  const below = (pid: number): typeof all =>
    all.filter(({ parent }) => parent === pid).flatMap((child) => [child, ...below(child.pid)])
  return below(process.pid)
}
