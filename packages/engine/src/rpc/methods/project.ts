/*
 * Gives clients the running project and site, and takes in packages, rollbacks and directly sent
 * projects that replace it. What a caller gets to see of the project depends on the session, which
 * is handed to the view functions. Changes go to the deploy, the deployments or the loader
 * together with the session or its user, so that they know who asked.
 */
import type { EngineParts } from '../../engine-parts.ts'
import { projectFor, siteInfoFor } from '../../sessions/project-view.ts'
import type { Methods } from '../method-table.ts'
import { bytesOf, optStr, replacedBy, textIf, textOf } from '../params.ts'

/** The running project, and how another one takes its place. */
export function projectMethods({
  deploy,
  deployments,
  loader,
  sessions,
  state,
}: Pick<EngineParts, 'deploy' | 'deployments' | 'loader' | 'sessions' | 'state'>) {
  return {
    'project.get': { permission: 'view', run: (session) => projectFor(session, state.project) },
    'project.info': {
      run: () => {
        // Without a project the empty answer is passed on as it is. Otherwise the running
        // deployment is added to it.
        const project = loader.projectInfo()
        return project && { ...project, deployment: deployments.running() }
      },
    },
    'site.info': {
      permission: 'view',
      run: (session) => siteInfoFor(session, loader.siteInfo(), state.project),
    },
    'site.reload': {
      permission: 'engineer',
      run: async (session) => loader.reloadSite(sessions.sessionUser(session)),
    },
    // The next two methods check the caller's rights themselves, since an empty station has no engineer yet.
    'project.inspect': {
      run(session, { data, secrets }) {
        // Has to come first: a caller without the right is turned away before the sent bytes are
        // even read.
        deploy.assertEngineerOrFresh(session)
        return deploy.inspectPackage(bytesOf(data), textIf(secrets))
      },
    },
    'project.deploy': {
      run(session, params) {
        // The same order as in the inspection, so the package and its secrets are untouched until
        // the caller's right is settled.
        deploy.assertEngineerOrFresh(session)
        return deploy.deployFromSession(session, {
          bytes: bytesOf(params.data),
          comment: optStr(params.comment),
          station: textIf(params.station),
          secrets: textIf(params.secrets),
          unlockCode: textIf(params.unlockCode),
          replaces: replacedBy(params),
        })
      },
    },
    'project.deployments': { permission: 'engineer', run: () => deployments.deployments() },
    'project.inspectRollback': {
      permission: 'engineer',
      run: (_session, { file }) => deployments.inspectRollback(textOf(file)),
    },
    'project.rollback': {
      permission: 'engineer',
      // Carries the same replaces value as a deployment does, since a rollback also puts another
      // project in the place of the running one.
      run: (session, params) =>
        deployments.rollbackFromSession(session, textOf(params.file), { replaces: replacedBy(params) }),
    },
    'project.loadDirect': {
      permission: 'engineer',
      run: (session, { project }) => loader.loadDirect(project, sessions.sessionUser(session)),
    },
  } satisfies Methods
}
