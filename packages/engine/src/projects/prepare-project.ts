import { applyVars, effectiveVars, type Project, type SiteConfig } from '@zelmora/project-schema'
import { expressionCycles, fmtCycle } from '@zelmora/project-schema/node'
import { RpcError } from '../base/errors.ts'
import type { ProjectScripts } from '../scripts/project-scripts.ts'
import type { ScriptHost } from '../scripts/project-sandboxes.ts'
import { startValueOf } from '../tags/value-conversion.ts'

export interface PreparedProject {
  /** With the site's variables filled in. */
  running: Project
  scriptHost: ScriptHost
}

/** Does everything that can fail without the station, while the project before still runs. */
export async function prepareProject(
  { scripts }: { scripts: Pick<ProjectScripts, 'prepare'> },
  project: Project,
  site: SiteConfig,
): Promise<PreparedProject> {
  const vars = effectiveVars(project, site)
  const running = applyVars(project, vars)
  const cycles = expressionCycles(running.tags)
  if (cycles.length > 0) throw new RpcError('not_deployable', cycles.map(fmtCycle).join('; '))
  // An initial value that does not fit its tag is found here, and not when the values before are gone.
  for (const tag of running.tags) startValueOf(tag)
  return { running, scriptHost: await scripts.prepare(running, vars) }
}
