import {
  applyVars,
  effectiveVars,
  type Project,
  projectInLanguage,
  type SiteConfig,
  type Tag,
} from '@zelmora/project-schema'
import { expressionCycles, fmtCycle } from '@zelmora/project-schema/node'
import { RpcError } from '../base/errors.ts'
import { inSlices } from '../base/slices.ts'
import type { ScriptHost } from '../scripts/project-sandboxes.ts'
import type { ProjectScripts } from '../scripts/project-scripts.ts'
import { systemTags } from '../tags/system-tags.ts'
import type { PreparedTags, TagDB } from '../tags/tag-database.ts'

export interface PreparedProject {
  /** The project as `ProjectState.running` has it. */
  running: Project
  tags: PreparedTags
  /**
   * All tags that have alarms, those of the station included. Left out are tags of connections that are switched off:
   * nobody asks those, so their alarms would never change.
   */
  alarmed: Tag[]
  scriptHost: ScriptHost
}

/**
 * Does all the work of a load that can fail or take long and does not touch the running station. The previous project
 * still runs meanwhile.
 */
export async function prepareProject(
  { scripts, tags }: { scripts: Pick<ProjectScripts, 'prepare'>; tags: Pick<TagDB, 'prepare'> },
  project: Project,
  site: SiteConfig,
): Promise<PreparedProject> {
  const vars = effectiveVars(project, site)
  const running = applyVars(projectInLanguage(project, project.settings.locale), vars)
  const cycles = expressionCycles(running.tags)
  if (cycles.length > 0) throw new RpcError('not_deployable', cycles.map(fmtCycle).join('; '))
  const all = [...running.tags, ...systemTags()]
  const off = new Set(running.connections.flatMap(({ enabled, id }) => (enabled ? [] : [id])))
  return {
    running,
    tags: await inSlices(tags.prepare(all, off)),
    alarmed: all.filter(
      ({ alarms, source }) =>
        alarms.length > 0 && !(source.type === 'device' && off.has(source.connectionId)),
    ),
    scriptHost: await scripts.prepare(running, vars),
  }
}
