import type { EngineParts } from '../../engine-parts.ts'
import { projectFor, siteInfoFor } from '../../sessions/project-view.ts'
import type { Methods } from '../method-table.ts'
import { textOf } from '../params.ts'

/** The running project, and how another one takes its place. */
export function projectMethods({
  deploy,
  deployments,
  loader,
  state,
}: Pick<EngineParts, 'deploy' | 'deployments' | 'loader' | 'state'>) {
  return {
    'project.get': { permission: 'view', run: (session) => projectFor(session, state.project) },
    'project.info': { run: () => loader.projectInfo() },
    'site.info': {
      permission: 'view',
      run: (session) => siteInfoFor(session, loader.siteInfo(), state.project),
    },
    'site.reload': { permission: 'engineer', run: (session) => loader.reloadSite(session) },
    // These two decide for themselves: an empty station has no engineer yet.
    'project.inspect': { run: (session, params) => deploy.inspectFromSession(session, params) },
    'project.deploy': { run: (session, params) => deploy.deployFromSession(session, params) },
    'project.deployments': { permission: 'engineer', run: () => deployments.deployments() },
    'project.rollback': {
      permission: 'engineer',
      run: (session, { file }) => deployments.rollbackFromSession(session, textOf(file)),
    },
    'project.loadDirect': {
      permission: 'engineer',
      run: (session, { project }) => loader.loadDirect(session, project),
    },
  } satisfies Methods
}
