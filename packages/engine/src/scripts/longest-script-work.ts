import type { Script } from '@zelmora/project-schema'

/** For how many ms the scripts of a project may hold up everything else. */
export function longestScriptWork(scripts: readonly Pick<Script, 'timeoutMs' | 'trigger'>[]): number {
  let longest = 0
  let atStart = 0
  for (const { timeoutMs, trigger } of scripts) {
    longest = Math.max(longest, timeoutMs)
    // These run one right after the other.
    if (trigger.type === 'startup') atStart += timeoutMs
  }
  // What a script leaves to be done at its end may take as long as the script.
  return 2 * Math.max(longest, atStart)
}
