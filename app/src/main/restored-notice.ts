import type { DeployedProject, Restored } from '@zelmora/plugin-api'
import type { RuntimeNotice } from '../shared/host-api.ts'

/** Stays until somebody takes it away: the plant may be run by another project than before. */
export function restoredNotice({ before, now }: Restored): RuntimeNotice {
  const notice = { kind: 'warn', isLasting: true } as const
  const isSame = before?.name === now?.name && before?.deployedAt === now?.deployedAt
  if (isSame) return { ...notice, title: 'Backup restored', desc: `${named(now)} runs, as before.` }
  return {
    ...notice,
    title: 'Backup restored: another project runs',
    desc: `Now: ${named(now)}\nBefore: ${named(before)}`,
  }
}

/** Two releases of one project differ by their time alone. */
function named(project: DeployedProject | undefined): string {
  if (!project) return 'No project'
  const at = new Date(project.deployedAt).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
  })
  return `${project.name}, deployed ${at}`
}
