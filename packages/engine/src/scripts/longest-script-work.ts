import type { Script } from '@zelmora/project-schema'
import { MOST_WAITING_MS } from '../sandbox/time-limit.ts'

/** For how many ms the scripts of a project may hold up everything else, while it starts and later. */
export function longestScriptWork(
  scripts: readonly Pick<Script, 'timeoutMs' | 'trigger'>[],
  isStarting: boolean,
): number {
  let longest = 0
  let atStart = 0
  for (const { timeoutMs, trigger } of scripts) {
    longest = Math.max(longest, timeoutMs)
    // Startup scripts run one right after the other, and each may wait for a slow disk.
    if (trigger.type === 'startup') atStart += timeoutMs + MOST_WAITING_MS
  }
  // The promise continuations of a script may take as long as the script itself.
  return 2 * (isStarting ? Math.max(longest, atStart) : longest)
}
